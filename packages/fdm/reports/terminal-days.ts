import { messageOf } from '@zoltpos/pos-core/message-of'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { FdmReports } from '@zoltpos/till/fiscal'
import type { Turn } from '../journal/emission'
import { settle } from '../journal/settling'
import { businessDate, isAnyUuid, isDate, openPeriod } from '../periods'
import { isMainPos, isTerminal, posIdOf, sharedPeriodId } from '../role'
import type { FdmTill } from '../till'
import { inModuleTurn } from '../turn'
import { unreportedTerminalEvents, zExistsFor } from './report-entries'
import { emitReportPair, ROBOT } from './report-pair'
import { collectForMain } from './terminal-events'
import { fetchMainLastZ } from './terminal-sources'

/** A Z for a day on which only terminals sold, or for what came in after the day's own Z. */
type TerminalDayReport = FdmReports & { supplementary: boolean }

/** Days before this one can be reported without waiting for more. */
function cutoffDay({ till, config }: Turn): string {
  const today = businessDate(till, config, till.clock.now())
  const open = openPeriod(till.db)
  return open && open.bookingDate < today ? open.bookingDate : today
}

function pendingDays(turn: Turn): { bookingDate: string; supplementary: boolean }[] {
  const { db, settings } = turn.till
  const lastZ = settings.get('fdm.last_z_booking_date')
  return db
    .prepare<{ date: string }>(
      `SELECT DISTINCT booking_date AS date FROM fdm_terminal_events
       WHERE reported_report_no IS NULL AND (booking_date < ? OR booking_date <= ?) ORDER BY booking_date`,
    )
    .all(cutoffDay(turn), isDate(lastZ) ? lastZ : '')
    .map(({ date }) => ({ bookingDate: date, supplementary: zExistsFor(db, date) }))
}

/** Reports the terminals' events of days that are over. */
export async function signPendingTerminalDays(turn: Turn): Promise<TerminalDayReport[]> {
  const { till } = turn
  // Until the back office has answered, an earlier main till may have reported them.
  if (till.settings.get('fdm.terminal_baseline') === 'pending') return []
  const reports: TerminalDayReport[] = []
  for (const { bookingDate, supplementary } of pendingDays(turn)) {
    const period = { id: periodIdOf(till, bookingDate), bookingDate }
    const { entries, lastRow } = unreportedTerminalEvents(till, period)
    if (entries.length === 0) continue
    deviceLog('fdm', till).warn(
      supplementary ? 'rapport Z supplémentaire (AM art. 25)' : "Z d'un jour des terminaux",
      {
        bookingDate,
        events: entries.length,
      },
    )
    const report = await emitReportPair(turn, {
      kind: 'z',
      period,
      entries,
      reporter: { employeeId: ROBOT },
      closes: false,
      supplementary,
      missing: [],
      lastTerminalRow: lastRow,
    })
    reports.push({ ...report, supplementary })
  }
  return reports
}

/** The period that most of the terminals used that day. */
function periodIdOf({ db }: FdmTill, date: string): string {
  const used = db
    .prepare<{ id: string }>(
      `SELECT booking_period_id AS id FROM fdm_terminal_events WHERE booking_date = ?
       GROUP BY booking_period_id ORDER BY COUNT(*) DESC LIMIT 1`,
    )
    .get(date)
  return isAnyUuid(used?.id) ? used.id : sharedPeriodId(posIdOf(db), date)
}

/** Keeps the tills of one POS id in step: the main one collects and reports, a terminal follows its day closure. */
export async function fdmTerminalTick(till: FdmTill): Promise<TerminalDayReport[]> {
  const { db, settings } = till
  const posId = posIdOf(db)
  if (!posId) return []
  if (isTerminal(db)) {
    const lastZ = await fetchMainLastZ(till, posId)
    const key = 'fdm.main_last_z_booking_date'
    if (lastZ && lastZ > settings.text(key)) settings.set(key, lastZ)
    return []
  }
  if (!isMainPos(db)) return []
  try {
    await collectForMain(till)
    return (await signSupplementaryReports(till)) ?? []
  } catch (error) {
    till.log.warn('[fdm] terminaux :', messageOf(error))
    return []
  }
}

const signSupplementaryReports = (till: FdmTill) =>
  inModuleTurn(till, async (turn) => {
    const { training, mode } = turn.config
    if (training || mode !== 'production') return []
    await settle(turn)
    return signPendingTerminalDays(turn)
  })
