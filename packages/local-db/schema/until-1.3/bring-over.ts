import type { Tx } from '../../store'
import { carryOverSigned } from './signed-tables'

/**
 * Until 1.3: what a till of 1.1 or 1.2.0 has stored in another form. At every start, for a shop may go back one release and forward
 * again; where nothing is left in that form, nothing changes.
 */
export function bringOver(tx: Tx) {
  returnToRedeemer(tx)
  nameKeptPull(tx)
  for (const sql of FORMS) tx.prepare(sql).run()
  carryOverSigned(tx)
}

const FORMS = [
  'UPDATE receipt_taken SET order_id = (SELECT order_id FROM receipts WHERE id = receipt_id) WHERE order_id IS NULL',
  // Nobody takes anything else any more.
  `DELETE FROM catalog_outbox WHERE kind NOT IN ('category', 'category_delete', 'product', 'product_delete')`,
  // How far an Italian printer came with a document wasn't noted: it may be out.
  `UPDATE errands SET trail = json_set(trail, '$.phase', 'closing')
   WHERE trail ->> '$.docCents' IS NOT NULL AND trail ->> '$.phase' IS NULL`,
  // In 1.2.0, an article below zero held up its bill, as if it had been rung up as a return.
  `UPDATE order_items SET bottles = 'returned'
   WHERE order_id IN (SELECT id FROM orders WHERE status IN ('open', 'in-progress', 'ready'))
     AND unit_price < 0 AND bottles IS NULL AND product_id IN (SELECT id FROM products WHERE price < 0)`,
  // 1.2 didn't note how far its last Z had counted: whoever went back to before the update counted that day again.
  `INSERT OR IGNORE INTO settings (key, value)
   SELECT 'z.closed_until', datetime(created_at, '+1 second') FROM receipts
   WHERE closed_z_at = (SELECT MAX(closed_z_at) FROM receipts) ORDER BY datetime(created_at) DESC LIMIT 1`,
]

/** Of a pull that was cut while it was written, nobody noted the question. */
function nameKeptPull(tx: Tx) {
  if (!tx.prepare('SELECT 1 FROM pull_parts WHERE question IS NULL').get()) return
  const { lastInsertRowid } = tx.prepare('INSERT INTO questions DEFAULT VALUES').run()
  tx.prepare('UPDATE pull_parts SET question = ? WHERE question IS NULL').run(lastInsertRowid)
}

const REDEEMED = "kind = 'points' AND points > 0"

/** A sale was given to somebody else with the points on it: it is for one who redeemed some of them. */
export const returnToRedeemer = (tx: Tx) =>
  tx
    .prepare(
      `UPDATE orders SET customer_id = (SELECT owner FROM order_credits WHERE order_id = orders.id AND ${REDEEMED})
       WHERE status IN ('open', 'in-progress', 'ready')
         AND EXISTS (SELECT 1 FROM order_credits WHERE order_id = orders.id AND ${REDEEMED})
         AND NOT EXISTS (
           SELECT 1 FROM order_credits WHERE order_id = orders.id AND ${REDEEMED} AND owner = customer_id)`,
    )
    .run()

/**
 * Once, when orders get their mode: which of the open ones somebody has begun in training, only the journal of the Belgian
 * module can still tell.
 */
export const markPractised = (tx: Tx) =>
  tx
    .prepare(
      `UPDATE orders SET training = 1 WHERE status IN ('open', 'in-progress', 'ready')
         AND (SELECT training FROM fdm_events WHERE order_id = orders.id ORDER BY rowid LIMIT 1) = 1`,
    )
    .run()

/** Once, when the till begins to note it: to 1.2.2, the back office had heard of nothing that it hadn't confirmed. */
export const markUntoldPoints = (tx: Tx) =>
  tx
    .prepare(
      `INSERT INTO points_unsent (id) SELECT id FROM loyalty_outbox UNION SELECT id FROM receipts
       WHERE loyalty_customer_id IS NOT NULL AND cloud_status IN ('pending', 'failed')`,
    )
    .run()
