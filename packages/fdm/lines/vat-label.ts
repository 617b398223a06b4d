import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import type { VatLabel } from '../event'

const LABELS = new Map<number, VatLabel>([
  [21, 'A'],
  [12, 'B'],
  [6, 'C'],
  [0, 'D'],
])

const toCents = (rate: unknown) => Math.round(Number(rate) * 100) / 100

export const isBeVatRate = (rate: unknown): boolean => LABELS.has(toCents(rate))

/** Known labels; what is out of scope has no rate. */
export const rateOfLabel = (label: string | undefined): number =>
  [...LABELS].find(([, known]) => known === label)?.[0] ?? 0

export function vatLabelForRate(
  rate: number,
  outOfScope: boolean | undefined,
  { name, negative }: { name?: string | null; negative?: boolean } = {},
): VatLabel {
  if (outOfScope) return 'X'
  const label = LABELS.get(toCents(rate))
  if (label) return label
  // What was sold at a rate that has gone must still come back.
  if (negative) return 'X'
  throw new FdmError(beVatRateInvalidMessage(rate, name), { code: 'BE_VAT_RATE_INVALID' })
}

/** The interface reads rate and article off the end of this text. */
function beVatRateInvalidMessage(rate: unknown, name?: string | null): string {
  const number = toCents(rate)
  return `Taux de TVA inexistant en Belgique : ${Number.isNaN(number) ? rate : number} % · ${name?.trim() || '?'}`
}
