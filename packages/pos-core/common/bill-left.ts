import { type Bill, lineGross, lineNet } from './bill'
import { owedForBottles } from './cart-lines'
import { r2, roundToCashStep } from './money'
import { hasSold, oddCents, openPartOf, type Settled, sumOfAmounts } from './settled'

/** What receipts have left of a bill. */
export interface BillLeft {
  /** A receipt has sold something of it, perhaps for nothing: points may have paid for the first goods. */
  isBegun: boolean
  /** To pay. */
  due: number
  /** What the customer gets for bottles, beyond the goods. */
  owed: number
  /** Nothing is left to pay, and all goods are on receipts: what else covers them waits for a receipt of nothing. */
  isCovered: boolean
}

export type BilledLine = Parameters<typeof owedForBottles>[0][number] & { id: string }

interface Figures extends Pick<Bill, 'orderDiscount' | 'net' | 'prepaid' | 'total' | 'paid'> {
  /** What promotions take off, also where bottles leave less than that. */
  promotion: number
}

export function leftOf(
  lines: readonly BilledLine[],
  settled: Settled,
  { orderDiscount, promotion, prepaid, total, paid, ...bill }: Figures,
  smallestCoin: number,
): BillLeft {
  const isPayable = (euros: number) => roundToCashStep(Math.max(0, r2(euros)), smallestCoin) > 0
  const open = openPartOf(lines, settled)
  const nets = open.map(lineNet)
  const isBegun = paid > 0 || hasSold(settled)

  const net = r2(bill.net - paid)
  const rest = Math.max(0, Math.min(net, r2(total - paid)))
  // As long as goods are open, their guest pays the odd cents.
  const mayLack = nets.every((net) => r2(net) === 0) ? oddCents(settled) : 0
  const due = isBegun && !isPayable(rest - mayLack) ? 0 : rest

  // A promotion lowers the goods, not the money for the bottles beside them.
  const owed = owedForBottles(open, net)

  const goods = nets.reduce((sum, net) => sum + Math.max(0, net), 0)
  const takenOff = r2(orderDiscount + promotion + prepaid - sumOfAmounts(settled.promos ?? {}))
  const isOnHouse = open.some((line, at) => r2(nets[at]!) === 0 && isPayable(lineGross(line)))
  // Without a credit, what receipts took for a dish that was taken off since pays for the others.
  const isUnsold = isOnHouse || (isPayable(goods) && (takenOff > 0 || nets.some((net) => net < 0)))
  return { isBegun, due, owed: isPayable(owed) ? owed : 0, isCovered: due === 0 && !isUnsold }
}
