import type { PeerEvent, PeerNews } from '@zoltpos/pos-core/events'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { closePeerEndedOrders, endedOrdersFromEvents } from '@zoltpos/pos-services/orders/ended-elsewhere'
import { followTablesElsewhere } from '@zoltpos/pos-services/tables/take-over'
import type { Till } from '@zoltpos/till/till'

export function takePeerNews(till: Till, news: PeerNews) {
  if (settingOn(till.settings.get('peer_sync_enabled'))) {
    closeEndedElsewhere(till, news.events)
    followTablesElsewhere(till, news)
  }
  till.events.emit('peer:events', news)
}

/** Closes this till's copies of orders that were paid on another one. */
function closeEndedElsewhere(till: Till, events: readonly PeerEvent[]) {
  try {
    const closed = closePeerEndedOrders(till, endedOrdersFromEvents(events))
    if (closed.length === 0) return
    const ids = closed.map(({ order_id }) => order_id).join(', ')
    till.log.info('[peer] addition(s) encaissée(s) sur une autre caisse, close(s) ici :', ids)
  } catch (error) {
    till.log.warn('[peer] clôture des additions encaissées ailleurs :', messageOf(error))
  }
}
