import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { KitchenLine } from '../orders/bill/answers'
import type { SentDish } from './dishes'
import { isCooking, type listedDish } from './lines'

// What guests send back, and what is taken off the bill after its cooks have finished it, was made all the same: no other
// dish takes its place.

export type ReturnedDish = ReturnType<typeof listedDish> & { station: string }

interface Returned {
  id: string
  /** The line or the ticket that is finished, and not returned. */
  of?: string
  /** As the cooks have it; none for an add-on, which belongs to its dish. */
  dish?: SentDish
  /** As the shop's list has it, unless this till had marked it ready there. */
  listed?: ReturnedDish
  /** Taken off, and nobody knows yet whether it was finished there. These lines were ordered before it. */
  earlier?: string[]
}

/** Line → units that somebody is about to take off because they came back. */
const comingBack = perTill(() => new Map<string, number>())

export function noteReturned(till: Pick<Till, 'db'>, lineId: string, units: number) {
  comingBack(till).set(lineId, (comingBack(till).get(lineId) ?? 0) + numberOf(units))
}

interface Off {
  id: string
  order_id: string
  qty: number
}

/** Before so many units of a line leave the bill. `read`: what the cooks have of its order. */
export function keepReturned(
  till: Pick<Till, 'db'>,
  tx: Tx,
  { id, order_id, qty }: Off,
  off: number,
  read: readonly SentDish[],
) {
  const units = Math.min(off, comingBack(till).get(id) ?? 0)
  if (!(units > 0)) return
  comingBack(till).delete(id)
  const dish = read.find((dish) => dish.line === id && dish.status !== 'served')
  if (!dish) return
  const back: SentDish = {
    ...dish,
    qty: units < qty ? units : dish.qty,
    status: 'served',
    toMake: [],
    cameBack: true,
  }
  keep(tx, order_id, { id: randomUUID(), dish: back })
}

function keep(tx: Tx, order_id: string, returned: Returned) {
  insertRow(tx, 'kitchen_returned', { order_id, returned: JSON.stringify(returned) })
  tx.prepare("DELETE FROM kitchen_returned WHERE at < datetime('now', '-7 days')").run()
}

/** What its cooks finished stays in what is sent to the list; a ticket that was marked ready from here doesn't. */
export const keepFinished = (tx: Tx, orderId: string, of: string, listed?: ReturnedDish) =>
  keep(tx, orderId, { id: randomUUID(), of, ...(listed && { listed }) })

/** Taken off the bill. */
export const keepTakenOff = (tx: Tx, orderId: string, listed: ReturnedDish, earlier: string[]) =>
  keep(tx, orderId, { id: randomUUID(), listed, earlier })

/** As soon as it is known. */
export const forgetTakenOff = (tx: Tx, orderId: string) =>
  void tx
    .prepare("DELETE FROM kitchen_returned WHERE order_id = ? AND returned ->> '$.earlier' IS NOT NULL")
    .run(orderId)

export const takenOffOf = (db: Db, orderId: string) =>
  returnedOf(db, orderId).flatMap(({ id, listed, earlier }) =>
    listed && earlier ? { id, ...listed, earlier } : [],
  )

/** A ticket is open again. */
export const forgetFinished = (tx: Tx, orderId: string, of: string) =>
  void tx
    .prepare("DELETE FROM kitchen_returned WHERE order_id = ? AND returned ->> '$.of' = ?")
    .run(orderId, of)

export const returnedOf = (db: Db, orderId: string): Returned[] =>
  db
    .prepare<{ returned: string }>('SELECT returned FROM kitchen_returned WHERE order_id = ? ORDER BY rowid')
    .all(orderId)
    .map(({ returned }) => storedRecord(returned) as unknown as Returned)

/** The lines and tickets that are kept as finished. */
export const finishedOf = (db: Db, orderId: string) =>
  new Set(returnedOf(db, orderId).flatMap(({ of }) => of ?? []))

/** What the list gets besides an order's open lines. One that is made after all is sent as itself. */
export function stillListed(db: Db, orderId: string, lines: readonly KitchenLine[]): ReturnedDish[] {
  const cooking = new Set(lines.filter(isCooking).map(({ id }) => id))
  return returnedOf(db, orderId).flatMap(({ of = '', listed, earlier }) =>
    listed && !earlier && !cooking.has(of) ? listed : [],
  )
}

/** For the shop's other tills: what they send to the list says the same. Their cooks on paper have heard it from here. */
export const returnedToTell = (db: Db, orderId: string): Pick<Returned, 'id' | 'of' | 'listed'>[] =>
  returnedOf(db, orderId).flatMap(({ id, of, listed, earlier }) =>
    listed && !earlier ? { id, of, listed } : [],
  )

export function learnReturned(tx: Tx, orderId: string, told: unknown) {
  const known = new Set(returnedOf(tx, orderId).map(({ id }) => id))
  for (const each of Array.isArray(told) ? told.map(fieldsOf) : []) {
    const [id, { name, qty, note, station }] = [textOf(each.id), fieldsOf(each.listed)]
    if (!id || known.has(id) || !textOf(name)) continue
    const listed = { name: textOf(name), qty: numberOf(qty), note: textOf(note) || undefined }
    keep(tx, orderId, { id, of: textOf(each.of), listed: { ...listed, station: textOf(station) } })
  }
}
