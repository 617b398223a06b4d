/*
 * Follows the money of one ticket through its stages: what a payment step asks for and accepts,
 * whether the total still matches what was shown, which payment lines are written, and how much
 * meal vouchers may cover. The amounts are chosen to lie next to a rounding or tolerance limit.
 */
import { expect, test } from 'vitest'
import {
  buildPayments,
  checkChargedTotal,
  evaluatePaymentStep,
  mealVoucherCap,
  mealVoucherRemaining,
  type PaymentStepInput,
} from './payment-step'

const bill = { total: 12.47, covered: 0, cashPart: 0, roundingStep: 0.05 }
/**
 * 12.47 less 2 and 5 leaves 5.47. For cash, 5.47 + 5 is rounded to 10.45 and the 5 taken off
 * again, so 5.45 is due.
 */
const started = { ...bill, covered: 2, cashPart: 5 }

// Each row lists just the fields that matter to it, since toMatchObject ignores the others.
// Without `typed`, the step takes the whole amount due.
test.each<[string, PaymentStepInput, object]>([
  [
    'cash',
    { ...bill, method: 'cash' },
    { rest: 12.47, due: 12.45, amount: 12.45, change: 0, partial: false },
  ],
  [
    'a note',
    { ...bill, method: 'cash', typed: 20 },
    { change: 7.55, close: { method: 'cash', cash: 20, card: 0 } },
  ],
  [
    'exact coins',
    { ...bill, method: 'cash', typed: 12.45 },
    { change: 0, partial: false, canValidate: true },
  ],
  ['some cash', { ...bill, method: 'cash', typed: 10 }, { partial: true, change: 0, canValidate: true }],
  ['no cash', { ...bill, method: 'cash', typed: 0 }, { canValidate: false, blocked: 'zero' }],
  ['a rest no coin can pay', { ...bill, total: 0.02, method: 'cash' }, { due: 0, canValidate: true }],
  ['a rest one coin can pay', { ...bill, total: 0.03, method: 'cash' }, { due: 0.05, canValidate: true }],
  ['a card', { ...bill, method: 'card' }, { due: 12.47, close: { method: 'card', cash: 0, card: 12.47 } }],
  [
    'a card over the rest',
    { ...bill, method: 'card', typed: 12.48 },
    { blocked: 'card_over', partial: false },
  ],
  [
    'a card below the rest',
    { ...bill, method: 'card', typed: 5 },
    { blocked: 'card_partial_off', partial: true },
  ],
  [
    'a card below the rest, where allowed',
    { ...bill, method: 'card', typed: 5, allowPartialCard: true },
    { canValidate: true, partial: true },
  ],
  ['all cash is rounded together', { ...started, method: 'cash' }, { rest: 5.47, due: 5.45 }],
  ['card after cash', { ...started, method: 'card' }, { close: { method: 'mixed', cash: 5, card: 5.47 } }],
  [
    'nothing left',
    { ...bill, covered: 12.467, method: 'card' },
    { fullyCovered: true, canValidate: true, due: 0, close: { method: 'cash', cash: 0, card: 0 } },
  ],
])('payment step: %s', (_, input, step) => {
  expect(evaluatePaymentStep(input)).toMatchObject(step)
})

// 10.004 and 10 are the same in cents, while a whole cent of difference refuses the ticket and
// returns both amounts.
test('a ticket closes only at the amount that was shown; cash alone is rounded to coins', () => {
  const check = { dueExact: 10.004, shownExact: 10, cashOnly: false, step: 0.05 }
  expect(checkChargedTotal(check)).toEqual({ ok: true, charged: 10, vatBase: 10 })
  expect(checkChargedTotal({ ...check, dueExact: 10.01 })).toEqual({ ok: false, shown: 10, real: 10.01 })
  const odd = { dueExact: 12.47, shownExact: 12.47, step: 0.05 }
  // VAT still counts on 12.47, although coins pay 12.45.
  expect(checkChargedTotal({ ...odd, cashOnly: true })).toEqual({ ok: true, charged: 12.45, vatBase: 12.47 })
  expect(checkChargedTotal({ ...odd, cashOnly: false })).toMatchObject({ charged: 12.47 })
  // 7.46 are left for cash: 7.45.
  expect(checkChargedTotal({ ...odd, cashOnly: true, paidOtherwise: 5.01 })).toMatchObject({ charged: 12.46 })
})

test('cash keeps what it had to cover, the rest is change', () => {
  expect(buildPayments({ total: 42.5, cashGiven: 50 })).toEqual([
    { media: 'cash', amount: 42.5 },
    { media: 'cash', amount: 7.5, is_change: true },
  ])
  // The amount is for both vouchers together: 42.5 - 16 - 20 leaves 6.5 for cash, and the other
  // 3.5 of the 10 given go back. The check of 0 gets no line.
  const vouchers = { media: 'meal_voucher', amount: 16, qty: 2 }
  const extra = [vouchers, { media: 'check', amount: 0 }]
  const card = { cardAmount: 20, cardMedia: 'card_debit' as const, cardLabel: 'Terminal 2' }
  expect(buildPayments({ total: 42.5, cashGiven: 10, ...card, extra })).toEqual([
    vouchers,
    { media: 'cash', amount: 6.5 },
    { media: 'card_debit', amount: 20, label: 'Terminal 2' },
    { media: 'cash', amount: 3.5, is_change: true },
  ])
  // Vouchers and card make up the 36, so no cash line appears, and a card without a named medium
  // is written as "card".
  expect(buildPayments({ total: 36, cardAmount: 20, extra })).toEqual([
    vouchers,
    { media: 'card', amount: 20 },
  ])
})

test('meal vouchers pay the share of the eligible goods', () => {
  const items = [
    { product_id: 'soup', qty: 1, unit_price: 10 },
    { product_id: 'wine', qty: 1, unit_price: 5 },
    { product_id: null, qty: 1, unit_price: -2 },
  ]
  // Goods are 15, of which 10 are eligible. The credit of 2 is added back to the bill before
  // sharing: 10 / 15 * 14 is 9.33.
  const cap = mealVoucherCap({ items, eligible: (id) => id === 'soup', billTotal: 12 })
  // Once 10 have been taken, more than the cap, nothing remains, not a negative amount.
  expect([cap, mealVoucherRemaining(cap, 5, 7), mealVoucherRemaining(cap, 10, 7)]).toEqual([9.33, 4.33, 0])
  expect(mealVoucherCap({ items, eligible: () => false, billTotal: 12 })).toBe(0)
})
