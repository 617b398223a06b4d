import type { PeerEvent, PeerNews } from '@zoltpos/pos-core/events'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { endCopies } from '@zoltpos/pos-services/orders/peers/end-copies'
import { followTablesElsewhere } from '@zoltpos/pos-services/tables/take-over'
import type { Till } from '@zoltpos/till/till'

export function takePeerNews(till: Till, news: PeerNews) {
  const isShared = settingOn(till.settings.get('peer_sync_enabled'))
  const { cancelled, moneyLeft } = isShared ? endElsewhere(till, news.events) : NOTHING_ENDED
  if (isShared) followTablesElsewhere(till, news)
  till.events.emit('peer:events', {
    ...news,
    ...(cancelled.length && { cancelled }),
    ...(moneyLeft > 0 && { moneyLeft }),
  })
}

const NOTHING_ENDED = { cancelled: [], moneyLeft: 0 }

/** Ends this till's copies of orders that are over on another one. */
function endElsewhere(till: Till, events: readonly PeerEvent[]): { cancelled: string[]; moneyLeft: number } {
  try {
    const ended = endCopies(till, events)
    const idsOf = (wanted: string) =>
      ended.flatMap(({ order_id, status }) => (status === wanted ? order_id : []))
    const paid = idsOf('closed')
    if (paid.length > 0)
      till.log.info('[peer] addition(s) encaissée(s) sur une autre caisse, close(s) ici :', paid.join(', '))
    const moneyLeft = r2(ended.reduce((sum, { left }) => sum + left, 0))
    return { cancelled: idsOf('cancelled'), moneyLeft }
  } catch (error) {
    till.log.warn('[peer] clôture des additions encaissées ailleurs :', messageOf(error))
    return NOTHING_ENDED
  }
}
