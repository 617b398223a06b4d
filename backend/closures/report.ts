import { closureReportLines } from '@zoltpos/closure/report-lines'
import type { ClosureTotals } from '@zoltpos/closure/totals'
import { companyAt, ticketMerchant } from '@zoltpos/receipt/merchant'
import type { FdmReports } from '@zoltpos/till/fiscal'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'

/** Prints what the fiscal module reported, then the till's own report; false when one of them failed. */
export async function printReports(
  till: Till,
  kind: 'x' | 'z',
  totals: ClosureTotals,
  fdm: FdmReports | null,
): Promise<boolean> {
  const { belgian } = till.fiscal
  const signed =
    !fdm || (await printClosure(till, belgian.reportLines(fdm.turnover.eventId, fdm.user.eventId)))
  const own = await printClosure(till, buildClosureLines(till, kind, totals))
  return signed && own
}

/** `closedAt`: of a past report, which names the company of its day. */
export const buildClosureLines = (
  { db, settings, fiscal, clock }: Pick<Till, 'db' | 'settings' | 'fiscal' | 'clock'>,
  kind: 'x' | 'z',
  totals: ClosureTotals,
  closedAt: number | null = null,
): TicketLine[] =>
  closureReportLines(
    kind,
    totals.date,
    totals,
    ticketMerchant(settings, closedAt === null ? undefined : companyAt(db, settings, closedAt)),
    fiscal.belgian.notValidMention(),
    new Date(clock.now()),
  )

/** A till without a printer closes its day all the same. */
async function printClosure({ printer, log }: Till, lines: TicketLine[]): Promise<boolean> {
  try {
    const answer = await printer.print(lines)
    return answer.ok || answer.reason === 'no_printer_configured'
  } catch (error) {
    log.error('[closure] print:', error)
    return false
  }
}
