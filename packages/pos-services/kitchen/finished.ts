import { kdsListFor } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { STATIONS } from '@zoltpos/pos-core/kitchen-display'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { moveTickets } from './cooks'
import { isCooking, linesOfOrder } from './lines'
import { finishedThere, listedLines, openOn, servedTickets, type Tickets } from './listed'
import { deliver } from './push'
import { undelivered } from './undelivered'

/** Nobody waits longer to have two tables on one bill. */
const PATIENCE_MS = 3000

/**
 * Cooks finish a dish at their display, and the till doesn't hear of it. Before an order's dishes go on another one it
 * asks, for there the list would show them as new. What it can't find out stays: a dish that is shown once more is better
 * than one that nobody makes.
 */
export const learnFinished = (till: Till, orderIds: readonly string[]) =>
  learn(
    till,
    orderIds.map((id) => ({ id, listedAs: id })),
  )

/** The dishes of a parked sale go on under another order, and so do its tickets. */
export async function followParked(till: Till, parkedId: string, orderId: string) {
  await learn(till, [{ id: orderId, listedAs: parkedId }])
  till.db.write((tx) => moveTickets(till, tx, parkedId, orderId))
}

interface Listed {
  id: string
  /** The order of its tickets. */
  listedAs: string
}

async function learn(till: Till, orders: readonly Listed[]) {
  const cooking = orders.filter(({ id }) => linesOfOrder(till.db, id).some(isCooking))
  if (!cooking.length || !till.cloud.online()) return
  const listed = cooking.map(({ listedAs }) => listedAs)
  const tickets = await within(till.clock, PATIENCE_MS, ticketsNow(till, listed))
  if (!tickets) return
  const unsent = new Set(undelivered(till.db).map(({ order_id }) => order_id))
  till.db.write((tx) => {
    for (const { id: orderId, listedAs } of cooking.filter(({ listedAs }) => !unsent.has(listedAs))) {
      const lines = linesOfOrder(tx, orderId).filter(isCooking)
      for (const [id, status] of finishedThere(listedLines(tx, lines), listedAs, tickets))
        tx.prepare('UPDATE order_items SET status = ? WHERE id = ?').run(status, id)
    }
  })
}

/** Null when nobody knows what is open. */
async function ticketsNow(till: Till, orderIds: readonly string[]): Promise<Tickets | null> {
  // The list may not have heard yet of what was sent a moment ago.
  await Promise.all(orderIds.map((id) => deliver(till, id)))
  const [list, served] = await Promise.all([kdsListFor(till), servedTickets(till, STATIONS)])
  const open = openOn(list)
  return open && [...open, ...(served ?? [])]
}
