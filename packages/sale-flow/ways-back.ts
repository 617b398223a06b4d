import type { Db } from '@zoltpos/local-db/store'
import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { normalizeMedia, PAYMENT_MEDIA, type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import type { RefundLine } from '@zoltpos/pos-core/refund-quantities'
import type { RefundedLine } from '@zoltpos/pos-services/orders/bill/stock'
import { paidByGiftCards, paidByNote } from '@zoltpos/pos-services/orders/money/back-to-cards-and-notes'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import { paymentsKept } from '@zoltpos/receipt/payments-kept'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { asCharged, itemsOfSale, type SoldItem } from './items-of-sale'
import { linesGivenBack } from './refund-stock'

// Money goes back the way it came: first what the sale took over the counter, then what others have paid for it.

export interface PreparedRefund {
  ok: true
  source: ReceiptRow
  /** What comes back, and, with a minus, what credit notes had paid for it. */
  lines: RefundLine<SoldItem>[]
  total: number
  /** How the total goes back. */
  payments: PaymentLine[]
}

/** Until 1.3: what 1.2.0 was about to give back when it was replaced names no payments. */
export const paymentsOf = (
  { payments, total }: Omit<PreparedRefund, 'payments'> & { payments?: PaymentLine[] },
  method: string | undefined,
): PaymentLine[] => payments ?? [{ media: moneyBy(method), amount: total }]

const moneyBy = (method: string | undefined) => (method && method !== 'cash' ? 'card' : 'cash')

/** Every way in which its customer gets something back. */
export const waysBack = ({ lines, payments }: Pick<PreparedRefund, 'lines' | 'payments'>) => [
  ...payments.map(({ media, label = null, amount }) => ({ media, label, amount })),
  ...lines
    .filter(({ src }) => isCreditNote(src))
    .map(({ src, qty, unitEff }) => ({
      media: 'avoir' as const,
      label: src.product_name,
      amount: r2(-qty * unitEff),
    })),
]

export interface TooMuch {
  ok: false
  reason: 'exceeds_original'
  message: string
}

/** What refunds of a receipt already gave back, in euros. */
export const refundedTotal = (db: Db, receiptId: string): number =>
  Math.abs(
    numberOf(
      db
        .prepare<{ total: number | null }>(
          'SELECT SUM(total) AS total FROM receipts WHERE refund_of = ? AND voided = 0',
        )
        .get(receiptId)?.total,
    ),
  )

const worthOf = (lines: readonly RefundLine<SoldItem>[]) =>
  lines.reduce((sum, { qty, unitEff }) => sum + r2(qty * unitEff), 0)

/** `method`: how money goes back, cash or over the card terminal. */
export function withMoney(
  db: Db,
  source: ReceiptRow,
  lines: PreparedRefund['lines'],
  method: string | undefined,
): PreparedRefund | TooMuch {
  const already = refundedTotal(db, source.id)
  const books = {
    sold: asCharged(source, itemsOfSale(db, source)),
    before: linesGivenBack(db, source.id),
  }
  const notes = notesLeft(db, source, books)
  const bottles = bottlesKept(books, lines)
  const left = r2(source.total - already + bottles + notes.lost)
  const others = paidByOthers(db, source, left)
  const money = left - sumPayments(others)
  let missing = r2(worthOf(lines))
  const take = (most: number) => {
    const taken = r2(Math.max(0, Math.min(missing, most)))
    missing = r2(missing - taken)
    return taken
  }
  const ways: PaymentLine[] = [{ media: moneyBy(method), amount: money }, ...others]
  const payments = ways
    .map((way) => ({ ...way, amount: take(way.amount) }))
    .filter(({ amount }) => amount > 0)
  const credited = notes.lines
    .map(({ src, amount }) => ({ src, qty: 1, unitEff: -take(amount) }))
    .filter(({ unitEff }) => unitEff < 0)
  if (missing > 0) return { ok: false, reason: 'exceeds_original', message: `già reso ${already.toFixed(2)}` }
  return { ok: true, source, lines: [...lines, ...credited], total: sumPayments(payments), payments }
}

/** What nobody in the shop has had in his hands, as far as the receipt still has it: `euros` in all. */
function paidByOthers(db: Db, source: ReceiptRow, euros: number): PaymentLine[] {
  const back = db
    .prepare<{ media: string; label: string | null; amount: number }>(
      `SELECT p.media, p.label, TOTAL(p.amount) AS amount FROM receipt_payments p JOIN receipts r ON r.id = p.receipt_id
       WHERE r.refund_of = ? AND r.voided = 0 GROUP BY p.media, p.label`,
    )
    .all(source.id)
  const lines = paymentsKept(db, source).filter(({ media }) => PAYMENT_MEDIA[media].backAsPaid)
  const byGiftCards = paidByGiftCards(db, source.id)
  // Somebody may have corrected to a voucher what had gone back in cash.
  let most = Math.max(0, r2(euros - byGiftCards))
  const left = lines.map((line) => {
    const given = back.find(
      ({ media, label }) => normalizeMedia(media) === line.media && label === line.label,
    )
    const amount = Math.min(line.amount, most, Math.max(0, r2(line.amount + (given?.amount ?? 0))))
    most = r2(most - amount)
    // Two vouchers may be of one kind.
    if (given) given.amount = Math.min(0, r2(given.amount + line.amount))
    return { ...line, amount }
  })
  return [...left, { media: 'gift_card', amount: byGiftCards }]
}

interface Books {
  sold: readonly SoldItem[]
  /** By earlier refunds, with a minus. */
  before: readonly RefundedLine[]
}

/** What a credit line was charged again for, or a credit note got back. */
const backFor = ({ before }: Books, { id }: SoldItem) =>
  before.reduce(
    (sum, { order_item_id, qty, unit_price }) => (order_item_id === id ? sum + r2(qty * unit_price) : sum),
    0,
  )

/** Bottles that were handed in have paid, until their customer takes them along again. */
const bottlesKept = (books: Books, lines: PreparedRefund['lines']): number =>
  books.sold
    .filter((line) => lineNet(line) < 0 && !isCreditNote(line))
    .reduce((sum, line) => {
      const now = worthOf(lines.filter(({ src }) => src.id === line.id))
      return sum - lineNet(line) - backFor(books, line) + now
    }, 0)

/** What credit notes have paid of a sale and didn't get back; `lost` is what none can be credited with any more. */
function notesLeft(db: Db, { order_id }: ReceiptRow, books: Books) {
  let lost = 0
  const lines = books.sold.filter(isCreditNote).map((src) => {
    const left = r2(-lineNet(src) - backFor(books, src))
    const amount = isSharedNote(db, order_id, src) ? 0 : Math.min(left, paidByNote(db, { ...src, order_id }))
    lost += left - amount
    return { src, amount }
  })
  return { lines, lost }
}

/**
 * Each till that took a part of a bill knows all that its credit note paid, and could give back the same money twice: only
 * the one that took the last part credits it, the others pay their part out.
 */
function isSharedNote(db: Db, orderId: string, note: SoldItem): boolean {
  if (!isClosedByPeer(db, orderId)) return false
  const own = db
    .prepare<ReceiptRow>('SELECT * FROM receipts WHERE order_id = ? AND voided = 0 AND refund_of IS NULL')
    .all(orderId)
    .flatMap((sale) => asCharged(sale, itemsOfSale(db, sale)))
    .reduce((sum, line) => (line.credit_note === note.credit_note ? sum - lineNet(line) : sum), 0)
  return r2(own) < paidByNote(db, { ...note, order_id: orderId })
}
