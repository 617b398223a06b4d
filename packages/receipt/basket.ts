export interface BasketLine {
  name: string
  qty: number
  unit_price: number
  line_total: number
  promo?: string | null
}

/** From the sum of the lines to what was charged. */
export interface Deductions {
  gross: number
  total: number
  /** Line and order discounts. */
  manual?: number
  promo?: number
  prepaid?: number
}
