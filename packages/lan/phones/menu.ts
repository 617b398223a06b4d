/*
 * Builds the phones' menu as finished JSON and serves embedded pictures one by one. phoneMenu
 * first reads the categories and just the rowids of the products, then fetches the products in
 * portions, letting other work run before each. A picture stored as a data URL is left out of the
 * menu, which carries an image_version instead, and productImage delivers it.
 */
import type { Db } from '@zoltpos/local-db/store'
import { readOnChange } from '@zoltpos/local-db/table-changes'
import { type CatalogPrices, grossPriceFor } from '@zoltpos/pos-core/catalog'
import { letOthers, portionsOf } from '@zoltpos/runtime/turns'
import type { WebAnswer } from '../web/routes'
import { refuse } from '../web/routes'

/**
 * Products per turn: 600 of them are read as 250, 250 and 100.
 */
const PORTION = 250

/** As JSON. Every phone opens it when the evening begins, and the till sells while it is read. */
export const phoneMenu = readOnChange('phone_menu', { categories: [], products: [] }, async (db) => {
  const categories = db
    .prepare('SELECT id, name, color, sort_order FROM categories WHERE active = 1 ORDER BY sort_order, name')
    .all()
  // Settles the order of the whole list once; productsAt keeps each portion in the order of the
  // rowids it is given.
  const rows = db
    .prepare<{ rowid: number }>('SELECT rowid FROM products WHERE active = 1 ORDER BY sort_order, name')
    .all()
  // Left open on purpose: the portions are appended as text and the last line closes the array and
  // the object.
  const text = [`{"ok":true,"categories":${JSON.stringify(categories)},"products":[`]
  for (const portion of portionsOf(rows, PORTION)) {
    await letOthers()
    const products = productsAt(db, portion).map((product) => JSON.stringify(product))
    // Only the opening piece is there before the first portion, so no comma is written; each later
    // portion starts with one.
    text.push(text.length > 1 ? ',' : '', products.join())
  }
  return Buffer.from(`${text.join('')}]}`)
})

/** Pictures kept in the database travel on their own, so that a phone keeps them until they change: two of the same length differ in their middle. */
const productsAt = (db: Db, rows: readonly { rowid: number }[]) =>
  db
    .prepare<CatalogPrices>(
      `SELECT id, category_id, name, price, price_includes_vat, vat_rate, sort_order, description, ingredients, allergens, nutriscore,
         is_food, CASE WHEN image_url LIKE 'data:%' THEN NULL ELSE image_url END AS image_url,
         CASE WHEN image_url LIKE 'data:%'
           THEN length(image_url) || '-' || hex(substr(image_url, length(image_url) / 2, 12)) END AS image_version
       FROM (SELECT key AS place, value AS at FROM json_each(?)) CROSS JOIN products ON products.rowid = at
       ORDER BY place`,
    )
    .all(JSON.stringify(rows.map(({ rowid }) => rowid)))
    .map(({ price_includes_vat, ...product }) => ({
      ...product,
      price: grossPriceFor({ ...product, price_includes_vat }, 1),
    }))

export function productImage(db: Db, id: string): WebAnswer {
  const product = db
    .prepare<{ image_url: string | null }>('SELECT image_url FROM products WHERE id = ? AND active = 1')
    .get(id)
  // A plain web address, a missing product or another picture type doesn't match, and the empty
  // array then leads to the 404. The s flag lets the data run over line breaks.
  const [, type, data] = /^data:(image\/(?:jpeg|png|webp));base64,(.*)$/s.exec(product?.image_url ?? '') ?? []
  if (!type || !data) return refuse(404)
  return {
    type,
    headers: { 'Cache-Control': 'private, max-age=86400', 'X-Content-Type-Options': 'nosniff' },
    body: Buffer.from(data, 'base64'),
  }
}
