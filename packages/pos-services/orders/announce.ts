/*
 * Sends the other tills what stands on one table, as an event that reports the change and a state
 * that holds the order, or null for a free table. Both are built from the database at the moment
 * of the call, so a change has to be written before it is announced.
 */
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { PeerState } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { deletedItemIds } from './deletions'
import { activeOrderOf } from './order'
import { peerOrderSnapshot } from './peer-snapshot'

export interface EndedOrder {
  order_id: string
  status: 'closed'
}

const peerSyncOn = ({ settings }: Pick<Till, 'settings'>) => settingOn(settings.get('peer_sync_enabled'))

/** Tells the other tills how a table stands now. Nobody waits for it, and it never fails its caller. */
export function bcastTable(till: Till, tableId: string | null | undefined, ended?: EndedOrder) {
  if (!tableId || !peerSyncOn(till)) return
  try {
    const { table_name, by, payload } = tableState(till, tableId)
    const event = {
      event_type: 'table.changed',
      payload: {
        table_id: tableId,
        occupied: payload !== null,
        by,
        table_name,
        ...(ended && { ended_order_id: ended.order_id, ended_status: ended.status }),
      },
    }
    const state: PeerState = { entity_type: 'table', entity_id: tableId, payload }
    // Without an await, the `try` sees only what is thrown before there is a promise; a later
    // rejection needs its own handler, or it would go unhandled.
    till.peers.broadcast([event], [state]).catch(() => {})
  } catch (error) {
    till.log.warn('[peer] table not announced:', error)
  }
}

export function bcastTableForOrder(till: Till, orderId: string) {
  const order = till.db
    .prepare<{ table_id: string | null }>('SELECT table_id FROM orders WHERE id = ?')
    .get(orderId)
  // An unknown order gives undefined here and one without a table null; both end at the first
  // check of `bcastTable`.
  bcastTable(till, order?.table_id)
}

function tableState({ db, settings, clock }: Till, tableId: string) {
  const by = settings.text('register_name') || 'Caisse'
  const table = db.prepare<{ name: string }>('SELECT name FROM tables WHERE id = ?').get(tableId)
  const table_name = table?.name || tableId
  // An order that has ended isn't found here, so its table goes out as free unless another order
  // is still active on it.
  const order = activeOrderOf(db, tableId)
  const payload = order
    ? {
        occupied: true,
        order_id: order.id,
        status: order.status,
        total: order.total,
        guests: order.guests,
        table_name,
        by,
        at: isoStamp(clock.now()),
        ...peerOrderSnapshot(db, order.id),
        deleted_ids: deletedItemIds(db, order.id),
      }
    : null
  return { table_name, by, payload }
}
