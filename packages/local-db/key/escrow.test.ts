/*
 * Runs the deposit loop on a hand-moved clock, with a `post` that answers from a table and records
 * what was sent. The keys of that table are also the addresses the loop tries, in that order.
 * `till.token` can be changed between steps because the loop asks for it at each attempt. The last
 * test checks the choice of addresses by itself.
 */
import fs from 'node:fs'
import { handClock } from '@zoltpos/runtime/clock'
import { memoryLog } from '@zoltpos/runtime/log'
import { expect, test } from 'vitest'
import { emptyFolder } from '../file/fixtures'
import { openTestStore } from '../testing'
import { type CloudPost, cloudBases } from './cloud-post'
import { isEscrowed, startDbKeyEscrowLoop } from './escrow'
import { keyIdOf } from './key-file'

const key = Buffer.alloc(32, 3)
const keyId = keyIdOf(key)

function escrow(answers: Record<string, { status: number; json: unknown }>) {
  const till = { token: null as string | null }
  const sent: { url: string; body: object; token?: string }[] = []
  const post: CloudPost = async (url, body, headers) => {
    sent.push({ url, body, token: headers?.['X-POS-Token'] })
    const answer = answers[new URL(url).origin]
    if (!answer) throw new Error('unreachable')
    return answer
  }
  const parts = { db: openTestStore(), clock: handClock(), log: memoryLog(), dir: emptyFolder().dir }
  startDbKeyEscrowLoop({
    ...parts,
    key,
    dbSalt: 'ab'.repeat(16),
    appVersion: '2.0',
    post,
    token: () => till.token,
    bases: () => Object.keys(answers),
  })
  return { ...parts, till, sent }
}

test('the key is left with the first address that takes it, once for each token', async () => {
  const { clock, db, dir, log, sent, till } = escrow({
    'https://a.test': { status: 500, json: null },
    'https://b.test': { status: 200, json: { ok: false } },
    'https://c.test': { status: 200, json: { ok: true, pos_id: 'pos-7' } },
  })
  // The loop tries after 8 s and then every 60 s, so two attempts pass here, both ending at the
  // missing token.
  await clock.advance(120_000)
  expect(sent).toEqual([])

  till.token = 'T1'
  // Attempts come at 128, 188 and 248 s. The first asks all three addresses, as a 500 and an
  // answer without `ok: true` both count as refused; the other two find the mark and send nothing.
  await clock.advance(180_000)
  expect(sent.map(({ url }) => url)).toEqual([
    'https://a.test/api/pos/db-key',
    'https://b.test/api/pos/db-key',
    'https://c.test/api/pos/db-key',
  ])
  expect(sent[2]).toMatchObject({
    token: 'T1',
    body: {
      key_id: keyId,
      key: key.toString('base64'),
      db_salt: 'ab'.repeat(16),
      cipher: 'sqlcipher4',
      app_version: '2.0',
    },
  })
  expect(log.lines).toEqual([`[db-key] clé de la base déposée au séquestre (${keyId})`])
  expect(JSON.parse(fs.readFileSync(`${dir}/zoltpos-data.escrow.json`, 'utf8'))).toMatchObject({
    base: 'https://c.test',
    key_id: keyId,
    pos_id: 'pos-7',
  })
  // The mark holds the key id and a hash of the token: T2 doesn't match, and without a token the
  // key id is enough.
  expect([isEscrowed(db, keyId, 'T1'), isEscrowed(db, keyId, 'T2'), isEscrowed(db, keyId, null)]).toEqual([
    true,
    false,
    true,
  ])

  till.token = 'T2'
  await clock.advance(60_000)
  expect(sent.at(-1)?.token).toBe('T2')
})

test('a cloud that stays away is mentioned about once an hour', async () => {
  const { clock, log, sent, till } = escrow({})
  till.token = 'T1'
  // Makes 61 attempts, at 8 s and each minute after it; the 1st and the 60th failure are logged.
  await clock.advance(8000 + 60 * 60_000)
  expect(sent).toEqual([])
  expect(log.lines).toEqual([
    '[db-key] dépôt au séquestre en attente (réseau ou API)',
    '[db-key] dépôt au séquestre en attente (réseau ou API)',
  ])
})

test('a key is sent over HTTPS only, or to this machine while developing', () => {
  const candidates = [
    'https://A.test//',
    'http://a.test',
    'http://localhost:9000',
    'https://A.test',
    null,
    '',
  ]
  // Trailing slashes go before duplicates are removed, so both spellings of the HTTPS address
  // become one.
  expect(cloudBases(candidates, true)).toEqual(['https://A.test'])
  // After `localhost` only a port, a slash or the end may follow, so a longer host name that
  // starts with it is refused.
  expect(cloudBases([...candidates, 'http://localhost.evil.test'], false)).toEqual([
    'https://A.test',
    'http://localhost:9000',
  ])
})
