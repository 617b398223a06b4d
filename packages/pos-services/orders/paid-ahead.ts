/*
 * Keeps the lines of an order in step with refunds of what was paid on it. takeRefundedOff lowers
 * or deletes the refunded lines, and putRefundedOn reverses that from the refund's own receipt
 * when the refund is undone. Both work inside the caller's transaction and carry variant stock and
 * discounts along with each quantity. They finish with the order's total and its inventory, which
 * have to see the changed lines.
 */
import { chosenQty } from '@zoltpos/bill/settled'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { numberOf } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { DUST, inQty } from '@zoltpos/pos-core/settled'
import { isCalledFor } from '@zoltpos/pos-core/whose-order'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import type { Till } from '@zoltpos/till/till'
import { keepForCooks } from '../kitchen/cooks'
import { forgetDeletion, tombstoneItem } from './bill/deletions'
import { insertOrderLine } from './bill/insert-line'
import { type Order, type OrderLine, orderById } from './bill/order'
import { recalcOrderTotal } from './bill/order-total'
import { followLineQty, moveVariantStock, type RefundedLine, settleOrderInventory } from './bill/stock'
import { creditNotesOn, payLess } from './money/credit-notes'
import { leftOfOrder } from './money/due'

/** Somebody is still to fetch what he has paid. Of dishes that guests share, the others may owe their part. */
export const isPaidAhead = (db: Db, order: Order, now: number, isShared: boolean): boolean =>
  !hasEnded(order.status) && isCalledFor(order) && (!isShared || leftOfOrder(db, order.id, now).isCovered)

/** Thirds of a dish, too. */
const toMillionths = (qty: number) => Math.round(qty * 1e6) / 1e6

function writeQty(
  tx: Tx,
  line: OrderLine,
  qty: number,
  { discount_value }: Pick<OrderLine, 'discount_value'>,
) {
  // followLineQty gets the line as it was before the update next to the new quantity, so it has
  // both amounts to go by.
  const { id, variant_id } = line
  tx.prepare('UPDATE order_items SET qty = ?, discount_value = ? WHERE id = ?').run(qty, discount_value, id)
  if (variant_id) followLineQty(tx, { ...line, variant_id }, qty)
}

/** What went back to its guest is neither cooked nor paid when he comes for the rest. */
export function takeRefundedOff(
  till: Till,
  tx: Tx,
  orderId: string,
  /** Order line id → quantity. */
  back: Readonly<Record<string, number>>,
  /** Of its credit notes → euros that they get back. */
  credited: Readonly<Record<string, number>>,
) {
  const lines = tx
    .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ?')
    .all(orderId)
    .filter(({ id }) => back[id])
  // Comes before the loop, while the refunded lines still stand with their old quantities.
  if (lines.some(({ status }) => status !== 'pending')) keepForCooks(till, tx, orderId)
  for (const line of lines) {
    const { id, variant_id } = line
    // Of 3 with 1 back, 2 stay and the line is updated; with 3 back it is deleted. A rest no
    // larger than DUST counts as nothing, so rounded shares of a dish leave no sliver on the bill.
    const left = toMillionths(line.qty - back[id]!)
    if (left > DUST) {
      writeQty(tx, line, left, inQty(line, left))
      continue
    }
    tx.prepare('DELETE FROM order_items WHERE id = ?').run(id)
    // Nobody makes an add-on without its dish.
    tx.prepare(`UPDATE order_items SET status = 'served' WHERE order_id = ? AND parent_item_id = ?`).run(
      orderId,
      id,
    )
    // Moves back what the line itself recorded as taken, not its quantity.
    moveVariantStock(tx, variant_id, line.variant_stock_taken)
    tombstoneItem(tx, orderId, id)
  }
  for (const note of creditNotesOn(tx, orderId)) if (credited[note.id]) payLess(tx, note, credited[note.id]!)
  recalcOrderTotal(tx, orderId)
  settleOrderInventory(tx, orderById(tx, orderId)!)
}

/** The refund was a mistake: its guest has paid for what came off, and gets it. */
export function putRefundedOn(tx: Tx, refund: Pick<ReceiptRow, 'id' | 'order_id' | 'split_lines'>) {
  const { id: refundId, order_id: orderId } = refund
  const lines = storedList<RefundedLine>(refund.split_lines)
  // What comes back is what the refund took off the order's lines; a refunded line without such a
  // quantity is dropped by the filter below.
  const off = chosenQty(lines.map(({ order_item_id, taken_off }) => ({ order_item_id, qty: taken_off })))
  const sold = linesSold<OrderLine>(tx, refundId, orderId).filter(({ id }) => off[id])
  if (!sold.length) return
  for (const line of sold) {
    const { id, variant_id } = line
    const left = tx.prepare<OrderLine>('SELECT * FROM order_items WHERE id = ?').get(id)
    // A line cut from 3 to 2 gets 2 + 1 = 3. A deleted one starts from 0, so 2 taken off come back
    // as 2.
    const qty = toMillionths(numberOf(left?.qty) + off[id]!)
    // Worked out from the line as sold, since the discount left on the order was already changed
    // with its quantity.
    const { discount_value } = inQty(line, qty)
    if (left) {
      writeQty(tx, left, qty, { discount_value })
      continue
    }
    forgetDeletion(tx, id)
    // Mirrors the deletion above: the stock moves by −qty, and variant_stock_taken keeps the same
    // qty so that another refund can move it back.
    moveVariantStock(tx, variant_id, -qty)
    insertOrderLine(tx, {
      ...line,
      qty,
      discount_value,
      status: 'pending',
      sent_at: null,
      variant_stock_taken: variant_id ? qty : 0,
    })
  }
  recalcOrderTotal(tx, orderId)
  settleOrderInventory(tx, orderById(tx, orderId)!)
}
