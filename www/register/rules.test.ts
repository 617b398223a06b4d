/*
 * Pins down edge cases of pure rules for notes, VAT rates, bills, variants and coupon answers; no
 * register is opened for them.
 */
import { expect, test } from 'vitest'
import { billOfLines } from './cart/bill'
import { isOutOfStock, parseTagList, variantPrice, vatRatesFromRules } from './cart/line-rules'
import { couponReasonKey } from './codes/coupon-reasons'

test('quick notes as JSON or between commas', () => {
  expect(parseTagList('["Sans sel", " "]')).toEqual(['Sans sel'])
  expect(parseTagList(' Sans sel , bien cuit,')).toEqual(['Sans sel', 'bien cuit'])
  expect(parseTagList(null)).toEqual([])
})

test('the rates of a country, with none at all among them', () => {
  // The text '6' becomes a number, 'x' and -1 are dropped, 0 is added and the result is sorted. An
  // empty list gives null instead of a lone 0.
  expect(vatRatesFromRules({ vatRates: [21, '6', 12, 'x', -1] })).toEqual([0, 6, 12, 21])
  expect(vatRatesFromRules({ vatRates: [] })).toBeNull()
})

test('a happy hour after the first guest has paid takes no more off than was left', () => {
  const pizzas = { id: 'pizzas', product_id: 'pizza', product_name: 'Pizza', qty: 2, unit_price: 10 }
  const settled = { qty: { pizzas: 1 }, promos: {} }
  const order = { settled, discount_type: 'fixed', discount_value: 10, paid_amount: 5 }
  // 20 less the fixed 10 leaves 10, of which 5 is paid. Another 7 off would make 3, less than was
  // taken, so the total stops at 5.
  expect(billOfLines([pizzas], order, 7, 0)).toMatchObject({ total: 5, paid: 5, due: 0 })
})

test('a variant may be free, and may not be counted', () => {
  const free = { price: 5, price_list2: 0, price_list3: null }
  // List 2 has a price of 0, which counts; the null of list 3 falls back to 5.
  expect([1, 2, 3].map((list) => variantPrice(free, list))).toEqual([5, 0, 5])
  expect([{ stock_qty: 0 }, { stock_qty: null }, {}].map(isOutOfStock)).toEqual([true, false, false])
})

// Plain objects inherit `constructor`, so a careless lookup by reason would find a function
// instead of a text key.
test.each([
  [{ ok: true }, 'pos.coupon_no_discount'],
  [{ ok: true, no_discount_reason: 'promotion_expired' }, 'pos.coupon_promotion_expired'],
  [{ ok: false, reason: 'net' }, 'cloud_check.offline'],
  [{ ok: false, reason: 'http_503' }, 'pos.coupon_server_err'],
  [{ ok: false }, 'pos.coupon_invalid'],
  [{ ok: false, reason: 'constructor' }, 'pos.coupon_invalid'],
])('a coupon answered with %o', (answer, key) => expect(couponReasonKey(answer)).toBe(key))
