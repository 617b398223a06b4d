import { forCooks } from '@zoltpos/pos-core/for-cooks'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import { localStamp } from '@zoltpos/pos-core/time'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { Till } from '@zoltpos/till/till'
import { comandaLabels } from './labels'
import { linesById, stationFinder } from './lines'
import { orderNote } from './ticket'

/** What the cooks have to read of an order now. */
export interface Comanda {
  orderId: string
  /** None: it says only the note of the whole order. */
  lineIds: readonly string[]
  /** Of dishes that they have already. */
  isChange?: boolean
}

/** As one station reads it; null when nothing of it is made there. */
export function readComanda(till: Till, station: Station, { orderId, lineIds, isChange }: Comanda) {
  const { db } = till
  const labels = comandaLabels(db)
  const { header, note } = headingOf(till, orderId, labels.table)
  const lines = printedNames(db, linesById(db, lineIds))
  const stationOf = stationFinder(db, lines)
  const items = lines
    .filter((line) => stationOf(line) === station)
    .map(({ id, combo_components, ...line }) => {
      const cooked = forCooks(line)
      return { id, combo_components, ...cooked, course: cooked.course ?? 1 }
    })
  const isOnlyNote = Boolean(isChange) && !lineIds.length
  if (!items.length && !isOnlyNote) return null
  const notes = note || (isOnlyNote ? labels.noNote : '')
  const wishes = items.map((item) => `${item.qty} x ${item.name}: ${item.notes?.trim() || labels.noNote}`)
  return { header, items, notes, isOnlyNote, change: isChange ? wishes.join(', ') || notes : undefined }
}

interface Heading {
  table_name: string | null
  customer_name: string | null
  cashier: string | null
  notes: string | null
}

function headingOf({ db, clock }: Till, orderId: string, tableLabel: string) {
  const order = db
    .prepare<Heading>(
      `SELECT t.name AS table_name, o.customer_name, s.name AS cashier, o.notes FROM orders o
       LEFT JOIN tables t ON t.id = o.table_id LEFT JOIN staff s ON s.id = o.staff_id WHERE o.id = ?`,
    )
    .get(orderId)
  const table = order?.table_name && `${tableLabel} ${order.table_name}`
  const time = localStamp(clock.now()).slice(11, 16)
  return {
    header: [table, order?.customer_name, order?.cashier, time].filter(Boolean).join(' - '),
    note: order && orderNote(order),
  }
}
