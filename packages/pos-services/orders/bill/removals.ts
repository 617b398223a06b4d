import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { WEIGHT } from '@zoltpos/pos-core/weight'
import type { Till } from '@zoltpos/till/till'
import type { Correction } from './answers'
import { otherMode } from './mode'
import { orderById } from './order'

// What was taken off an order that the guests had already ordered: nobody may make it disappear unseen.

const LONGEST_NAME = 200

const round3 = (value: number) => Math.round(value * 1000) / 1000
const round4 = (value: number) => Math.round(value * 10_000) / 10_000
const text = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)
const nameOf = (name: unknown) => String(name ?? '').slice(0, LONGEST_NAME) || '?'

/** The register takes quantity off a line. Orders without a table are corrected together with their sale. */
export function addOrderCorrection({ db }: Pick<Till, 'db'>, correction: Correction | null | undefined) {
  const { order_id: orderId, unit_price: price, net_unit_price: net } = correction ?? {}
  const qty = numberOf(correction?.qty)
  if (!correction || !orderId || !(qty > 0) || !isPrice(price)) return { ok: false }
  return db.write((tx) => {
    const order = orderById(tx, orderId)
    if (!order || hasEnded(order.status) || otherMode(tx, order)) return { ok: false }
    recordOrderRemoval(tx, {
      order_id: orderId,
      product_id: correction.product_id,
      product_name: correction.product_name,
      qty,
      unit_price: isPrice(net) && net <= price ? net : price,
      staff_id: correction.staff_id,
    })
    if (!order.table_id) insertCorrection(tx, correction, qty)
    return { ok: true }
  })
}

const isPrice = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0

const insertCorrection = (tx: Tx, correction: Correction, qty: number) =>
  insertRow(tx, 'order_corrections', {
    id: randomUUID(),
    order_id: correction.order_id,
    product_id: text(correction.product_id),
    product_name: nameOf(correction.product_name),
    combo_id: text(correction.combo_id),
    unit_price: correction.unit_price,
    vat_rate: numberOf(correction.vat_rate),
    qty: round3(qty),
    staff_id: text(correction.staff_id),
  })

interface Removal {
  order_id: string
  product_id?: string | null
  product_name?: string | null
  qty: number
  unit_price: number
  staff_id?: string | null
}

/** One row of the log, kept for half a year. False when there was nothing to log or it could not be kept. */
function recordOrderRemoval(tx: Tx, removal: Removal): boolean {
  const qty = round3(removal.qty)
  const price = round4(removal.unit_price)
  const order = removal.order_id ? orderById(tx, removal.order_id) : undefined
  if (!(qty > 0) || !isPrice(price) || !order || hasEnded(order.status)) return false
  return tx.attempt(() => {
    insertRow(tx, 'order_removed_items', {
      id: randomUUID(),
      order_id: order.id,
      product_id: text(removal.product_id),
      product_name: nameOf(removal.product_name),
      qty,
      unit_price: price,
      staff_id: text(removal.staff_id),
    })
    tx.prepare(`DELETE FROM order_removed_items WHERE created_at < datetime('now', '-180 days')`).run()
  }).ok
}

export interface RemovedLine {
  product_name: string
  qty: number
  unit_price: number
}

export const orderRemovalLog = (db: Db, orderId: string): RemovedLine[] =>
  db
    .prepare<RemovedLine>(
      'SELECT product_name, qty, unit_price FROM order_removed_items WHERE order_id = ? ORDER BY created_at, rowid',
    )
    .all(orderId)

/** Sums up removed quantities by name and unit price, in the order in which they first appear. */
export class RemovedAccumulator {
  private readonly groups = new Map<string, { name: string; qty: number; amount: number }>()

  add(name: string, qty: number, amount: number) {
    if (!(qty < 0)) return
    // A weighed piece is named with its weight. Rounded, parts of it cost something else by the kilo.
    const key = WEIGHT.test(name) ? name : `${name}\u0001${Math.round((amount / qty) * 100)}`
    const before = this.groups.get(key) ?? { name, qty: 0, amount: 0 }
    this.groups.set(key, { name, qty: round3(before.qty + qty), amount: r2(before.amount + amount) })
  }

  lines() {
    return [...this.groups.values()]
  }
}
