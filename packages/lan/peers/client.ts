import { randomBytes } from 'node:crypto'
import { netFetch } from '@zoltpos/cloud-sync/line/http'
import type { Clock } from '@zoltpos/runtime/clock'
import type { PeerAnswer } from '@zoltpos/till/peers'
import type { PeerKey } from './key'
import { canonicalRequest, canonicalResponse, hmacHex, safeEqualHex, sha256Of } from './signing'

export interface PeerAsk {
  method?: string
  /** JSON. */
  body?: string
  timeoutMs?: number
  /** Ends it earlier. */
  signal?: AbortSignal
}

export type PeerBytes = PeerAnswer & { bytes: Buffer }
export type PeerFetch = (url: string, ask?: PeerAsk) => Promise<PeerBytes>

const failure: PeerBytes = { ok: false, status: 0, text: '', verified: false, bytes: Buffer.alloc(0) }

/** Asks another till; never throws. Only an answer that is `ok` and `verified` comes from a till of the shop. */
export const createPeerFetch =
  (clock: Clock, key: Pick<PeerKey, 'current'>): PeerFetch =>
  async (url, { method = 'GET', body, timeoutMs = 5000, signal } = {}) => {
    const secret = key.current()
    if (!secret || !URL.canParse(url)) return failure
    const { protocol, host, pathname, search, href } = new URL(url)
    if (protocol !== 'http:' && protocol !== 'https:') return failure
    const ts = String(Math.floor(clock.now() / 1000))
    const nonce = randomBytes(16).toString('hex')
    const bodySha = sha256Of(body ?? '')
    const text = canonicalRequest({ method, host, pathQuery: pathname + search, ts, nonce, bodySha })
    try {
      const { status, headers, bytes } = await netFetch(href, {
        method,
        body,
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
        signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
      })
      if (status >= 300 && status < 400) return failure
      const expected = hmacHex(secret, canonicalResponse(nonce, sha256Of(bytes)))
      return {
        ok: status >= 200 && status < 300,
        status,
        text: bytes.toString('utf8'),
        bytes,
        verified: safeEqualHex(headers['x-peer-resp-sig'], expected),
      }
    } catch {
      return failure
    }
  }
