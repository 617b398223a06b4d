/*
 * Pins down buildRefund on small orders whose cents can be worked out by hand. Each result is
 * turned into one line of text, so that unit prices, their split over units and the total are
 * compared together. The amount paid is passed apart from the order, and the gap between it and
 * the list prices is what scales the goods.
 */
import { expect, test } from 'vitest'
import { buildRefund, type SoldLine } from './refund-quantities'

/**
 * Comes to 25 at list price; with 22.5 paid the ratio is 0.9, so A is worth 9 and B 4.50.
 */
const order: SoldLine[] = [
  { id: 'A', qty: 2, unit_price: 10 },
  { id: 'B', qty: 1, unit_price: 5 },
]
/**
 * With 7 paid, the goods bore 7 + 2 = 9 of their 10, and the credit stays at -2.
 */
const withCredit: SoldLine[] = [
  { id: 'A', qty: 1, unit_price: 10 },
  { id: 'credit', qty: 1, unit_price: -2 },
]
const soups: SoldLine[] = [
  { id: 'A', qty: 3, unit_price: 3.33, discount_type: 'percent', discount_value: 10 },
]
/**
 * An object names a line just once, so asking for it twice takes two lists joined.
 */
const ask = (items: Record<string, number>) =>
  Object.entries(items).map(([order_item_id, qty]) => ({ order_item_id, qty }))

/** "qty × price" per line and the total, or the reason. */
function told(refund: ReturnType<typeof buildRefund>): string {
  if (!refund.ok) return refund.reason
  return `${refund.lines.map((line) => `${line.qty}×${line.unitEff}`).join(' ')} = ${refund.total}`
}

test.each<[string, SoldLine[], Record<string, number>, number, string]>([
  ['one unit at the price paid', order, { A: 1 }, 22.5, '1×9 = 9'],
  ['everything', order, { A: 2, B: 1 }, 22.5, '2×9 1×4.5 = 22.5'],
  ['more than was sold', order, { A: 2.001 }, 22.5, 'qty_exceeds_sold'],
  ['a line of another order', order, { Z: 1 }, 22.5, 'no_items'],
  ['less than a thousandth', order, { A: 0.0004 }, 22.5, 'no_items'],
  ['a credit line alone', withCredit, { credit: 1 }, 7, 'no_items'],
  ['a credit line at face value', withCredit, { A: 1, credit: 1 }, 7, '1×9 1×-2 = 7'],
  ['weighed goods', [{ id: 'A', qty: 0.75, unit_price: 20 }], { A: 0.3333 }, 15, '0.333×20 = 6.66'],
  [
    'all that is left of a shared dish',
    [{ id: 'A', qty: 2 / 3, unit_price: 9 }],
    { A: 0.667 },
    6,
    '0.667×9 = 6',
  ],
  ['goods without the bottles that were handed in', withCredit, { A: 1 }, 7, '1×9 = 9'],
  [
    'a price below the cent',
    [{ id: 'A', qty: 200, unit_price: 0.0035 }],
    { A: 100 },
    0.7,
    '65×0 35×0.01 = 0.35',
  ],
  ['some of a discounted line', soups, { A: 2 }, 8.99, '2×3 = 6'],
  ['all of it: one unit bears the odd cent', soups, { A: 3 }, 8.99, '1×2.99 2×3 = 8.99'],
])('refund: %s', (_, lines, items, paid, answer) => {
  expect(told(buildRefund(lines, ask(items), paid))).toBe(answer)
})

test('the same line asked for twice counts twice', () => {
  const twice = [...ask({ A: 1 }), ...ask({ A: 1.5 })]
  expect(told(buildRefund(order, twice, 22.5))).toBe('qty_exceeds_sold')
  // One of two units came back before, so 1.5 is more than the one that is left.
  expect(told(buildRefund(order, ask({ A: 1.5 }), 22.5, null, { A: 1 }, 9))).toBe('qty_exceeds_sold')
})

test('the last of several refunds gives back exactly what is left', () => {
  // A unit's price rounds to 3, but 8.99 - 6 leaves 2.99.
  expect(told(buildRefund(soups, ask({ A: 1 }), 8.99, null, { A: 2 }, 6))).toBe('1×2.99 = 2.99')
})

test('a gram that nobody can bring back keeps no cent from the last dish', () => {
  const lines = [
    { id: 'sweets', qty: 0.441, unit_price: 2 },
    { id: 'pizza', qty: 1, unit_price: 2.12 },
  ]
  // The last 0.001 of sweets is worth less than half a cent, so the pizza counts as all that is
  // left and takes 3 - 0.89 = 2.11, not its own 2.12.
  expect(told(buildRefund(lines, ask({ pizza: 1 }), 3, null, { sweets: 0.44 }, 0.89))).toBe('1×2.11 = 2.11')
})

test('a part of a split bill gives back only what it sold, at its own prices', () => {
  const sold = { A: 1 }
  expect(told(buildRefund(order, ask({ A: 1 }), 8, sold))).toBe('1×8 = 8')
  // B isn't in sold, so this part sold none of it, although the order did.
  expect(told(buildRefund(order, ask({ B: 1 }), 8, sold))).toBe('qty_exceeds_sold')
})

test('cheap goods share cents that no single unit can bear', () => {
  const screws = [{ id: 'A', qty: 50, unit_price: 0.05 }]
  // A unit cost 4.5 cents; fifty at a rounded 0.05 would make 2.50, so the 225 cents are shared
  // out as 25 × 4 + 25 × 5.
  expect(told(buildRefund(screws, ask({ A: 50 }), 2.25))).toBe('25×0.04 25×0.05 = 2.25')
  // Forty-nine at five cents would be more than was paid for fifty.
  expect(told(buildRefund(screws, ask({ A: 49 }), 2.25))).toBe('24×0.04 25×0.05 = 2.21')
})
