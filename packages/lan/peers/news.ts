/*
 * Applies what other tills report to this one's orders and tables, then passes it on as a single
 * 'peer:events' event. With `peer_sync_enabled` off, copies aren't ended and tables aren't
 * followed, but the event still goes out.
 */
import type { PeerEvent, PeerNews } from '@zoltpos/pos-core/events'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { forgetResumed } from '@zoltpos/pos-services/orders/parked'
import { endCopies } from '@zoltpos/pos-services/orders/peers/end-copies'
import { moneyLeftNews } from '@zoltpos/pos-services/orders/peers/money-left'
import { followTablesElsewhere } from '@zoltpos/pos-services/tables/take-over'
import type { Till } from '@zoltpos/till/till'

export function takePeerNews(till: Till, news: PeerNews) {
  const isShared = settingOn(till.settings.get('peer_sync_enabled'))
  forgetResumed(till, news.events)
  const ended = isShared ? endElsewhere(till, news.events) : {}
  if (isShared) followTablesElsewhere(till, news)
  // What `endElsewhere` found is spread last, so it wins over fields of the same name in the news.
  till.events.emit('peer:events', { ...news, ...ended })
}

/** Ends this till's copies of orders that are over on another one. */
function endElsewhere(till: Till, events: readonly PeerEvent[]): Partial<PeerNews> {
  // A failure in here is logged and yields no extra fields; the caller still follows the tables
  // and emits the event.
  try {
    const ended = endCopies(till, events)
    const idsOf = (wanted: string) =>
      ended.flatMap(({ order_id, status }) => (status === wanted ? order_id : []))
    const [paid, cancelled] = [idsOf('closed'), idsOf('cancelled')]
    if (paid.length > 0)
      till.log.info('[peer] addition(s) encaissée(s) sur une autre caisse, close(s) ici :', paid.join(', '))
    // With nothing cancelled, the length 0 spreads to nothing, and no empty list is added.
    return { ...(cancelled.length && { cancelled }), ...moneyLeftNews(till, ended) }
  } catch (error) {
    till.log.warn('[peer] clôture des additions encaissées ailleurs :', messageOf(error))
    return {}
  }
}
