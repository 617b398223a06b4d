import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

type Report = { ok: true; report: unknown } | { ok: false; offline: boolean; reason: string }

/** The turnover of all tills of a Belgian establishment on one day, which only the back office knows. */
export async function fetchEstablishmentReport(
  { cloud }: Pick<Till, 'cloud'>,
  date: string,
): Promise<Report> {
  const answer = await cloud.request({
    path: `/api/fdm/establishment-report?date=${date}`,
    timeoutMs: 15_000,
  })
  const { report } = fieldsOf(answer.json)
  if (answer.ok) return report ? { ok: true, report } : { ok: false, offline: false, reason: 'http_200' }
  return { ok: false, offline: answer.status === 0, reason: answer.reason }
}
