import { initDatabase } from '@zoltpos/local-db/database'
import type { Store } from '@zoltpos/local-db/store'
import { memoryLog } from '@zoltpos/runtime/log'
import { newDataDir, tillStorage } from '../../tests/till'

export const PRODUCTS = 20_000
const RECEIPTS = 30_000

export const openShop = (dir: string): Store =>
  initDatabase({
    dir,
    backupsDir: `${dir}/backups`,
    storage: tillStorage,
    platform: process.platform,
    log: memoryLog(),
    locale: 'fr',
    encrypt: true,
  })

/** A shop with 20,000 products and a year of receipts behind it. */
export function makeShop(): string {
  const dir = newDataDir()
  const db = openShop(dir)
  db.write((tx) => {
    const category = tx.prepare('INSERT INTO categories (id, name, sort_order) VALUES (?, ?, ?)')
    for (let i = 0; i < 40; i++) category.run(`c${i}`, `Rayon ${i}`, i)
    const product = tx.prepare(
      'INSERT INTO products (id, category_id, name, price, vat_rate, barcode, active) VALUES (?, ?, ?, ?, 10, ?, 1)',
    )
    for (let i = 0; i < PRODUCTS; i++) {
      product.run(`p${i}`, `c${i % 40}`, `Article ${i}`, 1 + (i % 900) / 100, String(5_400_000_000_000 + i))
    }
    const order = tx.prepare(
      "INSERT INTO orders (id, type, status, total) VALUES (?, 'counter', 'closed', 12)",
    )
    const receipt = tx.prepare(
      `INSERT INTO receipts (id, order_id, receipt_number, total, payment_method, created_at)
       VALUES (?, ?, ?, 12, 'cash', datetime('now', ?))`,
    )
    for (let i = 0; i < RECEIPTS; i++) {
      order.run(`o${i}`)
      receipt.run(`r${i}`, `o${i}`, i + 1, `-${1 + Math.floor((i / RECEIPTS) * 365)} days`)
    }
  })
  db.close()
  return dir
}
