import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'

interface SaleSums {
  /** The lines before any discount. */
  lineSumCents: number
  chargedCents: number
  /** What discounts, promotions and earlier payments take off the lines. */
  explainedCents: number
  roundingStepCents: number
}

type SaleCheck =
  | { ok: true }
  | {
      ok: false
      reason: 'charged_above_lines' | 'unexplained_discount'
      gapCents: number
      explainedCents: number
    }

/** The fiscal document must declare neither less than what was charged nor goods that nobody paid. */
export function checkSaleConsistency(sums: SaleSums): SaleCheck {
  const { lineSumCents, chargedCents, explainedCents } = sums
  const tolerance = Math.max(1, Math.round(sums.roundingStepCents))
  const gapCents = lineSumCents - chargedCents
  // A credit note may cover a little more than what is left of a shared bill: nothing was charged for that.
  if (chargedCents > 0 && gapCents < -tolerance)
    return { ok: false, reason: 'charged_above_lines', gapCents, explainedCents }
  if (gapCents - explainedCents > tolerance) {
    return { ok: false, reason: 'unexplained_discount', gapCents, explainedCents }
  }
  return { ok: true }
}

const euros = (cents: number) => (cents / 100).toFixed(2)

export const saleGuardMessage = ({ reason, gapCents, explainedCents }: Extract<SaleCheck, { ok: false }>) =>
  reason === 'charged_above_lines'
    ? `Incasso ${euros(-gapCents)} EUR superiore alla somma degli articoli: il documento fiscale dichiarerebbe meno di quanto incassato. Riapri il conto e verifica le righe prima di incassare.`
    : `Il carrello a schermo non corrisponde al conto: ${euros(gapCents)} EUR di articoli non incassati, di cui solo ${euros(explainedCents)} EUR spiegati da sconti o promozioni. Riapri il conto e verifica le righe: il documento fiscale elencherebbe merce non pagata.`

export const inconsistent = (message: string) =>
  new RtError(message, { code: 'SALE_INCONSISTENT', kind: 'fiscal' })

export const tooMuchDiscount = (cents: number) =>
  inconsistent(
    `Sconto ${euros(cents)} EUR superiore alle righe di vendita: documento fiscale impossibile. Verificare il conto.`,
  )
