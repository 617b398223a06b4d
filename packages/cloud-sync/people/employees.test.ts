/*
 * Runs the staff sync against a scripted back office and a real test store. The first test follows
 * one list of staff through refused, empty and usable answers; the second holds the refresh open
 * for ever and moves the till's clock instead.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud } from '../line/testing'
import { ensureEmployeesFresh, syncEmployees } from './employees'

test('who is no longer listed can not sign in, but whoever was made on the till stays', async () => {
  const cloud = testCloud()
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) => {
    const add = tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES (?, ?, ?, 'cashier')")
    add.run('left', 'Left', '$2b$10$x')
    add.run('local', 'Local', 'L:$2b$10$x')
    add.run('known', 'Known', '$2b$10$x')
  })
  const staff = () => till.db.prepare('SELECT id, active, pin_hash FROM staff ORDER BY id').all()
  const before = staff()

  // None of these may lock anybody out: the first two end before a write, the last has no staff to
  // compare with.
  for (const answer of [
    refused(500),
    accepted({ ok: false, employees: [] }),
    accepted({ ok: true, employees: [] }),
  ]) {
    cloud.reply = () => answer
    await syncEmployees(till)
    expect(staff()).toEqual(before)
  }
  // `known` comes without a hash, so the placeholder replaces the old one; `local` stays because
  // its hash starts with `L:`, not `$2`.
  cloud.reply = () =>
    accepted({ ok: true, employees: [{ id: 'known', name: 'Known' }], supervisor_actions: ['refund'] })
  expect(await syncEmployees(till)).toBe(true)
  expect(staff()).toEqual([
    { id: 'known', active: 1, pin_hash: 'CLOUD_SYNC_NO_LOCAL_PIN_YET' },
    { id: 'left', active: 0, pin_hash: '$2b$10$x' },
    { id: 'local', active: 1, pin_hash: 'L:$2b$10$x' },
  ])
  expect(till.settings.json('supervisor.actions')).toEqual(['refund'])
})

test('a dead line keeps nobody waiting who is known here', async () => {
  // This promise never settles, so only the time limit can end the wait.
  const cloud = { ...testCloud(), throttled: () => new Promise<boolean>(() => {}) }
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) =>
    tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('s', 'Sara', '', 'cashier')").run(),
  )
  const asked = ensureEmployeesFresh(till)
  await till.clock.advance(3000)
  expect(await asked).toBe(true)
})
