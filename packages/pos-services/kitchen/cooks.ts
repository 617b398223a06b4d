import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { jointNote } from '@zoltpos/pos-core/joint-note'
import { STATIONS } from '@zoltpos/pos-core/kitchen-display'
import type { Stop } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { OrderLine } from '../orders/bill/order'
import { addName, firstName } from './comanda'
import { menuTexts } from './combos'
import type { Dish } from './difference'
import { type Read, type SentDish, sentDishes } from './dishes'
import { isCooking, listedDish } from './lines'
import { hasPaper, inWords, notePaper, print } from './print'
import { deliver } from './push'
import { forgetFinished, keepReturned, keepTakenOff } from './returned'
import { againOf, type Slip, slipsOf } from './slips'
import { noteUndelivered } from './undelivered'
import { asFarAsRead } from './unprinted'
import { expectOnDisplay } from './unread'

// Whoever is about to change an order calls `keepForCooks` first, in the same write, and needs to know nothing else. Once a
// burst of changes is over, its cooks read the difference: on paper, and on the shop's kitchen list, which displays show.

const TELL_AFTER_MS = 900
const LIST_AGAIN_AFTER_MS = 5000

/** When the cooks of each order have been told all of it. */
const timers = perTill(() => new Map<string, Stop>())

/** Before a write that they may have to hear of. Of a burst, the first state counts. */
export function keepForCooks(till: Till, tx: Tx, orderId: string) {
  if (!keptOf(tx, orderId)) keep(tx, orderId, sentDishes(tx, orderId))
  tellAfter(till, orderId)
}

/** One till had sent these dishes so, while another one, which hadn't heard of it, said something else of them. */
export function keepAsSent(till: Till, tx: Tx, orderId: string, sent: readonly Words[]) {
  keepForCooks(till, tx, orderId)
  const kept = keptOf(tx, orderId)!
  const asSent = kept.dishes.map((dish) => ({ ...dish, ...sent.find(({ line }) => line === dish.line) }))
  keep(tx, orderId, { ...kept, dishes: asSent })
}

/** Before units of a sent line leave the bill. */
export function takeOffForCooks(till: Till, tx: Tx, line: OrderLine, units: number) {
  // Marked ready by mistake: it is on the list as itself again, and leaves it.
  if (isCooking(line)) forgetFinished(tx, line.order_id, line.id)
  keepReturned(till, tx, line, units, keptOf(tx, line.order_id)?.dishes ?? [])
}

/** Its guests have given everything back: nobody makes what displays still show of it. */
export function stopCooking(till: Till, tx: Tx, orderId: string) {
  keepForCooks(till, tx, orderId)
  tx.prepare(
    `UPDATE order_items SET status = 'served' WHERE order_id = ? AND status IN ('sent', 'preparing')`,
  ).run(orderId)
}

export type Words = Pick<Dish, 'line' | 'qty' | 'note' | 'course'>

/** Before the dishes of one order join another one: what was still to be told is told there. */
export function joinForCooks(till: Till, tx: Tx, fromId: string, intoId: string) {
  const orders = [intoId, fromId].map((id) => keptOf(tx, id) ?? sentDishes(tx, id))
  const note = jointNote(orders.map(({ note }) => note))
  keep(tx, intoId, { ...orders[0]!, note, dishes: orders.flatMap(({ dishes }) => dishes) })
  forget(tx, fromId)
  addName(tx, intoId, firstName(tx, fromId))
  moveTickets(till, tx, fromId, intoId)
}

/** Cooks have read of these dishes, and the list has them under the order on which they were. */
export function moveTickets(till: Till, tx: Tx, fromId: string, intoId: string) {
  noteUndelivered(till, tx, fromId, { lost: [...STATIONS] })
  noteUndelivered(till, tx, intoId)
  // As soon as it is written: a cook who finishes them there would have to make them again.
  queueMicrotask(() => void deliver(till, fromId))
  tellAfter(till, intoId)
}

/**
 * Another till, which may not have known of all that was sent here, writes on the list. It goes first: what its cooks had
 * finished of a dish that was taken off there, this one hears only then.
 */
export function listAgain(till: Till, tx: Tx, orderId: string) {
  noteUndelivered(till, tx, orderId, { lost: [...STATIONS] })
  till.clock.after(LIST_AGAIN_AFTER_MS, () => void deliver(till, orderId))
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
      tell(till, id, () => newsOf(till, tx, id, before), before)
    } else {
      const isTheirs = ({ line }: Dish) => theirs.includes(line)
      const dishes = [...kept.dishes.filter((dish) => !isTheirs(dish)), ...now.dishes.filter(isTheirs)]
      // A note that nobody has changed here is told there.
      keep(tx, id, { ...kept, note: kept.note === before.note ? now.note : kept.note, dishes })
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
export const tellCooks = (till: Till, orderId: string) =>
  tell(till, orderId, (tx, now) => newsOf(till, tx, orderId, now))

/** Dishes that they may have missed. Who makes one that was another station's reads an ordinary ticket. */
export function tellAgain(till: Till, orderId: string, lineIds: readonly string[]) {
  const had = keptOf(till.db, orderId)?.dishes ?? []
  const isAgain = ({ line, status, station }: SentDish) =>
    status === 'sent' &&
    lineIds.includes(line) &&
    had.some((dish) => dish.line === line && dish.station === station)
  tellCooks(till, orderId)
  tell(till, orderId, (tx, { dishes }) => {
    noteUndelivered(till, tx, orderId)
    return againOf(dishes.filter(isAgain))
  })
}

/** For the start of the till: what nobody had told them when it ended. */
export function resumeCooks(till: Till) {
  const orders = till.db
    .prepare<{ order_id: string }>(
      'SELECT order_id FROM kitchen_read UNION SELECT order_id FROM kitchen_undelivered',
    )
    .all()
  for (const { order_id } of orders) tellAll(till, order_id)
}

function tellAll(till: Till, orderId: string) {
  tellCooks(till, orderId)
  void deliver(till, orderId)
}

/** What paper has to say. */
function newsOf(till: Till, tx: Tx, orderId: string, now: Read): Slip[] {
  const kept = keptOf(tx, orderId)
  forget(tx, orderId)
  if (!kept || JSON.stringify(kept) === JSON.stringify(now)) return []
  const wasReady = ({ line }: SentDish) =>
    kept.dishes.some((dish) => dish.line === line && dish.status === 'ready')
  const back = now.dishes.filter((dish) => dish.status === 'preparing' && wasReady(dish))
  noteUndelivered(till, tx, orderId, {
    lost: onBill(kept).flatMap((dish) => (isAmong(onBill(now), dish) ? [] : dish.station)),
    back: back.map(({ station }) => station),
    done: toMake(kept).filter((line) => !toMake(now).includes(line)),
  })
  const slips = slipsOf(kept, now)
  if (now.heading && hasBackOffice(till)) keepGone(tx, orderId, kept, now, slips)
  return asFarAsRead(tx, slips)
}

const onBill = ({ dishes }: Read) => dishes.filter(({ cameBack }) => !cameBack)
const returned = ({ dishes }: Read) => dishes.filter(({ cameBack }) => cameBack)

/** Displays may have finished what has left the bill. */
function keepGone(tx: Tx, orderId: string, kept: Read, now: Read, slips: readonly Slip[]) {
  const lines = onBill(kept).map(({ line }) => line)
  const cancelled = slips.flatMap(({ kind, dishes }) =>
    kind === 'gone' ? dishes.map(({ dish }) => dish) : [],
  )
  const sentBack = returned(now).slice(returned(kept).length)
  for (const dish of [...cancelled, ...sentBack.filter(({ line }) => toMake(kept).includes(line))]) {
    const { line, station, name: product_name, qty, note: notes, addOns } = dish
    const earlier = lines.slice(0, lines.indexOf(line) + 1)
    const own = { product_name, qty, notes, combo_components: menuTexts(tx, dish) }
    const added = addOns.map((addOn) => ({ product_name: addOn.name, qty: addOn.qty * qty }))
    for (const each of [own, ...added]) keepTakenOff(tx, orderId, { ...listedDish(each), station }, earlier)
  }
}

const isAmong = (dishes: readonly SentDish[], { line, station }: SentDish) =>
  dishes.some((dish) => dish.line === line && dish.station === station)

const toMake = ({ dishes }: Read) => dishes.flatMap(({ toMake = [] }) => toMake)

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
    till.clock.after(TELL_AFTER_MS, () => tellAll(till, orderId)),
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
