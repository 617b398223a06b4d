/*
 * Checks that the charged amount is shared over the VAT rates to the cent and then split into base
 * and VAT.
 */
import { expect, test } from 'vitest'
import { type TaxedLine, vatBreakdown } from './vat'

const mixed: TaxedLine[] = [
  { qty: 2, unit_price: 5, vat_rate: 22 },
  { qty: 1, unit_price: 3, vat_rate: 10 },
  { qty: 1, unit_price: -1, vat_rate: 22 },
]
const one = (unit_price: number, vat_rate: number | null): TaxedLine => ({ qty: 1, unit_price, vat_rate })

// In the first case the goods, 10 and 3, must bring in 12 to leave 11 after the credit of 1: 10 ×
// 12/13 − 1 = 8.23 at 22%, and 3 × 12/13 = 2.77 at 10%.
test.each<[string, TaxedLine[], number | undefined, object]>([
  ['goods absorb a discount', mixed, 11, { 22: { base: 6.75, vat: 1.48 }, 10: { base: 2.52, vat: 0.25 } }],
  ['no charged amount', mixed, undefined, { 22: { base: 7.38, vat: 1.62 }, 10: { base: 2.73, vat: 0.27 } }],
  ['a refund', [one(9, 22)], -9, { 22: { base: -7.38, vat: -1.62 } }],
  [
    'only credit lines',
    [one(-5, 22), one(-3, 10)],
    -4,
    { 22: { base: -2.05, vat: -0.45 }, 10: { base: -1.36, vat: -0.14 } },
  ],
  [
    'a refund of goods and a deposit turns both round',
    [one(12.2, 22), one(-1, 0)],
    -11.2,
    { 22: { base: -10, vat: -2.2 }, 0: { base: 1, vat: 0 } },
  ],
  ['nothing charged', mixed, 0, {}],
  ['free lines', [one(0, 22)], 5, {}],
  ['a single cent goes to the first rate', [one(1, 10), one(1, 4)], 0.01, { 10: { base: 0.01, vat: 0 } }],
  ['no rate is rate 0', [one(2, null)], 2, { 0: { base: 2, vat: 0 } }],
])('VAT: %s', (_, lines, charged, breakdown) => {
  expect(vatBreakdown(lines, charged)).toEqual(breakdown)
})

// JavaScript puts integer-like keys first, in ascending order, so 5.5 comes last though its line
// is first.
test('the stored text has plain decimal rates, whole ones first', () => {
  const text = JSON.stringify(vatBreakdown([one(1, 5.5), one(1, 22), one(1, 10)]))
  expect(text).toBe(
    '{"10":{"base":0.91,"vat":0.09},"22":{"base":0.82,"vat":0.18},"5.5":{"base":0.95,"vat":0.05}}',
  )
})
