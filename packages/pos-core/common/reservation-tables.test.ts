/*
 * Checks when two reservations collide on a table, which one a table shows at a given minute, and
 * how tables and slots are ordered and grouped. The reservations are made by one helper, confirmed
 * and on table t5 without a duration, so the default of 90 minutes applies unless a case overrides
 * it.
 */
import { expect, test } from 'vitest'
import {
  compareTableLabels,
  currentReservationByTable,
  findTableConflict,
  groupSlotsByPeriod,
  type HeldTable,
} from './reservation-tables'

const booked = (id: string, slotTime: string, rest: Partial<HeldTable> = {}): HeldTable => ({
  id,
  slotTime,
  status: 'confirmed',
  assignedTableId: 't5',
  ...rest,
})

// The table is held from minute 1170 to 1260. 18:00 is 1080, so 91 minutes end at 1171 and
// overlap, while 90 end at 1170 and just touch.
test.each([
  ['20:45', {}, 'a'],
  ['21:00:00', {}, undefined],
  ['18:00', { diningDurationMinutes: 91 }, 'a'],
  ['18:00', { diningDurationMinutes: 90 }, undefined],
])('with a table taken at 19:30, one at %s (%o) meets %s', (time, length, met) => {
  // The cancelled one stands first and overlaps both 18:00 cases, so it would be found if its
  // status were ignored.
  const others = [booked('x', '19:00', { status: 'cancelled' }), booked('a', '19:30')]
  expect(findTableConflict(booked('b', time, length), 't5', others)?.id).toBe(met)
  expect(findTableConflict(booked('a', time, length), 't5', others)).toBeUndefined()
})

test('a table shows the next reservation once the one before is over, and whoever sits as long as they sit', () => {
  // Out of order on purpose of the check: the earliest must be found by time, not by position.
  const day = [
    booked('late', '21:30'),
    booked('early', '19:30'),
    booked('gone', '18:00', { status: 'no_show' }),
  ]
  const shown = (now?: number, list = day) => currentReservationByTable(list, now).get('t5')?.id
  // The early one ends at 1260: still shown at 1259, over at 1265.
  expect([shown(), shown(1259), shown(1265)]).toEqual(['early', 'early', 'late'])
  expect(shown(1265, [booked('early', '19:30', { status: 'seated' }), ...day.slice(0, 1)])).toBe('early')
})

test('tables stand in the order of their numbers, slots under their service', () => {
  // é and E compare as equal, so they keep the order they have here.
  const names = ['T10', 'é', 't2', 'E'].map((label) => ({ label }))
  expect(names.toSorted(compareTableLabels).map(({ label }) => label)).toEqual(['é', 'E', 't2', 'T10'])
  const slot = (servicePeriodId: string, slotTime: string) => ({
    servicePeriodId,
    servicePeriodName: 'S',
    slotTime,
  })
  const groups = groupSlotsByPeriod([slot('l', '12:00'), slot('d', '12:00'), slot('l', '12:30')])
  expect(groups.map(({ id, slots }) => [id, slots.length])).toEqual([
    ['l', 2],
    ['d', 1],
  ])
})
