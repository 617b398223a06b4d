/*
 * Pins the wording and the arithmetic of the ticket's parts without a template: money, labels,
 * basket lines, deductions, payments and the VAT table. Most cases are rows of input and expected
 * text, so a changed label, space or rounding shows up as a plain difference.
 */
import { expect, test } from 'vitest'
import { deductionSummary, renderBasket } from './basket'
import { ticketLabels } from './labels'
import { pricedLines } from './line-totals'
import { paymentInfoLines } from './payment-info'
import { onPaper } from './testing'
import { fmtMoney } from './text'
import { vatDetailsLines, vatDetailsOf } from './vat-table'

test.each([
  [12.5, '12,50 EUR'],
  [-0.5, '-0,50 EUR'],
  ['abc', '0,00 EUR'],
  [undefined, '0,00 EUR'],
])('%j on paper', (amount, text) => expect(fmtMoney(amount)).toBe(text))

// An unknown, regional, empty or missing language falls back to French rather than failing.
test.each(['de', 'fr-BE', '', undefined])('the language %j prints in French', (language) => {
  expect(ticketLabels(language).duplicate).toBe('DUPLICATA')
})

test.each([
  ['Cheese (0.350 kg)', 0.35, 18, '  0,350 kg x 18,00 EUR/kg'],
  ['Ham (1.500 hg)', 1.5, 2.49, '  1,500 hg x 2,49 EUR/hg'],
  ['Nuts (150.000 g)', 150, 0.0249, '  150,000 g x 0,0249 EUR/g'],
  ['Chianti (0.750 l)', 3, 12, '  3 x 12,00 EUR'],
  ['Rice (0.500 kg)', 3, 2, '  3 x 2,00 EUR'],
  ['Screw', 10, 0.125, '  10 x 0,125 EUR'],
  ['Tea', 3, 2.5, '  3 x 2,50 EUR'],
  ['Tea', 0.5, 4, '  0,5 x 4,00 EUR'],
  ['Tea', 1, 4, undefined],
  ['Tea', -2, 4, undefined],
])('%s, %d at %d', (name, qty, unit_price, detail) => {
  // Block 0 holds the name and the amount, block 1 the detail if there is one.
  expect(onPaper(renderBasket([{ name, qty, unit_price, line_total: 1 }]))[1]).toBe(detail)
})

// The gap between gross and total decides. 20 - 17 is 3, which 2 + 1 explains, so both are shown;
// 2 + 0.5 doesn't, so the whole 3 becomes one discount. Without a gap nothing is listed, even if a
// manual amount is given.
test.each([
  [{ gross: 20, total: 17, manual: 2, promo: 1 }, ['discount 2', 'promo 1']],
  [{ gross: 20, total: 17, manual: 2, promo: 0.5 }, ['discount 3']],
  [{ gross: 20, total: 17 }, ['discount 3']],
  [{ gross: 20, total: 20, manual: 2 }, []],
  [{ gross: 20, total: 21 }, []],
])('what was taken off %j', (deductions, rows) => {
  expect(deductionSummary(deductions).rows.map(({ kind, amount }) => `${kind} ${amount}`)).toEqual(rows)
})

// Half of 8.95 is 4.475, so the exact gross is 10.475. It has to come out as 10.47, which is 7
// above the 3.47 charged and equals 6 + 1; with 10.48 the gap would be 7.01.
test('half a cent on a line hides no promotion behind the discount', () => {
  const lines = [
    { qty: 0.5, unit_price: 8.95, discount_value: 4 },
    { qty: 1, unit_price: 6, discount_value: 2 },
  ]
  const { deductions } = pricedLines(lines, 3.47, { manual: 6, promo: 1 })
  expect(deductionSummary(deductions)).toEqual({
    gross: 10.47,
    rows: [
      { kind: 'discount', amount: 6 },
      { kind: 'promo', amount: 1 },
    ],
  })
})

const cash = (amount: number, is_change = false) => ({ media: 'cash', amount, is_change })

// Cash is stored without the change, which is added back to the last cash payment: 20 + 2.50 shows
// as 22,50 received, and 10 + 5 as 15,00. What was paid leaves the change out. Of a gift card's
// number only the last four digits are printed.
test.each([
  [
    [cash(20), { media: 'card', amount: 10 }, cash(2.5, true)],
    ['Espèces reçues : 22,50 EUR', 'Carte : 10,00 EUR', 'Payé : 30,00 EUR', 'Rendu : 2,50 EUR'],
  ],
  [
    [cash(5), cash(10), cash(5, true)],
    ['Espèces reçues : 5,00 EUR', 'Espèces reçues : 15,00 EUR', 'Payé : 15,00 EUR', 'Rendu : 5,00 EUR'],
  ],
  [[{ media: 'meal_voucher', amount: 24, qty: 3, label: 'Edu' }], ['Titre-repas x3 (Edu) : 24,00 EUR']],
  [[{ media: 'gift_card', amount: 5, label: '29316766139177' }], ['Carte cadeau (****9177) : 5,00 EUR']],
])('how %j is told', (lines, texts) => expect(paymentInfoLines({}, 'fr', lines)).toEqual(texts))

// Here the cash amount still includes the change, so paid is 50 - 7.50 = 42,50. A method of "cash"
// without amounts prints a dash, like an empty one.
test.each([
  [
    { amount_cash: 50, amount_change: 7.5 },
    ['Cash received : 50,00 EUR', 'Paid : 42,50 EUR', 'Change : 7,50 EUR'],
  ],
  [{ payment_method: '' }, ['Payment : —']],
  [{ payment_method: 'cash' }, ['Payment : —']],
  [{ payment_method: 'voucher' }, ['Payment : Voucher']],
])('a receipt from before payment lines: %j', (receipt, texts) => {
  expect(paymentInfoLines(receipt, 'en')).toEqual(texts)
})

// 10.60 at 6% is 10 + 0.60 and 121 at 21% is 100 + 21, which the last row adds up to 131.60.
test('the VAT table adds up when there are several rates, and needs every line to have one', () => {
  const lines = [
    { qty: 1, unit_price: 10.6, vat_rate: 6 },
    { qty: 1, unit_price: 121, vat_rate: 21 },
  ]
  const table = (vat_details: ReturnType<typeof vatDetailsOf>) => onPaper(vatDetailsLines({ vat_details }))
  expect(table(vatDetailsOf(lines, 131.6))).toEqual([
    'Taux       HTVA      TVA     TVAC',
    '6,00%     10,00     0,60    10,60',
    '21,00%   100,00    21,00   121,00',
    '         110,00    21,60   131,60',
  ])
  // With a single rate there are only the heading and its row, as a sum would repeat it.
  expect(table(vatDetailsOf(lines.slice(0, 1), 10.6))).toHaveLength(2)
  expect(vatDetailsOf([...lines, { qty: 1, unit_price: 1 }], 132.6)).toBeUndefined()
})
