/*
 * Checks the ways to charge a bill in parts: equal shares, a free amount, or chosen items. The
 * splitters turn order lines into receipt lines whose cents add up to the part, and `told`
 * shortens those to text for comparison. Credit lines run through many cases, because goods are
 * scaled around them. The last tests cover settling a rest and using up earlier payments.
 */
import { expect, test } from 'vitest'
import {
  isSettled,
  linesAt,
  linesTotal,
  perPersonShare,
  type SplittableLine,
  splitByAmount,
  splitByItems,
  splitRatioOf,
  takePayments,
} from './bill-split'
import { openLines } from './settled'

const line = (id: string, qty: number, unit_price: number): SplittableLine => ({
  id,
  product_name: id,
  qty,
  unit_price,
  vat_rate: 10,
})
const told = (lines: ReturnType<typeof splitByItems>) =>
  lines.map((part) => `${part.order_item_id} ${part.qty}×${part.unit_price}`)

test.each([
  ['the first of three', 100, 3, 0, 0, 33.33],
  ['the second', 100, 3, 33.33, 1, 33.33],
  ['the last pays the odd cent', 100, 3, 66.66, 2, 33.34],
  ['no cent is lost to binary numbers', 19.9, 2, 0, 0, 9.95],
  ['nobody counts as one', 10, 0, 0, 0, 10],
  ['already paid', 10, 2, 10, 1, 0],
])('equal parts: %s', (_, amount, persons, paid, partsPaid, share) => {
  expect(perPersonShare(amount, persons, paid, partsPaid)).toBe(share)
})

// Half of 13 halves every line, the credit too: 1000, 500 and -200 cents become 500, 250 and -100.
// With only credit lines there are no goods to scale, so the first line carries the whole amount.
test.each<[string, SplittableLine[], number, number | undefined, string[]]>([
  [
    'half of a bill with a credit line',
    [line('A', 1, 10), line('B', 1, 5), line('C', 1, -2)],
    6.5,
    13,
    ['A 1×5', 'B 1×2.5', 'C 1×-1'],
  ],
  ['cash rounding', [line('A', 1, 12.47)], 12.45, 12.47, ['A 1×12.45']],
  ['only credit lines', [line('A', 1, -5), line('B', 1, -3)], 4, undefined, ['A 1×4']],
  ['a share of nothing is left out', [line('A', 1, 10), line('B', 1, 0)], 5, undefined, ['A 1×5']],
  ['no amount', [line('A', 1, 10)], 0, 10, []],
])('by amount: %s', (_, lines, amount, total, parts) => {
  expect(told(splitByAmount(lines, amount, total))).toEqual(parts)
})

// One of three breads is settled, so 4 for bread and 6 for wine remain, which is exactly the 10
// charged.
test.each<[string, Record<string, number>, number, string[]]>([
  ['a line', { wine: 1 }, 6, ['bread 1×6']],
  ['a part of one', { bread: 1 }, 10, ['bread 1×4', 'wine 1×6']],
  ['everything, and then a price went up', { bread: 3, wine: 1 }, 2, ['bread 1×1', 'wine 1×1']],
])('what was settled before is on no later receipt: %s', (_, qty, amount, parts) => {
  const lines = [line('bread', 3, 2), line('wine', 1, 6)].map((each) => ({ ...each, id: each.product_name }))
  expect(told(splitByAmount(openLines(lines, { qty }), amount, amount))).toEqual(parts)
})

// 3 × 3.33 at 0.9 is 899 cents, or 299 + 300 + 300. An exact 9 is one cent away, which one chosen
// line allows; 9.5 is 51 cents away and is ignored.
test.each<[string, SplittableLine, number, number, number | undefined, string[]]>([
  ['an even price', line('A', 3, 3.33), 3, 1, undefined, ['A 3×3.33']],
  ['prices one cent apart', line('A', 3, 3.33), 3, 0.9, undefined, ['A 1×2.99', 'A 2×3']],
  ['the last part takes what is left', line('A', 3, 3.33), 3, 0.9, 9, ['A 3×3']],
  ['but never more than rounding explains', line('A', 3, 3.33), 3, 0.9, 9.5, ['A 1×2.99', 'A 2×3']],
  ['weighed goods', line('A', 0.75, 20), 0.75, 1, undefined, ['A 0.75×20']],
  ['a kilo price that misses the amount', line('A', 1.25, 8), 1.25, 1, 10.01, ['A 1.25×8.008']],
])('by items: %s', (_, sold, qty, ratio, exact, parts) => {
  const split = splitByItems([sold, line('B', 1, 7)], { A: qty }, ratio, exact)
  expect(told(split)).toEqual(parts)
})

// The goods must bring in 7 + 2 = 9 out of 10, hence 0.9. Without goods the ratio is 1, which
// avoids a division by zero.
test('the ratio leaves credit lines alone', () => {
  expect(splitRatioOf([line('A', 1, 10), line('B', 1, -2)], 7)).toBe(0.9)
  expect(splitRatioOf([line('B', 1, -2)], 7)).toBe(1)
})

// Bread is 771 cents and the note -693, together 78. To reach 80 the bread rises to 773, split as
// 257 + 258 + 258.
test('where coins round a part, its goods take the cents and credits keep their value', () => {
  const part = splitByItems([line('bread', 3, 2.57), line('note', 1, -6.93)], { bread: 3, note: 1 }, 1)
  expect(told(linesAt(part, 0.8))).toEqual(['bread 1×2.57', 'bread 2×2.58', 'note 1×-6.93'])
})

test('a rest below half a cent is settled', () => {
  expect([isSettled(10, 9.996), isSettled(10, 9.99)]).toEqual([true, false])
})

// The voucher line is cut at 6.50 and its rest of 9.50 loses `qty`, so the two vouchers are not
// counted again. The payment of 0 lands in neither list.
test('earlier payments are used in their order, vouchers are counted once', () => {
  const paid = [
    { media: 'gift_card', amount: 5 },
    { media: 'meal_voucher', amount: 16, qty: 2 },
    { media: 'cash', amount: 3 },
    { media: 'cash', amount: 0 },
  ]
  expect(takePayments(paid, 11.5)).toEqual({
    used: [
      { media: 'gift_card', amount: 5 },
      { media: 'meal_voucher', amount: 6.5, qty: 2 },
    ],
    left: [
      { media: 'meal_voucher', amount: 9.5 },
      { media: 'cash', amount: 3 },
    ],
  })
  expect(linesTotal([{ qty: 3, unit_price: 0.335 }])).toBe(1.01)
})
