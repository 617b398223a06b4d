/*
 * Pins down how payment lines are read, checked and summed, and how they turn into the older
 * totals and back. Validation judges each line by its medium's rules before it compares the sum
 * with the bill. Change lines only inform: the sums leave them out, while the older cash total
 * adds them back.
 */
import { expect, test } from 'vitest'
import {
  epsonPaymentType,
  keptPayments,
  legacyTotalsFromLines,
  linesFromLegacyTotals,
  normalizeMedia,
  type PaymentLine,
  type RawPaymentLine,
  rt3007Code,
  sumPayments,
  validatePaymentLines,
} from './payments'

// A medium's own key wins over the aliases, so card stays card while cb becomes card_debit. Spaces
// and hyphens in a row become one underscore.
test.each([
  ['Gift-Card', 'gift_card'],
  ['  Ticket   Restaurant ', 'meal_voucher'],
  ['CB', 'card_debit'],
  ['card', 'card'],
  ['misto', 'cash'],
  ['espèces', 'other'],
  ['constructor', 'other'],
  [null, 'other'],
])('the medium %s is read as %s', (name, media) => {
  expect(normalizeMedia(name)).toBe(media)
})

// Plain objects inherit toString, so a lookup that didn't ask for own keys would find a function
// here.
test('a medium that is not in the table still has printer codes', () => {
  expect([rt3007Code('toString'), epsonPaymentType('toString')]).toEqual(['04', 0])
  expect([rt3007Code('card_credit'), epsonPaymentType('check')]).toEqual(['03', 1])
})

const cash = (amount: number): RawPaymentLine => ({ media: 'cash', amount })

// Line faults come before the sum: bitcoin for 1 of 50 is unknown_media, not insufficient. A
// difference of 0.01 passes and 0.02 doesn't, but without lines even 0.01 is still due.
test.each<[number, RawPaymentLine[], string]>([
  [0, [], 'ok'],
  [0.01, [], 'no_lines'],
  [10.01, [cash(10)], 'ok'],
  [10.02, [cash(10)], 'insufficient'],
  [9.98, [cash(10)], 'overpaid'],
  [42.5, [cash(42.5), { ...cash(7.5), is_change: true }], 'ok'],
  [50, [{ media: 'bitcoin', amount: 1 }], 'unknown_media'],
  [5, [{ media: 'cash', amount: '5' as never }], 'invalid_amount'],
  [5, [cash(-5)], 'invalid_amount'],
  [5, [cash(Number.NaN)], 'invalid_amount'],
  [5, [{ media: 'card', amount: 5, is_change: true }], 'change_not_allowed'],
  [5, [{ media: 'meal_voucher', amount: 5 }], 'qty_required'],
  [5, [{ media: 'other', amount: 5, label: '  ' }], 'label_required'],
])('%d paid with %j: %s', (total, lines, answer) => {
  const result = validatePaymentLines(total, lines)
  expect(result.ok ? 'ok' : result.reason).toBe(answer)
})

test('cash lines hold what stayed in the drawer, the change only informs', () => {
  const lines: PaymentLine[] = [
    { media: 'cash', amount: 42.5 },
    { media: 'cash', amount: 7.5, is_change: true },
  ]
  expect(sumPayments(lines)).toBe(42.5)
  expect(keptPayments(lines)).toEqual([{ media: 'cash', amount: 42.5 }])
})

// Cash kept plus change is the cash handed over: 42.5 + 7.5 = 50. A voucher's 16 shows in none of
// the amounts, only in the method.
test.each<[PaymentLine[], string, number, number, number]>([
  [[], 'cash', 0, 0, 0],
  [
    [
      { media: 'cash', amount: 42.5 },
      { media: 'cash', amount: 7.5, is_change: true },
    ],
    'cash',
    50,
    0,
    7.5,
  ],
  [[{ media: 'card', amount: 20 }], 'card', 0, 20, 0],
  [
    [
      { media: 'cash', amount: 5 },
      { media: 'card', amount: 20 },
    ],
    'mixed',
    5,
    20,
    0,
  ],
  [[{ media: 'meal_voucher', amount: 16, qty: 2 }], 'voucher', 0, 0, 0],
  [
    [
      { media: 'meal_voucher', amount: 16, qty: 2 },
      { media: 'cash', amount: 1 },
    ],
    'mixed',
    1,
    0,
    0,
  ],
])('%j is kept as %s, cash %d, card %d, change %d', (lines, method, amountCash, amountCard, change) => {
  const totals = legacyTotalsFromLines(lines)
  expect(totals).toEqual({
    payment_method: method,
    amount_cash: amountCash,
    amount_card: amountCard,
    amount_change: change,
  })
  // Totals hold no voucher amount, so those rows can't be rebuilt. The others come back as cash,
  // card, change, in that order.
  if (method !== 'voucher' && !lines.some((line) => line.media === 'meal_voucher'))
    expect(linesFromLegacyTotals(totals)).toEqual(lines)
})
