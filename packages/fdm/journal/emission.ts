import { answerErrand, noteTrail } from '@zoltpos/local-db/errands'
import { modeError } from '@zoltpos/pos-services/orders/bill/mode'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { writeOwnSigned } from '@zoltpos/pos-services/orders/peers/signed-lines'
import { noteCompany } from '@zoltpos/receipt/merchant'
import { deviceLog } from '@zoltpos/runtime/device-log'
import { perTill } from '@zoltpos/runtime/memory'
import { clientFor, employeeIdFor, type FdmConfig } from '../device/config'
import { publishMessages } from '../device/screen-messages'
import type { EventBody, EventInput, Header, SignResult, TicketMedium } from '../event'
import type { Operation } from '../operations'
import { openPeriod, type Period, periodFor, posDateTimeOf, storePeriod } from '../periods'
import { fdmText } from '../text'
import type { FdmTill } from '../till'
import { isAboutTheEvent, isDuplicate, mayHaveSigned } from './faults'
import { firstEventOf, type Journalled, journal } from './journal'
import {
  type Belongings,
  type Consequences,
  clearPending,
  lastTicketNo,
  type Pending,
  storePending,
  ticketNoAfter,
  withdrawPending,
} from './pending'

/** One act that has the module to itself. */
export interface Turn {
  till: FdmTill
  config: FdmConfig
}

/** Made when the event has its turn: until then the order may change. Null when there is nothing to sign. */
export type Draft = () => FdmEvent | null

export interface FdmEvent extends Belongings, Consequences {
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
  const { db, clock } = turn.till
  db.write((tx) => noteCompany(tx, clock.now()))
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
    if (order && (order.training === 1) !== config.training)
      throw modeError(config.training ? 'order_is_real' : 'order_is_training')
  }
}

export function inputOf({ till, config }: Turn, event: FdmEvent): Pending {
  assertSameMode({ till, config }, event)
  const { operation, errand, staffId, orderId, receiptId, refEventId, snapshots, reverses, report, move } =
    event
  const employeeId = event.employeeId ?? employeeIdFor(till, config, staffId)
  const now = till.clock.now()
  const period = event.period ?? periodFor(till, config, now)
  // Another company's numbers count from the next day on: this day's Z is for one.
  const company = firstEventOf(till.db, period.id, config.mode === 'simulator')?.input ?? config
  const prev = lastTicketNo(till.db)
  const no = ticketNoAfter(prev)
  const header: Header = {
    language: config.language,
    vatNo: company.vatNo,
    estNo: company.estNo,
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

export async function send({ till, config }: Turn, pending: Pending, isReplay = false): Promise<Journalled> {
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
        clearPending(tx, pending)
        const { errand, snapshots } = pending.opts
        for (const [id, lines] of Object.entries(snapshots ?? {})) writeOwnSigned(tx, id, lines)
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
