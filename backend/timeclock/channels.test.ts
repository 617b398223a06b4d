/*
 * Drives the time clock through its channel table, and in places through the services behind it,
 * against a test till whose clock moves only when a test moves it. `start` builds a fresh till and
 * the table bound to it, and puts both in shared variables that the helpers read at the time of
 * each call. A test that needs a fiscal module or a back office calls `start` again with those
 * doors, so it must do that before it writes rows. Answers are checked first, then the stored
 * periods or the list of signatures.
 */
import { accepted, refused, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { clockIn } from '@zoltpos/pos-services/timeclock/clock'
import { remoteClock } from '@zoltpos/pos-services/timeclock/remote'
import { fdmCatchUpWork } from '@zoltpos/pos-services/timeclock/work-events'
import type { CloudRequest } from '@zoltpos/till/cloud'
import { type FdmWorkEvent, noFiscalDevices } from '@zoltpos/till/fiscal'
import { testTill } from '@zoltpos/till/testing'
import type { Till } from '@zoltpos/till/till'
import bcrypt from 'bcrypt'
import { beforeEach, expect, test } from 'vitest'
import { timeclockChannels } from './channels'

const PIN = '1234'
/**
 * Cost 4 is the lowest that bcrypt takes, which keeps the many PIN checks quick.
 */
const HASH = bcrypt.hashSync(PIN, 4)
const MINUTE = 60_000

let till = testTill(openTestStore())
let call = timeclockChannels(till)

/**
 * The table holds on to the till it was made with, so both are replaced together. Ada and Bob get
 * the same PIN, so a different answer for one of them comes from their state and not from the PIN.
 */
function start(doors: Partial<Till> = {}) {
  till = testTill(openTestStore(), doors)
  call = timeclockChannels(till)
  for (const id of ['ada', 'bob'])
    run("INSERT INTO staff (id, name, pin_hash, role) VALUES (?, ?, ?, 'waiter')", id, id, HASH)
}
beforeEach(() => start())

const run = (sql: string, ...values: (string | number | null)[]) =>
  till.db.write((tx) => tx.prepare(sql).run(...values))
/**
 * In the order of insertion, because the expectations match rows by position.
 */
const periods = () => till.db.prepare('SELECT * FROM time_clock ORDER BY rowid').all()

/** The Belgian module: signs and remembers what, unless the test says otherwise. */
function module() {
  const signed: string[] = []
  const door = {
    signed,
    refuse: false,
    // Runs while a signature is under way, before it is refused or recorded; tests use it to let
    // something else happen in between.
    meanwhile: async () => {},
    async signWork(staffId: string, kind: 'IN' | 'OUT'): Promise<FdmWorkEvent> {
      await door.meanwhile()
      if (door.refuse) throw new FdmError('FDM plein', { code: 'BUFFER_FULL' })
      // Recorded only after the refusal check, so a refused signature leaves no entry. The
      // counters below follow the list's length: the first signature is `event-1`.
      signed.push(`${staffId} ${kind}`)
      return {
        eventId: `event-${signed.length}`,
        simulated: false,
        result: {
          fdmRef: { fdmId: 'F', fdmDateTime: 'T', eventCounter: signed.length, totalCounter: 9 },
          eventOperation: `WORK_${kind}`,
        },
      }
    },
  }
  return door
}
/**
 * `signWork` is handed over without its object, which works because it reads `door` and not
 * `this`. A test can therefore still change `refuse` or `meanwhile` after `start`.
 */
const belgium = (door: ReturnType<typeof module>): Partial<Till> => ({
  fiscal: { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, signWork: door.signWork } },
})

test('a day of work, clocked with the PIN', async () => {
  // Here the PIN travels inside the notes object; the other tests pass it as the third argument.
  expect(await call['timeclock:clock-in']('ada', { notes: 'early', pin: PIN })).toEqual({
    ok: true,
    id: expect.any(String),
  })
  expect(call['timeclock:current']('ada')).toMatchObject({ notes: 'early', clock_in: '2027-01-04 09:00:00' })
  await till.clock.advance(90 * MINUTE)
  expect(await call['timeclock:clock-out']('ada', PIN)).toEqual({ ok: true })
  expect(call['timeclock:current']('ada')).toBeNull()
  expect(periods()).toMatchObject([{ clock_out: '2027-01-04 10:30:00', fdm_out_signed: 1, push_rev: 1 }])
  // 90 minutes are 5400 seconds. Bob did not work, yet he is listed, with null and not 0 seconds.
  expect(call['timeclock:summary']('today')).toMatchObject([
    { staff_id: 'ada', sessions: 1, seconds: 5400 },
    { staff_id: 'bob', sessions: 0, seconds: null },
  ])
  expect(call['timeclock:list']({ staffId: 'bob' })).toEqual([])
  // Both bounds include their day: from and to the same date still finds that day's shift.
  expect(call['timeclock:list']({ from: '2027-01-04', to: '2027-01-04' })).toMatchObject([
    { staff_name: 'ada' },
  ])
  expect(call['timeclock:list']({ from: '2027-01-05' })).toEqual([])
})

test('who is struck off the staff list at work ends that, once, and begins no more', async () => {
  const door = module()
  start(belgium(door))
  await call['timeclock:clock-in']('ada', null, PIN)
  // From here Ada's PIN is good only for ending the period that is open. Once that is closed she
  // gets `bad_pin`, whereas Bob, who is still on the list, gets `not_clocked_in`.
  run("UPDATE staff SET active = 0 WHERE id = 'ada'")
  expect(call['timeclock:summary']('today')).toMatchObject([{ staff_id: 'ada' }, { staff_id: 'bob' }])
  expect(await call['timeclock:clock-in']('ada', null, PIN)).toEqual({ ok: false, reason: 'bad_pin' })
  await till.clock.advance(MINUTE)
  expect(await call['timeclock:clock-out']('ada', PIN)).toMatchObject({ ok: true })
  expect(await call['timeclock:clock-out']('ada', PIN)).toEqual({ ok: false, reason: 'bad_pin' })
  expect(await call['timeclock:clock-out']('bob', PIN)).toEqual({ ok: false, reason: 'not_clocked_in' })
  expect(door.signed).toEqual(['ada IN', 'ada OUT'])
})

test('no shift ends before it began, though the clock was put back meanwhile', async () => {
  await call['timeclock:clock-in']('ada', null, PIN)
  // The clock now says 06:00 for a shift that began at 09:00. The plain difference would be minus
  // three hours, so the summary shows 0 and the end is set to the start.
  till.clock.putBack(3 * 60 * MINUTE)
  expect(call['timeclock:summary']('today')).toMatchObject([{ staff_id: 'ada', seconds: 0 }, {}])
  expect(await call['timeclock:clock-out']('ada', PIN)).toEqual({ ok: true })
  expect(periods()).toMatchObject([{ clock_out: '2027-01-04 09:00:00', break_minutes: 0 }])
})

test('a wrong PIN counts, a missing one does not, and the fifth locks', async () => {
  expect(await call['timeclock:clock-in']('ada', null, '')).toEqual({ ok: false, reason: 'pin_required' })
  expect(await call['timeclock:clock-in']('ada', null, '0000')).toEqual({ ok: false, reason: 'bad_pin' })
  // Even the right PIN has to wait after a wrong one, and this attempt does not count as a
  // failure.
  expect(await call['timeclock:clock-in']('ada', null, PIN)).toEqual({
    ok: false,
    reason: 'pin_wait',
    retry_after_s: 1,
  })
  // Failures two to four, each 8 seconds after the last so that the wait is over. They are made at
  // clock-out while the first was at clock-in, so both share one count.
  for (let i = 0; i < 3; i++) {
    await till.clock.advance(8000)
    await call['timeclock:clock-out']('ada', '0000')
  }
  await till.clock.advance(8000)
  expect(await call['timeclock:clock-out']('ada', { pin: '0000' })).toEqual({
    ok: false,
    reason: 'pin_locked',
    retry_after_s: 300,
  })
})

test('in Belgium work begins and ends with a signature, and a refusal leaves everything as it was', async () => {
  const door = module()
  start(belgium(door))
  expect(await call['timeclock:clock-in']('ada', null, PIN)).toMatchObject({
    ok: true,
    fdm: { event_id: 'event-1', operation: 'WORK_IN', event_counter: 1 },
  })
  door.refuse = true
  const refusal = { ok: false, fiscal_error: true, code: 'BUFFER_FULL' }
  // The refused signature must leave Ada's period open and, below, must not leave Bob with a new
  // one.
  expect(await call['timeclock:clock-out']('ada', PIN)).toMatchObject(refusal)
  expect(call['timeclock:current']('ada')).not.toBeNull()
  expect(await call['timeclock:clock-in']('bob', null, PIN)).toMatchObject(refusal)
  expect(call['timeclock:current']('bob')).toBeNull()
})

test('what was never signed is signed once, in order, however many ask at the same time', async () => {
  const door = module()
  start(belgium(door))
  const add =
    'INSERT INTO time_clock (id, staff_id, clock_in, clock_out, fdm_in_signed, fdm_out_signed) VALUES (?,?,?,?,?,?)'
  // The later shift is inserted first, so the order of signing has to come from the times and not
  // from the rows. The early one lacks only its end.
  run(add, 'late', 'ada', '2027-01-03 09:00:00', null, 0, 0)
  run(add, 'early', 'ada', '2027-01-02 09:00:00', '2027-01-02 17:00:00', 1, 0)
  // It ends while its start is being signed.
  door.meanwhile = async () => {
    // One signature in the list means that the second, the start of `late`, is under way. The
    // catch-up has to notice the end that is written now, though it was null when the work began.
    if (door.signed.length === 1)
      run("UPDATE time_clock SET clock_out = '2027-01-03 17:00:00' WHERE id = 'late'")
  }
  // Two runs at once must share the work: three signatures are missing, and three are made, not
  // six.
  await Promise.all([fdmCatchUpWork(till, 'ada'), fdmCatchUpWork(till, 'ada')])
  expect(door.signed).toEqual(['ada OUT', 'ada IN', 'ada OUT'])
  await fdmCatchUpWork(till, 'ada')
  expect(door.signed).toHaveLength(3)
})

test('a catch-up keeps its hands off a member who is clocking in', async () => {
  const door = module()
  start(belgium(door))
  run("INSERT INTO time_clock (id, staff_id, fdm_in_signed) VALUES ('a', 'ada', 0)")
  door.meanwhile = async () => {
    // Disarmed first, so that a signature made by the nested catch-up would not start yet another.
    // That catch-up must also return without waiting for the clock-in, which is itself waiting for
    // this hook.
    door.meanwhile = async () => {}
    await fdmCatchUpWork(till, 'ada')
  }
  await clockIn(till, 'ada')
  expect(door.signed).toEqual(['ada IN'])
})

/** A back office with a staff-shift service that keeps Ada's clock. */
function service() {
  const entry = { id: 's1', pos_employee_id: 'ada', clock_in_at: '2027-01-04 08:00:00', origin: 'zolttydle' }
  const state = {
    require_clock: true,
    linked_staff: ['ada'],
    entries: [] as object[],
    remote_ok: true,
    conflict: false,
  }
  // Answers with the same `state` object that the test holds, so a change to it shows in the next
  // reply. A start or a break replaces the entries; other requests to this service leave them as
  // they are.
  const cloud = testCloud(({ path, method, body }: CloudRequest) => {
    if (!path.startsWith('/api/pos/zolttydle')) return accepted()
    const action = method === 'POST' ? (body as { action: string }).action : null
    if (action === 'start') state.entries = [entry]
    if (action === 'break_start') state.entries = [{ ...entry, on_break_since: '2027-01-04 09:00:00' }]
    return accepted(state)
  })
  return { cloud, state, entry }
}

test('the staff-shift service keeps the clock of who is linked, and blocks selling outside it', async () => {
  const { cloud } = service()
  start({ cloud })
  // Asking for the state is what tells the till that Ada is linked. Bob is not in the list, so the
  // gate leaves him alone although clocking is compulsory.
  expect(await call['timeclock:state']('ada')).toMatchObject({ blocked: true, open: null, synced: true })
  expect(call['timeclock:gate']('bob')).toEqual({ blocked: false, on_break: false })
  expect(await call['timeclock:clock-in']('ada', null, PIN)).toEqual({ ok: true })
  // The stored period carries the service's id, which lets later answers be matched to it.
  expect(periods()).toMatchObject([{ id: 's1', external_source: 'zolttydle', fdm_in_signed: 1 }])
  expect(call['timeclock:gate']('ada').blocked).toBe(false)
  expect(await call['timeclock:break']('ada', 'start', PIN)).toEqual({ ok: true })
  expect(call['timeclock:gate']('ada')).toEqual({ blocked: true, on_break: true })
  expect(await call['timeclock:break']('bob', 'start', PIN)).toEqual({ ok: false, reason: 'not_linked' })
})

test('without the service the till keeps breaks itself, to the nearest minute', async () => {
  const { cloud } = service()
  start({ cloud })
  // Lets the till learn that Ada is linked while the service can still be reached.
  await call['timeclock:state']('ada')
  await call['timeclock:clock-in']('ada', null, PIN)
  cloud.reply = () => unreachable
  await call['timeclock:break']('ada', 'start', PIN)
  expect(call['timeclock:gate']('ada').on_break).toBe(true)
  await till.clock.advance(14 * MINUTE + 40_000)
  await call['timeclock:break']('ada', 'end', PIN)
  // 14 minutes and 40 seconds round to 15. The empty `cloud_pushed_at` shows that the service has
  // yet to hear of it.
  expect(periods()).toMatchObject([{ break_minutes: 15, on_break_since: null, cloud_pushed_at: null }])
})

test('work ends once, also while the shift service is away', async () => {
  const door = module()
  const { cloud } = service()
  start({ ...belgium(door), cloud })
  await call['timeclock:state']('ada')
  await call['timeclock:clock-in']('ada', null, PIN)
  cloud.reply = () => unreachable
  expect(await call['timeclock:clock-out']('ada', PIN)).toMatchObject({ ok: true })
  // However much time passes without the service, the ended period stays ended and no second `OUT`
  // is signed.
  await till.clock.advance(20 * MINUTE)
  expect(await call['timeclock:clock-out']('ada', PIN)).toEqual({ ok: false, reason: 'not_clocked_in' })
  expect(door.signed).toEqual(['ada IN', 'ada OUT'])
})

test('a period that another service opened is ended there', async () => {
  run("INSERT INTO time_clock (id, staff_id, external_source) VALUES ('a', 'ada', 'zolttydle')")
  const elsewhere = { ok: false, reason: 'open_elsewhere', source: 'zolttydle' }
  expect(await call['timeclock:clock-in']('ada', null, PIN)).toEqual(elsewhere)
  expect(await call['timeclock:clock-out']('ada', PIN)).toEqual(elsewhere)
})

test('the gate asks the service at most every 30 s', async () => {
  const { cloud } = service()
  start({ cloud })
  await call['timeclock:state']('ada')
  // Empties the record in place, so that only the gate's own requests are counted. The state
  // request just before does not use up the gate's 30 seconds.
  cloud.asked.length = 0
  call['timeclock:gate']('ada')
  call['timeclock:gate']('ada')
  expect(cloud.asked).toHaveLength(1)
  await till.clock.advance(30_001)
  call['timeclock:gate']('ada')
  expect(cloud.asked).toHaveLength(2)
})

test('a new till hears who has to clock in as soon as somebody is about to sell', async () => {
  const { cloud } = service()
  start({ cloud })
  cloud.reply = () => accepted({ require_clock: true, linked_staff: [] })
  call['timeclock:gate']('ada')
  await till.clock.advance(30_001)
  expect(call['timeclock:gate']('ada').blocked).toBe(false)
  // The owner links her only now, and later makes it compulsory.
  for (const require_clock of [false, true]) {
    cloud.reply = () => accepted({ require_clock, linked_staff: ['ada'] })
    await till.clock.advance(30_001)
    // This call answers from what the till already knows and sends the request. Advancing by 0
    // lets the reply arrive, and the next call shows its effect.
    call['timeclock:gate']('ada')
    await till.clock.advance(0)
    expect(call['timeclock:gate']('ada').blocked).toBe(require_clock)
  }
  cloud.asked.length = 0
  call['timeclock:gate']('bob')
  expect(cloud.asked).toEqual([])
})

test('a period that ends while it is being pushed is pushed again, and no answer reopens it', async () => {
  const { cloud, entry, state } = service()
  start({ cloud })
  // The reply does what a clock-out does to the row: it raises `push_rev` and clears
  // `cloud_pushed_at`. When the push returns it must see the changed revision and not mark the row
  // as sent, or the end would never travel.
  cloud.reply = () => {
    // The clock-out comes while the clock-in travels.
    run(
      "UPDATE time_clock SET clock_out = '2027-01-04 09:00:00', push_rev = push_rev + 1, cloud_pushed_at = NULL",
    )
    return accepted()
  }
  await call['timeclock:clock-in']('ada', null, PIN)
  await till.clock.advance(0)
  expect(periods()).toMatchObject([{ cloud_pushed_at: null }])
  const id = String(periods()[0]?.id)
  // The service still lists this very period as open, under the till's own id; the end recorded
  // here has to win.
  state.entries = [{ ...entry, id }]
  cloud.reply = () => accepted(state)
  await call['timeclock:state']('ada')
  expect(call['timeclock:current']('ada')).toBeNull()
})

test('a phone may clock in only where the fiscal module signs for real', async () => {
  const door = module()
  start({ ...belgium(door), cloud: testCloud(() => refused(500)) })
  // The refusals come in a fixed order: first the employee, then whether the module is active,
  // then training, and only then whether somebody is clocked in.
  expect(await remoteClock(till, 'nobody', 'start')).toEqual({ ok: false, reason: 'unknown_employee' })
  expect(await remoteClock(till, 'ada', 'start')).toEqual({ ok: false, reason: 'fdm_inactive' })
  till.settings.set('fdm.sce_enabled', true)
  till.settings.set('fdm.training', true)
  expect(await remoteClock(till, 'ada', 'start')).toEqual({ ok: false, reason: 'fdm_training' })
  till.settings.set('fdm.training', false)
  expect(await remoteClock(till, 'ada', 'stop')).toEqual({ ok: false, reason: 'not_clocked_in' })
  // Both requests start before either is done, yet only the first may open a period and be signed.
  const twice = await Promise.all([remoteClock(till, 'ada', 'start'), remoteClock(till, 'ada', 'start')])
  expect(twice).toMatchObject([{ ok: true }, { ok: false, reason: 'already_clocked_in' }])
  // Struck off the list at work, she can still end it.
  run("UPDATE staff SET active = 0 WHERE id = 'ada'")
  expect(await remoteClock(till, 'ada', 'stop')).toMatchObject({ ok: true })
  expect(await remoteClock(till, 'ada', 'start')).toEqual({ ok: false, reason: 'unknown_employee' })
  expect(door.signed).toEqual(['ada IN', 'ada OUT'])
})
