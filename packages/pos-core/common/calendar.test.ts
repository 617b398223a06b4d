/*
 * Checks that dates and times from forms are read strictly, laid out in weeks, moved by months,
 * compared with bounds and shown to a reader. Most cases sit on an edge: leap days, the last
 * minute of a day, the turn of a year.
 */
import { expect, test } from 'vitest'
import { addMonths, formatYmdLocal, monthGrid, parseHm, parseYmd, ymdInRange } from './calendar'

test.each([
  ['2025-02-29', null],
  ['2024-02-29T10:00', { y: 2024, m: 2, d: 29 }],
  ['2023-13-01', null],
  ['24-2-9', null],
])('the date "%s" is read as %j', (text, date) => {
  expect(parseYmd(text)).toEqual(date)
})

test('a time needs an hour and a minute of a day', () => {
  expect(['9:05', '23:59', '24:00', '9:60', '9'].map(parseHm)).toEqual([
    { h: 9, min: 5 },
    { h: 23, min: 59 },
    null,
    null,
    null,
  ])
})

test('a month has as many weeks as it needs, Monday first', () => {
  // February 2021 starts on a Monday and has 28 days, so 4 rows do; June 2025 and September 2024
  // start on a Sunday, and 6 blanks + 30 days need 6.
  expect([monthGrid(2021, 2), monthGrid(2025, 6), monthGrid(2024, 9)].map((weeks) => weeks.length)).toEqual([
    4, 6, 6,
  ])
  expect(monthGrid(2024, 9)[0]).toEqual([null, null, null, null, null, null, 1])
  expect(monthGrid(2025, 6)[5]).toEqual([30, null, null, null, null, null, null])
})

test('months go across years', () => {
  expect(addMonths(2024, 1, -1)).toEqual({ y: 2023, m: 12 })
  expect(addMonths(2024, 12, 13)).toEqual({ y: 2026, m: 1 })
})

test('bounds count by their date', () => {
  expect(ymdInRange('2024-06-30', null, '2024-06-30 23:59')).toBe(true)
  expect(ymdInRange('2024-07-01', '', '2024-06-30 23:59')).toBe(false)
  expect(ymdInRange('2024-06-29', '2024-06-30')).toBe(false)
})

test('a date is shown in the reader’s order', () => {
  expect(formatYmdLocal('2024-07-05', 'it')).toBe('05/07/2024')
  // Intl throws on a malformed language tag, which leads to the fixed day/month/year form.
  expect(formatYmdLocal('2024-07-05', 'not a locale')).toBe('05/07/2024')
  expect(formatYmdLocal('2024-02-30', 'it')).toBe('')
})
