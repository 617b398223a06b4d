import { randomBytes } from 'node:crypto'
import { netFetch } from '@zoltpos/cloud-sync/line/http'
import type { Clock } from '@zoltpos/runtime/clock'
import type { PeerAnswer } from '@zoltpos/till/peers'
import type { PeerKey } from './key'
import { canonicalRequest, canonicalResponse, hmacHex, safeEqualHex, sha256Of } from './signing'

interface PeerAsk {
  method?: string
  /** JSON. */
  body?: string
  timeoutMs?: number
}

export type PeerFetch = (url: string, ask?: PeerAsk) => Promise<PeerAnswer>

/** Whatever answers at that address: it has shown no key yet. */
const LONGEST_ANSWER = 32 * 1024 * 1024

const failure: PeerAnswer = { ok: false, status: 0, text: '', verified: false }

/** Asks another till; never throws. Only an answer that is `ok` and `verified` comes from a till of the shop. */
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
