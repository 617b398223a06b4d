import { storedJson } from '@zoltpos/local-db/stored-json'
import { lineGross, lineNet, type PricedLine } from '@zoltpos/pos-core/bill'
import { numberOf, r2, roundToCashStep } from '@zoltpos/pos-core/money'
import {
  KEPT,
  NOTHING_SETTLED,
  openPartOf,
  type Settled,
  settledFrom,
  shareOf,
  sumOfAmounts,
} from '@zoltpos/pos-core/settled'
import type { OrderBill } from './totals'

type Line = PricedLine & { id: string }

const wholeOf = (lines: readonly Line[]): Settled => ({
  qty: Object.fromEntries(lines.map(({ id, qty }) => [id, numberOf(qty)])),
})

/** What receipts have settled of an order. Only the sum is known in the books of 1.1 and, until 1.3, of its tills. */
export function settledOf(
  order: { settled: string | null; paid_amount?: number | null; total: number } | undefined,
  lines: readonly Line[],
): Settled {
  const known = settledFrom(storedJson(order?.settled))
  if (known || !order) return known ?? NOTHING_SETTLED
  const paid = numberOf(order.paid_amount)
  return paid > 0 ? shareOf(wholeOf(lines), Math.min(1, paid / (order.total || paid))) : NOTHING_SETTLED
}

/** Order line id → quantity, of the lines of a split bill. */
export function chosenQty(lines: readonly ({ order_item_id?: unknown; qty?: unknown } | null)[]) {
  const chosen = new Map<string, number>()
  for (const line of lines) {
    const id = line?.order_item_id
    if (typeof id === 'string' && id) chosen.set(id, (chosen.get(id) ?? 0) + numberOf(line?.qty))
  }
  return Object.fromEntries(chosen)
}

/** As it stood before the receipt. */
interface BillToPay extends Pick<OrderBill, 'settled' | 'total' | 'paid'> {
  lines: readonly Line[]
  promotions: Pick<OrderBill['promotions'], 'promos'>
}

interface Part {
  total: number
  /** Of chosen lines. */
  chosen: Readonly<Record<string, number>> | null
  /** The smallest coin. */
  coin: number
}

/** What a receipt settles of a bill: all that is left, what its guest chose, or as much of each line as it pays. */
export function settledBy(bill: BillToPay, { total, chosen, coin }: Part): Settled {
  const open = openPartOf(bill.lines, bill.settled)
  const due = r2(bill.total - bill.paid)
  const left = Math.max(0, r2(due - total))
  // A receipt of nothing pays a bill below the smallest coin.
  const isAll = roundToCashStep(left, coin) === 0 && !(chosen && leavesGoods(open, chosen))
  const { promos: before = {} } = bill.settled
  const { [KEPT]: _, ...on } = bill.promotions.promos
  const promos = Object.fromEntries(
    Object.entries(on).map(([id, euros]) => [id, euros - numberOf(before[id])]),
  )
  promos[KEPT] = sumOfAmounts(bill.promotions.promos) - sumOfAmounts(before) - sumOfAmounts(promos)
  const rest = { ...wholeOf(open), promos }
  if (isAll) return rest
  return chosen ? { ...shareOf(rest, worthOf(open, chosen)), qty: chosen } : shareOf(rest, total / due)
}

/** A credit or a discount may cover what others had: that is on no receipt yet. */
const leavesGoods = (open: readonly Line[], chosen: Readonly<Record<string, number>>) =>
  open.some((line) => lineGross(line) > 0 && numberOf(line.qty) - numberOf(chosen[line.id]) > 0.001)

/** The chosen goods' part in all that are open. */
function worthOf(open: readonly Line[], chosen: Readonly<Record<string, number>>): number {
  const worth = (part: (line: Line) => number) =>
    open.reduce((sum, line) => sum + Math.max(0, lineNet(line)) * part(line), 0)
  return (
    worth(({ id, qty }) => Math.min(1, numberOf(chosen[id]) / (numberOf(qty) || 1))) / (worth(() => 1) || 1)
  )
}
