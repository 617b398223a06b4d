/*
 * Exercises the printing channels on a test till with a fresh store for each test. The fake
 * printer turns the ticket lines into text and keeps the last ticket in a shared variable, which
 * the tests compare line by line. Tests that need a refusing fiscal module swap it on the till
 * after the channels were made, so the channels have to look it up at the time of the call.
 */
import type { Store } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { onPaper, storeSale } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { closedPrinter } from '@zoltpos/till/printer'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { printingChannels } from './channels'

let db: Store
let till: ReturnType<typeof testTill>
let channels: ReturnType<typeof printingChannels>
let paper: string[]

/**
 * Only printing is replaced. Everything else comes from the closed printer, which is why the
 * drawer test at the end gets an answer about a missing printer.
 */
const printer = {
  ...closedPrinter,
  async print(lines: Parameters<typeof onPaper>[0]) {
    // Each print replaces the previous ticket, so a test must check the paper before it prints
    // again. An empty list means that nothing was printed since the setup.
    paper = onPaper(lines)
    return { ok: true } as const
  },
}

beforeEach(() => {
  db = openTestStore()
  paper = []
  // Months count from zero, so this is noon on 1 June 2027, and 2027 is the running year for a
  // reprint that names no year.
  till = testTill(db, { printer, clock: handClock(new Date(2027, 5, 1, 12).getTime()) })
  till.settings.set('ticket.template', '%nb_ticket%\n%basket%\n%total%\n<cut/>')
  channels = printingChannels(till)
})

/**
 * Sells one item at 23:00 on 3 March of the given year. The receipt id doubles as the product
 * name, so the paper tells which receipt came out.
 */
const sell = (receipt_number: number, year: number, id: string) =>
  storeSale(db, {
    at: new Date(year, 2, 3, 23),
    lines: [{ product_name: id, unit_price: 5 }],
    receipt: { id, receipt_number, total: 5 },
  })

test('a receipt, its copy in the customer’s language, and none without a receipt', async () => {
  db.write((tx) => tx.prepare(`INSERT INTO customers (id, name, language) VALUES ('c', 'C', 'nl')`).run())
  const { orderId } = sell(7, 2027, 'a')
  // The customer is attached after the sale, and the copy still comes out in Dutch: the language
  // is looked up when printing, not when selling.
  db.write((tx) => tx.prepare(`UPDATE orders SET customer_id = 'c' WHERE id = ?`).run(orderId))
  const ticket = ['7', 'a | 5,00 EUR', '5,00 EUR']
  expect(await channels['print:receipt']('a')).toEqual({ ok: true })
  expect(paper).toEqual([...ticket, '[cut]'])
  await channels['print:receipt']('a', { duplicate: true })
  expect(paper).toEqual(['DUPLICAAT', '[feed]', ...ticket, '---', 'DUPLICAAT', '[feed]', '[cut]'])
  expect(await channels['print:receipt']('b')).toEqual({ ok: false, reason: 'receipt_not_found' })
})

test('a copy that the fiscal module refuses to sign is not printed', async () => {
  sell(7, 2027, 'a')
  // The copy is signed before its lines are built, so the rejection comes back as a refusal
  // carrying the error's text and the paper stays empty.
  const signCopy = () => Promise.reject(new Error('no card'))
  till.fiscal = { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, signCopy } }
  const answer = await channels['print:receipt']('a', { duplicate: true })
  expect(answer).toMatchObject({ ok: false, fiscal_error: true, reason: 'no card' })
  expect(paper).toEqual([])
})

// Both years hold a number 7. Without a year the running one, 2027, is meant; a year or a full
// date reaches back to 2026.
test.each([
  [{ number: 7 }, 'this year'],
  [{ number: 7, year: 2026 }, 'last year'],
  [{ number: 7, date: '2026-03-03' }, 'last year'],
])('the ticket that %j names', async (ask, sold) => {
  sell(7, 2026, 'last year')
  sell(7, 2027, 'this year')
  await channels['receipt:reprint-by-number'](ask)
  expect(paper).toContain(`${sold} | 5,00 EUR`)
})

test('a ticket of a Belgian night is found by the day on its paper, and by that of its evening', async () => {
  till.settings.set('fdm.sce_enabled', '1')
  const receipt = { id: 'late', receipt_number: 7, total: 5 }
  // Sold at 01:00 on 4 March. The calendar day is the 4th, but the evening it belongs to began on
  // the 3rd, so both dates find it; the search for the 5th starts at a midnight after the sale.
  storeSale(db, { at: new Date(2027, 2, 4, 1), lines: [{ product_name: 'late', unit_price: 5 }], receipt })
  const found = async (date: string) => (await channels['receipt:reprint-by-number']({ number: 7, date })).ok
  expect([await found('2027-03-03'), await found('2027-03-04'), await found('2027-03-05')]).toEqual([
    true,
    true,
    false,
  ])
})

test('a number that was never sold is answered in words', async () => {
  expect(await channels['receipt:reprint-by-number']({ number: 7, date: '2027-03-03' })).toEqual({
    ok: false,
    reason: 'not_found',
    message: 'Aucun ticket trouve avec ce numero a cette date',
  })
})

test('the pre-bill shows what was taken off, and that it is none', async () => {
  const { orderId } = storeSale(db, {
    at: till.clock.now(),
    order: { discount_type: 'percent', discount_value: 10 },
    lines: [{ product_name: 'Tea', qty: 4, unit_price: 5 }],
  })
  await channels['print:preconto'](orderId)
  // Four teas at 5.00 make 20.00 and 10 % takes off 2.00. The basket line keeps the gross amount,
  // the total shows 18.00, and the deductions stand between the total and the provisional mention.
  expect(paper).toEqual([
    '----',
    'Tea | 20,00 EUR',
    '  4 x 5,00 EUR',
    '18,00 EUR',
    'Total brut | 20,00 EUR',
    'Remise | -2,00 EUR',
    '[feed]',
    'ADDITION PROVISOIRE (non fiscale)',
    '[feed]',
    '[cut]',
  ])
  expect(await channels['print:preconto']('none')).toEqual({ ok: false, reason: 'order_not_found' })
})

test('a parked ticket can be scanned again; a cancelled one has no code', async () => {
  const items = [{ product_name: 'Tea', qty: 2, unit_price: 3 }]
  const labels = { title: ' ', hint: 'Keep me' }
  // The title is a blank, so the default heading is printed, while the given hint is kept. The
  // number near the top is the code without its HOLD prefix.
  await channels['print:hold']({ code: 'HOLD12345678', items, labels })
  expect(paper).toEqual([
    'TICKET EN ATTENTE',
    '[feed]',
    '12345678',
    'Tea | 6,00 EUR',
    '  2 x 3,00 EUR',
    '6,00 EUR',
    '---',
    'TICKET EN ATTENTE',
    '[feed]',
    '[barcode HOLD12345678]',
    'HOLD12345678',
    'Keep me',
    '[feed]',
    '[cut]',
  ])
  // The items add up to 2 x 3.00 = 6.00 but the total says 5.00, so the difference of 1.00 has to
  // appear as a discount.
  await channels['print:cancelled']({ items, total: 5 })
  expect(paper.filter((line) => line === 'TICKET ANNULE')).toHaveLength(2)
  expect(paper).toEqual(expect.arrayContaining(['Total brut | 6,00 EUR', 'Remise | -1,00 EUR', '5,00 EUR']))
  // A code made of a space counts as missing and is refused.
  expect(await channels['print:credit-note']({ code: ' ', items })).toEqual({
    ok: false,
    reason: 'missing_code',
  })
})

test('only a sale opens the drawer without being signed for', async () => {
  const signDrawerOpen = () => Promise.reject(new Error('no card'))
  till.fiscal = { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, signDrawerOpen } }
  expect(await channels['printer:open-drawer']()).toMatchObject({ ok: false, reason: 'no card' })
  // The signing still rejects here. An answer that comes from the printer therefore proves that a
  // sale never asked for a signature.
  const answer = await channels['printer:open-drawer']({ context: 'sale' })
  expect(answer).toEqual({ ok: false, reason: 'no_printer_configured' })
})
