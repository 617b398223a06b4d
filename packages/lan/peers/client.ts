import { randomBytes } from 'node:crypto'
import { netFetch } from '@zoltpos/cloud-sync/line/http'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Clock } from '@zoltpos/runtime/clock'
import type { PeersDoor } from '@zoltpos/till/peers'
import type { PeerKey } from './key'
import { sameStore } from './scope'
import { canonicalRequest, canonicalResponse, hmacHex, safeEqualHex, sha256Of } from './signing'

interface PeerRequest {
  method?: string
  /** JSON. */
  body?: string
  timeoutMs?: number
}

interface PeerAnswer {
  ok: boolean
  status: number
  text: string
  /** The answer carried a valid signature of the shop's peer key. */
  verified: boolean
}

/** Whatever is at that address may answer: only who looks for tills asks so, all others with `PeerAsk`. */
export type PeerFetch = (url: string, request?: PeerRequest) => Promise<PeerAnswer>

export type PeerAsk = PeersDoor['ask']

/** Says for which company it asks, and believes only what a till of the same one has signed. */
export const createPeerAsk =
  (fetch: PeerFetch, scope: () => string): PeerAsk =>
  async (url, { query = {}, body, timeoutMs } = {}) => {
    const company_id = scope()
    const answer = body
      ? await fetch(url, { method: 'POST', body: JSON.stringify({ ...body, company_id }), timeoutMs })
      : await fetch(`${url}?${new URLSearchParams({ company_id, ...query })}`, { timeoutMs })
    const told = answer.ok && answer.verified ? storedRecord(answer.text) : null
    return told && sameStore(scope(), told.company_id ?? company_id) ? told : null
  }

/** Whatever answers at that address: it has shown no key yet. */
const LONGEST_ANSWER = 32 * 1024 * 1024

const failure: PeerAnswer = { ok: false, status: 0, text: '', verified: false }

/** Never throws. Only an answer that is `ok` and `verified` comes from a till of the shop. */
export const createPeerFetch =
  (sign: PeerSign): PeerFetch =>
  async (url, { method = 'GET', body, timeoutMs = 5000 } = {}) => {
    const signed = sign(url, method, body)
    if (!signed) return failure
    try {
      const { status, headers, bytes } = await netFetch(url, {
        method,
        body,
        headers: signed.headers,
        signal: AbortSignal.timeout(timeoutMs),
        mostBytes: LONGEST_ANSWER,
      })
      if (status >= 300 && status < 400) return failure
      const ok = status >= 200 && status < 300
      return { ok, status, text: bytes.toString('utf8'), verified: signed.isAnswer(headers, sha256Of(bytes)) }
    } catch {
      return failure
    }
  }

/** Signs one request; null without the shop's key, and for what is no web address. */
type PeerSign = (url: string, method?: string, body?: string) => SignedRequest | null

interface SignedRequest {
  headers: Record<string, string>
  /** Whether an answer with this body was written by a till of the shop, to this very request. */
  isAnswer(headers: Record<string, unknown>, bodySha: string): boolean
}

export const createPeerSign =
  ({ now }: Pick<Clock, 'now'>, key: Pick<PeerKey, 'current'>): PeerSign =>
  (url, method = 'GET', body) => {
    const secret = key.current()
    if (!secret || !URL.canParse(url)) return null
    const { protocol, host, pathname, search } = new URL(url)
    if (protocol !== 'http:' && protocol !== 'https:') return null
    const ts = String(Math.floor(now() / 1000))
    const nonce = randomBytes(16).toString('hex')
    const bodySha = sha256Of(body ?? '')
    const text = canonicalRequest({ method, host, pathQuery: pathname + search, ts, nonce, bodySha })
    return {
      headers: {
        'X-Peer-Ts': ts,
        'X-Peer-Nonce': nonce,
        'X-Peer-Body-Sha256': bodySha,
        'X-Peer-Sig': hmacHex(secret, text),
        ...(body !== undefined && {
          'Content-Type': 'application/json',
          'Content-Length': String(Buffer.byteLength(body)),
        }),
      },
      isAnswer: (headers, answered) =>
        safeEqualHex(headers['x-peer-resp-sig'], hmacHex(secret, canonicalResponse(nonce, answered))),
    }
  }
