/*
 * Translates what the signing devices answered into a fiscal result, into footer lines for the
 * ticket and into the reference that a later refund needs. It asks no device itself. Simulated
 * answers never count as fiscal: they give a skipped result and a reference marked as simulated.
 */
import { type Instant, localDateISO } from '@zoltpos/pos-core/time'
import type { FdmOutcome, FiscalAnswer, RtOutcome } from '@zoltpos/till/fiscal'

/** What the shop's devices answered for one sale. */
export type SaleSignature = Omit<FiscalAnswer, 'ok'>

export interface FiscalResult {
  status: 'success' | 'skipped' | 'manual' | 'failed'
  externalId?: string
  signature?: string
  payload?: string
  response?: string
  error?: string
}

export function resultFromSignature(country: string, signed: SaleSignature | null): FiscalResult {
  // No answer at all differs from an answer without a device. The first needs a person to check,
  // the second is skipped in the country functions below.
  if (!signed) {
    return {
      status: 'manual',
      error: 'Esito del dispositivo fiscale non registrato per questa vendita: verificare sul dispositivo.',
    }
  }
  // Any country but Italy is read as Belgian here.
  return country === 'IT' ? italianResult(signed.rt) : belgianResult(signed.fdm)
}

function italianResult(rt: RtOutcome | null): FiscalResult {
  if (!rt) return { status: 'skipped', response: 'RT non attivo: nessun documento fiscale' }
  if (rt.simulated) return { status: 'skipped', response: 'RT in simulazione: documento NON fiscale' }
  // Serial "X1", Z report 12 and receipt 7 give "X1/12-7". With none of them known the id is
  // "RT/---", and the result still counts as a success.
  return {
    status: 'success',
    externalId: `${rt.serial || 'RT'}/${rt.zRepNumber || '-'}-${rt.fiscalReceiptNumber || '-'}`,
    response: JSON.stringify(rt),
  }
}

function belgianResult(fdm: FdmOutcome | null): FiscalResult {
  if (!fdm) return { status: 'skipped', response: 'SCE non actif : aucun ticket signé' }
  if (fdm.simulated) return { status: 'skipped', response: 'FDM en simulation : ticket NON fiscal' }
  const { shortSignature } = fdm
  // Without a short signature the result is a success too, but has neither external id nor
  // signature.
  return {
    status: 'success',
    ...(shortSignature && { externalId: `FDM/${shortSignature}`, signature: shortSignature }),
    response: JSON.stringify(fdm),
  }
}

/** What the devices want on the customer's paper. */
export function fiscalFooterLines({ fdm, rt }: SaleSignature): string[] {
  // Copied, so that the lines pushed below don't end up in the device's own answer.
  const lines = [...(fdm?.footer ?? [])]
  if (rt && !rt.simulated) {
    if (rt.fiscalReceiptNumber) lines.push(`RT Doc. n° ${rt.fiscalReceiptNumber}`)
    if (rt.serial) lines.push(`Matricola ${rt.serial}`)
  }
  return lines
}

/** Where the Italian printer keeps the sale; a later refund or void must name it. */
export function rtRefJson(rt: RtOutcome | null, now: Instant): string | null {
  const today = localDateISO(now)
  if (rt?.simulated) {
    return JSON.stringify({ z: null, doc: null, serial: null, date: today, date_src: 'local', sim: true })
  }
  // Without a receipt number there is nothing that a refund could name.
  if (!rt?.fiscalReceiptNumber) return null
  // Holds the printer's own date if it looks like "2027-01-04", otherwise false. The local date
  // then stands in, and date_src tells which of the two was used.
  const printed = /^\d{4}-\d\d-\d\d$/.test(rt.fiscalReceiptDate ?? '') && rt.fiscalReceiptDate
  return JSON.stringify({
    z: rt.zRepNumber ?? null,
    doc: rt.fiscalReceiptNumber,
    serial: rt.serial ?? null,
    date: printed || today,
    date_src: printed ? 'device' : 'local',
  })
}
