import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Stop } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { Dish } from './difference'
import { type Read, sentDishes } from './dishes'
import { comandaLabels } from './labels'
import { hasPaper, inWords, notePaper, print } from './print'
import { againOf, type Slip, slipsOf } from './slips'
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

export type Words = Pick<Dish, 'line' | 'note' | 'course'>

/** Before the dishes of one order join another one: what was still to be told is told there. */
export function joinForCooks(till: Till, tx: Tx, fromId: string, intoId: string) {
  const orders = [intoId, fromId].map((id) => keptOf(tx, id) ?? sentDishes(tx, id))
  // Both parties' wishes hold for all.
  const note = jointNote(orders.map(({ note }) => note))
  keep(tx, intoId, { note, dishes: orders.flatMap(({ dishes }) => dishes) })
  forget(tx, fromId)
  tellAfter(till, intoId)
}

export const jointNote = (notes: readonly (string | null)[]) =>
  [...new Set(notes.filter(Boolean))].join('\n') || null

/**
 * What another till wrote, its cooks hear from there. What was changed here meanwhile, and is still to be told, stays so.
 */
export function heardElsewhere<T>(tx: Tx, write: () => T): T {
  const orders = tx.prepare<{ order_id: string }>('SELECT order_id FROM kitchen_read').all()
  const before = orders.map(({ order_id: id }) => ({ id, dishes: sentDishes(tx, id).dishes }))
  const answer = write()
  for (const { id, dishes } of before) {
    const kept = keptOf(tx, id)
    if (kept) keep(tx, id, { ...kept, dishes: followed(kept.dishes, dishes, sentDishes(tx, id).dishes) })
  }
  return answer
}

/** The dishes that were kept, with what has changed from one state to the next. */
function followed<D extends Dish>(kept: readonly D[], before: readonly D[], now: readonly D[]): D[] {
  const find = (dishes: readonly D[], { line }: Dish) => dishes.find((dish) => dish.line === line)
  const followed = kept.flatMap((dish) => {
    const [was, is] = [find(before, dish), find(now, dish)]
    const qty = dish.qty + (is?.qty ?? 0) - (was?.qty ?? 0)
    if (!was || qty <= 0) return was ? [] : dish
    const changed = Object.entries(is ?? {}).filter(
      ([field, value]) => JSON.stringify(value) !== JSON.stringify(was[field as keyof D]),
    )
    return { ...dish, ...Object.fromEntries(changed), qty }
  })
  return [...followed, ...now.filter((dish) => !find(before, dish) && !find(kept, dish))]
}

/** The difference, now. */
export function tellCooks(till: Till, orderId: string) {
  timers(till).get(orderId)?.()
  timers(till).delete(orderId)
  tell(till, orderId, (tx, now) => {
    const kept = keptOf(tx, orderId)
    forget(tx, orderId)
    return kept ? slipsOf(kept, now) : []
  })
}

/** Dishes that they may have missed. */
export function tellAgain(till: Till, orderId: string, lineIds: readonly string[]) {
  tellCooks(till, orderId)
  tell(till, orderId, (_, { dishes }) => againOf(dishes.filter(({ line }) => lineIds.includes(line))))
}

/** For the start of the till: what nobody had told them when it ended. */
export function resumeCooks(till: Till) {
  for (const { order_id } of till.db.prepare<{ order_id: string }>('SELECT order_id FROM kitchen_read').all())
    tellCooks(till, order_id)
}

/** Nobody waits for it, and it never fails its caller. */
function tell(till: Till, orderId: string, slips: (tx: Tx, now: Read) => Slip[]) {
  try {
    const papers = till.db.write((tx) => {
      const now = sentDishes(tx, orderId)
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
  if (kind !== 'gone')
    expectOnDisplay(till, orderId, { station, lineIds, change: inWords(slip, note, comandaLabels(tx)) })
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
