/*
 * Writes a text into a test till's settings, loads a peer key from it and looks at whether a key
 * is left. The company sits in an object that the test can change after loading.
 */
import { testCloud } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { createPeerKey, peerTokenFingerprint } from './key'

/**
 * 64 hex digits, the one length that `keyText` accepts; a shorter text counts as no key.
 */
const KEY = 'ab'.repeat(32)
const issued = (company: string | null, token: string | null) =>
  JSON.stringify({ k: KEY, c: company, t: peerTokenFingerprint(token) })

function keyOf(stored: string, { company = 'shop-1', token = 'token-1' as string | null } = {}) {
  const cloud = testCloud()
  // Has to stand before `load()`, which compares the stored fingerprint with that of this token.
  cloud.token = () => token
  const { settings } = testTill(openTestStore())
  settings.set('peer.secret', stored)
  const now = { company }
  const key = createPeerKey(
    { settings, cloud },
    { scope: () => now.company, bases: () => [], localAddress: () => undefined },
  )
  key.load()
  return { key, now, isStored: () => settings.get('peer.secret') !== null }
}

test.each<[string, string, Parameters<typeof keyOf>[1], boolean]>([
  ['the same company and token', issued('shop-1', 'token-1'), {}, true],
  ['another company', issued('shop-2', 'token-1'), {}, false],
  ['another token', issued('shop-1', 'token-2'), {}, false],
  ['a till that has lost its token', issued('shop-1', 'token-1'), { token: null }, false],
  ['a till of 1.1, which bound it to nothing', KEY.toUpperCase(), {}, true],
  ['nobody: it is damaged', '{"k":"abc"}', {}, false],
])('a stored key for %s', (_, stored, till, isKept) => {
  expect(keyOf(stored, till).key.current() !== null).toBe(isKept)
})

test('a till that moves to another company forgets the key of its old one, also on the disk', () => {
  const { key, now, isStored } = keyOf(issued('shop-1', 'token-1'))
  // Nobody tells the key about the move: `current()` compares the companies whenever it is asked,
  // and removes the setting when they differ.
  now.company = 'shop-2'
  expect([key.current(), isStored()]).toEqual([null, false])
})
