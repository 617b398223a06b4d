import type { Till } from '@zoltpos/till/till'

export interface Variant {
  id: string
  product_id: string
  name: string
  /** What one unit sells for. */
  price: number
  price_modifier: number
  variant_type: string
  barcode: string | null
  sku: string | null
  /** Null: not tracked. 0: sold out. */
  stock_qty: number | null
  sort_order: number
  active: number
  axis1_name: string | null
  axis1_value: string | null
  axis2_name: string | null
  axis2_value: string | null
}

export function listVariants(_till: Till, _productId: string): Variant[] {
  throw new Error('not built: listVariants')
}

export function consumeVariant(_till: Till, _variantId: string, _qty: number): { ok: boolean } {
  throw new Error('not built: consumeVariant')
}

export function releaseVariant(
  _till: Till,
  _variantId: string,
  _qty: number,
): { ok: boolean; released: number } {
  throw new Error('not built: releaseVariant')
}
