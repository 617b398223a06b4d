import { expect, test } from 'vitest'
import { isVidangeLine, vatRateUpdates } from './cart-lines'

const stored = { id: 'c', db_id: 'd', qty: 1, unit_price: -3, product_name: 'BON À AVOIR AB12CD' }

test.each([
  ['a title and a code', {}, true],
  ['a code of seven', { product_name: 'BON À AVOIR AB12CDE' }, false],
  ['a title alone', { product_name: 'BON À AVOIR' }, false],
  ['a deposit', { product_name: ' VIDANGE ' }, true],
  ['a returned article', { product_id: 'p' }, false],
  ['two of them', { qty: 2 }, false],
  ['not stored yet', { db_id: null }, false],
  ['not stored yet, but marked', { id: 'marked', db_id: null }, true],
  ['goods of that name', { unit_price: 3 }, false],
])('a voucher line: %s', (_, values, isVoucher) => {
  expect(isVidangeLine({ ...stored, ...values }, new Set(['marked']))).toBe(isVoucher)
})

test('the cart takes over VAT rates that changed below it', () => {
  const cart = [
    { id: 'a', db_id: '1', vat_rate: 21 },
    { id: 'b', db_id: '2', vat_rate: 21 },
    { id: 'c', db_id: null, vat_rate: 21 },
    { id: 'd', db_id: '4', vat_rate: 21 },
  ]
  const rows = [
    { id: '1', vat_rate: 6 },
    { id: '2', vat_rate: 21 },
    { id: null, vat_rate: 6 },
    { id: '4', vat_rate: null },
  ]
  expect(vatRateUpdates(cart, rows)).toEqual([{ id: 'a', vat_rate: 6 }])
})
