/*
 * Reads a business day (X) or closes it (Z), on the fiscal devices and then in the till. For a Z,
 * `runZ` is handed two steps, `fiscal` and `print`; when the fiscal step throws, the run comes
 * back not ok, with the reason. A Z by hand and an automatic one share the Italian report and the
 * printing, but sign on the Belgian side in different ways, and only the one by hand turns a
 * refusal into an answer for the interface.
 */
import { businessDay, dayBoundaryHour, isDay } from '@zoltpos/closure/business-day'
import { runZ, type ZRun } from '@zoltpos/closure/run'
import { type ClosureTotals, hasSales, zSnapshot, zTotals } from '@zoltpos/closure/totals'
import { postManualClosure } from '@zoltpos/cloud-sync/receipts/closures'
import { unseenZ } from '@zoltpos/fdm/reports/past-reports'
import { TRAINING } from '@zoltpos/fiscal-engine/devices'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { endFetchedOrders } from '@zoltpos/pos-services/orders/outside/fetched'
import { finishWhatWasSigned, recordWhatIsKnown } from '@zoltpos/sale-flow/cut-short'
import { type FdmReports, type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { printReports } from './report'

export interface ClosureAsk {
  staffId?: string | null
  /** A business day; without one, today's. */
  date?: string
  /** Asked for by a person. */
  manual?: boolean
  /** Closes although another till sent no data. */
  allowMissingTerminals?: boolean
}

/**
 * A refusal carries the totals too, so they can still be shown. `print_failed` belongs to a
 * success: the day is closed even if no paper came out.
 */
export type ClosureAnswer =
  | { ok: true; print_failed: boolean; totals: ClosureTotals; fdm: FdmReportRef | null }
  | (Partial<FiscalFailure> & { ok: false; reason: string; totals: ClosureTotals })

interface FdmReportRef {
  turnoverEventId: string
  userEventId: string
  bookingDate: string
  reportNo: number | null
}

/** Reads the day as it stands; nothing is closed. */
export async function closeX(till: Till, ask: ClosureAsk): Promise<ClosureAnswer> {
  // Taken before signing, because the answer to a refusal needs them as well.
  const totals = totalsNow(till, ask)
  let fdm: FdmReports | null
  try {
    fdm = await signReports(till, 'x', ask)
  } catch (error) {
    const failure = fdmFailure(error)
    return { ...failure, reason: `FDM X: ${failure.message}`, totals }
  }
  const printed = await printReports(till, 'x', totals, fdm)
  if (ask.manual) postManualClosure(till, totals.date, totals)
  return { ok: true, print_failed: !printed, totals, fdm: refOf(fdm) }
}

/** Closes the day: first on the fiscal devices, then here. */
export async function closeZ(till: Till, ask: ClosureAsk): Promise<ClosureAnswer> {
  // Its receipt would be the next day's.
  await finishWhatWasSigned(till)
  // `runZ` gives back only a reason in words, so the fiscal step leaves the message and code of
  // the device here for the answer.
  let refusal: Partial<FiscalFailure> = {}
  const run = await runZ(
    till,
    { ...periodOf(till, ask), source: 'manual' },
    {
      async fiscal() {
        // The Belgian reports come first; if they are refused, the Italian printer isn't asked at
        // all.
        const fdm = await signReports(till, 'z', ask).catch((error) => {
          refusal = fdmFailure(error)
          throw new Error(`FDM Z: ${refusal.message}`)
        })
        await printRtZ(till).catch((error: Error) => {
          // `printRtZ` wraps what went wrong, so the code sits on the cause. An `RtError` "no
          // paper" with PAPER_OUT gives the reason "RT Z: no paper", the message "no paper" and
          // that code.
          const { cause } = error
          refusal = { message: messageOf(cause), ...(cause instanceof RtError && { code: cause.code }) }
          throw error
        })
        recordWhatIsKnown(till)
        return fdm
      },
      print: (totals, fdm) => printReports(till, 'z', totals, fdm),
    },
  )
  if (!run.ok) return { ...refusal, ok: false, reason: run.reason, totals: run.totals }
  if (run.skipped === 'training') return { ...TRAINING, totals: totalsNow(till, ask) }
  // Training is the one skip that has an answer; another kind is an error here.
  if (run.skipped) throw new Error(`[closure] manual Z skipped: ${run.skipped}`)
  endFetchedOrders(till)
  return { ok: true, print_failed: !run.printed, totals: run.totals, fdm: refOf(run.fiscal) }
}

/** The Z that the till makes by itself, for a business day that is over. It may come long after it was due. */
export async function autoZ(till: Till, day: string): Promise<ZRun> {
  await finishWhatWasSigned(till)
  const run = await runZ(
    till,
    { day, hour: dayBoundaryHour(till.db), source: 'auto' },
    {
      async fiscal() {
        const fdm = await till.fiscal.belgian.signAutoZ(day)
        await printRtZ(till)
        recordWhatIsKnown(till)
        // If the module had already closed that day, its report is looked up in the store instead.
        return fdm === 'already' ? unseenZ(till.db, day) : fdm
      },
      print: (totals, fdm) => printReports(till, 'z', totals, fdm),
    },
  )
  // A skipped run has closed nothing, so the fetched orders stay.
  if (run.ok && !run.skipped) endFetchedOrders(till)
  return run
}

function periodOf({ db, clock }: Till, { date }: ClosureAsk) {
  const hour = dayBoundaryHour(db)
  // A date that isn't a valid business day counts as none, and today's is taken.
  return { day: isDay(date) ? date : businessDay(clock.now(), hour), hour }
}

function totalsNow(till: Till, ask: ClosureAsk): ClosureTotals {
  const period = periodOf(till, ask)
  return zTotals(till.db, zSnapshot(till.db, period, till.clock.now()), period.day)
}

async function signReports(till: Till, kind: 'x' | 'z', ask: ClosureAsk): Promise<FdmReports | null> {
  const signed = await till.fiscal.belgian.signReports(kind, {
    staffId: ask.staffId ?? null,
    allowMissingTerminals: ask.allowMissingTerminals === true,
  })
  if (signed !== 'already') return signed
  // What was sold since the module's Z, or before one whose closure was cut short, only the till has to close.
  if (!hasSales(zSnapshot(till.db, periodOf(till, ask), till.clock.now())))
    throw new FdmError('journée déjà clôturée', { code: 'FDM_DAY_CLOSED' })
  // The closure goes on without a fiscal report, and `fdm` in the answer is null.
  return null
}

async function printRtZ({ fiscal, log }: Till) {
  try {
    await fiscal.italian.zReport()
  } catch (error) {
    const message = messageOf(error)
    log.error('[closure] rapport RT Z refusé:', message)
    // The prefix tells the cashier which device refused; the cause keeps the original error for
    // `closeZ`.
    throw new Error(`RT Z: ${message}`, { cause: error })
  }
}

const refOf = (fdm: FdmReports | null): FdmReportRef | null =>
  fdm && {
    turnoverEventId: fdm.turnover.eventId,
    userEventId: fdm.user.eventId,
    bookingDate: fdm.bookingDate,
    reportNo: fdm.reportNo,
  }
