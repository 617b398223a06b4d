import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { DocumentRun, Settled } from './settle'

/** What whoever asked for the document hears. */
export function failureOf(
  { error, phase }: DocumentRun,
  state: Exclude<Settled['state'], 'closed'>,
): RtError {
  const first = error instanceof RtError ? error : null
  const { code = 'FISCAL_ERROR', retryable = false } = first ?? {}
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
    unknown:
      phase === 'closing'
        ? {
            text: 'esito incerto: verificare sulla stampante se il documento è stato emesso PRIMA di ri-incassare',
            code: 'OUTCOME_UNKNOWN',
            retryable: false,
          }
        : {
            text: 'stato della stampante non verificabile: controllare che nessun documento sia rimasto aperto',
            code,
            retryable: false,
          },
  }
  const { text, ...outcome } = outcomes[state]
  return new RtError(`${messageOf(error)} — ${text}`, { ...outcome, kind: 'fiscal', cause: error })
}
