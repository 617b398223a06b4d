import type { PeerState } from '@zoltpos/pos-core/events'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { isoStamp } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { activeOrderOf } from '../bill/order'
import { type EndedOrder, toldOnTable } from './ended-order'
import { peerOrderSnapshot } from './snapshot'

const peerSyncOn = ({ settings }: Pick<Till, 'settings'>) => settingOn(settings.get('peer_sync_enabled'))

interface Word {
  missed: boolean
  ended?: EndedOrder
}

/** The last word on each table that the back office hasn't confirmed. */
const words = perTill(() => new Map<string, Word>())

export const untoldTables = (till: Till): ReadonlySet<string> => new Set(words(till).keys())

/** What the back office says of an untold table with an order of this till is older than what the till knows. */
export function isOutdated({ db }: Till, untold: ReadonlySet<string>, state: PeerState): boolean {
  if (state.entity_type !== 'table' || !untold.has(state.entity_id)) return false
  const order = db.prepare('SELECT 1 FROM orders WHERE id = ?').get(textOf(fieldsOf(state.payload).order_id))
  return order !== undefined
}

/** Tells again what was said while the line was down, but for tables that others have `taken` since. */
export function tellMissed(till: Till, taken: ReadonlySet<string>) {
  for (const [tableId, { missed, ended }] of [...words(till)]) {
    if (!missed) continue
    if (taken.has(tableId)) words(till).delete(tableId)
    else bcastTable(till, tableId, ended)
  }
}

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
        ...(ended && toldOnTable(ended)),
      },
    }
    const state: PeerState = { entity_type: 'table', entity_id: tableId, payload }
    // The back office repeats to this till, too, what it was last told.
    if (!payload) till.events.emit('peer:events', { events: [], states: [state] })
    void tell(till, tableId, { missed: false, ended }, () => till.peers.broadcast([event], [state]))
  } catch (error) {
    till.log.warn('[peer] table not announced:', error)
  }
}

async function tell(till: Till, tableId: string, word: Word, send: () => Promise<{ ok: boolean }>) {
  words(till).set(tableId, word)
  const { ok } = await send().catch(() => ({ ok: false }))
  word.missed = !ok
  if (ok && words(till).get(tableId) === word) words(till).delete(tableId)
}

export function bcastTableForOrder(till: Till, orderId: string) {
  const order = till.db
    .prepare<{ table_id: string | null }>('SELECT table_id FROM orders WHERE id = ?')
    .get(orderId)
  bcastTable(till, order?.table_id)
}

function tableState({ db, settings, clock }: Till, tableId: string) {
  const by = settings.text('register_name') || 'Caisse'
  const table = db.prepare<{ name: string }>('SELECT name FROM tables WHERE id = ?').get(tableId)
  const table_name = table?.name || tableId
  const order = activeOrderOf(db, tableId)
  const payload = order
    ? {
        occupied: true,
        order_id: order.id,
        status: order.status,
        total: order.total,
        table_name,
        by,
        at: isoStamp(clock.now()),
        ...peerOrderSnapshot(db, order.id),
      }
    : null
  return { table_name, by, payload }
}
