/*
 * Checks stored receipts from database row to printed ticket. Every test starts with a fresh store
 * holding one product, one combo and one customer, stores its sale with storeSale, and then looks
 * at the built context, the printed lines or the snapshot for upload. Settings, promotions and
 * damaged columns are changed in the test that needs them, so no test depends on another.
 */
import { billOf } from '@zoltpos/bill/totals'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { buildReceiptTicketContext } from './context'
import { renderReceiptTicket, snapshotOf } from './receipt-ticket'
import { keepSalePricing } from './sale-pricing'
import { onPaper, storeSale } from './testing'

/**
 * Months count from 0, so this is 4 January 2027 at 18:30 local time. The happy hour below, from
 * 18:00 to 19:00, has to contain it.
 */
const evening = new Date(2027, 0, 4, 18, 30)
let till: ReturnType<typeof testTill>

beforeEach(() => {
  till = testTill(openTestStore())
  till.db.write((tx) => {
    tx.prepare(
      `INSERT INTO products (id, name, price, name_translations) VALUES ('soup', 'Soupe', 5, ?)`,
    ).run('{"nl":"Soep"}')
    tx.prepare(`INSERT INTO combos (id, name, price, name_translations) VALUES ('noon', 'Midi', 12, ?)`).run(
      '{"nl":"Lunch"}',
    )
    tx.prepare(
      `INSERT INTO customers (id, name, language, loyalty_points) VALUES ('ann', 'Ann', 'nl', 40)`,
    ).run()
  })
})

// Only names that still begin with the product's own name are translated: "Soupe (grande)" becomes
// "Soep (grande)" and keeps its addition, while "Potage" was typed by hand and stays. The sale
// gives no loyalty counts for the receipt, so both fall back to the customer's present 40 points.
test('the customer reads the ticket in their own language, whatever the till speaks', () => {
  till.settings.set('app_language', 'fr')
  const { receiptId } = storeSale(till.db, {
    at: evening,
    order: { customer_id: 'ann' },
    lines: [
      { product_id: 'soup', product_name: 'Soupe', unit_price: 5 },
      { product_id: 'soup', product_name: 'Soupe (grande)', unit_price: 7 },
      { product_id: 'soup', product_name: 'Potage', unit_price: 6 },
      { combo_id: 'noon', product_name: 'Midi', unit_price: 12 },
    ],
    receipt: { total: 30 },
  })
  const context = buildReceiptTicketContext(till, receiptId)
  expect(context?.basket?.map(({ name }) => name)).toEqual(['Soep', 'Soep (grande)', 'Potage', 'Lunch'])
  expect(context).toMatchObject({
    lang: 'nl',
    timestamp: evening,
    client: { loyalty_points_before: 40, loyalty_points_after: 40 },
  })
})

// Half of 20 leaves 10 for the wine: 10 / 1.21 gives a base of 8.26 and 1.74 of VAT. The soup's 10
// / 1.06 gives 9.43 and 0.57. The rates are expected in ascending order, although the wine was
// sold first.
test('the VAT of discounted lines is that of what they cost', () => {
  const { receiptId } = storeSale(till.db, {
    at: evening,
    lines: [
      { product_name: 'Wine', unit_price: 20, vat_rate: 21, discount_type: 'percent', discount_value: 50 },
      { product_name: 'Soup', unit_price: 10, vat_rate: 6 },
    ],
    receipt: { total: 20 },
  })
  expect(buildReceiptTicketContext(till, receiptId)?.vat_details).toEqual([
    { rate: 6, base: 9.43, vat: 0.57 },
    { rate: 21, base: 8.26, vat: 1.74 },
  ])
})

// The order is worth 4 x 5 = 20, but this receipt only 5. Its split line carries no VAT rate, so
// the 6 is found through the product id in the order: 5 / 1.06 gives 4.72 and leaves 0.28.
test('a part of a split bill shows its own lines', () => {
  const split_lines = JSON.stringify([{ product_id: 'soup', product_name: 'Soupe', qty: 1, unit_price: 5 }])
  const { receiptId } = storeSale(till.db, {
    at: evening,
    lines: [{ product_id: 'soup', product_name: 'Soupe', qty: 4, unit_price: 5, vat_rate: 6 }],
    receipt: { total: 5, split_lines },
  })
  const context = buildReceiptTicketContext(till, receiptId)
  expect(context?.basket).toMatchObject([{ qty: 1, line_total: 5 }])
  expect(context?.vat_details).toEqual([{ rate: 6, base: 4.72, vat: 0.28 }])
})

// The order holds 0.35 x 18 = 6.30, and each half is stored as one piece at 3.15 under a name that
// still shows the weight. Without the "equal" split mode that marks the line as a share, the
// weight in the name could lead to a price per kilo made from 3.15.
test('half of what the ham costs is no price per kilo', () => {
  const ham = { product_id: null, product_name: 'Ham (0.350 kg)', unit_price: 3.15 }
  const { receiptId } = storeSale(till.db, {
    at: evening,
    lines: [{ ...ham, qty: 0.35, unit_price: 18 }],
    receipt: { total: 3.15, split_lines: JSON.stringify([{ ...ham, qty: 1 }]), split_mode: 'equal' },
  })
  const paper = onPaper(renderReceiptTicket(till, receiptId)!.lines).join('\n')
  expect(paper).toContain('Ham (0,350 kg)')
  expect(paper).not.toContain('/kg')
})

// Two equal sales differ only in that one has its pricing kept. While the promotion is active,
// both show it; once it is switched off, the sale without kept pricing has nothing to take the
// name from and its label becomes null.
test('a reprint names the promotions of the sale, not those of today', () => {
  const promote = (sql: string) => till.db.write((tx) => tx.prepare(sql).run())
  promote(`INSERT INTO promotions (id, name, type, value, starts_at, ends_at)
    VALUES ('p', 'Happy hour', 'fixed_euro', 1, '2027-01-04 18:00', '2027-01-04 19:00')`)
  const sale = () =>
    storeSale(till.db, {
      at: evening,
      lines: [{ product_name: 'Tea', unit_price: 3 }],
      receipt: { total: 2 },
    })
  const [kept, older] = [sale(), sale()]
  till.db.write((tx) => keepSalePricing(tx, kept.receiptId, billOf(tx, kept.orderId, evening), {}, null))
  const labels = () =>
    [kept, older].map(({ receiptId }) => buildReceiptTicketContext(till, receiptId)?.basket?.[0]?.promo)

  expect(labels()).toEqual(['Happy hour -1,00 EUR', 'Happy hour -1,00 EUR'])
  promote('UPDATE promotions SET active = 0')
  expect(labels()).toEqual(['Happy hour -1,00 EUR', null])
  expect(onPaper(renderReceiptTicket(till, kept.receiptId)!.lines)).toContain('Promotions | -1,00 EUR')
})

// The broken split_lines count as an empty list, so the basket falls back to the lines of the
// order, and the broken footer gives no fiscal lines.
test('damaged columns cost their own lines, never the ticket', () => {
  const { receiptId } = storeSale(till.db, {
    at: evening,
    lines: [{ product_name: 'Tea', unit_price: 3 }],
    receipt: { total: 3, split_lines: '{', fiscal_footer: '[', payment_method: 'card' },
  })
  expect(buildReceiptTicketContext(till, receiptId)).toMatchObject({
    business_name: 'ZoltPos',
    basket: [{ name: 'Tea' }],
    fiscal_info: [],
    payment_info: ['Paiement : card'],
  })
  expect(buildReceiptTicketContext(till, 'unknown')).toBeNull()
})

// A logo of 60,000 characters still fits and one of 70,000 is dropped, while the rest of the
// ticket stays. When the text alone is 70,000 long there is nothing left to drop, and the snapshot
// is undefined. The QR code with the receipt's own address is sent with empty data and a link
// mark; the other code keeps its data.
test('the uploaded ticket leaves out the cut, its own address and, where it would be too large, the logo', () => {
  const { receiptId } = storeSale(till.db, {
    at: evening,
    receipt: { cloud_url: 'https://shop.test/r/1' },
  })
  const kinds = () => snapshotOf(renderReceiptTicket(till, receiptId)!)?.map(({ kind }) => kind)
  till.settings.set('ticket.template', '%logo%\n%name%\n<qr data="%qr_url%"/>\n<qr data="other"/>\n<cut/>')
  till.settings.set('company.logo_base64', 'a'.repeat(60_000))
  expect(kinds()).toEqual(['image', 'text', 'qrcode', 'qrcode'])
  expect(snapshotOf(renderReceiptTicket(till, receiptId)!)?.slice(2)).toEqual([
    { kind: 'qrcode', data: '', size: 6, link: 'ticket' },
    { kind: 'qrcode', data: 'other', size: 6 },
  ])
  till.settings.set('company.logo_base64', 'a'.repeat(70_000))
  expect(kinds()).toEqual(['text', 'qrcode', 'qrcode'])
  till.settings.set('ticket.template', 'x'.repeat(70_000))
  expect(kinds()).toBeUndefined()
})

// The mark has to be the very first line and to stand on the paper exactly twice.
test('a voided receipt that is printed again says that it is void', () => {
  const { receiptId } = storeSale(till.db, { at: evening, receipt: { total: 5, voided: 1 } })
  const paper = onPaper(renderReceiptTicket(till, receiptId)!.lines)
  expect([paper[0], paper.filter((line) => line === 'ANNULÉ').length]).toEqual(['ANNULÉ', 2])
})
