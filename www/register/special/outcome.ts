import { create } from 'zustand'
import { translator } from '../../shell/i18n/translator'
import { formatFiscalError, printerFaultText, type Refusal } from '../../state/fiscal-texts'
import type { Outcome } from '../../ui/notice'

interface Grid {
  /** How the last thing went that was done without leaving the functions. */
  outcome: Outcome | null
  /** The function that is at work. */
  busy: string | null
}

export const useSpecialStore = create<Grid>(() => ({ outcome: null, busy: null }))

export const tellOutcome = (outcome: Outcome | null) => useSpecialStore.setState({ outcome })

/** How a print job, or the drawer, went. */
export function deviceOutcome(answer: (Refusal & { ok: boolean }) | null | undefined, done: string): Outcome {
  if (answer?.ok) return { ok: true, text: done }
  const text = answer?.fiscal_error
    ? formatFiscalError(answer.code, answer.message)
    : printerFaultText(translator.t, answer?.reason)
  return { ok: false, text }
}
