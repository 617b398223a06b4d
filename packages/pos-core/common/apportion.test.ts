/*
 * Checks the two ways of sharing out whole cents: `allocateCents` has to hit its target exactly,
 * while `spreadCents` stops at the sum of the positive weights.
 */
import { expect, test } from 'vitest'
import { allocateCents, spreadCents } from './apportion'

// The refund is counted as a positive amount: 1000, 500 and 299 make 1799, and the missing cent
// goes to 1000.4, the larger of two equal rests, before the sign returns.
test.each([
  ['equal rests: the larger value first', [2.5, 1.5, 1], 5, [3, 1, 1]],
  ['equal rests and values: the earlier position first', [1.5, 1.5, 2], 5, [2, 1, 2]],
  ['rests that are equal on paper are equal here', [1.2, 10.2, 0.6], 12, [1, 10, 1]],
  ['a tie between 10.2 and 1.2 goes to the larger', [1.2, 10.2, 5], 17, [1, 11, 5]],
  ['too much: the smallest rest gives it back', [10.2, 10.9], 19, [9, 10]],
  ['more cents than lines go round', [1, 1], 5, [3, 2]],
  ['a refund mirrors a sale', [-1000.4, -500.4, -299.2], -1800, [-1001, -500, -299]],
  ['nothing to share', [0.5, 0.5, -1], 0, [1, 0, -1]],
  ['noise is no rest', [12.9999999997, 7.0000000003], 20, [13, 7]],
  ['nobody to share with', [], 7, []],
  ['a runaway target ends', [1, 1], 1e14, [5e13, 5e13]],
])('whole cents: %s', (_, weights, target, shares) => {
  expect(allocateCents(weights, target)).toEqual(shares)
})

// With a credit line, 10 over 100 and 200 gives 3 and 6; the missing cent goes to the larger rest,
// hence 7.
test.each([
  ['ties keep their order', [1, 1, 1], 2, [1, 1, 0]],
  ['in proportion', [500, 300, 200], 100, [50, 30, 20]],
  ['never more than a weight', [100, 50], 500, [100, 50]],
  ['nothing for a credit line', [100, -40, 0, 200], 10, [3, 0, 0, 7]],
  ['nothing to spread', [100, 50], 0, [0, 0]],
  ['nobody to bear it', [-5, 0], 10, [0, 0]],
])('spread: %s', (_, weights, amount, shares) => {
  expect(spreadCents(weights, amount)).toEqual(shares)
})
