import { addDays } from '@zoltpos/closure/business-day'
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import type { FdmReports } from '@zoltpos/till/fiscal'
import type { Turn } from '../journal/emission'
import { settle } from '../journal/settling'
import { businessDate, closePeriod, hasEvents, openPeriod, type Period } from '../periods'
import { isMainPos, isTerminal } from '../role'
import type { FdmTill } from '../till'
import { inModuleTurn } from '../turn'
import { unreportedTerminalEvents } from './report-entries'
import { closeStalePeriod, type ReportKind, ROBOT, reportOpenPeriod, reportsOf } from './report-pair'
import { signPendingTerminalDays } from './terminal-days'
import { lookForTerminals } from './terminal-events'

interface ReportAsk {
  staffId: string | null
  allowMissingTerminals?: boolean
}

/** An X or Z that a person asks for. "already": the day has its Z. */
export async function fdmSignReports(
  till: FdmTill,
  kind: ReportKind,
  { staffId, allowMissingTerminals }: ReportAsk,
): Promise<FdmReports | 'already' | null> {
  if (!beSceActive(till.db)) return null
  if (isTerminal(till.db)) {
    throw new FdmError('Terminal : les rapports X/Z du posId se font sur la caisse principale', {
      code: 'FDM_TERMINAL_NO_REPORT',
    })
  }
  const missing = (await lookForTerminals(till)).filter(({ status }) => status === 'missing')
  if (missing.length > 0 && !allowMissingTerminals) {
    const names = missing.map(({ terminalId }) => terminalId).join(', ')
    throw new FdmError(`Terminal sans données : ${names}`, { code: 'FDM_TERMINALS_MISSING', retryable: true })
  }
  return inModuleTurn(till, async (turn) => {
    const finished = await finishedReport(turn, kind === 'z' ? 'REPORT_USER_Z' : 'REPORT_USER_X')
    if (finished) return finished
    if (kind === 'x') await closeStalePeriod(turn)
    const { training, mode } = turn.config
    // An X may be practised, a terminal's Z not.
    if (isMainPos(till.db) && mode === 'production' && !training) await signPendingTerminalDays(turn)
    if (kind === 'z' && !hasSomethingToReport(turn)) return 'already'
    return reportOpenPeriod(turn, kind, { staffId }, missing)
  })
}

/** A report whose second event had an unknown outcome is whole once that is settled: it is the one asked for. */
async function finishedReport(turn: Turn, operation: string): Promise<FdmReports | null> {
  const { replayed } = await settle(turn)
  return replayed?.operation === operation ? reportsOf(replayed) : null
}

/** As many days may be open, or a period ahead of today. Further off, only a clock that was wrong has put it. */
const MOST_DAYS = 31

/** What is signed after the day's Z waits for the next day's: closed now, it would date every later sale one day further on. */
function hasSomethingToReport({ till, config }: Turn): boolean {
  const open = openPeriod(till.db)
  if (!open) return false
  const today = businessDate(till, config, till.clock.now())
  const isAhead = open.bookingDate > today
  if (isAhead && open.bookingDate <= addDays(today, MOST_DAYS)) return false
  const isDue = isAhead ? hasActs(till, open) : !isPracticeAlone(till, open)
  return isDue || unreportedTerminalEvents(till, open).entries.some((entry) => !entry.training)
}

// Somebody counts the drawer, reprints a ticket and goes home.
const hasActs = ({ db }: FdmTill, { id }: Period) =>
  db
    .prepare(
      `SELECT 1 FROM fdm_events WHERE booking_period_id = ? AND training = 0 AND operation NOT LIKE 'REPORT_%'
         AND operation NOT IN ('DRAWER_OPEN', 'MONEY_IN_OUT', 'WORK_IN', 'WORK_OUT', 'COPY') LIMIT 1`,
    )
    .get(id) !== undefined

const isPracticeAlone = ({ db }: FdmTill, { id }: Period) =>
  db
    .prepare<{ practised: 0 | 1 | null }>(
      'SELECT MIN(training) AS practised FROM fdm_events WHERE booking_period_id = ?',
    )
    .get(id)?.practised === 1

/** The Z of a business day that is over, and of any day before it that is still open. */
export async function fdmSignAutoZ(till: FdmTill, day: string): Promise<FdmReports | 'already' | null> {
  const { db } = till
  if (!beSceActive(db) || till.settings.flag('fdm.training') || isTerminal(db)) return null
  const robot = { employeeId: ROBOT }
  const earlier = await inModuleTurn(till, async (turn) => {
    const finished = await finishedReport(turn, 'REPORT_USER_Z')
    if (finished?.bookingDate === day) return finished
    for (let count = 0; count < MOST_DAYS; count++) {
      const open = openPeriod(db)
      if (!open || open.bookingDate >= day) return null
      if (hasEvents(db, open.id)) await reportOpenPeriod(turn, 'z', robot)
      else db.write((tx) => closePeriod(tx, open.bookingDate))
    }
    return null
  })
  if (earlier) return earlier
  // Outside the turn: nobody should wait for a sale while terminals are looked for.
  const missing = (await lookForTerminals(till)).filter(({ status }) => status === 'missing')
  return inModuleTurn(till, async (turn): Promise<FdmReports | 'already'> => {
    await settle(turn)
    const open = openPeriod(db)
    if (open?.bookingDate !== day) return 'already'
    if (hasEvents(db, open.id)) return reportOpenPeriod(turn, 'z', robot, missing)
    db.write((tx) => closePeriod(tx, day))
    return 'already'
  })
}
