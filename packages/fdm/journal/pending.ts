import { noteTrail } from '@zoltpos/local-db/errands'
import { insertRow } from '@zoltpos/local-db/insert'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { unreadableInsz } from '@zoltpos/local-db/vault'
import {
  noteShareChanged,
  PENDING_EVENT,
  type SignedLine,
} from '@zoltpos/pos-services/orders/peers/signed-lines'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { EventInput, TicketMedium } from '../event'
import type { Operation } from '../operations'
import type { ReportClosing } from '../report-notes'
import type { FdmTill } from '../till'

/** What the journal notes beside an event. */
export interface Belongings {
  /** The errand that it is signed for, which the answer goes to. */
  errand?: number | null
  staffId?: string | null
  orderId?: string | null
  receiptId?: string | null
  /** The event that this one refers to. */
  refEventId?: string | null
}

/** What is so once the event is signed. It is written with the journal's row, also when that is done by a later start. */
export interface Consequences {
  /** What this till has had signed of these orders from now on. */
  snapshots?: Record<string, SignedLine[]>
  /** The sale or move that this event takes back. */
  reverses?: string
  move?: Move
  report?: ReportClosing
}

/** Orders that the module knows at another table from now on. */
interface Move {
  from: string[]
  table: string
  /** The order that remains. */
  into: string
  /** What this till had signed of them before. */
  before: Record<string, SignedLine[]>
}

/** An event on its way to the module. As long as it stands here, nobody knows whether it was signed. */
export interface Pending {
  op: Operation
  input: EventInput
  /** Its ticket number, and the counter before. */
  no: number
  prev: number
  training: boolean
  simulated: boolean
  opts: Belongings & Consequences & { ticketMedium?: TicketMedium }
}

const COUNTER = 'fdm.event_counter'
const LAST_NUMBER = 999_999_999

export const hasPending = (db: Db): boolean => readSetting(db, PENDING_EVENT) !== null

/** Its number is used up. An event that can't be read here would be another one, with nobody's number. */
export function readPending(till: FdmTill): Pending | null {
  const { db, vault } = till
  const stored = storedRecord(readSetting(db, PENDING_EVENT)) as Pending | null
  if (!stored?.op || !stored.input) return null
  if (!unreadableInsz(vault, stored)) return vault.openInszIn(stored)
  setAside(till, stored, 'INSZ illisible sur cette machine')
  return null
}

/** An event whose outcome the module will never tell must not keep the shop from selling. */
export function setAside(till: FdmTill, pending: Pending, reason: string) {
  const { op, input, no, opts } = pending
  const { db, vault, events } = till
  db.write((tx) => {
    clearPending(tx, pending)
    if (opts.errand) noteTrail(tx, opts.errand, null)
    insertRow(tx, 'fdm_events_set_aside', {
      pos_ticket_no: no,
      operation: op,
      pos_date_time: input.posDateTime,
      booking_date: input.bookingDate,
      input: JSON.stringify(vault.sealInszIn(input)),
      reason,
    })
  })
  deviceLog('fdm', till).error('événement mis de côté', { operation: op, no, reason })
  const message = `Événement FDM n° ${no} mis de côté : ${reason}`
  events.emit('fdm:messages', [
    { code: 'ZOLT_EVENT_SET_ASIDE', level: 'warning', message, params: { number: no } },
  ])
}

export const lastTicketNo = (db: Db): number => {
  const counter = Number.parseInt(readSetting(db, COUNTER) ?? '', 10)
  return Number.isNaN(counter) ? 0 : counter
}

export const ticketNoAfter = (last: number): number => (last >= LAST_NUMBER ? 1 : last + 1)

/** Takes the event's number and notes the event, before it is sent. From now on its errand may have been done. */
export function storePending(tx: Tx, { vault }: Pick<FdmTill, 'vault'>, pending: Pending) {
  const { no, opts } = pending
  writeSetting(tx, COUNTER, String(no))
  writeSetting(tx, PENDING_EVENT, vault.sealInszIn(pending))
  if (opts.snapshots) noteShareChanged(tx)
  if (opts.errand) noteTrail(tx, opts.errand, { ticketNo: no })
}

export function clearPending(tx: Tx, { opts }: Pick<Pending, 'opts'>) {
  tx.prepare('DELETE FROM settings WHERE key = ?').run(PENDING_EVENT)
  if (opts.snapshots) noteShareChanged(tx)
}

/** The module refused: the number goes to the next event. */
export function withdrawPending(tx: Tx, pending: Pending) {
  const { no, prev, opts } = pending
  clearPending(tx, pending)
  if (opts.errand) noteTrail(tx, opts.errand, null)
  if (lastTicketNo(tx) === no) writeSetting(tx, COUNTER, String(prev))
}

const OPEN_SALES = 'fdm.open_sales'

/**
 * Signed sales that have no receipt yet, and cash for guests that isn't in the books: a till that stops here must not
 * leave turnover behind that nobody has paper for, nor money that nobody was given.
 */
export const openSales = (db: Db): string[] => storedList<string>(readSetting(db, OPEN_SALES))

export const noteOpenSales = (tx: Tx, ids: readonly string[]) => noteOpen(tx, OPEN_SALES, ids)

export interface OpenMove extends Move {
  eventId: string
  errand?: number | null
}

const OPEN_MOVES = 'fdm.open_moves'

/** Signed moves that the till has not been seen to make yet. */
export const openMoves = (db: Db): OpenMove[] => storedList<OpenMove>(readSetting(db, OPEN_MOVES))

export const noteOpenMove = (tx: Tx, move: OpenMove) => noteOpen(tx, OPEN_MOVES, [...openMoves(tx), move])

const noteOpen = (tx: Tx, key: string, open: readonly (string | OpenMove)[]) =>
  open.length > 0
    ? writeSetting(tx, key, open)
    : void tx.prepare('DELETE FROM settings WHERE key = ?').run(key)

/** The sale or move has been made by the till, or taken back. */
export function noteSettled(tx: Tx, eventId: string) {
  const [sales, moves] = [openSales(tx), openMoves(tx)]
  noteOpen(
    tx,
    OPEN_SALES,
    sales.filter((id) => id !== eventId),
  )
  noteOpen(
    tx,
    OPEN_MOVES,
    moves.filter((move) => move.eventId !== eventId),
  )
}
