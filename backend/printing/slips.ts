/** A ticket that was parked or cancelled, or a credit note. */
export interface Slip {
  /** Printed as a barcode. */
  code?: string
  items?: { product_name?: string; qty?: number; unit_price?: number }[]
  total?: number
  staffId?: string | null
  labels?: { title?: string; hint?: string }
}
