/*
 * Makes one invoice out of one paid receipt for shops in Italy, and lists the invoices made.
 * Everything that can refuse the request is checked before write is called, so a refusal uses up
 * no invoice number. The number, the XML that carries it and the stored row then belong to one
 * db.write. Nothing here sends the file anywhere.
 */
import { randomUUID } from 'node:crypto'
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { generateFatturaPAXml } from '@zoltpos/fiscal-engine/fatturapa'
import {
  computeInvoiceTotals,
  type InvoiceLine,
  invoiceLinesFromReceipt,
} from '@zoltpos/fiscal-engine/invoice-lines'
import {
  type Emittente,
  type InvoiceCustomer,
  loadFatturaPAEmittente,
  validateCustomer,
  validateEmittente,
} from '@zoltpos/fiscal-engine/invoice-parties'
import { loadMerchantProfile } from '@zoltpos/fiscal-engine/merchant-profile'
import { logActivity } from '@zoltpos/local-db/activity'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { localDateISO, localDayBounds, utcStamp } from '@zoltpos/pos-core/time'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { hasRefunds } from './void-receipt'

export interface InvoiceRequest {
  receipt_id: string
  customer: InvoiceCustomer
  customer_id?: string | null
  notes?: string | null
  staff_id?: string | null
}

type InvoiceAnswer =
  | { ok: true; id: string; number: number; year: number }
  | {
      ok: false
      reason:
        | 'invoicing_not_available'
        | 'receipt not found'
        | 'receipt voided'
        | 'refund_receipt'
        | 'partially_refunded'
        | 'invoice already exists'
        | 'no_items'
        | 'emittente_incomplete'
        | 'customer_incomplete'
      /** The invoice that exists. */
      id?: string
      missing?: string[]
    }

const posInvoicingAllowed = (db: Db) => loadMerchantProfile(db).country === 'IT' && !beSceActive(db)

/** An invoice for the customer of a paid receipt, with the file that the shop hands to its intermediary. */
export function createInvoice(till: Till, request: InvoiceRequest): InvoiceAnswer {
  const { db } = till
  // `more` carries what the caller can act on: the id of the invoice that exists, or the fields
  // that are missing.
  const refuse = (reason: Extract<InvoiceAnswer, { ok: false }>['reason'], more = {}) =>
    ({ ok: false, reason, ...more }) as const
  if (!posInvoicingAllowed(db)) return refuse('invoicing_not_available')
  const receipt = receiptById(db, request.receipt_id)
  if (!receipt) return refuse('receipt not found')
  if (receipt.voided === 1) return refuse('receipt voided')
  // A receipt whose total is zero gets this answer too, though it refunds nothing.
  if (receipt.refund_of || receipt.total <= 0) return refuse('refund_receipt')
  if (hasRefunds(db, receipt.id)) return refuse('partially_refunded')
  // One receipt has one invoice. No await stands between this look and the insert, so two requests
  // in the same process can't both pass it.
  const made = db.prepare<{ id: string }>('SELECT id FROM invoices WHERE receipt_id = ?').get(receipt.id)
  if (made) return refuse('invoice already exists', { id: made.id })

  const lines = invoiceLinesFromReceipt(receipt, linesSold(db, receipt.id, receipt.order_id))
  if (lines.length === 0) return refuse('no_items')
  const issuer = loadFatturaPAEmittente(db, till.settings)
  const unnamed = validateEmittente(issuer)
  if (unnamed.length > 0) return refuse('emittente_incomplete', { missing: unnamed })
  // A caller without types may leave the customer out; the empty object lets the validation name
  // the missing fields.
  const customer = request.customer ?? {}
  const missing = validateCustomer(customer, issuer.country)
  if (missing.length > 0) return refuse('customer_incomplete', { missing })

  return write(till, { ...request, customer }, receipt, lines, issuer)
}

function write(
  till: Till,
  { customer, customer_id, notes, staff_id }: InvoiceRequest,
  receipt: ReceiptRow,
  lines: InvoiceLine[],
  emittente: Emittente,
): InvoiceAnswer {
  // One reading of the clock serves the year, the date on the invoice and created_at. The first
  // two are local and created_at is UTC: half past midnight on 1 January in Italy counts in the
  // new year, while its stamp still says 31 December.
  const now = till.clock.now()
  const year = new Date(now).getFullYear()
  const id = randomUUID()
  const totals = computeInvoiceTotals(lines)
  // What wasn't paid by card goes under MP01, whatever it was. With 6.00 by card and an invoice of
  // 10.01, the card has 6.00 and the rest is 4.01; with all of 10.00 by card, the card gets 10.01
  // and the rest is zero.
  const paidByCard = r2(Math.max(0, numberOf(receipt.amount_card)))
  // The invoice computes its VAT anew, and may differ from the receipt by a cent that nobody paid in cash.
  const card = paidByCard >= receipt.total ? totals.total : Math.min(totals.total, paidByCard)
  const number = till.db.write((tx) => {
    const number = takeInvoiceNumber(tx, year)
    // Number 12 of 2025 becomes Y25N12. The year has to be in it, since the numbers start at 1
    // again each year.
    const progressivo = `Y${String(year).slice(-2)}N${number}`
    const xml = generateFatturaPAXml({
      emittente,
      customer,
      progressivo,
      number,
      year,
      date: localDateISO(now),
      totals,
      payments: [
        { mode: 'MP01', amount: r2(totals.total - card) },
        { mode: 'MP08', amount: card },
      ],
    })
    // Customer, lines and issuer are stored as copies, so the row still says what the XML says
    // after a profile changes. customer_vat holds the tax code of a customer without a VAT number.
    insertRow(tx, 'invoices', {
      id,
      invoice_number: number,
      invoice_year: year,
      receipt_id: receipt.id,
      customer_id,
      customer_name: customer.name,
      customer_vat: customer.vat || customer.cf,
      customer_address: customer.address,
      customer_email: customer.email,
      customer_sdi_code: customer.sdi_code,
      customer_pec: customer.pec,
      customer_street_number: customer.street_number,
      customer_cap: customer.cap,
      customer_city: customer.city,
      customer_province: customer.province,
      customer_country: customer.country || emittente.country || 'IT',
      subtotal: totals.subtotal,
      vat_total: totals.vatTotal,
      total: totals.total,
      vat_breakdown: JSON.stringify(totals.vatBreakdown),
      items_snapshot: JSON.stringify(lines),
      notes,
      sdi_status: 'manual',
      sdi_xml: xml,
      merchant_snapshot: JSON.stringify({ ...emittente, progressivo }),
      staff_id,
      created_at: utcStamp(now),
    })
    return number
  })
  logActivity(till, {
    staff_id,
    action: 'invoice.create',
    entity: 'invoice',
    entity_id: id,
    details: { number, year, total: totals.total, receipt_id: receipt.id },
  })
  return { ok: true, id, number, year }
}

/**
 * The first invoice of a year inserts the counter at 1, and each later one meets the conflict and
 * adds one. RETURNING gives the row in both cases, which is why the result is taken as present.
 */
const takeInvoiceNumber = (tx: Tx, year: number) =>
  tx
    .prepare<{ counter: number }>(
      `INSERT INTO invoice_counters (year, counter) VALUES (?, 1)
       ON CONFLICT(year) DO UPDATE SET counter = counter + 1, updated_at = datetime('now') RETURNING counter`,
    )
    .get(year)!.counter

/**
 * Mirrors the columns of the SELECT in listInvoices; change both together.
 */
interface ListedInvoice {
  id: string
  invoice_number: number
  invoice_year: number
  customer_name: string
  customer_vat: string | null
  total: number
  sdi_status: string
  created_at: string
  receipt_id: string | null
}

/**
 * `from` and `to` are local days, turned into the bounds of created_at by localDayBounds.
 */
export interface InvoiceFilter {
  from?: string
  to?: string
  limit?: number
}

/**
 * Stamps are compared as text, so '9999' stands for no end. The highest number of the latest year
 * comes first, and without a limit the list stops at 100 rows.
 */
export function listInvoices(db: Db, filter?: InvoiceFilter | null): ListedInvoice[] {
  const { from, to, limit } = filter ?? {}
  return db
    .prepare<ListedInvoice>(
      `SELECT id, invoice_number, invoice_year, customer_name, customer_vat, total, sdi_status, created_at, receipt_id
       FROM invoices WHERE created_at >= ? AND created_at < ?
       ORDER BY invoice_year DESC, invoice_number DESC LIMIT ?`,
    )
    .all(from ? localDayBounds(from).from : '', to ? localDayBounds(to).until : '9999', limit ?? 100)
}
