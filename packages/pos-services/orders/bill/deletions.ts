import type { Db, Tx } from '@zoltpos/local-db/store'

// Another till may still have a line that was deleted here. Its copy of the order must not bring it back.

export function tombstoneItem(tx: Tx, orderId: string, lineId: string) {
  tx.prepare('INSERT OR IGNORE INTO order_item_deletions (item_id, order_id) VALUES (?, ?)').run(
    lineId,
    orderId,
  )
}

/** It has to stay after all. */
export const forgetDeletion = (tx: Tx, lineId: string) =>
  void tx.prepare('DELETE FROM order_item_deletions WHERE item_id = ?').run(lineId)

export const deletedItemIds = (db: Db, orderId: string): string[] =>
  db
    .prepare<{ item_id: string }>('SELECT item_id FROM order_item_deletions WHERE order_id = ?')
    .all(orderId)
    .map((row) => row.item_id)

export function purgeOldItemDeletions(tx: Tx) {
  tx.prepare(`DELETE FROM order_item_deletions WHERE deleted_at < datetime('now', '-24 hours')`).run()
}
