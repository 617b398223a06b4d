/*
 * Reads the variants of a product and moves their stock while they lie in a cart. Rows come from
 * the database as StoredVariant, whose price may be null; pricedVariant turns them into a Variant
 * with prices worked out from the product. The two stock functions check the quantity, then leave
 * the counting to the cart helpers inside one write.
 */
import type { Db } from '@zoltpos/local-db/store'
import { byPlace, type CatalogPrices, grossPriceFor } from '@zoltpos/pos-core/catalog'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import { returnVariantFromCart, takeVariantForCart } from '../orders/bill/stock'

export interface Variant {
  id: string
  product_id: string
  name: string
  /** What one unit sells for. */
  price: number
  /** On the other price lists; null where the variant has a price of its own. */
  price_list2: number | null
  price_list3: number | null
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

/**
 * The row as the table holds it: a null price means that pricedVariant has to derive it, and the
 * two other price lists aren't stored at all.
 */
type StoredVariant = Omit<Variant, 'price' | 'price_list2' | 'price_list3' | 'variant_type'> & {
  price: number | null
  variant_type: string | null
}

/**
 * Both queries for a StoredVariant share these columns, so a new field has to be added here as
 * well as to the type.
 */
const COLUMNS = `id, product_id, name, price, price_modifier, variant_type, barcode, sku, stock_qty, sort_order, active,
  axis1_name, axis1_value, axis2_name, axis2_value`

/** Older variants only say by how much they differ from their product. */
export function pricedVariant(variant: StoredVariant, product: CatalogPrices): Variant {
  // The base is read as if VAT were included, so that none is added yet. The modifier then joins
  // it, and the second call applies the product's real VAT setting to the sum, once. That call
  // asks for list 1 because the sum is already the price of the wanted list.
  const { price, price_modifier, variant_type } = variant
  const likeProduct = (list: number) => {
    const base = grossPriceFor({ ...product, price_includes_vat: 1 }, list)
    const { price_includes_vat, vat_rate } = product
    return r2(grossPriceFor({ price: base + numberOf(price_modifier), price_includes_vat, vat_rate }, 1))
  }
  // Only null falls back to the product: a stored price of 0 is a price of its own.
  return {
    ...variant,
    variant_type: variant_type ?? 'other',
    price: price === null ? likeProduct(1) : r2(price),
    price_list2: price === null ? likeProduct(2) : null,
    price_list3: price === null ? likeProduct(3) : null,
  }
}

/**
 * Answers the stored row, so its price can still be null until pricedVariant has seen it.
 */
export const variantByBarcode = (db: Db, barcode: string) =>
  db
    .prepare<StoredVariant>(`SELECT ${COLUMNS} FROM product_variants WHERE barcode = ? AND active = 1`)
    .get(barcode)

export function listVariants({ db }: Pick<Till, 'db'>, productId: string): Variant[] {
  const product = db
    .prepare<CatalogPrices>(
      'SELECT price, price_list2, price_list3, price_includes_vat, vat_rate FROM products WHERE id = ?',
    )
    .get(productId)
  // Without a product row the variants are still listed, priced against an empty product.
  return db
    .prepare<StoredVariant>(`SELECT ${COLUMNS} FROM product_variants WHERE product_id = ? AND active = 1`)
    .all(productId)
    .sort(byPlace)
    .map((variant) => pricedVariant(variant, product ?? {}))
}

/** Codes of their own, as labels name them: "Shirt · L". */
export const variantCodes = ({ db }: Pick<Till, 'db'>): { id: string; name: string; barcode: string }[] =>
  db
    .prepare<{ id: string; name: string; barcode: string }>(
      `SELECT v.id, p.name || ' · ' || v.name AS name, v.barcode
       FROM product_variants v JOIN products p ON p.id = v.product_id
       WHERE v.active = 1 AND p.active = 1 AND TRIM(COALESCE(v.barcode, '')) <> '' ORDER BY p.name, v.sort_order, v.name`,
    )
    .all()

/** The register takes stock as soon as a variant is in the cart, so the next till sees what is left. */
export function consumeVariant({ db }: Pick<Till, 'db'>, variantId: string, qty: number): { ok: boolean } {
  const taken = numberOf(qty)
  // An empty id, zero or a negative quantity ends here, before a transaction opens; a negative one
  // would otherwise turn taking into giving back.
  if (!variantId || taken <= 0) return { ok: false }
  db.write((tx) => takeVariantForCart(tx, variantId, taken))
  return { ok: true }
}

export function releaseVariant(
  { db }: Pick<Till, 'db'>,
  variantId: string,
  qty: number,
): { ok: boolean; released: number } {
  const back = numberOf(qty)
  if (!variantId || back <= 0) return { ok: false, released: 0 }
  // The helper's own count is passed on, so a caller should read `released` instead of assuming
  // its `qty`.
  return { ok: true, released: db.write((tx) => returnVariantFromCart(tx, variantId, back)) }
}
