import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import { storedList } from '@zoltpos/local-db/stored-json'
import { STATIONS, type Station } from '@zoltpos/pos-core/kitchen-display'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { localStamp } from '@zoltpos/pos-core/time'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { Till } from '@zoltpos/till/till'
import { comandaLabels, courseNameFor } from './labels'
import { forCooks, linesById, stationFinder } from './lines'
import { comandaPrinter } from './paper'
import { buildComandaLines, orderNote, withNote } from './ticket'

/** Prints the lines that were just sent, one ticket for each station. It never fails its caller. */
export function printComandaTickets(till: Till, orderId: string, lineIds: readonly string[]) {
  if (!lineIds.length) return
  try {
    const everywhere = till.settings.flag('comanda_print')
    const wanted = STATIONS.filter((station) => everywhere || till.printer.serves(station))
    for (const station of wanted) printTicket(till, orderId, lineIds, station)
  } catch (error) {
    till.log.error('[comanda] print failed:', error)
  }
}

interface Printing {
  id: string
  order_id: string
  station: Station
  lines: string
}

/**
 * For the start of the till: paper that it was printing when it ended. Whoever cooks is told that he may have it, for a dish
 * that nobody makes is worse than a question.
 */
export function printInterrupted(till: Till) {
  const { db } = till
  const left = db.prepare<Printing>('SELECT * FROM kitchen_printing ORDER BY rowid').all()
  if (!left.length) return
  db.write((tx) => void tx.prepare('DELETE FROM kitchen_printing').run())
  for (const { order_id, station, lines } of left)
    printTicket(till, order_id, storedList<string>(lines), station, comandaLabels(db).again)
}

function printTicket(
  till: Till,
  orderId: string,
  lineIds: readonly string[],
  station: Station,
  remark?: string,
) {
  const { db, log } = till
  const labels = comandaLabels(db)
  const { header, note } = headingOf(till, orderId, labels.table)
  const lines = printedNames(db, linesById(db, lineIds))
  const stationOf = stationFinder(db, lines)
  const items = lines
    .filter((line) => stationOf(line) === station)
    .map(({ id, combo_components, ...line }) => {
      const { product_name: name, course, ...cooked } = forCooks(line)
      return { id, combo_components, ...cooked, name, course: course ?? 1 }
    })
  if (!items.length) return
  const courseName = (course: number) => courseNameFor(db, course, labels)
  const ticket = buildComandaLines({ station, header, items, labels, courseName })
  const id = randomUUID()
  const printing = { id, order_id: orderId, station, lines: JSON.stringify(items.map((line) => line.id)) }
  db.write((tx) => insertRow<Printing>(tx, 'kitchen_printing', printing))
  const notes = [remark, note].filter(Boolean).join('\n')
  comandaPrinter(till, withNote(ticket, notes), station, header)
    .then(() => db.write((tx) => void tx.prepare('DELETE FROM kitchen_printing WHERE id = ?').run(id)))
    .catch((error) => log.warn('[comanda]', messageOf(error)))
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
