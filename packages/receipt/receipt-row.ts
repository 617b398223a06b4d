import type { Db } from '@zoltpos/local-db/store'

/** A row of `receipts`. A credit receipt has a negative total and names the sale in `refund_of`. */
export interface ReceiptRow {
  id: string
  order_id: string
  receipt_number: number
  receipt_year: number | null
  payment_method: 'cash' | 'card' | 'mixed' | 'voucher'
  amount_cash: number
  amount_card: number
  amount_change: number
  total: number
  vat_breakdown: string
  notes: string | null
  printed: number
  created_at: string
  tenant_id: string
  voided: number
  voided_at: string | null
  voided_by: string | null
  voided_reason: string | null
  parent_receipt_id: string | null
  cloud_token: string | null
  cloud_url: string | null
  cloud_status: 'pending' | 'uploaded' | 'failed' | 'disabled'
  cloud_attempts: number
  cloud_uploaded_at: string | null
  ticket_random_id: number | null
  fiscal_footer: string | null
  refund_of: string | null
  rt_ref: string | null
  lottery_code: string | null
  loyalty_before: number | null
  loyalty_after: number | null
  closed_z_at: string | null
  split_lines: string | null
  split_mode: string | null
  cloud_void_status: string | null
  loyalty_customer_id: string | null
  loyalty_earned: number
  loyalty_visit: number
  void_applied: number
  training: number
  closed_z_id: string | null
  /** What it settled of its order, as JSON of `Settled`. */
  settled: string | null
  /** The payment dialog that asked for it. */
  payment_id: string | null
  /** Of a share of the bill: between how many it was shared. */
  split_people: number | null
}

/** Whose sale the receipt `r` of the order `o` was: what is left of the order may be somebody else's by now. */
export const SOLD_TO = 'COALESCE(r.loyalty_customer_id, o.customer_id)'

export const receiptById = (db: Db, receiptId: string) =>
  db.prepare<ReceiptRow>('SELECT * FROM receipts WHERE id = ?').get(receiptId)
