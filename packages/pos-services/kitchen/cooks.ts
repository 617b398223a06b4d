import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { jointNote } from '@zoltpos/pos-core/joint-note'
import type { Stop } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { OrderLine } from '../orders/bill/order'
import { joinNames } from './comanda'
import type { Dish } from './difference'
import { type Read, sentDishes } from './dishes'
import { hasPaper, inWords, notePaper, print } from './print'
import { keepReturned } from './returned'
import { againOf, type Slip, slipsOf } from './slips'
import { asFarAsRead } from './unprinted'
import { expectOnDisplay } from './unread'

// Whoever is about to change what cooks may have read keeps that first, in the same write. Once a burst of changes is over,
// they read the difference.

const TELL_AFTER_MS = 900

/** When the cooks of each order are told next. */
const timers = perTill(() => new Map<string, Stop>())

/** Before a write that they may have to hear of. Of a burst, the first state counts. */
export function keepForCooks(till: Till, tx: Tx, orderId: string) {
  if (!keptOf(tx, orderId)) keep(tx, orderId, sentDishes(tx, orderId))
  tellAfter(till, orderId)
}

/** One till had sent these dishes so, while another one, which hadn't heard of it, said something else of them. */
export function keepAsSent(till: Till, tx: Tx, orderId: string, sent: readonly Words[]) {
  keepForCooks(till, tx, orderId)
  const { note, dishes } = keptOf(tx, orderId)!
  const asSent = dishes.map((dish) => ({ ...dish, ...sent.find(({ line }) => line === dish.line) }))
  keep(tx, orderId, { note, dishes: asSent })
}

/** Before units of a sent line leave the bill. */
export const takeOffForCooks = (till: Till, tx: Tx, line: OrderLine, units: number) =>
  keepReturned(till, tx, line, units, keptOf(tx, line.order_id)?.dishes ?? [])

export type Words = Pick<Dish, 'line' | 'note' | 'course'>

/** Before the dishes of one order join another one: what was still to be told is told there. */
export function joinForCooks(till: Till, tx: Tx, fromId: string, intoId: string) {
  const orders = [intoId, fromId].map((id) => keptOf(tx, id) ?? sentDishes(tx, id))
  const note = jointNote(orders.map(({ note }) => note))
  keep(tx, intoId, { note, dishes: orders.flatMap(({ dishes }) => dishes) })
  forget(tx, fromId)
  joinNames(tx, fromId, intoId)
  tellAfter(till, intoId)
}

/**
 * What another till wrote, its cooks hear from there. Where it went on with what was changed here a moment ago, they read that
 * first.
 */
export function heardElsewhere<T>(till: Till, tx: Tx, write: () => T): T {
  const orders = tx
    .prepare<{ order_id: string }>('SELECT order_id FROM kitchen_read')
    .all()
    .map(({ order_id: id }) => ({ id, before: sentDishes(tx, id) }))
  const answer = write()
  for (const { id, before } of orders) {
    const kept = keptOf(tx, id)
    if (!kept) continue
    const now = sentDishes(tx, id)
    const [own, theirs] = [changedLines(kept, before), changedLines(before, now)]
    if (own.some((line) => theirs.includes(line))) {
      forget(tx, id)
      tell(till, id, () => slipsOf(kept, before), before)
    } else {
      const isTheirs = ({ line }: Dish) => theirs.includes(line)
      const dishes = [...kept.dishes.filter((dish) => !isTheirs(dish)), ...now.dishes.filter(isTheirs)]
      keep(tx, id, { ...kept, dishes })
    }
  }
  return answer
}

function changedLines(before: Read, now: Read): string[] {
  const [had, has] = [before, now].map(
    ({ dishes }) => new Map(dishes.map((dish) => [dish.line, JSON.stringify(dish)])),
  )
  return [...new Set([...had!.keys(), ...has!.keys()])].filter((line) => had!.get(line) !== has!.get(line))
}

/** The difference, now. */
export function tellCooks(till: Till, orderId: string) {
  timers(till).get(orderId)?.()
  timers(till).delete(orderId)
  tell(till, orderId, (tx, now) => {
    const kept = keptOf(tx, orderId)
    forget(tx, orderId)
    return kept ? asFarAsRead(tx, slipsOf(kept, now)) : []
  })
}

/** Dishes that they may have missed. */
export function tellAgain(till: Till, orderId: string, lineIds: readonly string[]) {
  tellCooks(till, orderId)
  tell(till, orderId, (_, { dishes }) =>
    againOf(dishes.filter(({ line, status }) => status === 'sent' && lineIds.includes(line))),
  )
}

/** For the start of the till: what nobody had told them when it ended. */
export function resumeCooks(till: Till) {
  for (const { order_id } of till.db.prepare<{ order_id: string }>('SELECT order_id FROM kitchen_read').all())
    tellCooks(till, order_id)
}

/** Nobody waits for it, and it never fails its caller. */
function tell(till: Till, orderId: string, slips: (tx: Tx, now: Read) => Slip[], state?: Read) {
  try {
    const papers = till.db.write((tx) => {
      const now = state ?? sentDishes(tx, orderId)
      return slips(tx, now).flatMap((slip) => paperFor(till, tx, orderId, slip, now.note) ?? [])
    })
    for (const paper of papers) print(till, paper)
  } catch (error) {
    till.log.error('[comanda] print failed:', error)
  }
}

/** Null where cooks read a display. */
function paperFor(till: Till, tx: Tx, orderId: string, slip: Slip, note: string | null) {
  const { station, kind, dishes } = slip
  if (hasPaper(till, station)) return notePaper(till, tx, orderId, slip, note)
  const lineIds = dishes.map(({ dish }) => dish.line)
  // What is gone from the order leaves the display by itself.
  if (kind !== 'gone') expectOnDisplay(till, orderId, { station, lineIds, change: inWords(tx, slip, note) })
  return null
}

function tellAfter(till: Till, orderId: string) {
  timers(till).get(orderId)?.()
  timers(till).set(
    orderId,
    till.clock.after(TELL_AFTER_MS, () => tellCooks(till, orderId)),
  )
}

function keptOf(db: Db, orderId: string): Read | null {
  const row = db.prepare<{ read: string }>('SELECT read FROM kitchen_read WHERE order_id = ?').get(orderId)
  return row ? (storedRecord(row.read) as Read | null) : null
}

const keep = (tx: Tx, orderId: string, read: Read) =>
  void tx
    .prepare('INSERT OR REPLACE INTO kitchen_read (order_id, read) VALUES (?, ?)')
    .run(orderId, JSON.stringify(read))

const forget = (tx: Tx, orderId: string) =>
  void tx.prepare('DELETE FROM kitchen_read WHERE order_id = ?').run(orderId)
