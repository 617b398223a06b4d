import { isTraining } from '@zoltpos/fiscal-engine/devices'
import type { Tx } from '@zoltpos/local-db/store'
import { type LineFields, lineFields } from '@zoltpos/pos-core/line-fields'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { ringUp } from '@zoltpos/pos-services/orders/bill/insert-line'
import type { Till } from '@zoltpos/till/till'
import { openShop } from '../orders/testing'
import { receiptChannels } from './channels'

interface SoldLine extends Partial<LineFields> {
  id?: string
  variant_stock_taken?: number
}

/** The small shop behind its receipt channels. `order` puts an order on the till, `pay` pays one in cash. */
export function openCounter(doors: Partial<Till> = {}) {
  const shop = openShop(doors)
  const receipts = receiptChannels(shop.till)

  function order(id: string, lines: SoldLine[] = [{}], fields: Record<string, string | number> = {}) {
    const training = isTraining(shop.till.db) ? 1 : 0
    shop.run("INSERT INTO orders (id, type, status, training) VALUES (?, 'counter', 'open', ?)", id, training)
    for (const [field, value] of Object.entries(fields)) {
      shop.run(`UPDATE orders SET ${field} = ? WHERE id = ?`, value, id)
    }
    lines.forEach((line, at) => {
      const sold = {
        product_id: 'pizza',
        product_name: 'Pizza',
        qty: 1,
        unit_price: 10,
        vat_rate: 12,
        ...line,
      }
      shop.till.db.write((tx) =>
        ringUp(shop.till, tx, { ...lineFields(sold), id: `${id}-${at + 1}`, order_id: id, ...sold }),
      )
    })
    return id
  }

  const pay = (orderId: string, total: number, more: Partial<SaleRequest> = {}) =>
    receipts['db:receipts:create']({
      order_id: orderId,
      total,
      payments: [{ media: 'cash', amount: total }],
      ...more,
    })

  /** As a file that other tills open. Outside of any transaction, as SQLite wants it. */
  const saveAs = (file: string) => (shop.till.db as unknown as Tx).prepare('VACUUM INTO ?').run(file)

  return { ...shop, receipts, order, pay, saveAs, rows: (sql: string) => shop.till.db.prepare(sql).all() }
}

/** The answer as a written receipt; a refusal fails the test with its reason. */
export function written<T extends { ok?: unknown; id?: string }>(answer: T) {
  if (answer.ok === false) throw new Error(`refused: ${JSON.stringify(answer)}`)
  return answer as Exclude<T, { ok: false }>
}
