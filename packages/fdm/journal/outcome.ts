import type { FdmOutcome, FdmWorkEvent, FiscalAnswer } from '@zoltpos/till/fiscal'
import { mandatoryMessages } from '../device/screen-messages'
import type { Journalled } from './journal'

/** What the till hears of a signed event. */
export function outcomeOf({ result, eventId, simulated, training }: Journalled): FdmOutcome {
  return {
    footer: [...(result.footer ?? [])],
    qr: result.verificationUrl || null,
    ...(result.shortSignature && { shortSignature: result.shortSignature }),
    eventId,
    messages: mandatoryMessages(result),
    ...(simulated && { simulated }),
    ...(training && { training }),
  }
}

/** The answer to the errand that an event was signed for. */
export const answerOf = (event: Journalled): FiscalAnswer<FdmOutcome | FdmWorkEvent> => ({
  ok: true,
  fdm: event.operation === 'WORK_IN' || event.operation === 'WORK_OUT' ? event : outcomeOf(event),
  rt: null,
})
