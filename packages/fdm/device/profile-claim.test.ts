/*
 * Checks how a till takes on the profile that the back office assigns, how often it asks for one
 * by itself, and that tills sharing a POS id arrive at the same period id. A fake cloud supplies
 * the replies and records what was asked. Time moves only through the till's clock, so the waits
 * are exact.
 */
import { accepted, refused, type TestCloud, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { isMainPos, isTerminal, sharedPeriodId } from '../role'
import { autoClaimPosProfile, claimPosProfile } from './profile-claim'

const HOUR = 3_600_000
let cloud: TestCloud
const open = () => ({
  ...testTill(openTestStore(), { cloud }),
  app: { version: '1.0.0', packaged: true, clockProblem: () => null },
})
let till: ReturnType<typeof open>

beforeEach(() => {
  cloud = testCloud()
  till = open()
})

const profile = {
  id: 'p1',
  label: 'Bar',
  kind: 'terminal',
  pos_serial: 'CZLT001ABCDEFG',
  terminal_id: 'POS-2',
}
/**
 * The reply stays in force for later requests until another one is set.
 */
const assign = (more = {}) => {
  cloud.reply = () => accepted({ ok: true, status: 'assigned', profile: { ...profile, ...more } })
}

test('a till becomes what the back office says, but keeps the POS id that it has signed with', async () => {
  till.settings.set('fdm.posId', 'CZLT001OTHER01')
  till.settings.set('fdm.deviceId', 'old')
  till.settings.set('fdm.sce_locked', '1')
  assign()
  expect(await claimPosProfile(till, 'p1')).toMatchObject({ status: 'assigned' })
  // The till reports its own POS id and that it is locked, along with the profile it wants.
  expect(cloud.asked[0]?.body).toMatchObject({
    profile_id: 'p1',
    local: { posId: 'CZLT001OTHER01', locked: true },
  })
  // A function, so that each call reads the settings as they are then.
  const stored = () => ['posId', 'terminalId', 'deviceId'].map((name) => till.settings.get(`fdm.${name}`))
  // Locked: the POS id stays, the terminal id comes from the profile and the old device id is
  // emptied.
  expect(stored()).toEqual(['CZLT001OTHER01', 'POS-2', ''])
  expect(isTerminal(till.db)).toBe(true)

  till.settings.set('fdm.sce_locked', '0')
  assign({ kind: 'pos' })
  await claimPosProfile(till)
  // With the lock off, the POS id of the profile replaces the till's own.
  expect(stored()[0]).toBe('CZLT001ABCDEFG')
  // A cleared profile leaves the till its part, another POS id doesn't.
  till.settings.set('fdm.profile_id', '')
  expect(isMainPos(till.db)).toBe(true)
  till.settings.set('fdm.posId', 'CZLT001OTHER01')
  expect(isMainPos(till.db)).toBe(false)
})

test('it asks by itself once an hour, once a day where there are no profiles, and no more once it has one', async () => {
  // Moves the clock on, then gives the status of the attempt, or null if the till didn't ask.
  const asks = async (afterMs: number) => {
    await till.clock.advance(afterMs)
    return (await autoClaimPosProfile(till))?.status ?? null
  }
  cloud.reply = () => refused(500)
  expect(await asks(0)).toBe('error')
  // One millisecond short of the hour after a failure is still too early; the next step completes
  // it.
  expect(await asks(HOUR - 1)).toBeNull()
  cloud.reply = () => accepted({ ok: true, status: 'none' })
  expect(await asks(1)).toBe('disabled')
  // The answer none means a wait of a day: nothing after 23 hours, and the next request once the
  // 24th has passed.
  expect(await asks(23 * HOUR)).toBeNull()
  assign()
  expect(await asks(HOUR)).toBe('assigned')
  till.settings.set('fdm.profile_id', '')
  // The profile id is gone again, yet having been assigned once is enough to stop the asking, even
  // two days later.
  expect(await asks(48 * HOUR)).toBeNull()
})

test('all tills of a POS id find the same period', () => {
  // The space and the small letters must not matter, or tills with differently typed ids would
  // open separate periods.
  const id = sharedPeriodId(' czlt001abcdefg', '2027-01-04')
  // The id has the form of a version 4 UUID but is derived from its inputs, so the same POS id and
  // day give it again.
  expect(id).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  expect(id).toBe(sharedPeriodId('CZLT001ABCDEFG', '2027-01-04'))
  expect(id).not.toBe(sharedPeriodId('CZLT001ABCDEFG', '2027-01-05'))
})
