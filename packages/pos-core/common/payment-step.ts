import { lineNet, type PricedLine } from './bill'
import { numberOf, r2, roundToCashStep } from './money'
import { type Media, type PaymentLine, type RawPaymentLine, sumPayments } from './payments'

// Below half a cent: amounts that look equal are equal.
const TOLERANCE = 0.004

export interface PaymentStepInput {
  total: number
  /** Payment lines already taken, change excluded. */
  covered: number
  /** Cash handed over in earlier steps. */
  cashPart: number
  method: 'cash' | 'card'
  typed?: number | null
  /** The smallest coin; 0 for no cash rounding. */
  roundingStep?: number | null
  allowPartialCard?: boolean
}

export interface PaymentStep {
  rest: number
  /** What the chosen method must pay now: for cash, the rest as coins can pay it. */
  due: number
  amount: number
  change: number
  partial: boolean
  fullyCovered: boolean
  canValidate: boolean
  blocked?: 'zero' | 'card_over' | 'card_partial_off'
  /** How the ticket closes when this step completes it. */
  close: { method: 'cash' | 'card' | 'mixed'; cash: number; card: number }
}

export function evaluatePaymentStep(input: PaymentStepInput): PaymentStep {
  const cashPart = numberOf(input.cashPart)
  const rest = r2(Math.max(0, numberOf(input.total) - numberOf(input.covered) - cashPart))
  if (rest <= TOLERANCE) {
    return {
      rest: 0,
      due: 0,
      amount: 0,
      change: 0,
      partial: false,
      fullyCovered: true,
      canValidate: true,
      close: { method: 'cash', cash: cashPart, card: 0 },
    }
  }
  return input.method === 'card' ? cardStep(input, rest, cashPart) : cashStep(input, rest, cashPart)
}

const amountOf = (typed: number | null | undefined, due: number) =>
  typed === null || typed === undefined ? due : r2(Math.max(0, numberOf(typed)))

function cardStep(input: PaymentStepInput, rest: number, cashPart: number): PaymentStep {
  const amount = amountOf(input.typed, rest)
  const partial = amount > 0 && amount < rest - TOLERANCE
  const blocked =
    amount <= 0
      ? 'zero'
      : amount > rest + TOLERANCE
        ? 'card_over'
        : partial && !input.allowPartialCard
          ? 'card_partial_off'
          : undefined
  return {
    rest,
    due: rest,
    amount,
    change: 0,
    partial,
    fullyCovered: false,
    canValidate: !blocked,
    ...(blocked && { blocked }),
    close: { method: cashPart > 0 ? 'mixed' : 'card', cash: cashPart, card: rest },
  }
}

function cashStep(input: PaymentStepInput, rest: number, cashPart: number): PaymentStep {
  // All cash of the ticket is rounded together, or several small payments would each gain or lose.
  const due = r2(Math.max(0, roundToCashStep(r2(rest + cashPart), input.roundingStep) - cashPart))
  const amount = amountOf(input.typed, due)
  const base = { rest, due, amount, fullyCovered: false }
  if (amount <= 0) {
    const close = { method: 'cash' as const, cash: cashPart, card: 0 }
    // What no coin pays is paid with nothing.
    const blocked = due > 0 ? { blocked: 'zero' as const } : {}
    return { ...base, change: 0, partial: false, canValidate: due === 0, ...blocked, close }
  }
  const partial = amount < due - TOLERANCE
  return {
    ...base,
    change: partial ? 0 : r2(amount - due),
    partial,
    canValidate: true,
    close: { method: 'cash', cash: r2(cashPart + amount), card: 0 },
  }
}

type ChargedTotal =
  | { ok: false; shown: number; real: number }
  /** `vatBase` is the bill itself; only what is paid in cash is rounded to coins. */
  | { ok: true; charged: number; vatBase: number }

/** The last look before a ticket closes: is the bill still what the cashier was shown? */
export function checkChargedTotal(input: {
  dueExact: number
  shownExact: number
  /** Cash pays whatever the other media leave. */
  cashOnly: boolean
  /** What vouchers, cards and gift cards have paid. */
  paidOtherwise?: number
  step?: number | null
}): ChargedTotal {
  const real = Math.max(0, r2(numberOf(input.dueExact)))
  const shown = Math.max(0, r2(numberOf(input.shownExact)))
  if (Math.abs(real - shown) > 0.005) return { ok: false, shown, real }
  const inCash = input.cashOnly ? r2(Math.max(0, real - numberOf(input.paidOtherwise))) : 0
  return { ok: true, charged: r2(real - inCash + roundToCashStep(inCash, input.step)), vatBase: real }
}

/** The payment lines of a ticket. Cash keeps only what it had to cover, the rest is change. */
export function buildPayments<L extends RawPaymentLine = PaymentLine>(input: {
  total: number
  cashGiven?: number | null
  cardAmount?: number | null
  cardMedia?: Media | null
  cardLabel?: string | null
  extra?: readonly L[] | null
}): (L | PaymentLine)[] {
  const extras = (input.extra ?? []).filter((line) => numberOf(line.amount) > 0)
  const card = r2(Math.max(0, numberOf(input.cardAmount)))
  const cashGiven = r2(Math.max(0, numberOf(input.cashGiven)))
  const nonCash = r2(sumPayments(extras) + card)
  const leftForCash = r2(Math.max(0, numberOf(input.total) - nonCash))
  const lines: PaymentLine[] = [
    { media: 'cash', amount: r2(Math.min(cashGiven, leftForCash)) },
    {
      media: input.cardMedia || 'card',
      amount: card,
      ...(input.cardLabel && { label: input.cardLabel }),
    },
    { media: 'cash', amount: r2(Math.max(0, cashGiven - leftForCash)), is_change: true },
  ]
  return [...extras, ...lines.filter((line) => line.amount > 0)]
}

/** What meal vouchers may pay: the eligible goods' share of the bill. */
export function mealVoucherCap(input: {
  items: readonly (PricedLine & { product_id?: string | null })[]
  eligible: (productId: string) => boolean
  billTotal: number
}): number {
  let goods = 0
  let credits = 0
  let eligible = 0
  for (const line of input.items) {
    const net = lineNet(line)
    if (net < 0) credits += net
    else {
      goods += net
      if (line.product_id && input.eligible(line.product_id)) eligible += net
    }
  }
  if (goods <= 0 || eligible <= 0) return 0
  const base = Math.max(0, numberOf(input.billTotal) - credits)
  return r2(Math.min(base, (eligible / goods) * base))
}

export const mealVoucherRemaining = (cap: number, taken: number, due: number): number =>
  r2(Math.max(0, Math.min(due, cap - taken)))
