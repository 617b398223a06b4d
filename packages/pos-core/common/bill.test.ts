/*
 * Checks how a bill is priced, from the discount of one line to the amount due. `computeBill`
 * takes its deductions in a fixed order, each limited by what the one before left over. The later
 * tests go the other way: they spread a charged total back over the lines with `effectiveWeights`
 * and `lineDiscountCents`, where credit lines must keep their value.
 */
import { expect, test } from 'vitest'
import { computeBill, effectiveWeights, lineNet, orderDiscountOf, type PricedLine } from './bill'
import { lineDiscountCents } from './line-discounts'

const credit = { qty: 1, unit_price: -1 }
const lines: PricedLine[] = [
  { qty: 2, unit_price: 5, discount_type: 'percent', discount_value: 10 },
  { qty: 1, unit_price: 3 },
  credit,
]

// `lineNet` does not round, so 9.99 less 10% stays 8.991; that is why the result is compared with
// `toBeCloseTo`.
test.each<[string, PricedLine, number]>([
  ['percent', { qty: 3, unit_price: 3.33, discount_type: 'percent', discount_value: 10 }, 8.991],
  ['more than everything', { qty: 1, unit_price: 8, discount_type: 'percent', discount_value: 150 }, 0],
  ['an amount off the whole line', { qty: 2, unit_price: 5, discount_type: 'fixed', discount_value: 1 }, 9],
  ['an amount above the line', { qty: 1, unit_price: 5, discount_value: 7 }, 0],
  ['no type is an amount', { qty: 2, unit_price: 5, discount_value: 5 }, 5],
  ['a credit line takes none', { ...credit, discount_type: 'percent', discount_value: 50 }, -1],
  ['a negative discount is none', { qty: 1, unit_price: 5, discount_value: -2 }, 5],
  ['half a record', { qty: null, unit_price: 5 }, 0],
])('line discount: %s', (_, line, net) => {
  expect(lineNet(line)).toBeCloseTo(net, 10)
})

// The goods are 9 + 3 = 12, so 10% is 1.20 and not 1.10: the credit of 1 does not lower the
// discount. Then 11 - 1.2 - 0.5 - 2 = 7.3.
test('the order discount is taken on the goods, then promotions, then what was prepaid', () => {
  const order = { discount_type: 'percent', discount_value: 10, prepaid_total: 2 }
  expect(computeBill(lines, order, 0.5)).toEqual({
    gross: 12,
    afterLine: 11,
    goods: 12,
    credits: -1,
    lineDiscount: 1,
    orderDiscount: 1.2,
    promo: 0.5,
    net: 9.3,
    prepaid: 2,
    total: 7.3,
    paid: 0,
    due: 7.3,
  })
})

// A discount of 20 stops at the goods, 12. With the credit that leaves -1, so promotion and
// prepaid take nothing and the total stops at 0.
test('each deduction takes no more than what is left', () => {
  const all = computeBill(lines, { discount_type: 'fixed', discount_value: 20, prepaid_total: 2 }, 0.5)
  expect(all).toMatchObject({ orderDiscount: 12, promo: 0, prepaid: 0, total: 0, due: 0 })
  expect(computeBill(lines, { prepaid_total: 50 }, 3)).toMatchObject({ promo: 3, prepaid: 8, total: 0 })
  expect(computeBill(lines, { paid_amount: 50 }, -3)).toMatchObject({ promo: 0, total: 11, paid: 50, due: 0 })
  expect(computeBill([credit], { discount_type: 'fixed', discount_value: 5 })).toMatchObject({
    orderDiscount: 0,
    total: 0,
  })
})

// This differs from a line discount, where a missing type means an amount in euros.
test('an order discount without a type is none', () => {
  expect(orderDiscountOf(10, '', 5)).toBe(0)
  expect(orderDiscountOf(10, null, 5)).toBe(0)
  expect(orderDiscountOf(10, 'percent', 250)).toBe(10)
})

// Each bad value is paired with each other one and with itself. 1e308 × 1e308 would overflow to
// infinity, so checking single values for being finite is not enough.
test('no input makes a total that is not a number', () => {
  const bad = [undefined, null, '', 'x', Number.NaN, Number.POSITIVE_INFINITY, -1e308, 1e308, {}] as never[]
  for (const qty of bad) {
    for (const value of bad) {
      const line = { qty, unit_price: value, discount_type: 'percent', discount_value: qty }
      const order = { discount_type: 'fixed', discount_value: value, prepaid_total: qty, paid_amount: value }
      const bill = computeBill([line, { qty: 1, unit_price: 2 }], order, value)
      expect(Object.values(bill).every(Number.isFinite)).toBe(true)
    }
  }
})

// The goods of 1300 must come to 1100 + 100 = 1200, so each is multiplied by 1200 / 1300: 1000
// becomes 923.077 and 300 becomes 276.923.
test('goods absorb what a bill differs from its lines, credit lines keep their value', () => {
  const scaled = effectiveWeights([1000, -100, 300, 0], 1100)
  expect(scaled?.map((weight) => Math.round(weight * 1000))).toEqual([923_077, -100_000, 276_923, 0])
  expect(effectiveWeights([-1, 0], 5)).toBeNull()
})

// After its own discount the bill is 900 + 300 = 1200. Charging 1080 takes another 10%, leaving
// 810 and 270, so the discounts from 1000 and 300 are 190 and 30.
test.each([
  ['the rest of a bill discount is spread', 1080, [190, 30], true],
  ['no bill discount', 1200, [100, 0], true],
  ['more is charged: own discounts shrink', 1250, [50, 0], true],
])('discounts per line: %s', (_, charged, discounts, complete) => {
  const sold = [
    { qty: 2, unit_price: 5, discount_type: 'amount', discount_value: 1 },
    { qty: 1, unit_price: 3 },
  ]
  expect(lineDiscountCents(sold, charged)).toMatchObject({ discounts, complete })
})

// Reaching -150 from 300 - 100 would take 350 off, but the goods have only 300 to give.
test('a charge below the credit lines cannot be spread in full', () => {
  const sold = [{ qty: 1, unit_price: 3 }, credit]
  expect(lineDiscountCents(sold, -150)).toMatchObject({ discounts: [300, 0], complete: false })
})

// The credits come to -200.86 cents, rounded to -201, so one share is -101. The goods then give up
// 264 - 201 = 63.
test('a credit that was paid in shares takes no discount: its odd cent is its price', () => {
  const sold = [{ qty: 1, unit_price: 2.6424 }, ...[0, 1].map(() => ({ qty: 1, unit_price: -1.0043 }))]
  expect(lineDiscountCents(sold, 0)).toMatchObject({ gross: [264, -100, -101], discounts: [63, 0, 0] })
})
