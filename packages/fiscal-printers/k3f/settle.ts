import type { Exec, K3fLink } from '@zoltpos/escpos/k3f/link'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { localStamp } from '@zoltpos/pos-core/time'
import type { Clock } from '@zoltpos/runtime/clock'
import { pause } from '@zoltpos/runtime/clock'
import type { DeviceLog } from '@zoltpos/runtime/device-log'
import { line3301 } from './item-lines'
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
export type Settled =
  | { state: 'closed'; document: LastDocument }
  | { state: 'none_open' | 'cancelled' }
  /** The error says what the printer needs first. */
  | { state: 'still_open'; error: RtError }
  /** `isSilent`: the printer didn't even say whether a document is open. */
  | { state: 'unknown'; detail: string; isSilent?: true }

/** Asks the printer over a new connection, and voids what it still holds open. Throws when that can't be done now. */
export const settleAfterFailure = (link: K3fLink, run: DocumentRun, log: DeviceLog): Promise<Settled> =>
  link.rawSession(async (exec, renew) => {
    const isOpen = await fiscalDocOpen(exec)
    if (isOpen === null) return { state: 'unknown', detail: '1011 illeggibile', isSilent: true }
    const closedBy = (document: LastDocument | null): Settled | null =>
      document && run.phase !== 'open' && isThisDocument(document, run, log)
        ? { state: 'closed', document }
        : null
    const last = await readLastDoc(exec)
    const closed = closedBy(last)
    if (closed) return closed
    const hasChanged = last !== null && run.baseline !== null && isNew(last, run)
    // What is open after another document is another till's.
    if (isOpen && !hasChanged) {
      if (!(await cancelOpenDocument(exec, renew, log))) throw leftOpen()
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

const LEFT_BEHIND_MS = 3000

/**
 * What a till that died left open would come out on this guest's paper. Another till's document is only under way: it
 * grows or ends while one waits.
 */
export async function clearPrinter(
  exec: Exec,
  renew: () => Promise<boolean>,
  { till: { clock }, log }: { till: { clock: Clock }; log: DeviceLog },
) {
  for (let seen = ''; ; ) {
    const [, fiscal, ticket] = /^1011(\d)(\d)/.exec(await exec('1011')) ?? []
    if (fiscal !== '1' && ticket !== '1') return
    const now = `${fiscal}${ticket}${fiscal === '1' ? await exec('1003') : ''}`
    if (now === seen) {
      if (fiscal !== '1') await exec('4004')
      else if (!(await cancelOpenDocument(exec, renew, log))) throw leftOpen()
      return
    }
    seen = now
    await pause(clock, LEFT_BEHIND_MS)
  }
}

const leftOpen = () =>
  new RtError('K3F: documento fiscale rimasto APERTO sulla stampante', {
    code: 'DOCUMENT_LEFT_OPEN',
    kind: 'fiscal',
  })

/** Null when the printer doesn't say. */
async function fiscalDocOpen(exec: Exec): Promise<boolean | null> {
  const reply = await exec('1011').catch(() => '')
  const [, digit] = /^1011(\d)/.exec(reply) ?? []
  return digit === undefined ? null : digit === '1'
}

async function cancelOpenDocument(
  exec: Exec,
  renew: () => Promise<boolean>,
  log: DeviceLog,
): Promise<boolean> {
  const held = await exec('1003').catch(() => '')
  await renew()
  const [, amount = '000000000'] = /^1003\d{36}[+-](\d{9})/.exec(held) ?? []
  try {
    await exec(line3301('8', { dept: 1, text: 'ANNULLO SCONTRINO', amount }))
    if (await fiscalDocOpen(exec)) {
      await exec('3011').catch(() => {})
      await exec('3013').catch(() => {})
    }
  } catch (error) {
    log.warn('annullo scontrino rifiutato', { error: String(error) })
  }
  await renew()
  return (await fiscalDocOpen(exec)) === false
}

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
