import { expect, test } from 'vitest'
import { openCounter } from '../receipts/testing'
import { fiscalChannels } from './channels'

test('the merchant profile keeps what a change leaves out, and forgets what it clears', () => {
  const { till, run } = openCounter()
  const fiscal = fiscalChannels(till)
  fiscal['fiscal:profile:update']({ country: 'BE', vat_number: 'BE1', fiscal_config: { a: 1 } })
  expect(fiscal['fiscal:profile:update']({ fiscal_required: false })).toEqual({ ok: true })
  expect(fiscal['fiscal:profile:get']()).toMatchObject({
    country: 'BE',
    vatNumber: 'BE1',
    currency: 'EUR',
    fiscalRequired: false,
    fiscalConfig: { a: 1 },
  })
  fiscal['fiscal:profile:update']({ country: null, vat_number: null, fiscal_config: null })
  expect(fiscal['fiscal:profile:get']()).toMatchObject({ country: 'BE', vatNumber: null, fiscalConfig: {} })
  run('DELETE FROM merchant_tax_profile')
  expect(fiscal['fiscal:profile:get']()).toMatchObject({
    country: 'IT',
    currency: 'EUR',
    fiscalRequired: true,
  })
  expect(fiscal['fiscal:rules:get']('BE')).toMatchObject({ defaultVat: 12, vatRates: [0, 6, 12, 21] })
  expect(fiscal['fiscal:rules:get']('FR')).toBeUndefined()
})
