/** What an X or Z report says about its day; amounts in euros. */
export interface ClosureTotals {
  date: string
  revenue: number
  /** Receipts, refunds included. */
  tickets: number
  cash: number
  card: number
  other: number
  /** What the payments don't explain of the revenue. */
  unexplained: number
  refunds: number
  refund_count: number
  voided_total: number
  voided_count: number
  opening: number
  cash_in: number
  cash_out: number
  expected_drawer: number
}
