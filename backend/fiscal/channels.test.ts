/*
 * Calls the channels directly on a counter with a database, first those for the merchant profile
 * and country rules, then the one that lists what was taken off an order. Rows are changed by SQL
 * where a test needs a state that it doesn't reach through a channel.
 */
import { expect, test } from 'vitest'
import { openCounter } from '../receipts/testing'
import { fiscalChannels } from './channels'
import { belgianSide } from './testing'

test('the merchant profile keeps what a change leaves out, and forgets what it clears', () => {
  const { till, run } = openCounter()
  const fiscal = fiscalChannels(till)
  fiscal['fiscal:profile:update']({ country: 'BE', vat_number: 'BE1', fiscal_config: { a: 1 } })
  // The patch names one field, so the country, VAT number and config saved before must survive it.
  expect(fiscal['fiscal:profile:update']({ fiscal_required: false })).toEqual({ ok: true })
  expect(fiscal['fiscal:profile:get']()).toMatchObject({
    country: 'BE',
    vatNumber: 'BE1',
    currency: 'EUR',
    fiscalRequired: false,
    fiscalConfig: { a: 1 },
  })
  // Null isn't the same as leaving a field out: it empties the VAT number and the config, while
  // the country still reads BE.
  fiscal['fiscal:profile:update']({ country: null, vat_number: null, fiscal_config: null })
  expect(fiscal['fiscal:profile:get']()).toMatchObject({ country: 'BE', vatNumber: null, fiscalConfig: {} })
  // Without a stored profile the defaults are read, which are Italian.
  run('DELETE FROM merchant_tax_profile')
  expect(fiscal['fiscal:profile:get']()).toMatchObject({
    country: 'IT',
    currency: 'EUR',
    fiscalRequired: true,
  })
  expect(fiscal['fiscal:rules:get']('BE')).toMatchObject({ defaultVat: 12, vatRates: [0, 6, 12, 21] })
  expect(fiscal['fiscal:rules:get']('FR')).toBeUndefined()
})

test('lines taken off an order are summed by name and price', () => {
  const { till, order, run } = openCounter()
  order('o1')
  // The two rows at 10 become one of -(1 + 2) pieces and -30. The pizza at 8 stays apart although
  // its name is the same.
  for (const [id, name, qty, price] of [
    ['1', 'Pizza', 1, 10],
    ['2', 'Pizza', 2, 10],
    ['3', 'Pizza', 1, 8],
  ] as const) {
    run(
      'INSERT INTO order_removed_items (id, order_id, product_name, qty, unit_price) VALUES (?, ?, ?, ?, ?)',
      id,
      'o1',
      name,
      qty,
      price,
    )
  }
  const removed = belgianSide(till).channels['fdm:order-removed']
  expect(removed('o1')).toEqual([
    { name: 'Pizza', qty: -3, amount: -30 },
    { name: 'Pizza', qty: -1, amount: -8 },
  ])
  expect(removed('')).toEqual([])
})
