import { addOrderGiftHold, type GiftHold, isLineOfNote } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { shareHold } from '@zoltpos/cloud-sync/tenders/shared-notes'
import type { Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { DUST, type Settled } from '@zoltpos/pos-core/settled'
import type { OrderLine } from '@zoltpos/pos-services/orders/bill/order'
import { creditNotesOn } from '@zoltpos/pos-services/orders/money/credit-notes'

interface Part {
  split_lines: readonly SplitLine[] | null
  /** By this receipt, */
  settled: Settled
  /** and by earlier ones. */
  before: Settled
}

/** What the credit notes of a bill pay on this receipt; what they pay for the next guests waits on the order. */
export function takeNotes(tx: Tx, orderId: string, holds: readonly GiftHold[], receipt: Part): GiftHold[] {
  const lines = creditNotesOn(tx, orderId)
  // One that was scanned again has several lines and holds.
  const missing = new Map(
    holds.map((hold) => [
      hold.code,
      paidBy(
        lines.filter((line) => isLineOfNote(line, hold)),
        sumPayments(holds.filter(({ code }) => code === hold.code)),
        receipt,
      ),
    ]),
  )
  return holds.flatMap((hold) => {
    const euros = missing.get(hold.code)!
    missing.set(hold.code, r2(euros - hold.amount))
    const { part, rest } = shareHold(tx, hold, euros)
    if (rest) addOrderGiftHold(tx, orderId, rest)
    return part ?? []
  })
}

function paidBy(
  lines: readonly OrderLine[],
  reserved: number,
  { split_lines, settled, before }: Part,
): number {
  const open = lines.reduce((sum, { id, qty }) => sum + qty - numberOf(before.qty[id]), 0)
  const part = lines.reduce((sum, { id }) => sum + numberOf(settled.qty[id]), 0)
  if (part > open - DUST) return reserved
  // As the paper says it.
  const told = (split_lines ?? []).filter((line) => lines.some(({ id }) => id === line.order_item_id))
  return told.length
    ? r2(told.reduce((sum, line) => sum - line.qty * line.unit_price, 0))
    : r2((reserved * part) / open)
}
