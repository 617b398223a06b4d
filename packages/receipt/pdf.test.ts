/*
 * Renders pre-bills, receipts and tickets to PDF and reads their texts back page by page, so the
 * tests check what stands on paper and in which order. One bill serves the pre-bill and the
 * receipt; the other tests pass ticket lines directly, with lengths and contents at the extremes.
 */
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { expect, test } from 'vitest'
import { renderPrecontoPDF, renderReceiptPDF, renderTicketPDF } from './pdf'
import { readPdf } from './testing'

/**
 * The items come to 8, the total is 18: the totals are printed as given, not added up from the
 * rows.
 */
const bill = {
  restaurantName: 'Da Mario',
  createdAt: new Date(2027, 0, 4, 19, 5).toISOString(),
  items: [
    { product_name: 'Pizza', qty: 1, unit_price: 2.5, vat_rate: 6 },
    { product_name: 'Pizza', qty: 1, unit_price: 3, vat_rate: 6 },
    { product_name: 'Pizza', qty: 1, unit_price: 2.5, vat_rate: 6 },
  ],
  subtotal: 16.98,
  vat: 1.02,
  total: 18,
}

test('the pre-bill adds up equal lines and says from which sum the discount went off', async () => {
  // No gross total is passed, so it is worked out: 18 + 2 = 20.
  const [texts = []] = readPdf(await renderPrecontoPDF({ ...bill, lang: 'de', discount: 2 }))
  // Texts come back in the single-byte encoding of the standard fonts, where the euro sign is
  // 0x80.
  const euro = '\x80'
  expect(texts.slice(0, 12)).toEqual([
    'ADDITION',
    'DOCUMENT NON FISCAL',
    'Da Mario',
    '04/01/2027 19:05',
    '2\xd7 Pizza',
    `${euro} 5.00`,
    '1\xd7 Pizza',
    `${euro} 3.00`,
    'Total brut',
    `${euro} 20.00`,
    'Remise',
    `- ${euro} 2.00`,
  ])
})

test('the plain receipt lists only what was paid', async () => {
  const paid = { paymentMethod: 'mixed', amountCash: 10, amountCard: 8, amountChange: 0 }
  // JavaScript lists whole-number keys first, so 21 comes before 5.5 although it was added later.
  const vatBreakdown = { '5.5': { base: 1, vat: 0.06 }, '21': { base: 2, vat: 0.42 } }
  const pdf = await renderReceiptPDF({ ...bill, ...paid, lang: 'en', receiptNumber: 7, vatBreakdown })
  const texts = readPdf(pdf)[0]!.map((text) => text.replace('\x80', 'EUR'))
  expect(texts[1]).toBe('NO. 7')
  expect(texts.slice(texts.indexOf('VAT summary'))).toEqual([
    'VAT summary',
    '21% on EUR 2.00',
    'EUR 0.42',
    '5.5% on EUR 1.00',
    'EUR 0.06',
    'Payment',
    'Mixed',
    'Cash',
    'EUR 10.00',
    'Card',
    'EUR 8.00',
  ])
})

test('a long ticket goes on over the page, with both ends of each row', async () => {
  const rows = Array.from(
    { length: 200 },
    (_, row): TicketLine => ({ kind: 'two-col', left: `a${row}`, right: `b${row}` }),
  )
  // Too many rows for one page of 1200 points; neither end of a row may get lost at the break.
  const pages = readPdf(await renderTicketPDF(rows))
  expect(pages.flat()).toEqual(rows.flatMap((_, row) => [`a${row}`, `b${row}`]))
  expect(pages).toHaveLength(2)
})

test('a name that never ends holds up nobody, and what stands behind it is still on paper', async () => {
  // Both are 50,000 characters long: one word without a gap in a standard font, and many short
  // words that need the wider Cyrillic one.
  for (const name of ['x'.repeat(50_000), 'жук '.repeat(12_500)]) {
    const startedAt = performance.now()
    const pdf = await renderTicketPDF([
      { kind: 'two-col', left: name, right: '1,50' },
      { kind: 'text', text: 'Thank you' },
    ])
    // On a busy machine, too; it was half a minute.
    expect(performance.now() - startedAt).toBeLessThan(5000)
    expect(readPdf(pdf).flat()).toContain('Thank you')
  }
})

test('letters that the fonts lack, a broken logo and an endless code cost nothing else', async () => {
  // The picture can't be opened and 9000 characters exceed what a QR code holds, so neither leaves
  // a text.
  const pdf = await renderTicketPDF([
    { kind: 'image', base64: 'no picture' },
    { kind: 'qrcode', data: 'x'.repeat(9000) },
    { kind: 'text', text: 'Menu\t– 5\u202f€ 寿司' },
  ])
  // Tab and narrow space become plain spaces, and each Japanese letter one question mark.
  expect(readPdf(pdf)).toEqual([['Menu \x96 5 \x80 ??']])
})
