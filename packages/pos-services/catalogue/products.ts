import { randomUUID } from 'node:crypto'
import { pushProductDelete, pushProductUpsert } from '@zoltpos/cloud-sync/catalogue/catalog-outbox'
import { noteEdit } from '@zoltpos/cloud-sync/line/own-edits'
import { ensureMasterFresh } from '@zoltpos/cloud-sync/pull/master'
import { loadCountryRules, loadMerchantProfile } from '@zoltpos/fiscal-engine/merchant-profile'
import { logActivity } from '@zoltpos/local-db/activity'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db } from '@zoltpos/local-db/store'
import { buildUpdate } from '@zoltpos/local-db/update'
import { reservedCodeKind } from '@zoltpos/pos-core/reserved-codes'
import { renamedIn } from '@zoltpos/pos-core/translations'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { pricedVariant, type Variant, variantByBarcode } from './variants'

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
  /** 1: the register asks which one. */
  has_variants: 0 | 1
  /** Of the whole list alone. */
  variants_from?: number | null
}

type FoundProduct = ListedProduct & { matched_variant?: Variant }
type DeletedProduct = Product & { category_name: string | null }

/** `staff_id` names who changes it, for the back office. */
export type NewProduct = Pick<Product, 'name' | 'price'> & Partial<Product> & { staff_id?: string }
export type ProductPatch = Partial<Product> & { staff_id?: string }

const WRITABLE = [
  'category_id',
  'name',
  'description',
  'price',
  'price_list2',
  'price_list3',
  'vat_rate',
  'cost',
  'sku',
  'barcode',
  'image_url',
  'notes',
  'active',
  'sort_order',
  'name_translations',
  'sold_by_weight',
  'weight_unit',
  'price_includes_vat',
]

export const HAS_VARIANTS =
  'EXISTS (SELECT 1 FROM product_variants v WHERE v.product_id = p.id AND v.active = 1)'
const WITH_CATEGORY = `SELECT p.*, c.name AS category_name, c.color AS category_color, c.icon AS category_icon,
    ${HAS_VARIANTS} AS has_variants
  FROM products p LEFT JOIN categories c ON c.id = p.category_id`

/** How long a scan waits for an article that may be new in the back office. */
const PATIENCE_MS = 3_000

/** What is known is answered at once; whether it has changed is found out behind it, for the next scan. */
export async function productByBarcode(till: Till, code: string): Promise<FoundProduct | null> {
  const barcode = String(code ?? '').trim()
  if (!barcode) return null
  const fresh = ensureMasterFresh(till).catch(() => false)
  const known = soldUnder(till.db, barcode)
  if (known) return known
  await within(till.clock, PATIENCE_MS, fresh)
  return soldUnder(till.db, barcode)
}

/**
 * A variant's own barcode answers its product, with the variant beside it. Of two articles with one code it is the one that
 * the register lists first.
 */
export function soldUnder(db: Db, barcode: string): FoundProduct | null {
  const product = db
    .prepare<ListedProduct>(
      `${WITH_CATEGORY} WHERE p.barcode = ? AND p.active = 1
       ORDER BY p.in_assortment DESC, COALESCE(c.sort_order, 9999), p.sort_order, p.rowid`,
    )
    .get(barcode)
  if (product) return product
  const variant = variantByBarcode(db, barcode)
  if (!variant) return null
  const base = db
    .prepare<ListedProduct>(`${WITH_CATEGORY} WHERE p.id = ? AND p.active = 1`)
    .get(variant.product_id)
  return base ? { ...base, matched_variant: pricedVariant(variant, base) } : null
}

export function createProduct(till: Till, product: NewProduct): { id: string } {
  refuseReserved(product.barcode)
  const id = randomUUID()
  till.db.write((tx) => {
    noteEdit(tx, 'products', id)
    insertRow(tx, 'products', {
      id,
      category_id: product.category_id,
      name: product.name,
      description: product.description,
      price: product.price,
      price_list2: product.price_list2,
      price_list3: product.price_list3,
      vat_rate: product.vat_rate ?? usualVat(tx),
      cost: product.cost ?? 0,
      barcode: product.barcode,
      price_includes_vat: product.price_includes_vat ?? 1,
      sort_order: lastOf(tx, product.category_id) + 1,
    })
  })
  pushProdFresh(till, id, product.staff_id)
  return { id }
}

const usualVat = (db: Db) => loadCountryRules(db, loadMerchantProfile(db).country)?.defaultVat ?? 10

const lastOf = (db: Db, categoryId: string | null | undefined) =>
  db
    .prepare<{ last: number | null }>('SELECT MAX(sort_order) AS last FROM products WHERE category_id IS ?')
    .get(categoryId)?.last ?? 0

export function updateProduct(till: Till, id: string, patch: ProductPatch): { ok: true } {
  refuseReserved(patch.barcode)
  const update = buildUpdate('products', { ...renamed(till.db, id, patch), ...patch }, WRITABLE, id)
  if (update)
    till.db.write((tx) => {
      noteEdit(tx, 'products', id, patch)
      tx.prepare(update.sql).run(...update.params)
    })
  pushProdFresh(till, id, patch.staff_id)
  return { ok: true }
}

function renamed(db: Db, id: string, { name }: ProductPatch): ProductPatch {
  const known = db.prepare<Product>('SELECT * FROM products WHERE id = ?').get(id)
  if (!name || !known?.name_translations) return {}
  return { name_translations: renamedIn(known.name_translations, known.name, name) }
}

/** Scanned at the register, such a code is money and never finds the product. */
function refuseReserved(barcode: unknown) {
  if (reservedCodeKind(barcode)) throw new Error('barcode_reserved')
}

export function deleteProduct(till: Till, id: string): { ok: true } {
  setActive(till, [id], 0)
  logActivity(till, { action: 'products.delete', entity: 'product', entity_id: id })
  void pushProductDelete(till, id)
  return { ok: true }
}

export function deleteProducts(till: Till, list: string[]): { ok: true; count: number } {
  const ids = Array.isArray(list) ? cleanIds(list) : []
  if (!ids.length) return { ok: true, count: 0 }
  setActive(till, ids, 0)
  logMany(till, 'products.delete_many', ids)
  for (const id of ids) void pushProductDelete(till, id)
  return { ok: true, count: ids.length }
}

export const listDeletedProducts = ({ db }: Till): DeletedProduct[] =>
  db
    .prepare<DeletedProduct>(
      `SELECT p.*, c.name AS category_name FROM products p LEFT JOIN categories c ON c.id = p.category_id
       WHERE p.active = 0 ORDER BY p.rowid DESC LIMIT 100`,
    )
    .all()

export function restoreProducts(till: Till, list: string | string[]): { ok: true; count: number } {
  const ids = cleanIds(Array.isArray(list) ? list : [list])
  if (!ids.length) return { ok: true, count: 0 }
  setActive(till, ids, 1)
  logMany(till, 'products.restore', ids)
  for (const id of ids) pushProdFresh(till, id)
  return { ok: true, count: ids.length }
}

const cleanIds = (ids: unknown[]) => ids.map((id) => String(id ?? '')).filter(Boolean)

function setActive(till: Till, ids: string[], active: 0 | 1) {
  till.db.write((tx) => {
    const update = tx.prepare('UPDATE products SET active = ? WHERE id = ?')
    for (const id of ids) {
      noteEdit(tx, 'products', id, { active })
      update.run(active, id)
    }
  })
}

const logMany = (till: Till, action: string, ids: string[]) =>
  logActivity(till, { action, entity: 'product', details: { count: ids.length, ids: ids.slice(0, 50) } })

function pushProdFresh(till: Till, id: string, staffId?: unknown) {
  const product = till.db.prepare('SELECT * FROM products WHERE id = ?').get(id)
  if (product) void pushProductUpsert(till, product, typeof staffId === 'string' ? staffId : undefined)
}
