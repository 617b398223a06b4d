/*
 * Makes X.509 certificates out of nested DER pieces, each a tag, a length and a body. The small
 * helpers wrap single values; certificate joins them, signs the result and writes it as PEM.
 * throwAwayAuthority calls it once to sign its own certificate and again for each one it issues,
 * with a key that stays in the closure.
 */
import { createPublicKey, generateKeyPairSync, type KeyObject, randomBytes, sign } from 'node:crypto'
import { isIP } from 'node:net'

// Node reads certificates but makes none. These are the few bytes that a throw-away authority needs.

const der = (tag: number, ...parts: Buffer[]): Buffer => {
  const body = Buffer.concat(parts)
  // Up to 127 the length is its own byte; 200 becomes 81 c8 and 300 becomes 82 01 2c. A body must
  // stay below 65536 bytes, since two are the most written here.
  const size =
    body.length < 128
      ? [body.length]
      : body.length < 256
        ? [0x81, body.length]
        : [0x82, body.length >> 8, body.length & 255]
  return Buffer.concat([Buffer.from([tag, ...size]), body])
}
const list = (...parts: Buffer[]) => der(0x30, ...parts)
const hex = (text: string) => Buffer.from(text, 'hex')
/**
 * The leading zero says that no bit of the last byte is unused.
 */
const bits = (bytes: Buffer) => der(0x03, Buffer.from([0]), bytes)
const text = (value: string) => der(0x0c, Buffer.from(value))
const name = (value: string) => list(der(0x31, list(hex('0603550403'), text(value))))
/**
 * The century is cut off: 2031-02-03T04:05:06.000Z becomes 310203040506Z.
 */
const time = (at: number) =>
  der(0x17, Buffer.from(`${new Date(at).toISOString().replace(/\D/g, '').slice(2, 14)}Z`))

const ECDSA_SHA256 = list(hex('06082a8648ce3d040302'))
const IS_AUTHORITY = list(hex('0603551d13'), hex('0101ff'), der(0x04, list(hex('0101ff'))))
const alternativeNames = (hosts: string[]) =>
  list(
    hex('0603551d11'),
    der(
      0x04,
      list(
        ...hosts.map((host) =>
          isIP(host) ? der(0x87, Buffer.from(host.split('.').map(Number))) : der(0x82, Buffer.from(host)),
        ),
      ),
    ),
  )

const DAY = 86_400_000

function certificate(
  subject: string,
  key: KeyObject,
  issuer: string,
  issuerKey: KeyObject,
  extension: Buffer,
) {
  // The 1 before the random serial bytes keeps the number positive. Validity starts a day back, so
  // a clock that is somewhat behind accepts it too.
  const content = list(
    der(0xa0, hex('020102')),
    der(0x02, Buffer.from([1]), randomBytes(8)),
    ECDSA_SHA256,
    name(issuer),
    list(time(Date.now() - DAY), time(Date.now() + 3650 * DAY)),
    name(subject),
    createPublicKey(key).export({ type: 'spki', format: 'der' }),
    der(0xa3, list(extension)),
  )
  // The signature must cover exactly the bytes that are sent, so content is built once and used
  // for both.
  const signed = list(content, ECDSA_SHA256, bits(sign('sha256', content, issuerKey)))
  const lines = signed.toString('base64').match(/.{1,64}/g) ?? []
  return ['-----BEGIN CERTIFICATE-----', ...lines, '-----END CERTIFICATE-----', ''].join('\n')
}

const newKey = () => generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey

/** An authority that lives as long as the process, and certificates that it signs. */
export function throwAwayAuthority(title: string) {
  const authorityKey = newKey()
  // Two authorities of one name could not be told apart by who trusts both.
  const subject = `${title} ${randomBytes(4).toString('hex')}`
  return {
    certificate: certificate(subject, authorityKey, subject, authorityKey, IS_AUTHORITY),
    // The first host is also the subject, so at least one is needed.
    issue(...hosts: string[]) {
      const key = newKey()
      return {
        key: key.export({ type: 'pkcs8', format: 'pem' }) as string,
        cert: certificate(hosts[0]!, key, subject, authorityKey, alternativeNames(hosts)),
      }
    },
  }
}
