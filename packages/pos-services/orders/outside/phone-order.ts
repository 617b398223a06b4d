import { randomUUID } from 'node:crypto'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { insertRow, knownId } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { carrying, lineFields } from '@zoltpos/pos-core/line-fields'
import type { Till } from '@zoltpos/till/till'
import { takeOverTable } from '../../tables/take-over'
import { ringUp } from '../bill/insert-line'
import { beginInMode, otherMode } from '../bill/mode'
import { type Order, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { orderIsTakeaway, serviceVatRate } from '../bill/service-vat'
import { inTurnOfOrders } from '../bill/turn'
import { customerRefusal, returnPoints } from '../customer'
import { type GivenBack, reportGivenBack } from '../money/money-taken'
import { bcastTableForOrder } from '../peers/announce'

const told = carrying({
  product_id: true,
  product_name: true,
  qty: true,
  unit_price: true,
  vat_rate: true,
  notes: true,
  course: false,
  discount_type: false,
  discount_value: false,
  variant_id: false,
  variant_name: false,
  parent_item_id: false,
  combo_id: false,
  gift_card_code: false,
  bottles: false,
  credit_note: false,
  ordered_as: false,
  station: false,
})

/** Whoever reads what a phone sends has to give all of it. */
export type PhoneLine = ReturnType<typeof told>

/** What a waiter took down on a phone, whichever way it came. */
interface PhoneOrder {
  table_id: string | null
  customer_id?: string | null
  customer_name: string | null
  /** The phone, as the Belgian fiscal module knows it. */
  origin_device: string | null
  lines: PhoneLine[]
  /** Whether an order whose dishes are all ready gets the lines too; otherwise the table gets a new one. */
  adds_to_ready: boolean
  /** Its id at the back office, which repeats an order until it is told that it arrived. */
  once?: string
}

const LONGEST_NAME = 200

/** Adds the lines to the table's order, or to a new one, whole or not at all. Null when it was written before. */
export async function writePhoneOrder(till: Till, phone: PhoneOrder): Promise<string | null> {
  await takeOverTable(till, phone.table_id)
  const orderId = openOrderOf(till.db, phone)
  if (!orderId) return write(till, phone, null)
  const done = await inTurnOfOrders(till, [orderId], async () =>
    openOrderOf(till.db, phone) === orderId ? { id: write(till, phone, orderId) } : null,
  )
  // It was paid or moved to another table meanwhile.
  return done ? done.id : writePhoneOrder(till, phone)
}

function write(till: Till, phone: PhoneOrder, openId: string | null): string | null {
  let given: GivenBack | null = null
  const orderId = till.db.write((tx) => {
    if (phone.once && !markPhoneInjected(tx, phone.once)) return null
    const orderId = openId ?? newOrder(tx, phone)
    const order = orderById(tx, orderId)!
    if (!otherMode(tx, order)) beginInMode(tx, order)
    const customer = knownId(tx, 'customers', phone.customer_id)
    if (customer) given = giveTo(till, tx, order, customer)
    for (const line of phone.lines) ringUp(till, tx, lineOf(tx, orderId, line, phone.origin_device))
    recalcOrderTotal(tx, orderId)
    return orderId
  })
  if (orderId) {
    if (given) reportGivenBack(till, orderId, given)
    bcastTableForOrder(till, orderId)
  }
  return orderId
}

/** The dishes are cooked whoever they are for: what is paid with somebody's points only stays theirs. */
function giveTo(till: Till, tx: Tx, order: Order, customerId: string): GivenBack | null {
  const refusal = customerRefusal(till, tx, order, customerId)
  if (refusal) {
    till.log.warn('[phone] the order keeps its customer:', refusal.reason)
    return null
  }
  tx.prepare('UPDATE orders SET customer_id = ? WHERE id = ?').run(customerId, order.id)
  return returnPoints(till, tx, order, customerId)
}

const markPhoneInjected = (tx: Tx, id: string) =>
  tx.prepare('INSERT OR IGNORE INTO cloud_injected_orders (id) VALUES (?)').run(id).changes > 0

/** Guests don't pay what was practised on their table; what they have ordered themselves goes on in any case. */
const openOrderOf = (db: Db, { table_id, adds_to_ready }: PhoneOrder): string | null =>
  db
    .prepare<Order>(
      `SELECT * FROM orders WHERE +table_id = ? AND status IN ('open', 'in-progress', 'ready')
         AND (status <> 'ready' OR ?) ORDER BY created_at DESC, rowid DESC`,
    )
    .all(table_id, adds_to_ready ? 1 : 0)
    .find((order) => otherMode(db, order) !== 'order_is_training')?.id ?? null

/** An order for a table that is gone still has to be seen: it waits at the counter. */
function newOrder(tx: Tx, phone: PhoneOrder): string {
  const id = randomUUID()
  const table_id = knownId(tx, 'tables', phone.table_id)
  insertRow<Partial<Order>>(tx, 'orders', {
    id,
    type: table_id ? 'dine-in' : 'counter',
    status: 'open',
    table_id,
    customer_name: table_id ? null : phone.customer_name,
    // Nobody at the counter ordered it, and the next one there mustn't pay it.
    origin_device: table_id ? null : (phone.origin_device ?? 'PHONE'),
    guests: 1,
    training: isTraining(tx) ? 1 : 0,
  })
  return id
}

const lineOf = (db: Db, order_id: string, line: PhoneLine, origin_device: string | null) => ({
  ...lineFields(told(line)),
  id: randomUUID(),
  order_id,
  product_id: knownId(db, 'products', line.product_id),
  product_name: line.product_name.slice(0, LONGEST_NAME),
  vat_rate: serviceVatRate(db, line, orderIsTakeaway(db, order_id)) ?? line.vat_rate,
  origin_device,
})
