/*
 * Reads PEM files, sorts them into keys, client certificates and authorities, and decides whether
 * they fit together and with what is stored. importFdmPems goes from cheap checks to costly ones:
 * size, labels, encryption, parsing, pairing, expiry and issuer, and stops at the first refusal.
 * It saves nothing itself; the result holds just the parts to replace. buildClientTls and
 * describeStored work from the stored texts, for the connection and for display.
 */
import { createPrivateKey, type KeyObject, X509Certificate } from 'node:crypto'
import type { ClientTls } from '@zoltpos/runtime/http-post'

/** The module's certificate files as the till keeps them. */
export interface StoredPems {
  cert: string
  key: string
  ca: string
}

interface CertificateInfo {
  cn: string
  issuerCn: string
  validTo: string
}

interface StoredInfo {
  client: CertificateInfo | null
  ca: CertificateInfo | null
  hasKey: boolean
}

type ImportRefusal =
  | 'too_large'
  | 'no_pem'
  | 'key_encrypted'
  | 'bad_cert'
  | 'bad_key'
  | 'missing_cert'
  | 'missing_key'
  | 'key_mismatch'
  | 'ca_expired'
  | 'expired'
  | 'not_issued_by_ca'

export type CertificateImport =
  | {
      ok: true
      store: { clientCert?: string; clientKey?: string; caCert?: string }
      info: StoredInfo
    }
  | { ok: false; error: ImportRefusal }

/**
 * Both labels are captured so that splitPemBlocks can compare them. The g flag is required:
 * matchAll throws a TypeError without it.
 */
const BLOCK = /-----BEGIN ([^-\n]+)-----[\s\S]*?-----END ([^-\n]+)-----/g

export const isPem = (text: string | null | undefined): boolean =>
  /-----BEGIN [^-\r\n]+-----[\s\S]*-----END [^-\r\n]+-----/.test(text ?? '')

/**
 * Line ends are made uniform first, and a block gets exactly one newline at its end, so that
 * several can be joined into one text. A block whose BEGIN and END labels differ is dropped
 * without an error.
 */
function splitPemBlocks(text: string): { label: string; pem: string }[] {
  const blocks = [...text.replace(/\r\n?/g, '\n').matchAll(BLOCK)]
  return blocks.flatMap(([pem, begin = '', end = '']) =>
    begin.trim() === end.trim() ? [{ label: begin.trim(), pem: `${pem.trim()}\n` }] : [],
  )
}

/** What the connection needs; nothing when there is neither a whole client pair nor an authority. */
export function buildClientTls({ cert, key, ca }: StoredPems): ClientTls | undefined {
  // A certificate without its key, or the reverse, counts as no pair. pair is then false, and
  // spreading false adds no fields.
  const pair = isPem(cert) && isPem(key) && { cert, key }
  const authority = isPem(ca) && { ca }
  return pair || authority ? { ...pair, ...authority } : undefined
}

const MOST_FILES = 10
/**
 * Counted in characters over all files together; exactly 524,288 still passes.
 */
const MOST_TEXT = 524_288
const CERTIFICATES = ['CERTIFICATE', 'X509 CERTIFICATE', 'TRUSTED CERTIFICATE']

interface Parsed<T> {
  pem: string
  value: T
}

/** Finds out what the chosen files are and whether they belong together, also with what is stored already. */
export function importFdmPems(texts: readonly string[], stored: StoredPems, now: number): CertificateImport {
  const refuse = (error: ImportRefusal) => ({ ok: false, error }) as const
  if (texts.length > MOST_FILES || texts.reduce((sum, text) => sum + text.length, 0) > MOST_TEXT) {
    return refuse('too_large')
  }
  const blocks = texts.flatMap(splitPemBlocks)
  // The ending also matches labels such as RSA PRIVATE KEY and ENCRYPTED PRIVATE KEY.
  const keyBlocks = blocks.filter(({ label }) => label.endsWith('PRIVATE KEY'))
  const certBlocks = blocks.filter(({ label }) => CERTIFICATES.includes(label))
  if (!keyBlocks.length && !certBlocks.length) return refuse('no_pem')
  // Must come before parsing: createPrivateKey gets no passphrase and would throw on a locked key,
  // which would then be reported as bad_key.
  if (keyBlocks.some(isEncrypted)) return refuse('key_encrypted')
  const certs = parseAll(certBlocks, readCertificate)
  if (!certs) return refuse('bad_cert')
  const keys = parseAll(keyBlocks, createPrivateKey)
  if (!keys) return refuse('bad_key')

  // An authority or a self-signed certificate counts as the client only when one of the new keys
  // belongs to it. A self-signed certificate chosen without its key is therefore taken for an
  // authority.
  const isClient = ({ value }: Parsed<X509Certificate>) =>
    !(value.ca || value.subject === value.issuer) || keys.some((key) => value.checkPrivateKey(key.value))
  const newClients = certs.filter(isClient)
  const newAuthorities = certs.filter((cert) => !newClients.includes(cert))
  const storedClient = storedCertificates(stored.cert)[0]
  const storedKey = storedKeyOf(stored.key)

  // Stays the client when only authorities are chosen, so that a new authority is still checked
  // against the certificate in use.
  let client = storedClient
  let chosenKey: string | undefined
  if (newClients.length || keys.length) {
    // New files take precedence and the stored counterpart fills the gap: a renewed certificate
    // may fit the stored key, and a new key the stored certificate.
    const candidates = newClients.length ? newClients : storedClient ? [storedClient] : []
    const tried = keys.length ? keys : storedKey ? [storedKey] : []
    if (!candidates.length) return refuse('missing_cert')
    if (!tried.length) return refuse('missing_key')
    const fits = (cert: Parsed<X509Certificate>) => tried.find((key) => cert.value.checkPrivateKey(key.value))
    client = candidates.find(fits)
    if (!client) return refuse('key_mismatch')
    // Set for a new key only. When the stored key fits, store leaves clientKey out and the caller
    // has nothing to replace.
    if (keys.length) chosenKey = fits(client)?.pem
  }

  // New authorities replace the stored ones as a group; the two are not merged.
  const authorities = newAuthorities.length ? newAuthorities : storedCertificates(stored.ca)
  // A certificate whose end equals now is already over. An unreadable date gives NaN, which
  // compares as false and so does not count as over.
  const isOver = ({ value }: Parsed<X509Certificate>) => Date.parse(value.validTo) <= now
  // One expired authority is enough to refuse, even a stored one when only a client pair was
  // chosen.
  if (authorities.some(isOver)) return refuse('ca_expired')
  if (client && isOver(client)) return refuse('expired')
  // checkIssued compares the names and related details, verify the signature. Both are needed,
  // since another authority can carry the same name.
  const issued = authorities.some(
    ({ value }) => client?.value.checkIssued(value) && client.value.verify(value.publicKey),
  )
  // Without any authority there is nothing to check against, and the pair is accepted as it is.
  if (client && authorities.length && !issued) return refuse('not_issued_by_ca')
  return {
    ok: true,
    store: {
      ...(newClients.length && client && { clientCert: client.pem }),
      ...(chosenKey && { clientKey: chosenKey }),
      ...(newAuthorities.length && { caCert: newAuthorities.map(({ pem }) => pem).join('') }),
    },
    info: {
      client: client ? infoOf(client.value) : null,
      ca: authorities[0] ? infoOf(authorities[0].value) : null,
      hasKey: Boolean(chosenKey || storedKey),
    },
  }
}

/**
 * Locked keys come in two forms: one says so in its label, the older one in a Proc-Type header
 * inside the block.
 */
const isEncrypted = ({ label, pem }: { label: string; pem: string }) =>
  label === 'ENCRYPTED PRIVATE KEY' || /Proc-Type:\s*4,\s*ENCRYPTED/.test(pem)

/**
 * All or nothing: one unreadable block makes the whole result null. An empty list gives an empty
 * array, which is truthy, so having no keys isn't mistaken for bad_key.
 */
function parseAll<T>(blocks: { pem: string }[], parse: (pem: string) => T): Parsed<T>[] | null {
  try {
    return blocks.map(({ pem }) => ({ pem, value: parse(pem) }))
  } catch {
    return null
  }
}

const readCertificate = (pem: string) =>
  new X509Certificate(pem.replace(/-----(BEGIN|END) (X509|TRUSTED) CERTIFICATE/g, '-----$1 CERTIFICATE'))

/**
 * Blocks are parsed one at a time, so a damaged one is skipped and the others remain.
 */
const storedCertificates = (text: string): Parsed<X509Certificate>[] =>
  splitPemBlocks(text)
    .filter(({ label }) => label === 'CERTIFICATE')
    .flatMap((block) => parseAll([block], readCertificate) ?? [])

function storedKeyOf(text: string): Parsed<KeyObject> | undefined {
  const block = splitPemBlocks(text)[0]
  return block && parseAll([block], createPrivateKey)?.[0]
}

export const describeStored = ({ cert, key, ca }: StoredPems): StoredInfo => ({
  client: describeCertPem(cert),
  ca: describeCertPem(ca),
  hasKey: splitPemBlocks(key).length > 0,
})

function describeCertPem(text: string): CertificateInfo | null {
  const first = storedCertificates(text)[0]
  return first ? infoOf(first.value) : null
}

function infoOf({ subject, issuer, validTo }: X509Certificate): CertificateInfo {
  const until = Date.parse(validTo)
  return {
    cn: nameIn(subject),
    issuerCn: nameIn(issuer),
    validTo: Number.isNaN(until) ? '' : new Date(until).toISOString(),
  }
}

/**
 * Node puts each part of the name on its own line, hence the m flag. C=BE, O=Bar, CN=till gives
 * till; without the CN it gives Bar, and with neither the whole name joined by commas.
 */
const nameIn = (subject: string) =>
  /^CN=(.+)$/m.exec(subject)?.[1] ?? /^O=(.+)$/m.exec(subject)?.[1] ?? subject.replace(/\n/g, ', ')
