import { STATIONS } from '@zoltpos/pos-core/kitchen-display'
import { localStamp } from '@zoltpos/pos-core/time'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { Till } from '@zoltpos/till/till'
import { comandaLabels, courseNameFor } from './labels'
import { linesById, stationFinder } from './lines'
import { comandaPrinter } from './paper'
import { buildComandaLines, orderNote, withNote } from './ticket'

/** Prints the lines that were just sent, one ticket for each station. It never fails its caller. */
export function printComandaTickets(till: Till, orderId: string, lineIds: readonly string[]) {
  if (!lineIds.length) return
  try {
    const everywhere = till.settings.flag('comanda_print')
    const wanted = STATIONS.filter((station) => everywhere || till.printer.serves(station))
    if (!wanted.length) return

    const { db } = till
    const labels = comandaLabels(db)
    const { header, note } = headingOf(till, orderId, labels.table)
    const lines = printedNames(db, linesById(db, lineIds))
    const stationOf = stationFinder(db, lines)
    for (const station of wanted) {
      const items = lines
        .filter((line) => stationOf(line) === station)
        .map((line) => ({ ...line, name: line.product_name, course: line.course ?? 1 }))
      if (!items.length) continue
      const courseName = (course: number) => courseNameFor(db, course, labels)
      const ticket = buildComandaLines({ station, header, items, labels, courseName })
      comandaPrinter(till, withNote(ticket, note), station, header)
    }
  } catch (error) {
    till.log.error('[comanda] print failed:', error)
  }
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
