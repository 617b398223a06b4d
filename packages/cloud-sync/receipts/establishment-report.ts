import { fieldsOf } from '@zoltpos/pos-core/fields'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { PATIENCE_MS } from '../line/online-flag'
import { flushFdmJournal } from './fdm-journal'

type Report = { ok: true; report: unknown } | { ok: false; offline: boolean; reason: string }

/** The turnover of all tills of a Belgian establishment on one day, which only the back office knows. */
export async function fetchEstablishmentReport(till: Till, date: string): Promise<Report> {
  const { status, ...there } = await till.cloud.request({ path: '/api/health' })
  if (!there.ok && status === 0) return { ok: false, offline: true, reason: there.reason }
  // The back office adds up what it has: without the last events the sums would be wrong.
  const journal = flushFdmJournal(till).catch(() => null)
  if ((await within(till.clock, PATIENCE_MS, journal)) === undefined) {
    return { ok: false, offline: false, reason: 'journal_pending' }
  }
  const answer = await till.cloud.request({
    path: `/api/fdm/establishment-report?date=${date}`,
    timeoutMs: 15_000,
  })
  const { report } = fieldsOf(answer.json)
  if (answer.ok) return report ? { ok: true, report } : { ok: false, offline: false, reason: 'http_200' }
  return { ok: false, offline: answer.status === 0, reason: answer.reason }
}
