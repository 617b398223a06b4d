import { cancelOpenDocument, fiscalDocOpen, leftOpen } from '@zoltpos/escpos/k3f/left-open'
import type { K3fLink } from '@zoltpos/escpos/k3f/link'
import type { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { localStamp } from '@zoltpos/pos-core/time'
import type { DeviceLog } from '@zoltpos/runtime/device-log'
import { type LastDocument, readLastDoc } from './last-document'

/** How far a document came: nothing begun, open on the printer, or told to close. */
type Phase = 'pre' | 'open' | 'closing'

export interface DocumentRun {
  phase: Phase
  startedAt: number
  /** What the items add up to, and how far the printer may round away from it. */
  docCents: number
  tolCents: number
  /** The last document before this one. */
  baseline: LastDocument | null
  /** Other tills may have printed since. */
  isOld?: true
  error?: unknown
  issued?: LastDocument | null
}

/** What became of a document whose end nobody saw. */
export type DocumentEnd =
  | { state: 'closed'; document: LastDocument }
  | { state: 'none_open' | 'cancelled' }
  /** The error says what the printer needs first. */
  | { state: 'still_open'; error: RtError }
  /** `isSilent`: the printer didn't even say whether a document is open. */
  | { state: 'unknown'; detail: string; isSilent?: true }

/** Asks the printer over a new connection, and voids what it still holds open. Throws when that can't be done now. */
export const settleAfterFailure = (link: K3fLink, run: DocumentRun): Promise<DocumentEnd> =>
  link.rawSession(async (exec, renew) => {
    const isOpen = await fiscalDocOpen(exec)
    if (isOpen === null) return { state: 'unknown', detail: '1011 illeggibile', isSilent: true }
    const closedBy = (document: LastDocument | null): DocumentEnd | null =>
      document && run.phase !== 'open' && isThisDocument(document, run, link.log)
        ? { state: 'closed', document }
        : null
    const last = await readLastDoc(exec)
    // What is open right after a run failed is its own document, so none of it was closed.
    const closed = (run.isOld || !isOpen) && closedBy(last)
    if (closed) return closed
    const hasChanged = last !== null && run.baseline !== null && isNew(last, run)
    // What is open after another document is another till's.
    if (isOpen && !hasChanged) {
      if (!(await cancelOpenDocument(exec, renew, link.log))) throw leftOpen()
      // A slow printer may have closed it by itself meanwhile.
      return closedBy(await readLastDoc(exec)) ?? { state: 'cancelled' }
    }
    if (run.phase === 'open' || (last && run.baseline && !hasChanged)) return { state: 'none_open' }
    if (last?.isCancelled && follows(last, run)) return { state: 'cancelled' }
    return {
      state: 'unknown',
      detail: last ? 'ultimo documento non corrispondente' : '1017 non disponibile',
    }
  })

const printedAt = ({ date, time }: LastDocument) => `${date} ${time}`

const isNew = (last: LastDocument, { baseline, startedAt }: DocumentRun): boolean =>
  baseline
    ? last.number !== baseline.number || printedAt(last) !== printedAt(baseline)
    : // With nothing to compare, an earlier document of the same amount must not pass for this one.
      printedAt(last) >= localStamp(startedAt).slice(0, 16)

/** A later one is another till's. A closure begins at 1 again. */
const follows = (last: LastDocument, run: DocumentRun): boolean => {
  const { baseline, isOld } = run
  const isNext = baseline ? last.number === baseline.number + 1 : !isOld
  return isNew(last, run) && (isNext || last.number === 1)
}

function isThisDocument(last: LastDocument, run: DocumentRun, log: DeviceLog): boolean {
  if (last.isCancelled || !follows(last, run)) return false
  const { baseline, docCents, tolCents } = run
  const gap = Math.abs(last.totalCents - docCents)
  if (gap === 0) return true
  if (!baseline || gap > tolCents || printedAt(last) < printedAt(baseline)) return false
  log.warn('documento emesso con scarto di arrotondamento (verificato)', {
    expected: docCents,
    printed: last.totalCents,
    tolerance: tolCents,
    number: last.number,
  })
  return true
}
