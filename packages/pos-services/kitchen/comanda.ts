import type { Db, Tx } from '@zoltpos/local-db/store'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { jointNote } from '@zoltpos/pos-core/joint-note'
import { localStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import type { Order } from '../orders/bill/order'
import { comandaLabels, isSameName } from './labels'
import { orderNote } from './ticket'

interface Heading {
  table_name: string | null
  customer_name: string | null
  cashier: string | null
}

const JOINT = ' - '

interface Name {
  /** Table and customer; empty for an order that has neither. */
  who: string
  /** Cashier and time. */
  sent: string
}

function nameNow({ db, clock }: Pick<Till, 'db' | 'clock'>, orderId: string): Name {
  const order = db
    .prepare<Heading>(
      `SELECT t.name AS table_name, o.customer_name, s.name AS cashier FROM orders o
       LEFT JOIN tables t ON t.id = o.table_id LEFT JOIN staff s ON s.id = o.staff_id WHERE o.id = ?`,
    )
    .get(orderId)
  const table = order?.table_name && `${comandaLabels(db).table} ${order.table_name}`
  const time = localStamp(clock.now()).slice(11, 16)
  return {
    who: [table, order?.customer_name].filter(Boolean).join(JOINT),
    sent: [order?.cashier, time].filter(Boolean).join(JOINT),
  }
}

/**
 * Whose it is, as it stands on a kitchen ticket: table, customer, cashier, time. Cooks look for the paper that they have:
 * later ones of an order name it as the first one did.
 */
export function comandaHeader(till: Pick<Till, 'db' | 'clock'>, orderId: string): string {
  const { who, sent } = nameNow(till, orderId)
  const first = firstName(till.db, orderId)
  const names = who.split(JOINT)
  const before = first?.who.split(JOINT).filter((name) => name && !isAmong(names, name)) ?? []
  const name = [who, before.length && `(${before.join(JOINT)})`].filter(Boolean).join(' ')
  return [name, first?.who === '' ? first.sent : sent].filter(Boolean).join(JOINT)
}

const isAmong = (names: readonly string[], name: string) => names.some((each) => isSameName(each, name))

export const firstName = (db: Db, orderId: string) =>
  db.prepare<Name>('SELECT who, sent FROM kitchen_named WHERE order_id = ?').get(orderId)

/** Its cooks have paper with this name, too: from another till, or of dishes that have joined it. */
export function addName(tx: Tx, orderId: string, name: unknown) {
  const { who, sent } = fieldsOf(name)
  const known = firstName(tx, orderId)
  // One that is found by its time has no other name.
  if (!textOf(who) || known?.who === '') return
  const names = known?.who.split(JOINT) ?? []
  const others = textOf(who).split(JOINT)
  tx.prepare('INSERT OR REPLACE INTO kitchen_named (order_id, who, sent) VALUES (?, ?, ?)').run(
    orderId,
    [...names, ...others.filter((name) => !isAmong(names, name))].join(JOINT),
    known?.sent ?? textOf(sent),
  )
}

/** Before a ticket of the order is printed. */
export function nameForCooks(till: Pick<Till, 'db' | 'clock'>, tx: Tx, orderId: string) {
  const { who, sent } = nameNow(till, orderId)
  const { changes } = tx
    .prepare('INSERT OR IGNORE INTO kitchen_named (order_id, who, sent) VALUES (?, ?, ?)')
    .run(orderId, who, sent)
  if (changes) tx.prepare("DELETE FROM kitchen_named WHERE at < datetime('now', '-7 days')").run()
}

/** What cooks read of the whole order. Nobody eats what somebody practises with. */
export const noteForCooks = (db: Db, order: Pick<Order, 'notes' | 'customer_name' | 'training'>) =>
  jointNote([order.training ? comandaLabels(db).practice : null, orderNote(order)])
