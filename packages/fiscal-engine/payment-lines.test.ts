/*
 * Checks that sanitizePaymentLines tidies the lines it is sent, and that it turns to the older
 * totals once no line is left.
 */
import { expect, test } from 'vitest'
import { sanitizePaymentLines } from './payment-lines'

test('payment lines keep what counts, under the names of today', () => {
  const lines = [
    { media: 'contanti', amount: 12.345, hold_id: 'x' },
    { media: 'bancomat', amount: 5, automatic: true },
    { media: 'meal_voucher', amount: 8, qty: 150 },
    { media: 'meal_voucher', amount: 8 },
    { media: 'other', amount: 1, label: `  ${'a'.repeat(50)}` },
    { media: 'cash', amount: 0 },
    { media: 'cash', amount: -3 },
    { media: 'cash', amount: 2, is_change: 1 },
  ]
  // Amount 12.345 becomes 12.35, quantity 150 is capped at 99 and a missing one counts as 1.
  // Fields that aren't copied by name, such as hold_id, are gone.
  expect(sanitizePaymentLines(lines)).toEqual([
    { media: 'cash', amount: 12.35 },
    { media: 'card_debit', amount: 5, automatic: true },
    { media: 'meal_voucher', amount: 8, qty: 99 },
    { media: 'meal_voucher', amount: 8, qty: 1 },
    { media: 'other', amount: 1, label: 'a'.repeat(40) },
    { media: 'cash', amount: 2, is_change: true },
  ])
})

test.each([undefined, [], [{ media: 'card', amount: 0 }]])(
  'without a line that counts, the older totals do: %j',
  (lines) => {
    // The 20 of cash includes the 5 of change, so 15 remains.
    expect(sanitizePaymentLines(lines, { amount_cash: 20, amount_change: 5 })).toEqual([
      { media: 'cash', amount: 15 },
      { media: 'cash', amount: 5, is_change: true },
    ])
  },
)
