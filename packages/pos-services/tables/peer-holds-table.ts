/*
 * Tells deleteTable whether a table is in use somewhere else. The other tills are asked first, all
 * at the same time, and the states in the cloud only when none of them said yes.
 */
import { peerStates } from '@zoltpos/cloud-sync/shop/peer-states'
import { fieldsOf, recordsOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

/** Whether another till of the shop shows the table occupied. A till that doesn't answer counts as not. */
export async function peerHoldsTable(till: Till, tableId: string): Promise<boolean> {
  const asked = await Promise.all(till.peers.list().map(({ url }) => tillHoldsTable(till, url, tableId)))
  return asked.includes(true) || cloudHoldsTable(till, tableId)
}

async function tillHoldsTable({ peers }: Till, url: string, tableId: string): Promise<boolean> {
  // Since the tills are asked side by side, three silent ones cost about 1.5 seconds together, not
  // 4.5.
  const state = await peers.ask(`${url}/peer/state`, { timeoutMs: 1500 })
  return (recordsOf(state?.tables) ?? []).some((table) => table.id === tableId)
}

async function cloudHoldsTable(till: Till, tableId: string): Promise<boolean> {
  // Without a cloud token there is nobody to ask: null becomes an empty list below, and the table
  // counts as free.
  const states = till.cloud.token() ? await peerStates(till, 3000) : null
  return (states ?? []).some(
    ({ entity_type, entity_id, payload }) =>
      entity_type === 'table' && entity_id === tableId && fieldsOf(payload).occupied === true,
  )
}
