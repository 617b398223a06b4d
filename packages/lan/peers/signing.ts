import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto'

// What the tills of a shop prove to each other with the key that they share.

/** Never the first line of a request's text, which is a method in capitals. */
const RESPONSE = 'response'
const MARK = 'mark'
const SEAL_LABEL = 'zoltpos-peer-seal'

export interface SignedParts {
  method: string
  /** Address and port, as the request names them. */
  host: string
  /** Path and query exactly as they were sent. */
  pathQuery: string
  ts: string
  nonce: string
  bodySha: string
}

export const canonicalRequest = ({ method, host, pathQuery, ts, nonce, bodySha }: SignedParts): string =>
  [method.toUpperCase(), host.toLowerCase(), pathQuery, ts, nonce, bodySha].join('\n')

/** Bound to the request's nonce: an old answer doesn't fit a new question. */
export const canonicalResponse = (nonce: string, bodySha: string): string =>
  [RESPONSE, nonce, bodySha].join('\n')

export const sha256Of = (data: string | Buffer): string => createHash('sha256').update(data).digest('hex')

export const hmacHex = (key: Buffer, text: string): string =>
  createHmac('sha256', key).update(text).digest('hex')

/** Stands on thousands of order lines: as long as it has to be. */
export const markOf = (key: Buffer, text: string): string => hmacHex(key, `${MARK}\n${text}`).slice(0, 32)

export function safeEqualHex(a: unknown, b: unknown): boolean {
  if (typeof a !== 'string' || typeof b !== 'string' || !a) return false
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}

const IV_BYTES = 12
const TAG_BYTES = 16

const sealKey = (key: Buffer) => createHmac('sha256', key).update(SEAL_LABEL).digest()

/** For what even the shop's own network must not read. */
export function peerSeal(key: Buffer, value: unknown): string {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', sealKey(key), iv)
  const sealed = Buffer.concat([cipher.update(JSON.stringify(value), 'utf8'), cipher.final()])
  return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64')
}

/** Undefined for what was sealed with another key or damaged. */
export function peerOpen(key: Buffer, sealed: unknown): unknown {
  const bytes = Buffer.from(typeof sealed === 'string' ? sealed : '', 'base64')
  if (bytes.length <= IV_BYTES + TAG_BYTES) return undefined
  try {
    const opening = createDecipheriv('aes-256-gcm', sealKey(key), bytes.subarray(0, IV_BYTES))
    opening.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
    const text = Buffer.concat([opening.update(bytes.subarray(IV_BYTES + TAG_BYTES)), opening.final()])
    return JSON.parse(text.toString('utf8'))
  } catch {
    return undefined
  }
}
