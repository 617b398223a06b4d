/*
 * Turns a journalled event into what the till is told of it. Clocking in or out answers with the
 * event itself, other operations with the outcome that outcomeOf puts together. Optional fields
 * are left out when they have nothing to say.
 */
import type { VatBreakdown } from '@zoltpos/pos-core/vat'
import type { FdmOutcome, FdmWorkEvent, FiscalAnswer } from '@zoltpos/till/fiscal'
import { round2 } from '../amounts'
import { mandatoryMessages } from '../device/screen-messages'
import type { SignResult } from '../event'
import type { Journalled } from './journal'

/** What the till hears of a signed event. */
export function outcomeOf({ result, eventId, simulated, training }: Journalled): FdmOutcome {
  const vat = vatOf(result.vatCalc)
  return {
    footer: [...(result.footer ?? [])],
    qr: result.verificationUrl || null,
    ...(result.shortSignature && { shortSignature: result.shortSignature }),
    eventId,
    messages: mandatoryMessages(result),
    ...(simulated && { simulated }),
    ...(training && { training }),
    ...(vat && { vat }),
  }
}

export function vatOf(vatCalc: SignResult['vatCalc']): VatBreakdown | null {
  if (!vatCalc?.length) return null
  const vat: VatBreakdown = {}
  // Lines of the same rate are added up under its number, rounded at each step: 10.00 with 2.10
  // and 5.00 with 1.05, both at 21, become 15.00 with 3.15.
  for (const { rate, taxableAmount, vatAmount } of vatCalc) {
    const { base = 0, vat: sum = 0 } = vat[Number(rate)] ?? {}
    vat[Number(rate)] = { base: round2(base + taxableAmount), vat: round2(sum + vatAmount) }
  }
  return vat
}

/** The answer to the errand that an event was signed for. */
export const answerOf = (event: Journalled): FiscalAnswer<FdmOutcome | FdmWorkEvent> => ({
  ok: true,
  fdm: event.operation === 'WORK_IN' || event.operation === 'WORK_OUT' ? event : outcomeOf(event),
  rt: null,
})
