import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { onPaper, readPdf } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { noPeers } from '@zoltpos/till/peers'
import { closedPrinter } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { expect, test } from 'vitest'
import { CASHIER, openBelgianShop } from '../fiscal/testing'
import { openCounter, written } from '../receipts/testing'
import { printingChannels } from './channels'

/**
 * Prices include VAT. Together with the wine this makes the 80.00 that most sums below start from.
 */
const STEAK = { product_name: 'Steak', unit_price: 44, vat_rate: 12 }
const WINE = { product_name: 'Wine', unit_price: 36, vat_rate: 21 }

/** A table whose guests ask for the bill, on paper and on their phone. */
function openTable(language: string) {
  // Replaced on each print or PDF, so a test sees the latest bill and not a pile of them.
  let paper: string[] = []
  let phone: string[] = []
  const shop = openCounter({
    clock: handClock(new Date(2027, 5, 1, 12).getTime()),
    printer: {
      ...closedPrinter,
      async print(lines) {
        paper = onPaper(lines)
        return { ok: true }
      },
    },
    peers: {
      ...noPeers,
      publishPdf(bytes) {
        phone = readPdf(bytes).flat()
        return { token: 't', url: 'http://till/bill' }
      },
    },
  })
  const { till, order, receipts } = shop
  till.settings.set('app_language', language)
  // The template asks for no more than the total and the VAT table. The gross total, payments,
  // rest and banner that the tests expect are put in by the printing code, ahead of the cut.
  till.settings.set('ticket.template', 'TOTAL %total%\n%tva_details%\n<cut/>')
  order('o1', [STEAK, WINE])
  const ask = async () => {
    await printingChannels(till)['print:preconto']('o1')
    await receipts['pdf:preconto']('o1')
    // Between the last dish and the two notes.
    const sums = phone.slice(phone.findIndex((text) => text.includes('Wine')) + 2, -2)
    // The PDF's text has the euro sign as byte 0x80, its place in the Windows-1252 encoding.
    return { paper, phone: sums.map((text) => text.replace('\x80', '€')) }
  }
  return { ...shop, ask }
}

/**
 * An equal split pays a share of each dish's price: 22 + 18 = 40, half of 80.
 */
const half: Partial<SaleRequest> = {
  split_mode: 'equal',
  split_lines: [
    { order_item_id: 'o1-1', qty: 1, ...STEAK, unit_price: 22 },
    { order_item_id: 'o1-2', qty: 1, ...WINE, unit_price: 18 },
  ],
}

test('one guest paid the steak: the others are asked for the wine and its VAT', async () => {
  const { ask, pay } = openTable('en')
  written(
    await pay('o1', 44, {
      split_mode: 'items',
      split_lines: [{ order_item_id: 'o1-1', qty: 1, ...STEAK }],
    }),
  )
  // 80 − 44 leaves the wine's 36, and 36 / 1.21 = 29.75 leaves 6.25 of VAT. The steak's 12% must
  // not show up any more.
  expect(await ask()).toEqual({
    paper: [
      'TOTAL 36,00 EUR',
      'Rate        Net      VAT    Gross',
      '21,00%    29,75     6,25    36,00',
      'Gross total | 80,00 EUR',
      'Paid | -44,00 EUR',
      'Left to pay | 36,00 EUR',
      '[feed]',
      'PROVISIONAL BILL (not fiscal)',
      '[feed]',
      '[cut]',
    ],
    phone: [
      ...['Gross total', '€ 80.00', 'Paid', '- € 44.00', 'Subtotal', '€ 29.75', 'VAT', '€ 6.25'],
      ...['Left to pay', '€ 36.00'],
    ],
  })
})

test('what comes off the lines leaves what is to be paid, to the cent', async () => {
  const { ask, run } = openTable('en')
  // 6.49 × 3.19 = 20.7031, shown as 20.70. Less 5% that is 19.6679, so 19.67 is to be paid. The
  // discount has to be their difference, 1.03; rounded by itself it would be 1.04, and the bill
  // wouldn't add up.
  run("UPDATE order_items SET qty = 6.49, unit_price = 3.19, discount_type = 'percent', discount_value = 5")
  run("DELETE FROM order_items WHERE id = 'o1-1'")
  const { paper, phone } = await ask()
  expect([paper[0], ...paper.filter((line) => line.includes(' | '))]).toEqual([
    'TOTAL 19,67 EUR',
    'Gross total | 20,70 EUR',
    'Discount | -1,03 EUR',
  ])
  expect(phone.slice(0, 4)).toEqual(['Gross total', '€ 20.70', 'Discount', '- € 1.03'])
})

test('the bill speaks the language that the receipt will have', async () => {
  const { ask, run, till } = openTable('fr')
  // The till speaks French but the customer Dutch, and the customer's language has to win, for the
  // dish names as well.
  run("INSERT INTO customers (id, name, language) VALUES ('ann', 'Ann', 'nl')")
  run("UPDATE orders SET customer_id = 'ann'")
  run(`UPDATE products SET name = 'Steak', name_translations = '{"nl":"Biefstuk"}'`)
  run("UPDATE order_items SET product_name = 'Steak' WHERE id = 'o1-1'")
  // The template from `openTable` prints no dishes, so this one brings them in.
  till.settings.set('ticket.template', '%basket_section%\n<cut/>')
  const { paper, phone } = await ask()
  // The `s` flag lets the dot run across the joined lines: the dish comes first, the banner after
  // it.
  expect(paper.join('\n')).toMatch(/Biefstuk.*VOORLOPIGE/s)
  expect(phone.at(-2)).toBe('TOTAAL')
})

type Table = ReturnType<typeof openTable>

// A row holds a title, the till's language, what is paid or changed beforehand, and the sums
// expected on paper. The last sum must be the one still to pay, because the test derives the total
// and the phone's text from it.
test.each<[string, string, (table: Table) => unknown, string[]]>([
  [
    'half of it, after a discount',
    'nl',
    async ({ run, pay }) => {
      // The discount comes off before the payment: 80 − 10 − 40 = 30.
      run("UPDATE orders SET discount_type = 'fixed', discount_value = 10")
      written(await pay('o1', 40, half))
    },
    ['Brutototaal | 80,00 EUR', 'Korting | -10,00 EUR', 'Betaald | -40,00 EUR', 'Nog te betalen | 30,00 EUR'],
  ],
  [
    'a part by a card whose receipt isn’t written yet',
    'fr',
    ({ orders }) => orders['db:orders:add-payment']('o1', { id: 'c', media: 'card', amount: 44 }),
    ['Total brut | 80,00 EUR', 'Payé | -44,00 EUR', 'Reste à payer | 36,00 EUR'],
  ],
  [
    'all of it but a cent that no coin pays',
    'it',
    async ({ till, pay, run }) => {
      // 44 + 36.01 = 80.01, which cash in steps of 0.05 settles with 80.00. The odd cent must not
      // be asked for, so the rest is 0,00.
      till.settings.set('cash_rounding', '0.05')
      run("UPDATE order_items SET unit_price = 36.01 WHERE id = 'o1-2'")
      written(await pay('o1', 80))
    },
    ['Totale lordo | 80,01 EUR', 'Pagato | -80,00 EUR', 'Resta da pagare | 0,00 EUR'],
  ],
])('others have paid %s', async (_, language, payPart, sums) => {
  const table = openTable(language)
  await payPart(table)
  const { paper, phone } = await table.ask()
  const left = sums.at(-1)!.split(' | ')[1]!
  expect(paper[0]).toBe(`TOTAL ${left}`)
  expect(paper.filter((line) => line.includes(' | '))).toEqual(sums)
  // Turns the paper's way of writing into the phone's: '36,00 EUR' loses its last four characters
  // and gets a point, giving '€ 36.00'.
  expect(phone.slice(-2)).toEqual([sums.at(-1)!.split(' | ')[0], `€ ${left.slice(0, -4).replace(',', '.')}`])
})

test('the signed bill says what a card has paid that has no receipt yet', async () => {
  let paper: string[] = []
  const print = async (lines: readonly TicketLine[]) => {
    paper = onPaper(lines)
    return { ok: true } as const
  }
  const { till, order, orders } = await openBelgianShop({ printer: { ...closedPrinter, print } })
  order('o1', [{}], { table_id: 't4' })
  // Adds a payment without writing a receipt, so the bill has to find the 4.00 among the order's
  // payments.
  await orders['db:orders:add-payment']('o1', { id: 'c', media: 'card', amount: 4 })
  await printingChannels(till)['print:preconto']('o1', CASHIER.id)
  // Here TOTAL stays at the full 10,00 and the rest of 6,00 follows below, unlike the plain
  // template above, whose TOTAL is what is left.
  expect(paper.filter((line) => / EUR|^TOTAL/.test(line))).toEqual([
    'TOTAL : | EUR 10,00',
    'Payé | -4,00 EUR',
    'Reste à payer | 6,00 EUR',
  ])
})

test('the note of the order stands on the bill that the waiter brings', async () => {
  const { ask, run } = openTable('en')
  run("UPDATE orders SET notes = 'Birthday: Léa'")
  const { paper, phone } = await ask()
  expect([paper, phone]).toEqual([
    expect.arrayContaining(['Birthday: Léa']),
    expect.arrayContaining(['Birthday: Léa']),
  ])
  // A delivery's number is its customer's name, too.
  run("UPDATE orders SET notes = 'UE-1234', customer_name = 'UE-1234'")
  // A note that equals the customer's name is left out. On a list, `toContain` looks for a line
  // that is exactly this text.
  expect((await ask()).paper).not.toContain('UE-1234')
})

test('the bill of a menu has the VAT that its receipt will have, also when a part of it is paid', async () => {
  let phone: string[] = []
  const peers = {
    ...noPeers,
    publishPdf(bytes: Buffer) {
      phone = readPdf(bytes).flat()
      return { token: 't', url: 'http://till/bill' }
    },
  }
  const { till, order, orders, receipts, run, pay, row } = await openBelgianShop({ peers })
  // The two dishes share the menu's price of 12 as 11 and 1, so two lunches hold 22 at one rate
  // and 2 at the other.
  run("UPDATE combo_items SET menu_price = 11 WHERE id = 'lunch-1'")
  run("UPDATE combo_items SET menu_price = 1 WHERE id = 'lunch-2'")
  const lunches = { product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12, qty: 2 }
  order('o1', [lunches])
  const ask = () => printingChannels(till)['print:preconto']('o1', CASHIER.id)
  expect(await ask()).toMatchObject({ owed: { left: 24, vat: 2.71 } })
  await receipts['pdf:preconto']('o1')
  expect(phone.map((text) => text.replace('\x80', '€'))).toContain('€ 2.71')
  await orders['db:orders:add-payment']('o1', { id: 'c', media: 'card', amount: 12 })
  // The card leaves 12 of 24, and with it about half of the VAT.
  expect(await ask()).toMatchObject({ owed: { left: 12, vat: 1.35 } })
  written(await pay(order('o2', [lunches]), 24, { staff_id: CASHIER.id }))
  // The receipt of a second, equal order has 2.36 + 0.35 = 2.71 of VAT, the same as the bill
  // announced before anything was paid.
  expect(row('SELECT vat_breakdown AS vat FROM receipts')).toEqual({
    vat: JSON.stringify({ 12: { base: 19.64, vat: 2.36 }, 21: { base: 1.65, vat: 0.35 } }),
  })
})
