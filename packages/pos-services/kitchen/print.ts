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
export const printComandaTickets = (till: Till, orderId: string, lineIds: readonly string[]) =>
  printEverywhere(till, { orderId, lineIds })

/** The same for dishes that are being made already, and are wanted otherwise now. */
export const printComandaChange = (till: Till, orderId: string, lineIds: readonly string[]) =>
  printEverywhere(till, { orderId, lineIds, isChange: true })

/** What holds for the whole order has changed, for the stations that have something of it. */
export const printNoteChange = (till: Till, orderId: string, stations: readonly string[]) =>
  printEverywhere(till, { orderId, lineIds: [], isChange: true }, stations)

function printEverywhere(till: Till, paper: Paper, stations: readonly string[] = STATIONS) {
  try {
    const everywhere = till.settings.flag('comanda_print')
    for (const station of STATIONS)
      if (stations.includes(station) && (everywhere || till.printer.serves(station)))
        printTicket(till, station, paper)
  } catch (error) {
    till.log.error('[comanda] print failed:', error)
  }
}

interface Paper {
  orderId: string
  /** None: it says only the note of the whole order. */
  lineIds: readonly string[]
  isChange?: boolean
  remark?: string
}

interface Printing {
  id: string
  order_id: string
  station: Station
  lines: string
  is_change: 0 | 1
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
  for (const { order_id: orderId, station, lines, is_change } of left) {
    const lineIds = storedList<string>(lines)
    const remark = comandaLabels(db).again
    printTicket(till, station, { orderId, lineIds, isChange: is_change === 1, remark })
  }
}

function printTicket(till: Till, station: Station, { orderId, lineIds, isChange = false, remark }: Paper) {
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
  const isOnlyNote = isChange && !lineIds.length
  if (!items.length && !isOnlyNote) return
  const courseName = (course: number) => courseNameFor(db, course, labels)
  const ticket = buildComandaLines({ station, header, items, labels, courseName, change: isChange })
  const id = randomUUID()
  const printing = { id, order_id: orderId, station, lines: JSON.stringify(items.map((line) => line.id)) }
  db.write((tx) => insertRow<Printing>(tx, 'kitchen_printing', { ...printing, is_change: isChange ? 1 : 0 }))
  const notes = [remark, note || (isOnlyNote && labels.noNote)].filter(Boolean).join('\n')
  const wishes = items.map(({ qty, name, notes }) => `${qty} x ${name}: ${notes?.trim() || labels.noNote}`)
  const change = isChange ? wishes.join(', ') || notes : undefined
  comandaPrinter(till, withNote(ticket, notes, isOnlyNote), station, header, change)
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
