import type { FdmReports } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'

/** A Z that the main till signed for the days of its terminals. */
type TerminalReport = FdmReports & {
  /** For data that came in after the day's own Z. */
  supplementary: boolean
}

/** Prints the reports and tells the cashier about each, printed or not. Answers how many were printed. */
export async function publishTerminalReports(
  till: Till,
  reports: readonly TerminalReport[],
): Promise<number> {
  const notices = []
  for (const report of reports) notices.push(noticeOf(report, await print(till, report)))
  if (notices.length > 0) till.events.emit('fdm:messages', notices)
  return notices.filter(({ params }) => params.printed).length
}

async function print({ fiscal, printer }: Till, { turnover, user }: TerminalReport): Promise<boolean> {
  try {
    const lines = fiscal.belgian.reportLines(turnover.eventId, user.eventId)
    return lines.length > 0 && (await printer.print(lines)).ok
  } catch {
    return false
  }
}

function noticeOf({ supplementary, bookingDate, reportNo }: TerminalReport, printed: boolean) {
  const number = reportNo ?? 0
  const report = supplementary
    ? `Rapport Z supplémentaire n° ${number} (AM art. 25) pour le ${bookingDate}`
    : `Rapport Z n° ${number} du ${bookingDate} (ventes des terminaux)`
  return {
    code: supplementary ? 'ZOLT_SUPPLEMENTARY_Z' : 'ZOLT_TERMINAL_DAY_Z',
    level: 'information' as const,
    params: { date: bookingDate, reportNo: number, printed },
    message: `${report}${printed ? ', imprimé' : ' — impression impossible, voir la liste des rapports'}`,
  }
}
