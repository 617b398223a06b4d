/*
 * Runs a report as the back office sends it through the reader and the ticket builder, and
 * compares the text that would be on paper. One case has a filled report, the other one that is
 * almost empty.
 */
import '../../shell/testing'
import { expect, test } from 'vitest'
import { translator } from '../../shell/i18n/translator'
import { establishmentTicket, readEstablishmentReport } from './establishment-report'

/**
 * The types are mixed: an amount is the text '51' and a till number is the number 1, so reading
 * has to convert both. Departments and negative quantities are left out altogether.
 */
const sent = {
  date: '2027-01-04',
  est_no: '2.123.456.789',
  registers: [{ name: '', register_number: 1, pos_id: 'CZLT001', report_no: 7 }],
  missing: [{ name: 'Bar', reason: 'no_z' }],
  turnover: {
    transactions: [{ eventLabel: 'N', ticketCount: 2, amount: '51' }],
    vats: [{ label: 'B', rate: 12, taxableAmount: 45.54, vatAmount: 5.46, totalAmount: 51 }],
    payments: [
      {
        name: 'Cash',
        amount: [
          { type: 'PAYMENT', totalAmount: 50 },
          { type: 'TIP', totalAmount: 1 },
        ],
      },
    ],
    drawersOpenCount: 3,
  },
  users: [{ employeeId: '85073003328', totalAmount: 51 }],
  checks: { coherent: false },
}

/**
 * Puts both columns on one line with a bar between them; rules, feed and cut carry no text and
 * drop out.
 */
const printed = (report: unknown) =>
  establishmentTicket(translator.t, readEstablishmentReport(report), 'Mezzaluna').flatMap((line) =>
    line.kind === 'two-col' ? `${line.left} | ${line.right}` : line.kind === 'text' ? line.text : [],
  )

test('the report on paper names every till and hides who sold', async () => {
  await translator.changeLanguage('en')
  const lines = printed(sent)
  for (const line of [
    'Till 1 · CZLT001 | Z no. 7',
    'Bar | sales received, no Z',
    'Sales (N) (2) | 51.00 EUR',
    'B 12 % | 51.00 EUR',
    'Cash | 50.00 EUR',
    'Cash (TIP) | 1.00 EUR',
    'Drawer openings without a sale | 3',
    '•••3328 | 51.00 EUR',
  ])
    expect(lines).toContain(line)
  // The lines are joined because this is only a part of a line, while toContain on the list wants
  // a whole one.
  expect(lines.join()).toMatch('do not match each other')
})

test('what the back office leaves out is nothing', async () => {
  await translator.changeLanguage('en')
  expect(printed({ date: '2027-01-04', turnover: null })).toContain('No Z report received for this day.')
})
