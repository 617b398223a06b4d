import type { Db } from '@zoltpos/local-db/store'

// Lists that only the back office changes.

export interface StockRow {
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

export const listInventory = (db: Db) =>
  db
    .prepare<StockRow>(
      `SELECT i.*, p.name AS product_name, p.price, c.name AS category_name
       FROM inventory i
       JOIN products p ON p.id = i.product_id
       JOIN categories c ON c.id = p.category_id
       WHERE p.active = 1
       ORDER BY c.sort_order, p.sort_order`,
    )
    .all()

export const listCombos = (db: Db) =>
  db.prepare<Combo>('SELECT * FROM combos WHERE active = 1 ORDER BY name').all()

export const listAdditions = (db: Db) =>
  db
    .prepare<Addition>(
      'SELECT id, name, price, sort_order FROM additions WHERE active = 1 ORDER BY sort_order, name',
    )
    .all()
