/*
 * Checks which cart lines take over a stored VAT rate.
 */
import { expect, test } from 'vitest'
import { vatRateUpdates } from './cart-lines'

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
  // Line b has its rate already, c has no db_id and so ignores even the row whose id is null, and
  // d's row holds no number.
  expect(vatRateUpdates(cart, rows)).toEqual([{ id: 'a', vat_rate: 6 }])
})
