import { r2 } from '@zoltpos/pos-core/money'
import { type CentsEntry, numpadValue } from '@zoltpos/pos-core/numpad'
import { evaluatePaymentStep, type PaymentStep } from '@zoltpos/pos-core/payment-step'
import { moneyToHandBack, type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import type { Payable, PayableBill } from './payable'

/** What the cashier has entered so far. */
export interface Entered {
  method: 'cash' | 'card'
  /** Digits meaning cents; null for the exact amount. */
  entry: CentsEntry
  /** Cash received in earlier steps. */
  cashPart: number
  /** Payments of this dialog by other media. */
  extra: PaymentLine[]
}

export interface Amounts extends PaymentStep {
  typed: number | null
  /** Something is paid already. */
  started: boolean
  /** What cash rounding adds or takes off. */
  rounding: number
  /** Still to pay after this step. */
  left: number
}

export const allowsPartialCard = ({ allowPartialCard, onPrepaidLine }: Payable) =>
  allowPartialCard ?? Boolean(onPrepaidLine)

export function amountsOf(entered: Entered, bill: PayableBill, allowPartialCard: boolean): Amounts {
  const { method, cashPart, extra } = entered
  const covered = sumPayments([...bill.prepaid, ...extra])
  const typed = numpadValue(entered.entry)
  const step = evaluatePaymentStep({
    total: bill.total,
    covered,
    cashPart,
    method,
    typed,
    roundingStep: bill.roundingStep,
    allowPartialCard,
  })
  // Dishes were taken off that were paid already.
  const back = moneyToHandBack([...bill.prepaid, { media: 'cash', amount: cashPart }], bill.total)
  return {
    ...step,
    change: step.fullyCovered ? r2(back + (bill.owed ?? 0)) : step.change,
    typed,
    started: covered > 0 || cashPart > 0,
    rounding: method === 'cash' ? r2(step.due - step.rest) : 0,
    left: step.partial ? r2(Math.max(0, step.due - step.amount)) : 0,
  }
}
