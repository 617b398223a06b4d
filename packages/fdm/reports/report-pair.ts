/*
 * Signs reports as pairs of events and closes the booking period with a Z. reportOpenPeriod
 * gathers the entries of the open period and passes them to emitReportPair, which signs the
 * turnover first because the user event carries its id. closeStalePeriod sends a day left open
 * down the same path; it has to run before a later day's first event, which would otherwise be
 * booked on the old day.
 */
import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { FdmReports } from '@zoltpos/till/fiscal'
import { emit, type Turn } from '../journal/emission'
import type { Journalled } from '../journal/journal'
import { ticketNoAfter } from '../journal/pending'
import type { Operation } from '../operations'
import {
  businessDate,
  closePeriod,
  hasEvents,
  openPeriod,
  type Period,
  periodFor,
  storePeriod,
} from '../periods'
import type { ReportClosing, TerminalStatus } from '../report-notes'
import { isMainPos, isTerminal } from '../role'
import { journalFor, type ReportEntry, unreportedTerminalEvents } from './report-entries'
import { fdmDevicesOf, posDevicesOf, turnoverOf, usersOf } from './report-totals'

export type ReportKind = 'x' | 'z'

/** Signs for what no person asked for. */
export const ROBOT = '00000000029'

type Reporter = { staffId?: string | null; employeeId?: string }

/**
 * Counts from 0 when nothing readable is stored. The counter is only read here; closeReport stores
 * the new number, so a Z that fails before that doesn't use it up.
 */
function nextReportNo(db: Db): number {
  const last = Number.parseInt(readSetting(db, 'fdm.report_counter') ?? '', 10)
  return ticketNoAfter(Number.isNaN(last) ? 0 : last)
}

const OPERATIONS_OF: Record<ReportKind, [Operation, Operation]> = {
  x: ['REPORT_TURNOVER_X', 'REPORT_USER_X'],
  z: ['REPORT_TURNOVER_Z', 'REPORT_USER_Z'],
}

/**
 * The entries and lastTerminalRow must come from the same read: a Z marks the terminal rows up to
 * that one as reported.
 */
interface Report extends Pick<ReportClosing, 'closes' | 'supplementary' | 'missing' | 'lastTerminalRow'> {
  kind: ReportKind
  period: Period
  entries: readonly ReportEntry[]
  reporter: Reporter
}

/** A report is two events, turnover and users. What it closes is closed with the second. */
export async function emitReportPair(turn: Turn, report: Report): Promise<FdmReports> {
  const { kind, period, entries, reporter, closes, supplementary, missing, lastTerminalRow } = report
  const { till } = turn
  // Reports are never training.
  const real = { ...turn, config: { ...turn.config, training: false } }
  const reportNo = kind === 'z' ? nextReportNo(till.db) : null
  // Both events carry the same device lists and, for a Z, the same number and day. For an X the
  // spread adds no keys.
  const common = {
    ...(reportNo !== null && { reportNo, reportBookingDate: period.bookingDate }),
    posDevices: posDevicesOf(entries),
    fdmDevices: fdmDevicesOf(entries),
  }
  const [turnoverOperation, userOperation] = OPERATIONS_OF[kind]
  const options = { ...reporter, ticketMedium: 'PAPER', period } as const
  const turnover = await emit(real, {
    ...options,
    operation: turnoverOperation,
    body: { ...common, turnover: turnoverOf(entries) },
  })
  // Only this event gets the closing data, so a turnover whose user event fails closes nothing.
  const user = await emit(real, {
    ...options,
    operation: userOperation,
    body: { ...common, users: usersOf(entries) },
    report: {
      ...period,
      turnoverEventId: turnover.eventId,
      reportNo,
      closes,
      supplementary,
      missing,
      lastTerminalRow,
    },
  })
  return reportsOf(user)!
}

/** The report that this event completes. */
export const reportsOf = ({ eventId, report }: Journalled): FdmReports | null =>
  report
    ? {
        turnover: { eventId: report.turnoverEventId },
        user: { eventId },
        bookingDate: report.bookingDate,
        bookingPeriodId: report.id,
        reportNo: report.reportNo,
        ...(report.missing.length > 0 && {
          missingTerminals: report.missing.map(({ terminalId }) => terminalId),
        }),
      }
    : null

/** Reports what was signed in the open period, on the main till with what its terminals signed; a Z closes it. */
export function reportOpenPeriod(
  turn: Turn,
  kind: ReportKind,
  reporter: Reporter,
  missing: TerminalStatus[] = [],
): Promise<FdmReports> {
  const { till, config } = turn
  const period = periodFor(till, config, till.clock.now())
  // With no period open, periodFor only proposes one, possibly under a random id. It is stored
  // before signing so that later events find the same id.
  if (!openPeriod(till.db)) till.db.write((tx) => storePeriod(tx, period))
  const simulated = config.mode === 'simulator'
  const own = journalFor(till, period.id, simulated)
  // A simulated report leaves the terminals' real events out, so a simulated Z can't mark them as
  // reported.
  const others =
    isMainPos(till.db) && !simulated ? unreportedTerminalEvents(till, period) : { entries: [], lastRow: null }
  // For an X, closeReport returns at the missing number, before it marks or closes anything, so a
  // later report counts the same entries again.
  return emitReportPair(turn, {
    kind,
    period,
    entries: [...own, ...others.entries],
    reporter,
    closes: kind === 'z',
    supplementary: false,
    missing,
    lastTerminalRow: others.lastRow,
  })
}

/**
 * The dates sort as text. With a day change at 5, 03:00 still belongs to the day before, so that
 * day's period isn't stale yet.
 */
const isStale = ({ till, config }: Turn, open: Period | null): open is Period =>
  open !== null && open.bookingDate < businessDate(till, config, till.clock.now())

/** A day that nobody closed gets its Z before the first event of a later one. */
export async function closeStalePeriod(turn: Turn): Promise<void> {
  const { till, config } = turn
  const open = openPeriod(till.db)
  // Training leaves an old period open; the next turn outside training deals with it.
  if (config.training || !isStale(turn, open)) return
  // These periods end without a Z here. closePeriod still records the day as closed, so the next
  // event is booked on a later one.
  if (isTerminal(till.db) || !hasEvents(till.db, open.id)) {
    till.db.write((tx) => closePeriod(tx, open.bookingDate))
    return
  }
  deviceLog('fdm', till).warn('Z automatique (jour sans clôture)', { bookingDate: open.bookingDate })
  await reportOpenPeriod(turn, 'z', { employeeId: ROBOT })
}
