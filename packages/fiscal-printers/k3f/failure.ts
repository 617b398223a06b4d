/*
 * Merges the error that stopped a run with what settling found out into the one error the caller
 * gets.
 */
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { outcomeUnknown } from '../unknown-outcome'
import type { DocumentEnd, DocumentRun } from './settle'

/** What whoever asked for the document hears. */
export function failureOf(
  { error, phase }: DocumentRun,
  settled: Exclude<DocumentEnd, { state: 'closed' }>,
): RtError {
  const { state } = settled
  // Only a run that had reached 'closing' may have issued a document. At 'open' the closing
  // command was never sent, so the table below answers instead, without allowing a retry.
  if (state === 'unknown' && phase === 'closing') return outcomeUnknown(messageOf(error), error)
  // Paper comes first: with it, the next try voids the document by itself.
  if (state === 'still_open' && settled.error.kind === 'device') return settled.error
  const first = error instanceof RtError ? error : null
  // An error that isn't an `RtError` has no code to pass on and counts as not retryable.
  const { code = 'FISCAL_ERROR', retryable = false } = first ?? {}
  // The original code and `retryable` survive where no document was issued; an open or
  // unverifiable one forbids the retry.
  const outcomes = {
    none_open: { text: 'nessun documento fiscale emesso', code, retryable },
    cancelled: {
      text: 'documento annullato sulla stampante, nessun documento fiscale emesso',
      code,
      retryable,
    },
    still_open: {
      text: 'documento fiscale rimasto APERTO sulla stampante: annullarlo dal tastierino prima della prossima vendita',
      code: 'DOCUMENT_LEFT_OPEN',
      retryable: false,
    },
    unknown: {
      text: 'stato della stampante non verificabile: controllare che nessun documento sia rimasto aperto',
      code,
      retryable: false,
    },
  }
  const { text, ...outcome } = outcomes[state]
  return new RtError(`${messageOf(error)} — ${text}`, { ...outcome, kind: 'fiscal', cause: error })
}
