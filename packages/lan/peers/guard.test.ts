/*
 * Signs requests as a till would, alters some of them, and checks the reason verifyPeerRequest
 * gives for each refusal. The time is passed in as a fixed number, so the limits can be tested to
 * the second.
 */
import { expect, test } from 'vitest'
import { createNonceCache, type PeerRequest, verifyPeerRequest } from './guard'
import { canonicalRequest, hmacHex, sha256Of } from './signing'

const KEY = Buffer.alloc(32, 7)
const NOW = 1_800_000_000

/**
 * Changes given here are signed along with the rest; fields spread over the result afterwards no
 * longer match the signature. The cases below use both ways.
 */
function signed(changes: Partial<PeerRequest> = {}, key = KEY): PeerRequest {
  const request = {
    method: 'GET',
    host: '192.168.1.7:4000',
    pathQuery: '/peer/state?company_id=a%20b',
    ts: String(NOW),
    nonce: '0f'.repeat(16),
    bodySha: sha256Of(''),
    ...changes,
  }
  const sig = hmacHex(key, canonicalRequest(request as Parameters<typeof canonicalRequest>[0]))
  return { ...request, sig, nowSec: NOW, isSelfHost: (host) => host === '192.168.1.7:4000' }
}

/**
 * Each call gets an empty nonce cache, so the shared nonce doesn't make one case a replay of
 * another.
 */
const reasonOf = (request: PeerRequest, key: Buffer | null = KEY) => {
  const checked = verifyPeerRequest(request, createNonceCache(), key)
  return checked.ok || checked.reason
}

// The window includes its edge: 120 s passes and 121 s is stale. Capitals in a nonce are refused
// by format, before the signature is looked at.
test.each<[string, PeerRequest, true | string]>([
  ['two minutes old', signed({ ts: String(NOW - 120) }), true],
  ['a second older', signed({ ts: String(NOW - 121) }), 'stale'],
  ['from the future', signed({ ts: String(NOW + 121) }), 'stale'],
  ['signed with another key', signed({}, Buffer.alloc(32, 8)), 'bad_sig'],
  ['signed for another till', signed({ host: '192.168.1.8:4000' }), 'wrong_host'],
  ['sent on to another path', { ...signed(), pathQuery: '/peer/state?company_id=a b' }, 'bad_sig'],
  ['sent on with another method', { ...signed(), method: 'POST' }, 'bad_sig'],
  ['a nonce in capitals', signed({ nonce: '0F'.repeat(16) }), 'bad_nonce'],
  ['without a signature', { ...signed(), sig: undefined }, 'bad_sig'],
])('a request that is %s', (_, request, expected) => {
  expect(reasonOf(request)).toBe(expected)
})

test('without the key nobody passes', () => {
  expect(reasonOf(signed(), null)).toBe('no_key')
})

test('a request passes once, and a forged one takes no place in the memory', () => {
  const nonces = createNonceCache({ max: 1 })
  const ask = (request: PeerRequest) => verifyPeerRequest(request, nonces, KEY).ok
  // The signature is checked before the nonce is claimed, so the only place is still free for the
  // next request.
  expect(ask({ ...signed({ nonce: 'aa'.repeat(16) }), sig: 'bb'.repeat(32) })).toBe(false)
  expect([ask(signed()), ask(signed())]).toEqual([true, false])
  // Full of requests that could still be repeated: a new one waits until one of them is too old.
  expect(ask(signed({ nonce: 'cc'.repeat(16) }))).toBe(false)
  // The first nonce expires at NOW + 245, twice the window plus 5 s. A full cache clears out
  // expired ones on a claim, so this one finds room.
  expect(nonces.claim('cc'.repeat(16), NOW + 246)).toBe(true)
})
