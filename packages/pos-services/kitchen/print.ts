import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import { storedList } from '@zoltpos/local-db/stored-json'
import { STATIONS, type Station } from '@zoltpos/pos-core/kitchen-display'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Till } from '@zoltpos/till/till'
import { type Comanda, readComanda } from './comanda'
import { comandaLabels, courseNameFor } from './labels'
import { comandaPrinter } from './paper'
import { buildComandaLines, withNote } from './ticket'
import { expectOnDisplay } from './unread'

/** Prints the lines that were just sent, one ticket for each station. It never fails its caller. */
export const printComandaTickets = (till: Till, orderId: string, lineIds: readonly string[]) =>
  printEverywhere(till, { orderId, lineIds })

/** The same for dishes that are being made already, and are wanted otherwise now. */
export const printComandaChange = (till: Till, orderId: string, lineIds: readonly string[]) =>
  printEverywhere(till, { orderId, lineIds, isChange: true })

/** What holds for the whole order has changed, for the stations that have something of it. */
export const printNoteChange = (till: Till, orderId: string, stations: readonly string[]) =>
  printEverywhere(till, { orderId, lineIds: [], isChange: true }, stations)

function printEverywhere(till: Till, comanda: Comanda, stations: readonly string[] = STATIONS) {
  try {
    const everywhere = till.settings.flag('comanda_print')
    for (const station of STATIONS) {
      if (!stations.includes(station)) continue
      if (everywhere || till.printer.serves(station)) printTicket(till, station, comanda)
      else expectOnDisplay(till, station, comanda)
    }
  } catch (error) {
    till.log.error('[comanda] print failed:', error)
  }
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
    printTicket(till, station, { orderId, lineIds, isChange: is_change === 1 }, comandaLabels(db).again)
  }
}

function printTicket(till: Till, station: Station, comanda: Comanda, remark?: string) {
  const { db, log } = till
  const read = readComanda(till, station, comanda)
  if (!read) return
  const { header, items, isOnlyNote, change } = read
  const labels = comandaLabels(db)
  const courseName = (course: number) => courseNameFor(db, course, labels)
  const { isChange = false } = comanda
  const ticket = buildComandaLines({ station, header, items, labels, courseName, change: isChange })
  const id = randomUUID()
  const lines = JSON.stringify(items.map((line) => line.id))
  const printing: Printing = { id, order_id: comanda.orderId, station, lines, is_change: isChange ? 1 : 0 }
  db.write((tx) => insertRow<Printing>(tx, 'kitchen_printing', printing))
  const notes = [remark, read.notes].filter(Boolean).join('\n')
  comandaPrinter(till, withNote(ticket, notes, isOnlyNote), station, header, change)
    .then(() => db.write((tx) => void tx.prepare('DELETE FROM kitchen_printing WHERE id = ?').run(id)))
    .catch((error) => log.warn('[comanda]', messageOf(error)))
}
