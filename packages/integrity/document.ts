/*
 * Turns a receipt into one fixed text, ready to be hashed. Callers first bring lines, amounts and
 * the fiscal reference into whole numbers and short strings with docLineOf, toCents and fiscalRef;
 * canonicalDoc then writes the finished document field by field. Nothing here reads a clock, a
 * database or a locale, so equal documents give equal text.
 */
import { createHash } from 'node:crypto'
import { storedRecord } from '@zoltpos/local-db/stored-json'

// The text of a chained receipt. The back office computes the same hash from the same text years later, so nothing
// here may ever change: not an order, not a rounding.

export interface IntegrityDocument {
  v: 1
  chain_id: string
  seq: number
  prev: string
  receipt_id: string
  receipt_year: number
  receipt_number: number
  /** Local time, "YYYY-MM-DD HH:MM:SS". */
  sold_at: string
  kind: 'sale' | 'refund'
  /**
   * Has to be whole already: canonicalDoc cuts decimals off and doesn't round them.
   */
  total_cents: number
  lines: DocumentLine[]
  payments: { media: string; amount_cents: number; is_change: boolean }[]
  fiscal: string
  flags: string[]
}

interface DocumentLine {
  product_id: string | null
  variant_id: string | null
  combo_id: string | null
  qty_milli: number
  unit_cents: number
  vat_bp: number
  disc_type: 'percent' | 'fixed' | null
  /**
   * Hundredths of a percent for 'percent', cents for 'fixed'; 0 without a discount.
   */
  disc_value: number
}

/**
 * As long as a SHA-256 in hexadecimal; stands where there is no previous hash.
 */
export const ZERO_HASH = '0'.repeat(64)

export const sha256 = (text: string | Buffer) => createHash('sha256').update(text).digest('hex')

/** Half away from zero, unlike the money of the sale rules. */
function scaled(value: unknown, factor: number): number {
  const number = Number(value ?? Number.NaN)
  if (!Number.isFinite(number)) return 0
  // 1.005 * 100 is 100.49999999999999 in binary; the tiny addition lifts it over the half, so it
  // gives 101. The last + 0 turns -0 into 0.
  return Math.sign(number) * Math.floor(Math.abs(number) * factor + 0.5 + 1e-9) + 0
}

export const toCents = (euros: unknown) => scaled(euros, 100)
export const toMilli = (qty: unknown) => scaled(qty, 1000)
const toBasisPoints = (percent: unknown) => scaled(percent, 100)

export interface ChainedLine {
  product_id?: string | null
  variant_id?: string | null
  combo_id?: string | null
  qty?: number | null
  unit_price?: number | null
  vat_rate?: number | null
  discount_type?: string | null
  discount_value?: number | null
}

export function docLineOf(line: ChainedLine): DocumentLine {
  // A missing, unreadable, zero or negative value counts as no discount.
  const discounted = Number(line.discount_value) > 0
  return {
    product_id: line.product_id ?? null,
    variant_id: line.variant_id ?? null,
    combo_id: line.combo_id ?? null,
    qty_milli: toMilli(line.qty),
    unit_cents: toCents(line.unit_price),
    vat_bp: toBasisPoints(line.vat_rate),
    // The sale rules take every other kind as an amount too.
    disc_type: discounted ? (line.discount_type === 'percent' ? 'percent' : 'fixed') : null,
    disc_value: discounted ? toBasisPoints(line.discount_value) : 0,
  }
}

/** Names the fiscal document that belongs to a receipt. */
export function fiscalRef(receipt: { rt_ref: string | null; fiscal_footer: string | null }): string {
  const rt = storedRecord(receipt.rt_ref)
  if (rt) return rt.sim ? 'rt:sim' : `rt:${rt.z ?? ''}:${rt.doc ?? ''}:${rt.serial ?? ''}`
  return receipt.fiscal_footer ? `fdm:${sha256(receipt.fiscal_footer).slice(0, 16)}` : ''
}

/**
 * Bars, commas and line breaks are the text's own separators, so no name may bring one in. The
 * length counts what is left after that: the cut has to come second.
 */
const clean = (text: unknown, length: number) =>
  String(text ?? '')
    .replace(/[^A-Za-z0-9+/=_.:\- ]/g, '')
    .slice(0, length)
const orDash = (text: unknown, length: number) => clean(text, length) || '-'
/**
 * Cuts towards zero, and writes 0 for NaN or infinity.
 */
const int = (value: number) => String(Number.isFinite(value) ? Math.trunc(value) + 0 : 0)

export function canonicalDoc(doc: IntegrityDocument): string {
  // Cleaned before the Set, so flags that differ only in dropped characters stand once. The plain
  // sort goes by character code and is the same in every locale. Lines and payments aren't sorted:
  // their order is part of the hash.
  const flags = [...new Set(doc.flags.map((flag) => clean(flag, 32)).filter(Boolean))].sort()
  return [
    `ZOLT-INTEGRITY-${int(doc.v || 1)}`,
    `chain:${clean(doc.chain_id, 64)}`,
    `seq:${int(doc.seq)}`,
    `prev:${clean(doc.prev, 64)}`,
    `receipt:${clean(doc.receipt_id, 64)}`,
    `number:${int(doc.receipt_year)}/${int(doc.receipt_number)}`,
    `sold_at:${clean(doc.sold_at, 19)}`,
    `kind:${doc.kind === 'refund' ? 'refund' : 'sale'}`,
    `total:${int(doc.total_cents)}`,
    `lines:${doc.lines.length}`,
    ...doc.lines.map((line) =>
      [
        'L',
        orDash(line.product_id, 64),
        orDash(line.variant_id, 64),
        orDash(line.combo_id, 64),
        int(line.qty_milli),
        int(line.unit_cents),
        int(line.vat_bp),
        line.disc_type ?? '-',
        int(line.disc_value),
      ].join('|'),
    ),
    `payments:${doc.payments.length}`,
    ...doc.payments.map(({ media, amount_cents, is_change }) =>
      ['P', orDash(media, 32), int(amount_cents), is_change ? '1' : '0'].join('|'),
    ),
    `fiscal:${orDash(doc.fiscal, 120)}`,
    `flags:${flags.join(',') || '-'}`,
  ].join('\n')
}
