import type { Bill } from '@zoltpos/pos-core/bill'
import {
  effectiveUnitPrice,
  isSettled,
  linesAt,
  linesTotal,
  perPersonShare,
  type SplitLine,
  splitByAmount,
  splitByItems,
  splitRatioOf,
  takePayments,
} from '@zoltpos/pos-core/bill-split'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { checkChargedTotal } from '@zoltpos/pos-core/payment-step'
import { type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { type Quantities, toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { openLines } from '@zoltpos/pos-core/settled'
import { lineCents, vatBreakdown } from '@zoltpos/pos-core/vat'
import type { CloseRecord } from '../../payment/payable'
import type { CartLine } from '../cart/cart'
import { rowId } from '../cart/stored-line'
import { paymentsOf } from '../closing/sale-request'
import type { OrderMeta } from '../screen'

/** What the cashier has chosen so far. Lines go by their id in the order, which outlives a reload. */
export interface Choice {
  mode: 'equal' | 'items'
  people: number
  /** For the next part. */
  chosen: Quantities
}

/** A part of the bill, as its receipt charges it. */
export interface Part {
  mode: Choice['mode']
  /** Which of the parts it is, from 1. */
  slice: number
  amount: number
  lines: SplitLine[]
  /** What the bill came to when its guest was asked. */
  left: number
  /** Payments that wait for the dishes of others. */
  theirs: readonly PaymentLine[]
}

/** What pays for a part of the payments that wait on its order, and what goes on waiting. */
export function paymentsFor({ amount, theirs }: Part, waiting: readonly PaymentLine[]) {
  const isTheirs = ({ id }: PaymentLine) => theirs.some((line) => line.id === id)
  const { used, left } = takePayments(
    waiting.filter((line) => !isTheirs(line)),
    amount,
  )
  return { used, left: [...left, ...waiting.filter(isTheirs)] }
}

/** How a part is charged: what is paid in cash alone comes in coins that there are. */
export function charge(
  { amount, lines, left }: Part,
  close: CloseRecord | undefined,
  used: PaymentLine[],
  coin: number,
) {
  const extra = [...used, ...(close?.extra ?? [])]
  const checked = checkChargedTotal({
    dueExact: amount,
    shownExact: amount,
    cashOnly: close?.method === 'cash',
    paidOtherwise: sumPayments(extra),
    step: coin,
  })
  const total = checked.ok ? checked.charged : amount
  const split_lines = total === amount ? lines : linesAt(lines, total)
  return {
    total,
    split_lines,
    // The next guest pays what coins left of this part; only the last one's are rounded away, and no tax is on that.
    vat_breakdown: isSettled(left, amount) ? vatBreakdown(lines, amount) : vatBreakdown(split_lines, total),
    payments: close ? paymentsOf(close, total, extra) : extra,
  }
}

/** How the bill stands between the people at the table, and what the next of them pays. */
export function sharesOf(
  { mode, people, chosen }: Choice,
  items: readonly CartLine[],
  { total, paid, due: left }: Pick<Bill, 'total' | 'paid' | 'due'>,
  { settled, split_paid_slices: slices }: Pick<OrderMeta, 'settled' | 'split_paid_slices'>,
  prepaidLines: readonly PaymentLine[],
) {
  const lines = items.map((line) => ({ ...line, id: rowId(line) }))
  const open = openLines(lines, settled)
  const ratio = splitRatioOf(open, left)
  const rows = open.map((line) => ({
    line,
    unit: effectiveUnitPrice(line, ratio),
    left: toThousandths(line.qty),
    chosen: chosen[line.id] ?? 0,
  }))
  // They wait on the order, and the next part takes them first.
  const waiting = takePayments(prepaidLines, left).used
  const prepaid = sumPayments(waiting)
  // A gift card lowers everybody's share; a card that was charged already has paid for one of them.
  const gifts = sumPayments(waiting.filter(({ media, dishes }) => media === 'gift_card' && !dishes))
  const slice = slices + 1
  const share = perPersonShare(r2(total - gifts), people, paid, slices)
  const byAmount = (amount: number): Part => ({
    mode: 'equal',
    slice,
    amount,
    lines: splitByAmount(open, amount, left),
    left,
    theirs: [],
  })
  const byItems = (): Part => {
    const theirs = prepaidLines.filter(
      ({ dishes }) =>
        dishes &&
        rows.some(({ line }) => dishes[line.id]) &&
        rows.every((row) => !(row.chosen && dishes[row.line.id])),
    )
    const paidQty = (id: string) => theirs.reduce((qty, { dishes }) => qty + (dishes?.[id] ?? 0), 0)
    // Nobody has to choose what costs nothing.
    const isAll = rows.every((row) => row.chosen + paidQty(row.line.id) >= row.left || row.unit === 0)
    const parts = splitByItems(open, chosen, ratio, isAll ? r2(left - sumPayments(theirs)) : null)
    return { mode: 'items', slice, amount: linesTotal(parts), lines: parts, left, theirs }
  }
  const cents = lineCents(lines, toCents(total))
  const next = mode === 'equal' ? byAmount(r2(share + gifts)) : byItems()
  return {
    /** All that was ordered, and what the bill charges for it. */
    dishes: lines.map((line, at) => ({ line, amount: cents[at]! / 100 })),
    /** What is open. */
    rows,
    left,
    waiting,
    prepaid,
    share,
    slice,
    // Whoever orders again after the last part is one more.
    people: Math.max(people, slice),
    next,
    /** What its guest has yet to give. */
    asked: r2(next.amount - sumPayments(paymentsFor(next, prepaidLines).used)),
    byAmount,
  }
}
