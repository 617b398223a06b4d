import type { Reservation } from '@zoltpos/cloud-sync/shop/booking'
import { beforeEach, expect, test, vi } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useDialogStore } from '../state/dialogs'
import { createNewReservation } from './new-reservation'
import {
  assignTable,
  coversOf,
  loadReservations,
  openReservations,
  shiftIsoDate,
  showDate,
  tableChoices,
  useReservationsStore,
} from './reservations'

beforeEach(async () => {
  shell.reset()
  await translator.changeLanguage('en')
})

const booked = (id: string, rest: Partial<Reservation>): Reservation => ({
  id,
  slotTime: '19:00',
  status: 'confirmed',
  partySize: 4,
  guest: { fullName: 'Ada' },
  assignedTableId: null,
  ...rest,
})

test("a late answer for yesterday doesn't show under today", async () => {
  const answers: Record<string, (day: object) => void> = {}
  shell.answers['zoltbook:sync'] = (date: string) => new Promise((done) => (answers[date] = done))
  const leave = openReservations()
  const first = useReservationsStore.getState().date
  const next = shiftIsoDate(first, 1)
  showDate(next)
  const day = (id: string) => ({ ok: true, tables: [], reservations: [booked(id, {})] })
  answers[next]!(day('next'))
  await vi.waitFor(() => expect(useReservationsStore.getState().all).toHaveLength(1))
  answers[first]!(day('first'))
  await new Promise((done) => setTimeout(done))
  expect(useReservationsStore.getState().all[0]?.id).toBe('next')
  leave()
})

test.each([
  ['is away', () => null],
  ['hangs', () => Promise.reject(new Error('timeout'))],
  [
    'leaves the reservations out',
    () => ({ ok: true, tables: [{ id: 'a', label: '4' }], reservations_ok: false }),
  ],
])(
  'while the booking service %s, what is known stays, also for whoever comes back to the page',
  async (_, away) => {
    const { getState } = useReservationsStore
    shell.answers['zoltbook:sync'] = () => ({
      ok: true,
      tables: [{ id: 'a', label: '4' }],
      reservations: [booked('x', {})],
    })
    const leave = openReservations()
    await vi.waitFor(() => expect(getState()).toMatchObject({ all: [{ id: 'x' }], error: null }))
    shell.answers['zoltbook:sync'] = away
    const isKept = async () => {
      await vi.waitFor(() => expect(getState()).toMatchObject({ loading: false, error: expect.any(String) }))
      expect(getState()).toMatchObject({ all: [{ id: 'x' }], tables: [{ id: 'a' }] })
    }
    await loadReservations()
    await isKept()
    leave()
    const leaveAgain = openReservations()
    await isKept()
    leaveAgain()
  },
)

test('a page that was left open overnight moves on to today; a day that somebody looks up stays', async () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 8, 23, 59, 30) })
  const shown = () => useReservationsStore.getState().date
  const leave = openReservations()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(shown()).toBe('2027-01-09')
  showDate('2027-01-02')
  await vi.advanceTimersByTimeAsync(120_000)
  expect(shown()).toBe('2027-01-02')
  leave()
  vi.useRealTimers()
})

test('a table says what speaks against it, and only a taken one is locked', () => {
  const tables = ['a', 'b', 'c'].map((id) => ({
    id,
    label: id,
    seats: id === 'b' ? 2 : 4,
    status: 'available',
  }))
  const all = [
    booked('x', { assignedTableId: 'a' }),
    booked('gone', { assignedTableId: 'b', status: 'cancelled' }),
  ]
  const choices = tableChoices(booked('y', { slotTime: '20:00' }), tables as never, all)
  expect(choices.map(({ text, locked }) => [text, locked])).toEqual([
    ['a · 4p — taken at 19:00 (Ada)', true],
    ['b · 2p — too small', false],
    ['c · 4p', false],
  ])
  expect(coversOf([...all, booked('w', { status: 'waitlist' })])).toBe(4)
})

test.each(['network_error', 'http_504', 'http_409'])(
  'after %s the same booking goes out again under its key; another one gets its own',
  async (unclear) => {
    const slot = { servicePeriodId: 'dinner', slotTime: '19:30', available: true }
    let reason = unclear
    shell.answers['zoltbook:availability'] = () => ({ ok: true, slots: [slot] })
    shell.answers['zoltbook:create-reservation'] = () => ({ ok: false, reason })
    const booking = createNewReservation('2027-01-04', () => {})
    await booking.loadSlots()
    booking.choose(slot)
    booking.write({ name: 'Ada' })
    await booking.submit()
    // Whoever closed the form writes it once more.
    const again = createNewReservation('2027-01-04', () => {})
    await again.loadSlots()
    again.choose(slot)
    again.write({ name: 'Ada' })
    await again.submit()
    booking.write({ notes: 'window' })
    reason = 'bad_email'
    await booking.submit()
    await booking.submit()
    const keys = shell.called('zoltbook:create-reservation').map(([, key]) => key)
    expect(keys[1]).toBe(keys[0])
    expect(new Set(keys).size).toBe(3)
    expect(booking.store.getState().error).toBe('reservations.err_email')
  },
)

test('a second reservation gets its table while the first is being saved', async () => {
  const answers: (() => void)[] = []
  shell.answers['zoltbook:assign-table'] = () => new Promise((done) => answers.push(() => done({ ok: true })))
  const first = assignTable(booked('a', {}), 't1')
  const second = assignTable(booked('b', {}), 't2')
  void assignTable(booked('a', {}), 't3')
  expect(shell.called('zoltbook:assign-table')).toEqual([
    ['t1', 'a'],
    ['t2', 'b'],
  ])
  expect(useReservationsStore.getState().busy).toEqual(['a', 'b'])
  for (const answer of answers) answer()
  await Promise.all([first, second])
  expect(useReservationsStore.getState().busy).toEqual([])
})

test.each([
  ['http_503', 'Assignment failed (503)'],
  ['network_error', 'Assignment failed'],
  ['table_taken', 'This table is already taken at that time. Choose another one.'],
])('a table that is refused with %s says it in words', async (reason, text) => {
  shell.answers['zoltbook:assign-table'] = () => ({ ok: false, reason })
  void assignTable(booked('a', {}), 't1')
  await vi.waitFor(() => expect(useDialogStore.getState().dialog).toMatchObject({ message: text }))
})
