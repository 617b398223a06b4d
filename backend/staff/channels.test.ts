/*
 * Drives the staff channels against a fresh test store, with a clock moved by hand, to pin down
 * whom a PIN lets in and how wrong ones are counted. Tests put people straight into the staff
 * table, log in through the channels and read pin_attempts to see what was counted. Waits run on
 * the till's clock, so a test must advance it after a wrong PIN, or the next one isn't looked at.
 */
import { createHash } from 'node:crypto'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import bcrypt from 'bcrypt'
import { beforeEach, expect, test } from 'vitest'
import { staffChannels } from './channels'

const PIN = '1234'
/**
 * Cost 4 is the lowest bcrypt takes, which keeps the many checks quick.
 */
const fromCloud = bcrypt.hashSync(PIN, 4)
const old = createHash('sha256').update(`${PIN}bistro-kv-pepr`).digest('hex')

let till = testTill(openTestStore())
let call = staffChannels(till)
beforeEach(() => {
  till = testTill(openTestStore())
  call = staffChannels(till)
})

function hire(id: string, fields: Record<string, string | number | null> = {}) {
  const { hash = fromCloud, role = 'cashier', code = '005', active = 1 } = fields
  till.db.write((tx) =>
    tx
      .prepare('INSERT INTO staff (id, name, pin_hash, role, cashier_code, active) VALUES (?, ?, ?, ?, ?, ?)')
      .run(id, id, hash, role, code, active),
  )
}
const login = (pin: unknown, code = '005') => call['db:staff:verify-code-pin'](code, pin as string)
const attempts = () => till.db.prepare('SELECT * FROM pin_attempts').all()

test('wrong PINs are slowed down and then locked; only a right one at an allowed moment forgives them', async () => {
  hire('ada')
  for (const seconds of [1, 2, 4, 8]) {
    expect(await login('0000')).toBeNull()
    // The wait doubles with each failure, and asking for '5' finds the count of the person whose
    // code is '005'.
    expect(call['db:staff:pin-lock']('5')).toEqual({ locked: false, wait: true, retry_after_s: seconds })
    await till.clock.advance(seconds * 1000)
  }
  // The fifth failure in a row locks for 300 seconds instead of waiting 16.
  expect(await login('0000')).toBeNull()
  expect(call['db:staff:pin-lock']({ staffId: 'ada' })).toEqual({
    locked: true,
    wait: false,
    retry_after_s: 300,
  })
  await till.clock.advance(300_000)
  expect(await login('0000')).toBeNull()
  // Once the lock has run out the count starts again at 1, so the next wait is one second.
  expect(attempts()).toMatchObject([{ key: 'staff:ada', failures: 1 }])
  await till.clock.advance(1000)
  expect(await login(PIN)).toMatchObject({ id: 'ada', is_supervisor: 0 })
  expect(attempts()).toEqual([])
})

test('a clock that was ahead locks nobody out once it is put right', async () => {
  hire('ada')
  const DAY = 24 * 3_600_000
  for (const failures of [1, 5]) {
    await till.clock.advance(365 * DAY)
    for (let tries = 0; tries < failures; tries++) {
      await login('0000')
      // 8 seconds is the longest wait before a lock, so each of up to five tries counts.
      await till.clock.advance(8000)
    }
    await login('0000')
    till.clock.putBack(365 * DAY)
    expect(await login(PIN)).toMatchObject({ id: 'ada' })
  }
})

test('during a wait the right PIN is not told from a wrong one, and neither counts', async () => {
  hire('ada')
  await login('0000')
  const before = attempts()
  // Side by side, as from two screens.
  expect(await Promise.all([login(PIN), login('0000'), login(PIN)])).toEqual([null, null, null])
  expect(attempts()).toEqual(before)
})

test('of many PINs tried at the same moment only the first is looked at', async () => {
  hire('ada')
  // The right PIN comes third and is refused as well: the answer must not show that it was right.
  const tried = await Promise.all(['0000', '0001', PIN, '0002'].map((pin) => login(pin)))
  expect(tried).toEqual([null, null, null, null])
  expect(attempts()).toMatchObject([{ failures: 1 }])
})

// Hashes that can't be checked must lead to null: a thrown error would fail the row, too.
test.each([
  ['a hash of the back office', fromCloud, true],
  ['the same from another library', fromCloud.replace('$2b$', '$2y$'), true],
  ['a hash made here', `L:${fromCloud}`, true],
  ['an old hash', old, true],
  ['no PIN yet', 'CLOUD_SYNC_NO_LOCAL_PIN_YET', false],
  ['a damaged hash', '$2b$10$short', false],
])('%s lets in: %s', async (_, hash, lets) => {
  hire('ada', { hash })
  expect((await login(PIN)) !== null).toBe(lets)
})

test('an old hash is replaced by the first login, and the next one checks the new hash', async () => {
  hire('ada', { hash: old })
  await login(PIN)
  const { pin_hash } = till.db.prepare<{ pin_hash: string }>('SELECT pin_hash FROM staff').get()!
  // The rewritten hash carries the prefix L:, like the row above for a hash made here.
  expect(pin_hash).toMatch(/^L:\$2b\$10\$/)
  expect(till.db.prepare('SELECT kind, staff_id FROM integrity_log').all()).toEqual([
    { kind: 'pin_rehashed', staff_id: 'ada' },
  ])
  expect(await login(PIN)).not.toBeNull()
})

// The number 1234 has the right digits but isn't text, so it is refused.
test.each([[1234], ['12345'], [''], [null]])('%j is no PIN and counts as a wrong one', async (pin) => {
  hire('ada')
  expect(await login(pin)).toBeNull()
  expect(attempts()).toHaveLength(1)
})

test('a code is found however many zeros were typed, but never in part or for who has left', async () => {
  hire('ada')
  hire('gone', { code: '007', active: 0 })
  expect(await call['db:staff:find-by-code'](' 5 ')).toMatchObject({ id: 'ada' })
  for (const code of ['0005', '7', '', '55']) expect(await call['db:staff:find-by-code'](code)).toBeNull()
  // Nobody active has the code 7, so the failure is kept under the typed code instead of a staff
  // id.
  expect(await login(PIN, '7')).toBeNull()
  expect(attempts()).toMatchObject([{ key: 'code:7' }])
})

test('a right PIN is not enough for what needs a supervisor', async () => {
  hire('ada')
  hire('bob', { code: '9', role: 'manager' })
  expect(await call['db:staff:verify-supervisor']('5', PIN)).toBeNull()
  expect(await call['db:staff:verify-supervisor']('9', PIN)).toEqual({ id: 'bob', name: 'bob' })
  expect((await call['db:staff:list']()).map(({ id, is_supervisor }) => [id, is_supervisor])).toEqual([
    ['ada', 0],
    ['bob', 1],
  ])
})
