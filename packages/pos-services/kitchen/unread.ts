import type { Db } from '@zoltpos/local-db/store'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { type Order, orderById } from '../orders/bill/order'
import { type Comanda, readComanda } from './comanda'
import { withDisplay } from './displays'
import { isCooking, linesById, linesOfOrder } from './lines'
import { deliver, isParked } from './push'
import { noteUnread, takeUnread, undelivered } from './undelivered'

// Where no paper comes out, cooks read a display, which hears of a dish from the back office alone.

const PATIENCE_MS = 30_000
const LAST_TRY_MS = 3000

/** Whoever sent it is told when the display doesn't have it in time. */
export function expectOnDisplay(till: Till, station: Station, { orderId, ...comanda }: Comanda) {
  const unread = { ...comanda, station, at: till.clock.now() }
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
  for (const { station, ...comanda } of late) {
    const wanted = stillWanted(till.db, { ...comanda, orderId })
    if (!wanted || !isReadAt(till, station, wanted.order)) continue
    const read = readComanda(till, station, wanted.comanda)
    if (!read) continue
    const { header: about, change } = read
    // The kitchen and the bar have one waiter.
    const words = `${about} ${change}`
    if (told.has(words)) continue
    told.add(words)
    till.events.emit('printer:missed', { station, about, reason: 'not_listed', ...(change && { change }) })
  }
}

/** What of it still has to be made, on the order where it stands now. */
function stillWanted(db: Db, comanda: Comanda): { order: Order; comanda: Comanda } | null {
  const isOnlyNote = !comanda.lineIds.length
  const lines = isOnlyNote ? linesOfOrder(db, comanda.orderId) : linesById(db, comanda.lineIds)
  const cooking = lines.filter(isCooking)
  const order = cooking[0] && orderById(db, cooking[0].order_id)
  if (!order || (order.status === 'cancelled' && !isParked(db, order.id))) return null
  const lineIds = isOnlyNote ? [] : cooking.map(({ id }) => id)
  return { order, comanda: { ...comanda, lineIds, orderId: order.id } }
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
