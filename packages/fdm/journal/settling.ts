import { answerErrand, errandById, errandsOf } from '@zoltpos/local-db/errands'
import type { Db } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import type { EventInput } from '../event'
import type { Operation } from '../operations'
import type { FdmTill } from '../till'
import { type Draft, emit, type FdmEvent, inputOf, send, type Turn } from './emission'
import { isHopeless, mayHaveSigned } from './faults'
import { type EventRow, eventRow, type Journalled, signedAs } from './journal'
import { answerOf } from './outcome'
import {
  hasPending,
  noteOpenSales,
  noteSettled,
  type OpenMove,
  openMoves,
  openSales,
  type Pending,
  readPending,
  setAside,
} from './pending'
import { returnOf, reversalOf } from './reversal'

// What an event leaves open when its answer gets lost, or when nobody is left to make its record.

const OF_THE_MOMENT = new Set([
  'posFiscalTicketNo',
  'posDateTime',
  'bookingDate',
  'bookingPeriodId',
  'posSwVersion',
])

/** Equal for the same act asked again, whenever that is. */
const contentKey = (operation: Operation, input: EventInput): string =>
  JSON.stringify([
    operation,
    ...Object.entries(input)
      .filter(([name]) => !OF_THE_MOMENT.has(name))
      .sort(([a], [b]) => (a < b ? -1 : 1)),
  ])

/**
 * Brings to an end what an earlier event left open: an unknown outcome, and sales that never got their receipt. When
 * the draft is what was left open, that is its answer and must not be signed again.
 */
export async function settle(turn: Turn, draft?: Draft): Promise<LateAnswers> {
  const { till } = turn
  forgetRecorded(till)
  const pending = readPending(till)
  const isSettled = openSales(till.db).length === 0 && openMoves(till.db).length === 0
  if (!pending && isSettled) return { answer: null, replayed: null }
  const event = draft?.()
  const asked = event && inputOf(turn, event)
  const key = asked && contentKey(asked.op, asked.input)
  if (!pending) return { answer: await settleOpen(turn, asked, key), replayed: null }

  if (asked && key === contentKey(pending.op, pending.input) && isSameErrand(till.db, pending, asked)) {
    const { errand, staffId, orderId, receiptId, refEventId } = asked.opts
    const opts = { ...pending.opts, errand, staffId, orderId, receiptId, refEventId }
    const answer = await sendAgain(turn, { ...pending, opts })
    if (answer) return { answer, replayed: answer }
  }
  const replayed = hasPending(till.db) ? await sendAgain(turn, pending) : null
  if (replayed) {
    deviceLog('fdm', till).warn('confirmé après abandon', { operation: pending.op, no: pending.no })
  }
  return { answer: await settleOpen(turn, asked, key), replayed }
}

/** Two guests may drink the same coffee: somebody else's event stays his as long as he waits for it. */
const isSameErrand = (db: Db, { opts: { errand } }: Pending, asked: Pending) =>
  !errand || errand === asked.opts.errand || errandById(db, errand) === null

function forgetRecorded(till: FdmTill) {
  const { db } = till
  const open = openSales(db)
  const waiting = open.filter((id) => hasNoRecord(db, id))
  if (waiting.length === open.length) return
  db.write((tx) => noteOpenSales(tx, waiting))
}

const hasNoRecord = (db: Db, eventId: string) =>
  db
    .prepare(
      `SELECT 1 FROM fdm_events WHERE id = ? AND receipt_id IS NULL
         AND NOT EXISTS (SELECT 1 FROM cash_movements WHERE id = fdm_events.id)`,
    )
    .get(eventId) !== undefined

/** Null when the event is out of the way without an answer: the next one can be signed. */
async function sendAgain(turn: Turn, pending: Pending, isLast = false): Promise<Journalled | null> {
  try {
    return await send(turn, pending, true)
  } catch (error) {
    if (isHopeless(error)) {
      if (!isLast) return sendAgain(turn, pending, true)
      setAside(turn.till, pending, messageOf(error))
    }
    if (hasPending(turn.till.db)) throw error
    return null
  }
}

/** Learns what became of the event whose answer is missing. Nothing new is signed. */
export async function replay(turn: Turn) {
  const pending = readPending(turn.till)
  if (pending) await sendAgain(turn, pending)
}

interface LateAnswers {
  answer: Journalled | null
  /** What had an unknown outcome until now. */
  replayed: Journalled | null
}

async function settleOpen(turn: Turn, asked: Pending | null | undefined, key: string | null | undefined) {
  const { till } = turn
  for (const move of openMoves(till.db)) await settleMove(turn, move)
  let answer: Journalled | null = null
  for (const id of openSales(till.db)) {
    // It may have got its receipt while another one was taken back.
    const sale = hasNoRecord(till.db, id) ? eventRow(till, id) : null
    if (!sale) continue
    if (asked && isAskedAgain(sale, asked, key)) {
      const signed = signedAs(sale)
      const { errand } = asked.opts
      if (errand) till.db.write((tx) => answerErrand(tx, errand, answerOf(signed)))
      answer = signed
    } else if (!waitsForItsRecord(till.db, id)) {
      await reverse(turn, sale)
    }
  }
  return answer
}

/** The order must be the same too: two guests may drink the same coffee. */
const isAskedAgain = (sale: EventRow, { opts }: Pending, key: string | null | undefined): boolean =>
  (sale.order_id ?? sale.ref_event_id) !== null &&
  sale.order_id === (opts.orderId ?? null) &&
  sale.ref_event_id === (opts.refEventId ?? null) &&
  contentKey(sale.operation, sale.input) === key

/** Whoever asked for it, or the next start of the till, is about to write it. */
const waitsForItsRecord = (db: Db, eventId: string) =>
  ['sale', 'refund', 'give-back'].some((kind) =>
    errandsOf<unknown, FiscalAnswer>(db, kind).some(({ answer }) => answer?.fdm?.eventId === eventId),
  )

/** The till may not have moved the guests: nobody heard of the answer, or they had left by then. */
async function settleMove(turn: Turn, { eventId, errand, from, into, table, before }: OpenMove) {
  const { till } = turn
  // Whoever asked for it is about to make it.
  if (errand && errandById(till.db, errand)) return
  const isMade = from.every((id) => {
    const order = orderById(till.db, id)
    return !order || (id === into ? order.table_id === table : hasEnded(order.status))
  })
  const event = isMade ? null : eventRow(till, eventId)
  if (event?.input.transfer) {
    return takeBack(turn, event, {
      operation: 'COST_CENTER_CHANGE',
      orderId: event.order_id,
      snapshots: before,
      body: returnOf(event.input.transfer),
    })
  }
  till.db.write((tx) => noteSettled(tx, eventId))
}

/** Takes back a sale, or cash for a guest, that was signed for nobody. */
const reverse = (turn: Turn, sale: EventRow) =>
  takeBack(turn, sale, { operation: sale.operation, body: reversalOf(sale.input, sale.result.fdmRef) })

async function takeBack(turn: Turn, event: EventRow, opposite: FdmEvent) {
  const { id, input, simulated, training } = event
  const log = deviceLog('fdm', turn.till)
  // Sealed on another machine: signed with an empty number, it would be nobody's.
  if (!input.employeeId) return log.error('annulation impossible : INSZ illisible', { eventId: id })
  try {
    await emit(
      { ...turn, config: { ...turn.config, mode: simulated ? 'simulator' : 'production' } },
      {
        ...opposite,
        employeeId: input.employeeId,
        deviceId: input.deviceId,
        training,
        refEventId: id,
        reverses: id,
      },
    )
  } catch (error) {
    // A refusal must not keep the shop from selling: it stays owed and is tried again before the next event.
    if (mayHaveSigned(error)) throw error
    log.error('annulation refusée', { eventId: id, message: String(error) })
  }
}
