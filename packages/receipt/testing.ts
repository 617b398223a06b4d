/*
 * Helpers for tests: one writes a paid order straight into the store's tables, the other two turn
 * output back into strings that can be compared. storeSale fills in what a test leaves out and
 * returns the ids by which the sale is then read. onPaper flattens ticket blocks, and readPdf
 * recovers the texts from a finished PDF.
 */
import { randomUUID } from 'node:crypto'
import { inflateSync } from 'node:zlib'
import type { Store, Value } from '@zoltpos/local-db/store'
import { type Instant, utcStamp } from '@zoltpos/pos-core/time'
import type { TicketLine } from '@zoltpos/till/ticket-line'

type Fields = Record<string, Value>

/** A paid order as the sale leaves it. The fields given replace the usual ones. */
export function storeSale(
  db: Store,
  {
    at,
    order = {},
    lines = [],
    receipt = {},
    payments = [],
  }: {
    at: Instant
    order?: Fields
    lines?: Fields[]
    receipt?: Fields
    payments?: Fields[]
  },
): { receiptId: string; orderId: string } {
  const orderId = String(order.id ?? randomUUID())
  const receiptId = String(receipt.id ?? randomUUID())
  const created_at = utcStamp(at)
  // One transaction holds the whole sale, the order before its lines and the receipt before its
  // payments, so that each row's parent is there first.
  db.write((tx) => {
    // Names and values come from the same object and so keep the same order. A row whose id exists
    // is left as it was, so a second receipt can be stored for the same order.
    const insert = (table: string, fields: Fields) =>
      tx
        .prepare(
          `INSERT INTO ${table} (${Object.keys(fields)}) VALUES (${Object.keys(fields).map(() => '?')})
           ON CONFLICT (id) DO NOTHING`,
        )
        .run(...Object.values(fields))
    insert('orders', { id: orderId, type: 'counter', ...order })
    for (const line of lines) {
      insert('order_items', { id: randomUUID(), order_id: orderId, qty: 1, vat_rate: 21, ...line })
    }
    // The year is the local one of the sale; fields given for the receipt are spread later and
    // win.
    const sale = { receipt_number: 1, receipt_year: new Date(at).getFullYear(), payment_method: 'cash' }
    insert('receipts', { id: receiptId, order_id: orderId, created_at, total: 0, ...sale, ...receipt })
    for (const payment of payments) {
      insert('receipt_payments', { id: randomUUID(), receipt_id: receiptId, is_change: 0, ...payment })
    }
  })
  return { receiptId, orderId }
}

/** A ticket as a person reads it, one text for each block. */
export const onPaper = (lines: readonly TicketLine[]): string[] =>
  lines.map((line) => {
    switch (line.kind) {
      case 'text':
        return line.text
      case 'two-col':
        return `${line.left} | ${line.right}`
      case 'separator':
        // A separator without a character of its own shows as "---".
        return (line.char ?? '-').repeat(3)
      case 'qrcode':
        return `[qr ${line.data}]`
      case 'barcode':
        return `[barcode ${line.data}]`
      default:
        return `[${line.kind}]`
    }
  })

/** The texts of each page, in the order in which they were written. */
export function readPdf(pdf: Buffer): string[][] {
  // Latin-1 gives each byte one character and back, so the compressed data survives the search as
  // a string.
  const raw = pdf.toString('latin1')
  // Every stream found must be deflated, or inflating it throws. Within a page, the numbers
  // between the hex pieces are spacing and are skipped: "[<4869> 10 <21>] TJ" reads as "Hi!".
  return [...raw.matchAll(/stream\r?\n([\s\S]*?)\r?\nendstream/g)]
    .map(([, data = '']) => inflateSync(Buffer.from(data, 'latin1')).toString('latin1'))
    .map((page) =>
      [...page.matchAll(/\[(.*?)\] TJ/g)].map(([, text = '']) =>
        [...text.matchAll(/<([\da-f]*)>/g)]
          .map(([, hex = '']) => Buffer.from(hex, 'hex').toString('latin1'))
          .join(''),
      ),
    )
}
