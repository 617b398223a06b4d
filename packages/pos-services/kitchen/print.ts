import { randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import type { Station } from '@zoltpos/pos-core/kitchen-display'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { addOnsOf, wordsBefore } from './before'
import { comandaHeader, nameForCooks } from './comanda'
import { menuTexts } from './combos'
import { sentDishes } from './dishes'
import { type ComandaLabels, comandaLabels, courseNameFor } from './labels'
import { comandaPrinter } from './paper'
import type { Slip, Told } from './slips'
import { buildComandaLines, type ComandaItem, markAgain, withNote } from './ticket'
import { notePrinted, noteUnprinted } from './unprinted'

// Paper on its way to a kitchen printer is written down first: a till that ends meanwhile prints it after its start.

interface Paper {
  lines: TicketLine[]
  about: string
  /** What it says of dishes that the cooks have already. */
  change?: string
}

interface Printing {
  id: string
  order_id: string
  station: Station
  /** Until 1.3: what 1.2.0 reads of it, and all that it wrote. */
  lines: string
  is_change: 0 | 1
  paper: string | null
}

export const hasPaper = ({ settings, printer }: Pick<Till, 'settings' | 'printer'>, station: Station) =>
  settings.flag('comanda_print') || printer.serves(station)

export function notePaper(till: Till, tx: Tx, orderId: string, slip: Slip, note: string | null): Printing {
  const { station, kind, dishes } = slip
  nameForCooks(till, tx, orderId)
  const printing: Printing = {
    id: randomUUID(),
    order_id: orderId,
    station,
    lines: JSON.stringify(dishes.map(({ dish }) => dish.line)),
    is_change: kind === 'change' ? 1 : 0,
    paper: JSON.stringify(paperOf(till, tx, orderId, slip, note)),
  }
  insertRow<Printing>(tx, 'kitchen_printing', printing)
  return printing
}

/** Nobody waits for it. */
export function print(
  till: Till,
  { id, station, paper, lines: told }: Printing,
  mark = (lines: TicketLine[]) => lines,
) {
  const { lines, about, change } = storedRecord(paper) as unknown as Paper
  comandaPrinter(till, mark(lines), station, about, change)
    .then((isRead) =>
      till.db.write((tx) => {
        tx.prepare('DELETE FROM kitchen_printing WHERE id = ?').run(id)
        const lineIds = storedList<string>(told)
        if (change === undefined) (isRead ? notePrinted : noteUnprinted)(tx, lineIds)
      }),
    )
    .catch((error) => till.log.warn('[comanda]', messageOf(error)))
}

/**
 * For the start of the till: paper that it was printing when it ended. Whoever cooks is told that he may have it, for a dish
 * that nobody makes is worse than a question.
 */
export function printInterrupted(till: Till) {
  const { db } = till
  const left = db.prepare<Printing>('SELECT * FROM kitchen_printing ORDER BY rowid').all()
  for (const printing of left) {
    const paper = printing.paper ?? paperOfLines(till, printing)
    print(till, { ...printing, paper }, (lines) => markAgain(lines, comandaLabels(db)))
  }
}

function paperOf(till: Till, db: Db, orderId: string, slip: Slip, note: string | null): Paper {
  const { station, kind, dishes } = slip
  const labels = comandaLabels(db)
  const courseName = (course: number) => courseNameFor(db, course, labels)
  const about = comandaHeader(till, orderId)
  const items = dishes.flatMap((one, at) => itemsOf(db, one, String(at), labels, courseName))
  const flags = { change: kind === 'change', gone: kind === 'gone' }
  const lines = buildComandaLines({ station, header: about, items, labels, courseName, ...flags })
  const noted = withNote(lines, kind === 'gone' ? null : (note ?? (dishes.length ? null : labels.noNote)))
  return {
    lines: kind === 'again' ? markAgain(noted, labels) : noted,
    about,
    change: inWords(db, slip, note),
  }
}

/** For whoever has to tell the cooks himself; nothing where it can be sent again. */
export function inWords(db: Db, { kind, dishes }: Slip, note: string | null) {
  if (kind === 'order' || kind === 'again') return undefined
  const labels = comandaLabels(db)
  const wishes = dishes.map(({ dish, was, isOneOfMany = false }) => {
    const wish =
      kind === 'gone' ? labels.notWanted : [dish.note || labels.noNote, ...addOnsOf(dish)].join(', ')
    const before =
      was && wordsBefore({ dish, was, isOneOfMany }, labels, (course) => courseNameFor(db, course))
    return `${dish.qty} x ${dish.name}: ${wish}${before ? ` (${before})` : ''}`
  })
  return wishes.join(', ') || note || labels.noNote
}

/** A dish of a ticket with its add-ons. */
function itemsOf(
  db: Db,
  { dish, was, isOneOfMany = false }: Told,
  id: string,
  labels: ComandaLabels,
  courseName: (course: number) => string,
): ComandaItem[] {
  const { name, qty, course, addOns } = dish
  const noteOf = ({ note }: Told['dish']) => note?.trim() || labels.noNote
  const isNoteNews = was !== undefined && noteOf(was) !== noteOf(dish)
  const before = was && wordsBefore({ dish, was, isOneOfMany }, labels, courseName)
  return [
    {
      id,
      name,
      qty,
      course,
      notes: isNoteNews ? noteOf(dish) : dish.note,
      combo_components: menuTexts(db, dish),
      before,
    },
    ...addOns.map((addOn) => ({ parent_item_id: id, name: addOn.name, qty: addOn.qty * qty })),
  ]
}

/** Until 1.3: of paper that 1.2.0 was printing only the lines are known. */
function paperOfLines(till: Till, { order_id, station, lines, is_change }: Printing): string {
  const ids = storedList<string>(lines)
  const { dishes, note } = sentDishes(till.db, order_id)
  const found = dishes.filter((dish) => dish.station === station && ids.includes(dish.line))
  const slip = {
    station,
    kind: is_change ? 'change' : 'order',
    dishes: found.map((dish) => ({ dish })),
  } as const
  return JSON.stringify(paperOf(till, till.db, order_id, slip, note))
}
