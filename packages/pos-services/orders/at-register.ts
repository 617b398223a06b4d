import { isListedDelivery } from '@zoltpos/cloud-sync/orders/remote-orders'
import { isModuleOn } from '@zoltpos/local-db/modules'
import type { Db } from '@zoltpos/local-db/store'
import { originSource } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import type { IntakeSource } from '@zoltpos/pos-core/intake'
import type { NamedLine } from '@zoltpos/pos-core/translations'
import { isCounterSale } from '@zoltpos/pos-core/whose-order'
import type { Till } from '@zoltpos/till/till'
import { otherMode } from './bill/mode'
import { activeOrderOf, type Order } from './bill/order'
import { guestBill } from './money/due'
import { intakeOf } from './outside/intake-journal'

// The register lists what no other page does: no module switches it off, and a new kind of order stands there first.

type Listing = Pick<Till, 'db' | 'clock' | 'cloud' | 'log'>

/** The shop layout fills the screen: from there no cashier comes to another page. */
export const hasPage = (db: Db, module: string): boolean =>
  isModuleOn(db, module) && !isModuleOn(db, 'retail_ui')

/** By its module: whether a page shows an order, and leads to its payment. */
const PAGES: Record<string, (till: Listing, order: Order) => boolean> = {
  tables: ({ db }, { id, table_id }) =>
    table_id !== null && isOnFloorPlan(db, table_id) && activeOrderOf(db, table_id)?.id === id,
  takeaway: (_, { type }) => type === 'takeaway',
  kiosk: (till, { id }) => {
    const { source, toRingUp, resolved } = intakeOf(till, id)?.entry ?? {}
    return source === 'kiosk' && Boolean(toRingUp || !resolved)
  },
  // Until the kitchen has it, its card there says "Resume".
  self_order: (till, { id }) => isComingIn(till, id, 'self'),
  online_pickup: (till, { id }) => isComingIn(till, id, 'online'),
  delivery_integrations: (till, { id }) => {
    const intake = intakeOf(till, id)
    return intake?.entry.source === 'delivery' && isListedDelivery(till, intake.outsideId)
  },
}

function isComingIn(till: Listing, orderId: string, from: IntakeSource): boolean {
  const { source, fired } = intakeOf(till, orderId)?.entry ?? {}
  return source === from && !fired
}

const isOnFloorPlan = (db: Db, tableId: string): boolean =>
  db
    .prepare(
      'SELECT 1 FROM tables t JOIN rooms r ON r.id = t.room_id WHERE t.id = ? AND t.active = 1 AND r.active = 1',
    )
    .get(tableId) !== undefined

export interface OrderAtRegister
  extends Pick<Order, 'id' | 'customer_name' | 'pickup_time' | 'created_at' | 'training'> {
  table_name: string | null
  /** Where it comes from, if nobody rang it up here. */
  source: ReturnType<typeof originSource>
  due: number
  /** The first of its dishes: by them a cashier tells one counter sale from the other. */
  dishes: (NamedLine & { qty: number })[]
}

const DISHES = `
  SELECT product_id, combo_id, product_name, qty FROM order_items
  WHERE order_id = ? AND parent_item_id IS NULL ORDER BY rowid LIMIT 3`

const OPEN = `
  SELECT o.*, t.name AS table_name,
    o.prepaid_lines IS NOT NULL OR EXISTS (SELECT 1 FROM order_items WHERE order_id = o.id) AS is_used
  FROM orders o LEFT JOIN tables t ON t.id = o.table_id
  WHERE o.status IN ('open', 'in-progress', 'ready') ORDER BY o.created_at, o.rowid`

/** The sale that the register opens by itself, and all goods and money that are on no other page, the oldest first. */
export function ordersAtRegister(till: Listing) {
  const { db, clock } = till
  const open = db.prepare<Order & { table_name: string | null; is_used: 0 | 1 }>(OPEN).all()
  // Nobody pays for what was practised, nor practises on what somebody pays for.
  const counter = open.findLast((order) => isCounterSale(order) && !otherMode(db, order))?.id ?? null
  const isOnPage = Object.entries(PAGES).filter(([module]) => hasPage(db, module))
  const orders = open
    .filter((order) => order.is_used && !isOnPage.some(([, shows]) => shows(till, order)))
    .map((order): OrderAtRegister => {
      const { id, customer_name, table_name, pickup_time, created_at, training, origin_device } = order
      return {
        ...{ id, customer_name, table_name, pickup_time, created_at, training },
        source: originSource(origin_device),
        due: guestBill(db, id, clock.now()).left,
        dishes: db.prepare<OrderAtRegister['dishes'][number]>(DISHES).all(id),
      }
    })
  const count = orders.filter(({ id }) => id !== counter).length
  return { counter, orders, count }
}
