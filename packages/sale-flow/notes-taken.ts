import { addOrderGiftHold, type GiftHold, isLineOfNote } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { shareHold } from '@zoltpos/cloud-sync/tenders/shared-notes'
import type { Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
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
export const takeNotes = (tx: Tx, orderId: string, holds: readonly GiftHold[], receipt: Part): GiftHold[] => {
  const lines = creditNotesOn(tx, orderId)
  return holds.flatMap((hold) => {
    const line = lines.find((note) => isLineOfNote(note, hold))
    const { part, rest } = shareHold(tx, hold, line ? paidBy(line, hold, receipt) : hold.amount)
    if (rest) addOrderGiftHold(tx, orderId, rest)
    return part ?? []
  })
}

function paidBy(
  { id, qty }: OrderLine,
  { amount }: GiftHold,
  { split_lines, settled, before }: Part,
): number {
  const open = qty - numberOf(before.qty[id])
  const part = numberOf(settled.qty[id])
  if (part > open - DUST) return amount
  // As the paper says it.
  const told = (split_lines ?? []).filter((line) => line.order_item_id === id)
  return told.length
    ? r2(told.reduce((sum, line) => sum - line.qty * line.unit_price, 0))
    : r2((amount * part) / open)
}
