/*
 * Pins down three rules that need neither a printer nor a database: which payments are declared,
 * when a charged amount fits its lines, and what the pole shows. Each has a table of cases and one
 * assertion.
 */
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { expect, test } from 'vitest'
import { rtPaymentsFromLines } from './payments'
import { poleLines } from './pole-lines'
import { checkSaleConsistency } from './sale-guard'

// In the first case 16.50 kept and 3.50 of change add up to the 20.00 handed over, and the cash
// moves behind the card.
test.each<[string, PaymentLine[], [string, number][]]>([
  [
    'cash of 20 for 16.50, after a card',
    [
      { media: 'cash', amount: 16.5 },
      { media: 'card', amount: 10 },
      { media: 'cash', amount: 3.5, is_change: true },
    ],
    [
      ['CARTA', 10],
      ['CONTANTI', 20],
    ],
  ],
  [
    'change although no cash was kept',
    [
      { media: 'card', amount: 15, label: 'VISA' },
      { media: 'cash', amount: 0.5, is_change: true },
    ],
    [
      ['CARTA', 15],
      ['CONTANTI', 0.5],
    ],
  ],
  [
    'a medium has its own name, unless only its label names it',
    [
      { media: 'gift_card', amount: 5, label: '29316766139177' },
      { media: 'other', amount: 5, label: 'Buoni comunali' },
    ],
    [
      ['BUONO REGALO', 5],
      ['Buoni comunali', 5],
    ],
  ],
  ['no change', [{ media: 'vidange', amount: 2 }], [['BUONO VUOTI', 2]]],
])('the printer hears what was handed over: %s', (_what, lines, payments) => {
  // Comparing whole lists checks the order of the payments as well; type and quantity are left
  // out.
  expect(rtPaymentsFromLines(lines).map(({ description, amount }) => [description, amount])).toEqual(payments)
})

// Charging 3001 leaves a gap of -1, inside the smallest tolerance of one cent, while 3002 leaves
// -2 and fails. Coins of 5 widen the tolerance, so 3005 passes. At 2400 the gap is 600, of which
// 500 is explained, and the remaining 100 is too much.
test.each([
  [3001, 0, 0, undefined],
  [3002, 0, 0, 'charged_above_lines'],
  [3005, 0, 5, undefined],
  [2500, 500, 0, undefined],
  [2400, 500, 0, 'unexplained_discount'],
])(
  'lines of 30.00 charged as %d cents, with %d explained and coins of %d',
  (charged, explained, step, reason) => {
    const check = checkSaleConsistency({
      lineSumCents: 3000,
      chargedCents: charged,
      explainedCents: explained,
      roundingStepCents: step,
    })
    expect(check.ok ? undefined : check.reason).toBe(reason)
  },
)

/**
 * The state of a case is spread over this one, so a row can blank the name or take the total away.
 */
const shop = { business_name: 'Bar Città', total: 12.5 }

// The long name is cut at 20 characters after folding, which leaves its trailing space.
test.each([
  [{ mode: 'cart', cart: [{}, { product_name: 'Caffè', qty: 2 }] }, ['2x Caffe', '           EUR 12.50']],
  [
    { mode: 'cart', cart: [{ product_name: 'Tagliatelle al ragù bolognese', qty: 1 }] },
    ['Tagliatelle al ragu ', '           EUR 12.50'],
  ],
  [{ mode: 'cart', cart: [] }, null],
  [{ mode: 'payment' }, ['TOTALE', '           EUR 12.50']],
  [{ mode: 'payment', total: null }, null],
  [{ mode: 'idle' }, ['    BENVENUTI DA', '     Bar Citta']],
  [{ mode: 'idle', pole: { welcome: ' WELCOME TO ' } }, ['     WELCOME TO', '     Bar Citta']],
  [{ mode: 'idle', business_name: ' ' }, 'release'],
  [{ mode: 'closed', business_name: '' }, ['    CASSA CHIUSA', ' '.repeat(20)]],
  [{ mode: 'cart', veille: true }, 'release'],
])('for %j the guest reads %j', (state, lines) => {
  expect(poleLines({ ...shop, ...state })).toEqual(lines)
})
