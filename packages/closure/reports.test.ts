/*
 * Checks the printed closure and the media breakdown by their visible results. The report tests
 * turn ticket lines into plain strings with `onPaper` and compare wording, order and omissions;
 * the media test stores sales first and reads them back through the query.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { onPaper, storeSale } from '@zoltpos/receipt/testing'
import { expect, test } from 'vitest'
import { paymentMediaReport } from './media-report'
import { closureReportLines } from './report-lines'
import type { ClosureTotals } from './totals'

/**
 * The optional fields are left out on purpose, and `expected_drawer` equals `cash`, which keeps
 * the drawer block off the paper.
 */
const quiet: ClosureTotals = {
  date: '2027-01-06',
  revenue: 20,
  tickets: 2,
  cash: 20,
  card: 0,
  other: 0,
  unexplained: 0,
  refunds: 0,
  refund_count: 0,
  voided_total: 0,
  voided_count: 0,
  opening: 0,
  cash_in: 0,
  cash_out: 0,
  expected_drawer: 20,
}
/**
 * Built from local parts, with month 0 for January, so the printed 23:05 is the same in every time
 * zone.
 */
const now = new Date(2027, 0, 6, 23, 5)

test('the report of a quiet day says no more than it has to', () => {
  expect(onPaper(closureReportLines('z', quiet.date, quiet, {}, [], now))).toEqual([
    'ZoltPos',
    'CLÔTURE Z',
    'Clôture journalière',
    '---',
    'Date | 2027-01-06',
    'Tickets | 2',
    '---',
    'Espèces | 20,00 EUR',
    'Carte | 0,00 EUR',
    '---',
    'TOTAL | 20,00 EUR',
    '[feed]',
    '06/01/2027 23:05',
    '[cut]',
  ])
})

test('what happened on a busy day stands in its place', () => {
  // The figures fit together: 5 + 0 + 2 gives the 7 of `other`, and 100 + 20 - 40 gives the drawer
  // of 80.
  const busy = {
    ...{
      ...quiet,
      other: 7,
      others: { check: 5, gift_card: 0, unpaid_invoice: 2 },
      rounding: -0.02,
      refunds: 3,
      refund_count: 1,
      voided_total: 8,
      voided_count: 2,
      unexplained: -0.01,
    },
    ...{ opening: 100, cash_out: 40, expected_drawer: 80 },
  }
  const merchant = { business_name: 'Da Mario', register_number: 3, lang: 'en', logo_base64: 'x' }
  const extra = [{ kind: 'text', text: 'not valid' } as const]
  const paper = onPaper(closureReportLines('x', quiet.date, busy, merchant, extra, now))
  expect(paper.slice(0, 3)).toEqual(['[image]', 'Da Mario', 'X REPORT'])
  expect(paper).toContain('Register | #3')
  // Comparing everything from here to the cut also proves what is absent: no line for the gift
  // card at 0 or for `cash_in`.
  expect(paper.slice(paper.indexOf('Cheque | 5,00 EUR'))).toEqual([
    'Cheque | 5,00 EUR',
    'Unpaid (invoice) | 2,00 EUR',
    'Discrepancy | -0,01 EUR',
    '---',
    'TOTAL | 20,00 EUR',
    'of which rounding | -0,02 EUR',
    'of which refunds (1) | -3,00 EUR',
    'Voided (2) | 8,00 EUR',
    '---',
    'Opening float | 100,00 EUR',
    'Paid out | -40,00 EUR',
    'EXPECTED CASH | 80,00 EUR',
    '[feed]',
    '06/01/2027 23:05',
    'not valid',
    '[cut]',
  ])
})

test('the media of some receipts, whatever they are called, also from before payment lines', () => {
  const db = openTestStore()
  const at = new Date(2027, 0, 6, 12)
  // Cash sales come to 42.5 + (20 - 5) - 2.5 = 55 and change to 7.5 + 5 = 12.5. The voided 100
  // counts nowhere, and the unknown name ends up under `other`.
  const ids = [
    {
      payments: [
        { media: 'contanti', amount: 42.5 },
        { media: 'cash', amount: 7.5, is_change: 1 },
        { media: 'seashells', amount: 1 },
      ],
    },
    { receipt: { amount_cash: 20, amount_change: 5, amount_card: 3 } },
    { receipt: { refund_of: 'x' }, payments: [{ media: 'cash', amount: -2.5 }] },
    { receipt: { voided: 1 }, payments: [{ media: 'cash', amount: 100 }] },
  ].map((sale) => storeSale(db, { at, ...sale }).receiptId)
  // Not among `ids`, so its 100 must not appear.
  storeSale(db, { at, payments: [{ media: 'cash', amount: 100 }] })
  expect(paymentMediaReport(db, ids)).toEqual({
    rows: [
      { media: 'cash', sales: 55, funds: 55, change: 12.5, qty: 3 },
      { media: 'card', sales: 3, funds: 3, change: 0, qty: 1 },
      { media: 'other', sales: 1, funds: 1, change: 0, qty: 1 },
    ],
    total: { sales: 59, funds: 59, change: 12.5, qty: 5 },
  })
})
