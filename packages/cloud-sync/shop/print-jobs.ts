/*
 * Fetches the receipts waiting in the back office for this till, and reports how a job ended. Both
 * calls need a token; the fetch also waits until the change gate for 'print_jobs' lets it through.
 */
import { type Fields, fieldsOf, itemsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { changesBegin, changesGate, changesInvalidate } from '../line/changes'

const LIMIT_MS = 8_000

/** A receipt that somebody in the back office wants on this till's paper. */
export interface PrintJob {
  id: string
  receipt: Fields
}

export async function fetchPrintJobs(till: Pick<Till, 'db' | 'clock' | 'cloud'>): Promise<PrintJob[]> {
  if (!till.cloud.token() || !changesGate(till, 'print_jobs')) return []
  const fetched = changesBegin(till, 'print_jobs')
  const answer = await till.cloud.request({
    path: '/api/pos/print-jobs/pending',
    timeoutMs: LIMIT_MS,
    background: true,
  })
  const { ok, jobs } = fieldsOf(answer.json)
  if (!answer.ok) return []
  // An answer that says ok: false isn't noted as fetched.
  if (ok !== false) fetched()
  const asked = itemsOf(jobs) ?? []
  // Has to follow fetched(): a list with jobs in it undoes the note just made, while an empty list
  // leaves it standing.
  if (asked.length > 0) changesInvalidate(till, 'print_jobs')
  return asked.map(({ id, receipt }) => ({ id: textOf(id), receipt: fieldsOf(receipt) }))
}

/** True when the back office knows now what became of the job. */
export async function resolvePrintJob(
  { cloud }: Pick<Till, 'cloud'>,
  id: string,
  result: { ok: boolean; error: string | null },
): Promise<boolean> {
  if (!cloud.token()) return false
  const path = `/api/pos/print-jobs/${encodeURIComponent(id)}/resolve`
  return (await cloud.request({ method: 'POST', path, body: result, timeoutMs: LIMIT_MS, background: true }))
    .ok
}
