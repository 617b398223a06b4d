/*
 * Serves three lists of the catalogue. Combos and additions are plain queries for active rows,
 * sorted in memory with the shared comparers; the stock list is only described here, and
 * catalogueList makes the function from that description.
 */
import type { Db } from '@zoltpos/local-db/store'
import { byName, byPlace } from '@zoltpos/pos-core/catalog'
import { catalogueList } from './catalogue-list'

// Lists that only the back office changes.

interface StockRow {
  id: string
  product_id: string
  qty: number
  unit: string
  min_qty: number | null
  updated_at: string
  tenant_id: string
  product_name: string
  price: number
  category_name: string
}

export interface Combo {
  id: string
  name: string
  price: number
  vat_rate: number
  description: string | null
  active: number
  created_at: string
  name_translations: string | null
  sku: string | null
  category_id: string | null
}

export interface Addition {
  id: string
  name: string
  price: number
  sort_order: number
}

/**
 * Stock has neither a name nor a price, so both come from the product, and the category comes
 * through the product too. The inner joins drop stock whose product or category row is gone.
 */
export const listInventory = catalogueList<StockRow>('stock', {
  table: 'inventory',
  as: 'i',
  from: 'inventory i JOIN products p ON p.id = i.product_id JOIN categories c ON c.id = p.category_id',
  more: { product_name: 'p.name', price: 'p.price', category_name: 'c.name' },
  // Without the plus, every article would be looked at for each portion.
  where: '+p.active = 1',
  changes: { inventory: [], products: [], categories: [] },
})

export const listCombos = (db: Db) =>
  db.prepare<Combo>('SELECT * FROM combos WHERE active = 1').all().sort(byName)

export const listAdditions = (db: Db) =>
  db
    .prepare<Addition>('SELECT id, name, price, sort_order FROM additions WHERE active = 1')
    .all()
    .sort(byPlace)
