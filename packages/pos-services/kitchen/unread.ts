import type { Db } from '@zoltpos/local-db/store'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { type Order, orderById } from '../orders/bill/order'
import { comandaHeader } from './comanda'
import { wasListRead, withDisplay } from './displays'
import { isCooking, linesById, linesOfOrder } from './lines'
import { deliver, headingOf } from './push'
import { noteUnread, takeUnread, type Unread, undelivered } from './undelivered'

// Where no paper comes out, cooks read a display, which hears of a dish from the back office alone.

const PATIENCE_MS = 30_000
const LAST_TRY_MS = 3000

/** Whoever sent it is told when the display doesn't have it in time. */
export function expectOnDisplay(till: Till, orderId: string, told: Omit<Unread, 'at'>) {
  const unread = { ...told, at: till.clock.now() }
  if (till.db.write((tx) => noteUnread(tx, orderId, unread))) tellLater(till, orderId)
}

/** For the start of the till: what no cook had read when it ended. */
export function resumeUnread(till: Till) {
  for (const { order_id, unread } of undelivered(till.db)) if (unread.length) tellLater(till, order_id)
}

function tellLater(till: Till, orderId: string) {
  const until = till.clock.now()
  till.clock.after(PATIENCE_MS, () => {
    tellUnread(till, orderId, until).catch((error) => till.log.error('[kds] unread:', error))
  })
}

async function tellUnread(till: Till, orderId: string, until: number) {
  // The line may be back since the last try.
  await within(till.clock, LAST_TRY_MS, deliver(till, orderId))
  const late = till.db.write((tx) => takeUnread(tx, orderId, until))
  const told = new Set<string>()
  for (const { station, lineIds, change, at } of late) {
    if (wasListRead(till, at)) continue
    const order = orderToMake(till.db, orderId, lineIds)
    if (!order || !isReadAt(till, station, order)) continue
    const about = comandaHeader(till, order.id)
    // The kitchen and the bar have one waiter.
    const words = `${about} ${change}`
    if (told.has(words)) continue
    told.add(words)
    till.events.emit('printer:missed', { station, about, reason: 'not_listed', ...(change && { change }) })
  }
}

/** Where dishes stand now that still have to be made. */
function orderToMake(db: Db, orderId: string, lineIds: readonly string[]): Order | null {
  const lines = lineIds.length ? linesById(db, lineIds) : linesOfOrder(db, orderId)
  const cooking = lines.find(isCooking)
  const order = cooking && orderById(db, cooking.order_id)
  return order && headingOf(db, order.id) ? order : null
}

/**
 * A coffee bar has neither paper nor display, and sends all that is paid. Until a display was seen, only somebody who sends
 * an order before it is paid shows that there are cooks. Where these have paper, waiters pour the drinks without any.
 */
function isReadAt(till: Till, station: Station, { status }: Order): boolean {
  const stations = withDisplay(till)
  if (stations.length) return stations.includes(station)
  return !hasEnded(status) && !till.printer.serves('kitchen')
}
