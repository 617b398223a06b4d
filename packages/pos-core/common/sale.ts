import type { SplitLine as ChargedLine } from './bill-split'
import { numberOf } from './money'
import type { RawPaymentLine } from './payments'
import type { VatBreakdown } from './vat'

/** One line of a part of a bill, or of what a refund gives back, as its receipt keeps it. */
export type SplitLine = Omit<ChargedLine, 'variant_id'>

/** Callers, and receipts of long ago, leave some of it out. */
export const splitLineOf = (line: Partial<SplitLine>): SplitLine => ({
  order_item_id: line.order_item_id ?? null,
  product_id: line.product_id ?? null,
  product_name: String(line.product_name ?? ''),
  qty: numberOf(line.qty ?? 1),
  unit_price: numberOf(line.unit_price),
  vat_rate: numberOf(line.vat_rate),
  notes: line.notes ?? null,
})

/** What the payment dialog asks the till to record. */
export interface SaleRequest {
  order_id: string
  /** Of the order, as the bill was read. */
  order_revision?: number
  /** Of the payment dialog: only what the same one asks again is a repeated call. */
  payment_id?: string
  /** What this receipt charges, tax included. */
  total?: number
  payments?: RawPaymentLine[]
  /** Older callers send these three in place of payment lines. */
  amount_cash?: number
  amount_card?: number
  amount_change?: number
  payment_method?: string
  vat_breakdown?: VatBreakdown
  notes?: string | null
  lottery_code?: string | null
  /** What somebody read off the paper, after the fiscal printer didn't say whether it had come out. */
  rt_seen?: { z?: number; doc?: number }
  split_lines?: Partial<SplitLine>[] | null
  split_mode?: string | null
  /** "rounding" or "balance": the lines only add up to the amount, the bill is not split. */
  split_reason?: string | null
  split_people?: number | null
  split_paid_slices?: number | null
  clock_staff_id?: string | null
  staff_id?: string | null
  ticket_medium?: string | null
  /** A supervisor's leave to sell at a price that the catalogue refuses. */
  integrity_grant?: string | null
  promo_total?: number
  discount_total?: number
  /** The smallest coin, as the cashier was shown the bill. */
  cash_rounding?: number
  /** When the bill was shown, in ms: what promotions took off then is what the guest was asked for. */
  priced_at?: number
  coupon_code?: string | null
  tip?: number
  tip_media?: string
}

/** Why a sale isn't taken. The register has words for each. */
export type SaleRefusalReason =
  | 'order_not_found'
  | 'order_ended'
  | 'order_changed'
  | 'already_paid'
  | 'paid_in_part'
  | 'paid_elsewhere'
  | 'money_elsewhere'
  | 'busy'
  | 'owes_customer'
  | 'invalid_payments'
  | 'not_clocked_in'
  | 'integrity_blocked'
  /** By the Belgian module, or the Italian printer. */
  | 'fdm_refused'
  | 'rt_refused'

export interface SaleRefusal {
  ok: false
  reason?: SaleRefusalReason
  message?: string
  fiscal_error?: true
  code?: string
  retryable?: boolean
  can_override?: true
  /** Of a bill that somebody has paid a part of meanwhile: what was asked for, and what it comes to. */
  asked?: number
  due?: number
  issues?: SaleIssue[]
  catalog_state?: CatalogState
}

export type CatalogState = 'missing' | 'unsigned' | 'valid' | 'invalid_signature'

export interface SaleIssue {
  code: string
  severity: 'block' | 'warn' | 'info'
  /** Position of the order line. */
  line?: number
  product_id?: string | null
  name?: string | null
  /** Cents. */
  actual?: number
  /** Cents. */
  expected?: number[]
}
