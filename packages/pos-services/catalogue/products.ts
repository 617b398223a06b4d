import type { Till } from '@zoltpos/till/till'
import type { Variant } from './variants'

export interface Product {
  id: string
  category_id: string | null
  name: string
  description: string | null
  price: number
  price_list2: number | null
  price_list3: number | null
  vat_rate: number
  cost: number | null
  sku: string | null
  barcode: string | null
  image_url: string | null
  notes: string | null
  active: number
  sort_order: number
  price_includes_vat: number
  sold_by_weight: number
  weight_unit: string | null
  created_at: string
  ingredients: string | null
  allergens: string | null
  nutriscore: string | null
  is_food: number
  print_target: 'inherit' | 'none' | 'kitchen' | 'bar' | 'receipt'
  quick_notes: string | null
  in_assortment: number
  name_translations: string | null
  supply_shortage: string | null
  vat_out_of_scope: number
  vat_rate_takeaway: number | null
  meal_voucher_eligible: number
}

export interface ListedProduct extends Product {
  category_name: string | null
  category_color: string | null
  category_icon: string | null
}

export type FoundProduct = ListedProduct & { matched_variant?: Variant }
export type DeletedProduct = Product & { category_name: string | null }

/** `staff_id` names who changes it, for the back office. */
export type NewProduct = Pick<Product, 'name' | 'price'> & Partial<Product> & { staff_id?: string }
export type ProductPatch = Partial<Product> & { staff_id?: string }

export async function listProducts(_till: Till): Promise<ListedProduct[]> {
  throw new Error('not built: listProducts')
}

export async function productByBarcode(_till: Till, _code: string): Promise<FoundProduct | null> {
  throw new Error('not built: productByBarcode')
}

export function createProduct(_till: Till, _product: NewProduct): { id: string } {
  throw new Error('not built: createProduct')
}

export function updateProduct(_till: Till, _id: string, _patch: ProductPatch): { ok: true } {
  throw new Error('not built: updateProduct')
}

export function deleteProduct(_till: Till, _id: string): { ok: true } {
  throw new Error('not built: deleteProduct')
}

export function deleteProducts(_till: Till, _ids: string[]): { ok: true; count: number } {
  throw new Error('not built: deleteProducts')
}

export function listDeletedProducts(_till: Till): DeletedProduct[] {
  throw new Error('not built: listDeletedProducts')
}

export function restoreProducts(_till: Till, _ids: string | string[]): { ok: true; count: number } {
  throw new Error('not built: restoreProducts')
}
