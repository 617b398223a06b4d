import { answerErrand, errandById, errandsOf, noteTrail } from '@zoltpos/local-db/errands'
import type { Db } from '@zoltpos/local-db/store'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { orderById } from '@zoltpos/pos-services/orders/order'
import { deviceLog } from '@zoltpos/runtime/device-log'
import { perTill } from '@zoltpos/runtime/memory'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import { clientFor, employeeIdFor, type FdmConfig } from '../device/config'
import { publishMessages } from '../device/screen-messages'
import type { EventBody, EventInput, Header, SignResult, TicketMedium } from '../event'
import type { Operation } from '../operations'
import { openPeriod, type Period, periodFor, posDateTimeOf, storePeriod } from '../periods'
import { fdmText } from '../text'
import type { FdmTill } from '../till'
import { type EventRow, eventRow, type Journalled, journal } from './journal'
import { answerOf } from './outcome'
import {
  type Belongings,
  type Consequences,
  clearPending,
  hasPending,
  lastTicketNo,
  noteOpenMoves,
  noteOpenSales,
  type OpenMove,
  openMoves,
  openSales,
  type Pending,
  readPending,
  setAside,
  storePending,
  ticketNoAfter,
  withdrawPending,
} from './pending'
import { returnOf, reversalOf } from './reversal'

/** One act that has the module to itself. */
export interface Turn {
  till: FdmTill
  config: FdmConfig
}

/** Made when the event has its turn: until then the order may change. Null when there is nothing to sign. */
export type Draft = () => FdmEvent | null

interface FdmEvent extends Belongings, Consequences {
  operation: Operation
  body: EventBody
  /** In place of the staff member's. */
  employeeId?: string
  ticketMedium?: TicketMedium
  deviceId?: string | null
  training?: boolean
  /** In place of the open one. */
  period?: Period
}

/** Signed, but the journal couldn't be written. */
const unwrittenOf = perTill<{ last: { input: string; result: SignResult } | null }>(() => ({ last: null }))

/** Signs one event and files it. Everything before it must be settled. */
export async function emit(turn: Turn, event: FdmEvent): Promise<Journalled> {
  const pending = inputOf(turn, event)
  turn.till.db.write((tx) => {
    if (!event.period && !openPeriod(tx)) storePeriod(tx, periodOf(pending.input))
    storePending(tx, turn.till, pending)
  })
  return send(turn, pending)
}

const periodOf = ({ bookingPeriodId: id, bookingDate }: EventInput): Period => ({ id, bookingDate })

/** What was begun in training isn't ended for real, nor the other way round: the module keeps the two apart. */
function assertSameMode({ till: { db }, config }: Turn, { orderId, snapshots = {}, reverses }: FdmEvent) {
  if (reverses) return
  for (const id of new Set([orderId, ...Object.keys(snapshots)])) {
    const order = id ? orderById(db, id) : null
    if (!order || (order.training === 1) === config.training) continue
    throw config.training
      ? new FdmError('Commande réelle : quittez le mode formation.', { code: 'FDM_ORDER_IS_REAL' })
      : new FdmError('Commande de formation : passez en mode formation.', { code: 'FDM_ORDER_IS_TRAINING' })
  }
}

function inputOf({ till, config }: Turn, event: FdmEvent): Pending {
  assertSameMode({ till, config }, event)
  const { operation, errand, staffId, orderId, receiptId, refEventId, snapshots, reverses, report, move } =
    event
  const employeeId = event.employeeId ?? employeeIdFor(till, config, staffId)
  const now = till.clock.now()
  const period = event.period ?? periodFor(till, config, now)
  const prev = lastTicketNo(till.db)
  const no = ticketNoAfter(prev)
  const header: Header = {
    language: config.language,
    vatNo: config.vatNo,
    estNo: config.estNo,
    posId: config.posId,
    posFiscalTicketNo: no,
    posDateTime: posDateTimeOf(till, now),
    posSwVersion: fdmText(till.app.version, '1.0.0').slice(0, 36),
    terminalId: fdmText(config.terminalId, 'POS-1'),
    deviceId: fdmText(event.deviceId || config.deviceId, 'POS-1'),
    bookingPeriodId: period.id,
    bookingDate: period.bookingDate,
    ticketMedium: event.ticketMedium ?? 'NONE',
    employeeId,
  }
  return {
    op: operation,
    input: { ...header, ...event.body },
    no,
    prev,
    training: event.training ?? config.training,
    simulated: config.mode === 'simulator',
    opts: { errand, staffId, orderId, receiptId, refEventId, snapshots, reverses, report, move },
  }
}

async function send({ till, config }: Turn, pending: Pending, isReplay = false): Promise<Journalled> {
  const unwritten = unwrittenOf(till)
  const input = JSON.stringify(pending.input)
  let result: SignResult
  try {
    result =
      unwritten.last?.input === input
        ? unwritten.last.result
        : await clientFor(till, config, pending.simulated).sign(pending.op, pending.input, pending.training)
  } catch (error) {
    if (isReplay ? isAboutTheEvent(error) : !mayHaveSigned(error)) {
      till.db.write((tx) => withdrawPending(tx, pending))
    } else if (isReplay && isDuplicate(error)) {
      // Signed, but the module won't say it again: its number must not go to another event.
      deviceLog('fdm', till).error('réponse perdue', { operation: pending.op, no: pending.no })
      till.db.write((tx) => {
        clearPending(tx)
        const { errand } = pending.opts
        // A ticket can't do without what the module said of it; for everything else it is enough to know.
        if (errand && pending.op !== 'SALE') answerErrand(tx, errand, { ok: true, fdm: null, rt: null })
        else if (errand) noteTrail(tx, errand, null)
      })
    }
    throw error
  }
  unwritten.last = { input, result }
  const signed = till.db.write((tx) => journal(tx, till, pending, result))
  unwritten.last = null
  deviceLog('fdm', till).info('journal', {
    operation: pending.op,
    no: pending.no,
    total: result.fdmRef.totalCounter,
  })
  publishMessages(till, result, pending.input.bookingDate)
  return signed
}

/** Without a readable answer nobody knows: the same event is sent again, with its number, before any other. */
const mayHaveSigned = (error: unknown): boolean =>
  error instanceof FdmError &&
  (error.kind === 'network' ||
    error.kind === 'timeout' ||
    (error.kind === 'unknown' && error.code === 'INTERNAL_ERROR'))

const EVENT_FAULTS = new Set([
  'INVALID_REQUEST',
  'UNDEFINED_ERROR',
  'UNDEFINED_OTHER',
  'UNKNOWN_POS',
  'UPDATE_POS_VATNO',
  'UPDATE_POS_ESTNO',
])

/**
 * What the module finds wrong with an event, it found wrong the first time. A full buffer or a lock only says that it
 * can't answer now: it may have signed before that.
 */
const isAboutTheEvent = (error: unknown): boolean =>
  error instanceof FdmError && error.kind === 'graphql' && EVENT_FAULTS.has(error.code)

/** What it can't do with an event now, it may never be able to do. */
const isHopeless = (error: unknown): boolean =>
  error instanceof FdmError &&
  (error.code === 'INTERNAL_ERROR' || error.code === 'CORRUPT_RECORD_ENCOUNTERED')

const isDuplicate = (error: unknown): boolean =>
  error instanceof FdmError && error.code === 'DUPLICATE_REQUEST'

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
export async function settle(turn: Turn, draft?: Draft): Promise<Settled> {
  const { till } = turn
  forgetSalesWithReceipt(till)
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

function forgetSalesWithReceipt(till: FdmTill) {
  const { db } = till
  const open = openSales(db)
  const waiting = open.filter((id) =>
    db.prepare('SELECT 1 FROM fdm_events WHERE id = ? AND receipt_id IS NULL').get(id),
  )
  if (waiting.length === open.length) return
  db.write((tx) => noteOpenSales(tx, waiting))
}

/** Null when the event is out of the way without an answer: the next one can be signed. */
async function sendAgain(turn: Turn, pending: Pending, isLast = false): Promise<Journalled | null> {
  try {
    return await send(turn, pending, true)
  } catch (error) {
    if (isHopeless(error)) {
      if (!isLast) return sendAgain(turn, pending, true)
      setAside(turn.till, pending, messageOf(error))
    }
    const { errand } = pending.opts
    // Whoever asks for what was signed already must not have it signed once more.
    const isAnswered = errand && errandById(turn.till.db, errand)?.answer
    if (hasPending(turn.till.db) || isAnswered) throw error
    return null
  }
}

/** Learns what became of the event whose answer is missing. Nothing new is signed. */
export async function replay(turn: Turn) {
  const pending = readPending(turn.till)
  if (pending) await sendAgain(turn, pending)
}

export interface Settled {
  answer: Journalled | null
  /** What had an unknown outcome until now. */
  replayed: Journalled | null
}

async function settleOpen(turn: Turn, asked: Pending | null | undefined, key: string | null | undefined) {
  const { till } = turn
  for (const move of openMoves(till.db)) await settleMove(turn, move)
  let answer: Journalled | null = null
  for (const id of openSales(till.db)) {
    const sale = eventRow(till, id)
    if (!sale) continue
    if (asked && isAskedAgain(sale, asked, key)) {
      const signed = { ...sale, eventId: id }
      const { errand } = asked.opts
      if (errand) till.db.write((tx) => answerErrand(tx, errand, answerOf(signed)))
      answer = signed
    } else if (!waitsForItsReceipt(till.db, id)) {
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
const waitsForItsReceipt = (db: Db, eventId: string) =>
  ['sale', 'refund'].some((kind) =>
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
  till.db.write((tx) =>
    noteOpenMoves(
      tx,
      openMoves(tx).filter((open) => open.eventId !== eventId),
    ),
  )
}

/** Takes back a sale that was signed for nobody. */
const reverse = (turn: Turn, sale: EventRow) =>
  takeBack(turn, sale, { operation: 'SALE', body: reversalOf(sale.input, sale.result.fdmRef) })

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
