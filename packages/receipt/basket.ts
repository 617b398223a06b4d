import { priceDecimals, r2, toCents } from '@zoltpos/pos-core/money'
import { WEIGHT, weighedIn } from '@zoltpos/pos-core/weight'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { ticketLabels } from './labels'
import { decimals, fmtMoney } from './text'

export interface BasketLine {
  name: string
  qty: number
  unit_price: number
  line_total: number
  promo?: string | null
  ordered_as?: string | null
  /** Of an amount, not a quantity: half of what the ham costs is no price per kilo. */
  is_share?: boolean
}

/** From the sum of the lines to what was charged. */
export interface Deductions {
  gross: number
  total: number
  /** Line and order discounts. */
  manual?: number
  promo?: number
  prepaid?: number
  /** Before this paper. */
  paid?: number
}

export interface DeductionRow {
  kind: 'discount' | 'promo' | 'prepaid' | 'paid'
  amount: number
}

export function renderBasket(basket: readonly BasketLine[] = []): TicketLine[] {
  return basket.flatMap((line) => {
    const detail = detailOf(line)
    const blocks: TicketLine[] = [
      { kind: 'two-col', left: withComma(line.name), right: fmtMoney(line.line_total) },
    ]
    if (detail) blocks.push({ kind: 'text', text: `  ${detail}`, align: 'L' })
    if (line.promo) blocks.push({ kind: 'text', text: `    ${line.promo}`, align: 'L' })
    return blocks
  })
}

const withComma = (name: string) => name.replace(WEIGHT, (weight) => weight.replace('.', ','))

const unitPrice = (price: number) => `${decimals(price, priceDecimals(price))} EUR`

function detailOf({ name, qty, unit_price, is_share, ordered_as }: BasketLine): string | null {
  if (is_share) return null
  const unit = weighedIn({ product_name: name, qty, ordered_as })
  if (unit) return `${decimals(qty, 3)} ${unit} x ${unitPrice(unit_price)}/${unit}`
  if (qty > 1 || (qty > 0 && qty < 1)) return `${String(qty).replace('.', ',')} x ${unitPrice(unit_price)}`
  return null
}

/** What was taken off the lines, one row for each kind. */
export const deductionRows = ({ manual, promo, prepaid, paid }: Omit<Deductions, 'gross' | 'total'>) =>
  (
    [
      ['discount', manual],
      ['promo', promo],
      ['prepaid', prepaid],
      ['paid', paid],
    ] as const
  )
    .filter(([, amount]) => toCents(amount ?? 0) > 0)
    .map(([kind, amount]): DeductionRow => ({ kind, amount: r2(amount ?? 0) }))

/**
 * The rows between the sum of the lines and the amount charged. Rows that don't explain the difference to the
 * cent are replaced by one that does.
 */
export function deductionSummary(deductions: Deductions): { gross: number | null; rows: DeductionRow[] } {
  const gap = toCents(deductions.gross) - toCents(deductions.total)
  if (!(gap > 0)) return { gross: null, rows: [] }
  const rows = deductionRows(deductions)
  const explained = rows.reduce((sum, row) => sum + toCents(row.amount), 0)
  return {
    gross: r2(deductions.gross),
    rows: explained === gap ? rows : [{ kind: 'discount', amount: gap / 100 }],
  }
}

export function renderDeductions(context: { deductions?: Deductions; lang?: string }): TicketLine[] {
  if (!context.deductions) return []
  const { gross, rows } = deductionSummary(context.deductions)
  return gross === null ? [] : deductionLines(gross, rows, context.lang)
}

export function deductionLines(gross: number, rows: readonly DeductionRow[], lang?: string): TicketLine[] {
  const labels = ticketLabels(lang)
  return [
    { kind: 'two-col', left: labels.gross_total, right: fmtMoney(gross) },
    ...rows.map(
      ({ kind, amount }): TicketLine => ({
        kind: 'two-col',
        left: labels[kind],
        right: `-${fmtMoney(amount)}`,
      }),
    ),
  ]
}
