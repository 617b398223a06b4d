import type { IncomingMessage } from 'node:http'
import type { PeerKey } from './key'
import { canonicalRequest, canonicalResponse, hmacHex, type SignedParts, safeEqualHex } from './signing'

const WINDOW_SEC = 120

/** A request that a till of this shop has signed. */
export interface PeerProof {
  nonce: string
  bodySha: string
}

type Checked = ({ ok: true } & PeerProof) | { ok: false; reason: string; aheadSec?: number }

export interface PeerGuard {
  check(request: IncomingMessage): Checked
  /** Null while the shop's key is gone. */
  sign(proof: PeerProof, bodySha: string): string | null
}

interface GuardOptions {
  now(): number
  /** Told of a till of this shop whose requests are refused for nothing but their time. */
  clocksDiffer(seconds: number): void
  key: Pick<PeerKey, 'current'>
  /** Whether a Host header names this till. */
  isSelfHost(host: string): boolean
}

/** Lets in only what a till with the shop's key has signed for this till, a moment ago and for the first time. */
export function createPeerGuard({ now, clocksDiffer, key, isSelfHost }: GuardOptions): PeerGuard {
  const nonces = createNonceCache()
  return {
    check({ method = '', url = '', headers }) {
      const first = (name: string) => [headers[name]].flat()[0]
      const nowSec = Math.floor(now() / 1000)
      const checked = verifyPeerRequest(
        {
          method,
          host: headers.host ?? '',
          pathQuery: url,
          ts: first('x-peer-ts'),
          nonce: first('x-peer-nonce'),
          sig: first('x-peer-sig'),
          bodySha: first('x-peer-body-sha256'),
          nowSec,
          isSelfHost,
        },
        nonces,
        key.current(),
      )
      if (!checked.ok && checked.aheadSec) clocksDiffer(Math.abs(checked.aheadSec))
      return checked
    },
    sign({ nonce }, bodySha) {
      const current = key.current()
      return current && hmacHex(current, canonicalResponse(nonce, bodySha))
    },
  }
}

type Header = string | undefined

export interface PeerRequest extends Pick<SignedParts, 'method' | 'host' | 'pathQuery'> {
  ts: Header
  nonce: Header
  sig: Header
  bodySha: Header
  nowSec: number
  isSelfHost(host: string): boolean
}

export function verifyPeerRequest(request: PeerRequest, nonces: NonceCache, key: Buffer | null): Checked {
  const { ts, nonce, sig, bodySha, nowSec } = request
  const refused = (reason: string) => ({ ok: false, reason }) as const
  if (!key) return refused('no_key')
  if (!ts || !/^\d{9,12}$/.test(ts)) return refused('bad_ts')
  if (!nonce || !/^[0-9a-f]{32}$/.test(nonce)) return refused('bad_nonce')
  if (!bodySha || !/^[0-9a-f]{64}$/.test(bodySha)) return refused('bad_body')
  if (!sig || !/^[0-9a-f]{64}$/.test(sig)) return refused('bad_sig')
  if (!request.isSelfHost(request.host)) return refused('wrong_host')
  const expected = hmacHex(key, canonicalRequest({ ...request, ts, nonce, bodySha }))
  if (!safeEqualHex(expected, sig)) return refused('bad_sig')
  const aheadSec = Number(ts) - nowSec
  if (Math.abs(aheadSec) > WINDOW_SEC) return { ...refused('stale'), aheadSec }
  // Last: who can't sign can't fill the memory either.
  if (!nonces.claim(nonce, nowSec)) return refused('replay')
  return { ok: true, nonce, bodySha }
}

type NonceCache = ReturnType<typeof createNonceCache>

/** Remembers each request for as long as its time stamp would still pass. */
export function createNonceCache({ ttlSec = 2 * WINDOW_SEC + 5, max = 50_000 } = {}) {
  const expiries = new Map<string, number>()
  let claims = 0
  return {
    claim(nonce: string, nowSec: number): boolean {
      claims++
      if (claims % 256 === 0 || expiries.size >= max) {
        for (const [known, expiry] of expiries) if (expiry <= nowSec) expiries.delete(known)
      }
      if (expiries.size >= max || (expiries.get(nonce) ?? 0) > nowSec) return false
      expiries.set(nonce, nowSec + ttlSec)
      return true
    },
  }
}
