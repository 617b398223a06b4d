import { messageOf } from '@zoltpos/pos-core/message-of'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { closePeerEndedOrders, endedOrdersFromEvents } from '@zoltpos/pos-services/orders/ended-elsewhere'
import type { PeerEvent, PeerState } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'

/** What other tills told of their tables. */
export interface PeerNews {
  events: PeerEvent[]
  states: PeerState[]
  /** The states are all that the shop has; otherwise what isn't named stays as it was. */
  complete?: true
}

export function takePeerNews(till: Till, news: PeerNews) {
  closeEndedElsewhere(till, news.events)
  till.events.emit('peer:events', news)
}

/** Closes this till's copies of orders that were paid on another one. */
function closeEndedElsewhere(till: Till, events: readonly PeerEvent[]) {
  if (!settingOn(till.settings.get('peer_sync_enabled'))) return
  try {
    const closed = closePeerEndedOrders(till, endedOrdersFromEvents(events))
    if (closed.length === 0) return
    const ids = closed.map(({ order_id }) => order_id).join(', ')
    till.log.info('[peer] addition(s) encaissée(s) sur une autre caisse, close(s) ici :', ids)
  } catch (error) {
    till.log.warn('[peer] clôture des additions encaissées ailleurs :', messageOf(error))
  }
}
