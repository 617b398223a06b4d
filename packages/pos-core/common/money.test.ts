/*
 * Pins how amounts become cents and coins, including binary products that fall just below a half,
 * and how unusable numbers are tamed before they reach a sum.
 */
import { expect, test } from 'vitest'
import { numberOf, r2, roundToCashStep } from './money'

// 1.005 * 100 is slightly under 100.5 in binary, so it gives 1. The last row must be plain 0, as
// toBe tells it from -0.
test.each([
  [0.125, 0.13],
  [-0.125, -0.12],
  [1.005, 1],
  [-1.005, -1],
  [0.285, 0.28],
  [1.255, 1.25],
  [2.675, 2.68],
  [-0.004, 0],
])('%d euros are %d in cents, a half going up', (amount, rounded) => {
  expect(r2(amount)).toBe(rounded)
})

// The amount becomes whole cents first: 12.475 is 1248, or 249.6 coins of 5, so 250 coins make
// 12.5. A step of one cent or less leaves even 12.474 as it is.
test.each([
  [12.47, 0.05, 12.45],
  [12.475, 0.05, 12.5],
  [12.48, 0.05, 12.5],
  [12.44, 0.1, 12.4],
  [12.5, 1, 13],
  [12.474, 0.01, 12.474],
  [12.474, 0, 12.474],
  [12.474, -1, 12.474],
  [12.474, undefined, 12.474],
])('%d paid with coins of %s is %d', (amount, step, rounded) => {
  expect(roundToCashStep(amount, step)).toBe(rounded)
})

test('what is no number counts as 0, and no number is large enough to spoil a sum', () => {
  expect([undefined, null, '', 'abc', {}, Number.NaN].map(numberOf)).toEqual([0, 0, 0, 0, 0, 0])
  expect(numberOf('2.5')).toBe(2.5)
  // Without the limit the product would be -Infinity; with it, it is -1e24.
  expect(numberOf(1e308) * numberOf(-1e308)).toBeGreaterThan(-1e100)
})
