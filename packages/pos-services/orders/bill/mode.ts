import { isTraining } from '@zoltpos/fiscal-engine/devices'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { Order } from './order'

// An order is served in the mode in which it was begun: a practice ticket is never paid for real, a guest's bill never
// changed in training.

export type OtherMode = 'order_is_real' | 'order_is_training'

/** Null when the order was begun in the present mode, or by nobody yet. Guests who order from outside don't practise. */
export function otherMode(db: Db, order: Order, practises = isTraining(db)): OtherMode | null {
  if ((order.training === 1) === practises || !isBegun(db, order)) return null
  return order.training ? 'order_is_training' : 'order_is_real'
}

/** A dish that was taken off again may still be known to the fiscal module. */
const isBegun = (db: Db, { id, origin_device, prepaid_lines, paid_amount }: Order): boolean =>
  Boolean(origin_device || prepaid_lines || paid_amount) ||
  db
    .prepare(
      `SELECT 1 FROM order_items WHERE order_id = ? UNION ALL
       SELECT 1 FROM fdm_order_lines WHERE order_id = ? LIMIT 1`,
    )
    .get(id, id) !== undefined

/** An empty ticket waits on the screen while somebody switches to training or back: whoever begins it gives it his mode. */
export function beginInMode(tx: Tx, { id, training }: Order, practises = isTraining(tx)) {
  if ((training === 1) === practises) return
  // A discount of the other mode isn't his.
  tx.prepare('UPDATE orders SET training = ?, discount_type = NULL, discount_value = 0 WHERE id = ?').run(
    practises ? 1 : 0,
    id,
  )
}

export const modeError = (mode: OtherMode) =>
  mode === 'order_is_real'
    ? new FdmError('Commande réelle : quittez le mode formation.', { code: 'FDM_ORDER_IS_REAL' })
    : new FdmError('Commande de formation : passez en mode formation.', { code: 'FDM_ORDER_IS_TRAINING' })

/** For callers that answer as when the fiscal module refuses. */
export function modeRefusal(db: Db, order: Order | undefined): Omit<FiscalFailure, 'reason'> | null {
  const mode = order && otherMode(db, order)
  return mode ? fdmFailure(modeError(mode)) : null
}
