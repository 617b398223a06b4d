/*
 * Checks what automatic promotions take off an order, from the arithmetic of one promotion to the
 * labels on a ticket. Order lines are first reduced to those that may be promoted; each promotion
 * that is on then spreads its discount over the lines it matches, and the total is capped at their
 * worth. The last test adds a bill of which a part is already paid. Dates are fixed, so no result
 * depends on the day of the run.
 */
import { expect, test } from 'vitest'
import {
  computePromoBreakdown,
  discountOf,
  inWindow,
  type PromoLine,
  type Promotion,
  promoLinesOf,
  promotionsOn,
  ticketPromoLabels,
} from './promotions'

const now = Date.UTC(2027, 0, 4, 9)
const promotion = (values: Partial<Promotion>): Promotion => ({
  id: 'p',
  name: 'Promo',
  type: 'percent',
  applies_to: 'all',
  ...values,
})
const line = (price: number, values: Partial<PromoLine> = {}): PromoLine => ({
  productId: null,
  categoryId: null,
  price,
  qty: 1,
  comboId: null,
  ...values,
})

// Only full groups count, at the average unit price. For 2 + 1 free, 7 units hold two groups of 3,
// so two units at 35 / 7 = 5 are free: 10. For 3 for 10, six units at 4 are worth 24 and cost 20,
// which leaves 4; the seventh pays full price.
test.each<[string, Partial<Promotion>, number, number, number]>([
  ['10 %', { type: 'percent', value: 10 }, 25, 3, 2.5],
  ['5 euros, at most the goods', { type: 'fixed_euro', value: 5 }, 3, 1, 3],
  ['2 + 1 free', { type: 'x_plus_x_free', buy_qty: 2, free_qty: 1 }, 35, 7, 10],
  ['a free unit is worth the average', { type: 'x_plus_x_free', buy_qty: 2, free_qty: 1 }, 17, 3, 5.67],
  ['a group of none', { type: 'x_plus_x_free' }, 17, 3, 0],
  ['3 for 10', { type: 'price_at_qty', buy_qty: 3, fixed_price: 10 }, 28, 7, 4],
  ['a group dearer than its goods', { type: 'price_at_qty', buy_qty: 3, fixed_price: 20 }, 28, 7, 0],
  ['unknown', { type: 'lottery', value: 5 }, 28, 7, 0],
])('%s', (_, values, amount, qty, discount) => {
  expect(discountOf(promotion(values), amount, qty)).toBeCloseTo(discount, 10)
})

// Q shares 1 euro over all 12, not over what P left: 3.33 / 12 gives 0.28, 6.67 / 12 gives 0.56,
// and the last line gets the remaining 0.16.
test('two promotions each see the full prices, and both stand on the lines', () => {
  const lines = [
    line(3.33, { categoryId: 'X' }),
    line(6.67, { categoryId: 'X' }),
    line(2, { categoryId: 'Y' }),
  ]
  const promotions = [
    promotion({ name: 'P', value: 10, applies_to: 'category', applies_id: 'X' }),
    promotion({ name: 'Q', type: 'fixed_euro', value: 1 }),
  ]
  expect(computePromoBreakdown(lines, promotions, now)).toEqual({
    total: 2,
    perLine: [
      [
        { name: 'P', amount: 0.33 },
        { name: 'Q', amount: 0.28 },
      ],
      [
        { name: 'P', amount: 0.67 },
        { name: 'Q', amount: 0.56 },
      ],
      [{ name: 'Q', amount: 0.16 }],
    ],
  })
  expect(ticketPromoLabels(lines, promotions, now)).toEqual([
    'P -0,33 EUR, Q -0,28 EUR',
    'P -0,67 EUR, Q -0,56 EUR',
    'Q -0,16 EUR',
  ])
})

// The sum of 1.6 is cut to 1, but the parts on the line stay as computed, so they may exceed the
// total.
test('promotions together never take more than the lines are worth', () => {
  const euros = promotion({ type: 'fixed_euro', value: 0.8 })
  const { total, perLine } = computePromoBreakdown([line(1)], [euros, euros], now)
  expect([total, perLine[0]?.map((part) => part.amount)]).toEqual([1, [0.8, 0.8]])
})

// Each third of a cent rounds to 0, so the first two lines get no label and the last one takes the
// whole cent.
test('the last line takes what rounding left over', () => {
  const cent = promotion({ type: 'fixed_euro', value: 0.01 })
  const lines = [line(0.01), line(0.01), line(0.01)]
  expect(ticketPromoLabels(lines, [cent], now)).toEqual([null, null, 'Promo -0,01 EUR'])
})

// A coupon promotion stays off even for a loyalty customer, as nothing in the context can stand
// for a coupon. An empty applies_id matches any menu, but only on a line that has a combo.
test.each<[string, Partial<Promotion>, boolean, boolean]>([
  ['with a coupon only', { requires_coupon: 1 }, true, false],
  ['for customers, without one', { requires_loyalty: 1 }, false, false],
  ['for customers', { requires_loyalty: 1 }, true, true],
  ['not started', { starts_at: '2027-01-05' }, true, false],
  ['of another article', { applies_to: 'product', applies_id: 'other' }, true, false],
  ['of the article', { applies_to: 'product', applies_id: 'soup' }, true, true],
  ['of any menu', { applies_to: 'menu', applies_id: '' }, true, true],
  ['of another menu', { applies_to: 'menu', applies_id: 'lunch' }, true, false],
  ['of nothing known', { applies_to: 'table' }, true, false],
])('a promotion %s', (_, values, loyaltyCustomer, applies) => {
  // The line carries both a product and a combo, so the product rows and the menu rows can be
  // tried on it; 10 % of its 10 euros is the 1 expected below.
  const lines = [line(10, { productId: 'soup', comboId: 'dinner' })]
  const { total } = computePromoBreakdown(lines, [promotion({ value: 10, ...values })], now, {
    loyaltyCustomer,
  })
  expect(total).toBe(applies ? 1 : 0)
})

// Both ends are inclusive. The late morning is built from local parts, as times without a zone are
// read, so the test holds in any time zone. Text that is no date leaves its side open.
test('a bare end date ends at midnight UTC, a time ends on the till clock', () => {
  expect(inWindow(null, '2025-06-30', Date.UTC(2025, 5, 30))).toBe(true)
  expect(inWindow(null, '2025-06-30', Date.UTC(2025, 5, 30, 0, 0, 1))).toBe(false)
  const lateMorning = new Date(2025, 5, 30, 11)
  expect(inWindow('2025-06-30 11:00', '2025-06-30 11:00', lateMorning)).toBe(true)
  expect(inWindow('2025-06-30 11:01', null, lateMorning)).toBe(false)
  expect(inWindow('soon', '', lateMorning)).toBe(true)
})

test('credit lines and gift cards take no part, and positions skip them', () => {
  const order = [
    { unit_price: -2, qty: 1 },
    { unit_price: 10, qty: 2, product_id: 'soup', discount_type: 'percent', discount_value: 10 },
    { unit_price: 50, qty: 1, gift_card_code: '2900' },
    { unit_price: 4, qty: 0 },
  ]
  // The index leads from a promotable line back to its place in the order, since the credit at 0
  // and the gift card at 2 drop out. The soup's price is net of its own discount, 18 / 2 = 9; a
  // quantity of 0 gets price 0 rather than a division by zero.
  const { lines, index } = promoLinesOf(order, (id) => (id === 'soup' ? 'starters' : null))
  expect(index).toEqual([1, 3])
  expect(lines[0]).toEqual({ productId: 'soup', categoryId: 'starters', price: 9, qty: 2, comboId: null })
  expect(lines[1]).toMatchObject({ price: 0, qty: 0 })
})

// The kiosk line is priced elsewhere and drops out, so no promotable line is left. The 5 already
// taken off must then be returned before the cap, which would cut it to 0.
test('what 1.1 took off a kiosk order for those who have paid stays off, and the others pay its price', () => {
  const order = [{ id: 'a', unit_price: 20, qty: 1, origin_device: 'KIOSK-1' }]
  const half = [promotion({ value: 50 })]
  const total = (settled: Parameters<typeof promotionsOn>[1]) =>
    promotionsOn(order, settled, half, () => null, now).total
  expect(total({ qty: {} })).toBe(0)
  expect(total({ qty: { a: 0.5 }, promos: { p: 5 } })).toBe(5)
})
