/*
 * Checks the total and the VAT of a bill under discounts, prepaid money and returned deposits,
 * without a database.
 */
import { expect, test } from 'vitest'
import { totalAndVat } from './order-total'

/**
 * Together 25 euros, with 20 * 10 / 110 + 5 * 21 / 121 = 2.69 of VAT in them before anything is
 * taken off.
 */
const goods = [
  { qty: 2, unit_price: 10, vat_rate: 10 },
  { qty: 1, unit_price: 5, vat_rate: 21 },
]
/**
 * Holds exactly 0.21 of VAT, which stays whole when a discount shrinks that of the goods.
 */
const deposit = { qty: 1, unit_price: -1.21, vat_rate: 21 }
const plain = { discount_type: null, discount_value: 0, prepaid_total: 0 }
const tenPercent = { ...plain, discount_type: 'percent', discount_value: 10 }

test.each([
  ['nothing ordered', [], plain, 0, 0],
  ['ten percent off', goods, tenPercent, 22.5, 2.42],
  ['ten percent off, ten euros prepaid', goods, { ...tenPercent, prepaid_total: 10 }, 12.5, 1.34],
  ['more prepaid than ordered', goods, { ...plain, prepaid_total: 99 }, 0, 0],
  ['a returned deposit keeps its VAT', [...goods, deposit], tenPercent, 21.29, 2.21],
  [
    'all given away, a deposit returned',
    [...goods, deposit],
    { ...plain, discount_type: 'fixed', discount_value: 99 },
    0,
    -0.21,
  ],
])('%s', (_case, lines, order, total, vat) => {
  expect(totalAndVat(lines, order)).toEqual({ total, vat })
})
