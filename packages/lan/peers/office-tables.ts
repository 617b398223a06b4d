import { changesInvalidate } from '@zoltpos/cloud-sync/line/changes'
import type { PeerNews } from '@zoltpos/pos-core/events'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { noteTablesElsewhere, orderElsewhere, tablesElsewhere } from '@zoltpos/pos-services/tables/elsewhere'
import type { Till } from '@zoltpos/till/till'
import { pollPeerEvents } from './cloud-events'

// The back office is only asked when something has changed there; these moments don't wait for that.

function askNow(till: Till) {
  changesInvalidate(till, 'peers')
  pollPeerEvents(till).catch((error) => till.log.warn('[peer]', messageOf(error)))
}

/** A till that isn't heard any more may only sleep, with guests at its tables. */
export function askForSilent(till: Till, tableIds: readonly string[]) {
  const free = tableIds.map((entity_id) => ({ entity_type: 'table', entity_id, payload: null }))
  noteTablesElsewhere(till, { events: [], states: free, silent: true })
  const states = free.map((state) => {
    const order = orderElsewhere(till, state.entity_id)
    return { ...state, payload: order && { occupied: true, ...order } }
  })
  till.events.emit('peer:events', { events: [], states, silent: true })
  askNow(till)
}

/** A page that has just opened would show every table free until the others are heard again. */
export function tablesForPage(till: Till): PeerNews[] {
  askNow(till)
  return tablesElsewhere(till)
}
