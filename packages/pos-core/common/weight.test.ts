/*
 * Checks how a line tells weighed goods from pieces: by what was noted when it was rung up, or
 * else by its name and quantity.
 */
import { expect, test } from 'vitest'
import { countCartItems } from './cart-lines'
import { rungUpAs, weighedIn } from './weight'

const ham = { weight_unit: 'hg' }

// Without a weighed flag, the name's weight counts if its unit is the article's or its number
// equals the quantity: 0.350 fits 0.35, 0.500 doesn't fit 3. Half a pizza has a fraction for its
// quantity but no unit, so it gives null.
test.each<[string, string | null, string, number, string | null]>([
  ['lay on a scale', rungUpAs(ham, { weighed: true }), 'Ham (8.000 hg)', 8, 'hg'],
  ['half of it comes back', rungUpAs(ham, { weighed: true }), 'Ham (8.000 hg)', 4, 'hg'],
  ['has a price label', rungUpAs(ham, { weighed: false }), 'Ham', 1, null],
  ['is a piece that is called so', rungUpAs({}, { weighed: false }), 'Rice (1.000 kg)', 1, null],
  ['is half a pizza', '{"id":"pizza"}', 'Pizza', 0.5, null],
  ['comes from 1.2.1', '{"id":"ham","unit":"hg"}', 'Ham (8.000 hg)', 8, 'hg'],
  ['comes from 1.2.1, and half of it goes back', '{"id":"ham","unit":"hg"}', 'Ham (8.000 hg)', 4, 'hg'],
  ['comes from 1.2.1, with a price label', '{"id":"ham","unit":"hg"}', 'Ham', 1, null],
  ['was ordered by phone', '{"id":"ham","unit":"hg"}', 'Ham', 2.5, 'hg'],
  ['comes from 1.2.0', null, 'Ham (0.350 kg)', 0.35, 'kg'],
  ['comes from 1.2.0, in pieces', null, 'Rice (0.500 kg)', 3, null],
])('what %s', (_, ordered_as, product_name, qty, unit) =>
  expect(weighedIn({ ordered_as, product_name, qty })).toBe(unit),
)

// Nuts and pizza count 1 each, the beers 2: 4 in all.
test('two hundred grams are one article, and so is half a pizza', () => {
  const nuts = {
    ordered_as: rungUpAs({ weight_unit: 'g' }, { weighed: true }),
    product_name: 'Nuts (200.000 g)',
    qty: 200,
  }
  expect(countCartItems([nuts, { product_name: 'Pizza', qty: 0.5 }, { product_name: 'Beer', qty: 2 }])).toBe(
    4,
  )
})
