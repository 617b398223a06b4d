import {
  answerErrand,
  type Errand,
  errandById,
  errandsOf,
  noteTold,
  noteTrail,
} from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { FiscalAnswer, RtVoided } from '@zoltpos/till/fiscal'
import type { RtSignResult } from '../client'
import { unknownVoid } from '../reference'
import type { K3fPrinter } from './document'
import { failureOf } from './failure'
import type { LastDocument } from './last-document'
import { type DocumentEnd, type DocumentRun, settleAfterFailure } from './settle'

/** The printer knows nothing but its last document: what it takes to tell whether that is the one. */
interface Trail extends Pick<DocumentRun, 'phase' | 'startedAt' | 'docCents' | 'tolCents' | 'baseline'> {
  printer: string
  /** Another document came after it, and nobody can find out any more. */
  isLost?: true
}

export function noteRun({ link, till }: K3fPrinter, { id }: Errand, run: DocumentRun, isLost?: true) {
  const { phase, startedAt, docCents, tolCents, baseline } = run
  const trail: Trail = { printer: link.key, phase, startedAt, docCents, tolCents, baseline, isLost }
  till.db.write((tx) => noteTrail(tx, id, trail))
}

/** Finds out how a run ended that failed on its way, and writes it down. */
export async function settle(printer: K3fPrinter, errand: Errand, run: DocumentRun): Promise<DocumentEnd> {
  const { link, till } = printer
  const settled = await settleAfterFailure(link, run).catch(
    (error): DocumentEnd =>
      isLeftOpen(error)
        ? { state: 'still_open', error }
        : { state: 'unknown', detail: messageOf(error), isSilent: true },
  )
  if (settled.state === 'closed') {
    link.log.warn('3011 senza risposta ma documento emesso (verificato)')
    noteIssued(printer, errand, settled.document, { found: run.isOld })
  } else if (settled.state === 'none_open' || settled.state === 'cancelled') {
    till.db.write((tx) => noteTrail(tx, errand.id, null))
  } else if (settled.state === 'unknown' && !settled.isSilent) {
    noteRun(printer, errand, run, true)
    if (errand.told) till.db.write((tx) => noteTold(tx, errand.id))
  }
  return settled
}

const isLeftOpen = (error: unknown): error is RtError =>
  error instanceof RtError && (error.kind === 'device' || error.code === 'DOCUMENT_LEFT_OPEN')

/** At once: the next document must not take it for one that is still open. */
export function noteIssued(
  { till }: K3fPrinter,
  { id, kind, subject }: Errand,
  issued: LastDocument | null,
  how: Pick<FiscalAnswer, 'found'> = {},
) {
  const { number: fiscalReceiptNumber, date: fiscalReceiptDate } = issued ?? {}
  const answer: FiscalAnswer | RtVoided =
    kind === 'void'
      ? { ok: true, fiscalReceiptNumber, already_voided: true }
      : { ok: true, fdm: null, rt: { fiscalReceiptNumber, fiscalReceiptDate }, ...how }
  till.db.write((tx) => {
    answerErrand(tx, id, answer)
    if (kind === 'void') till.settings.remove(unknownVoid(subject))
  })
}

const KINDS = ['sale', 'refund', 'void']

const openErrands = ({ link, till }: K3fPrinter) =>
  KINDS.flatMap((kind) => errandsOf(till.db, kind)).flatMap((errand) => {
    const trail = errand.trail as Trail | null
    return trail?.printer === link.key && !trail.isLost && !errand.answer ? { errand, trail } : []
  })

export const hasOpenErrands = (printer: K3fPrinter) => openErrands(printer).length > 0

/** Every document whose end nobody saw, before another one covers it. While the printer is silent, nothing new begins. */
export async function settleOpen(printer: K3fPrinter, asked?: Errand) {
  for (const { errand, trail } of openErrands(printer)) {
    const run: DocumentRun = { ...trail, isOld: true, error: nobodyAnswers('1011') }
    const settled = await settle(printer, errand, run)
    if (settled.state === 'still_open') throw settled.error
    if (settled.state !== 'unknown' || !settled.isSilent) continue
    if (run.phase === 'open' || errand.id !== asked?.id) throw run.error
    printer.till.db.write((tx) => noteTold(tx, errand.id))
    throw failureOf(run, settled)
  }
}

/** What `noteIssued` wrote down for an errand: somebody else's turn may have found its document. */
export function issuedBefore({ till }: K3fPrinter, { id }: Errand): RtSignResult | null {
  const answer = errandById<unknown, Issued & { rt?: Issued }>(till.db, id)?.answer
  if (!answer) return null
  const { fiscalReceiptNumber, fiscalReceiptDate } = answer.rt ?? answer
  return { ok: true, fiscalReceiptNumber, fiscalReceiptDate, wasFound: true }
}

/** The bill was changed since, and its first document was found only now: the new one would charge those goods again. */
export function refuseSecond({ till }: K3fPrinter, { id, kind, subject }: Errand) {
  const others = errandsOf(till.db, kind, subject).filter((other) => other.id !== id)
  if (kind !== 'sale' || !others.some(({ answer, record }) => answer && record === null)) return
  throw new RtError('Il documento fiscale del conto è già stato emesso', {
    code: 'DOCUMENT_ISSUED',
    kind: 'fiscal',
  })
}

type Issued = Pick<RtSignResult, 'fiscalReceiptNumber' | 'fiscalReceiptDate'>

const nobodyAnswers = (code: string) =>
  new RtError(`K3F timeout waiting reply to ${code}`, {
    code: 'REPLY_TIMEOUT',
    kind: 'fiscal',
    retryable: true,
  })
