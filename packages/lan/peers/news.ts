import type { PeerEvent, PeerNews } from '@zoltpos/pos-core/events'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { forgetResumed } from '@zoltpos/pos-services/orders/parked'
import { endCopies } from '@zoltpos/pos-services/orders/peers/end-copies'
import { followTablesElsewhere } from '@zoltpos/pos-services/tables/take-over'
import type { Till } from '@zoltpos/till/till'

export function takePeerNews(till: Till, news: PeerNews) {
  const isShared = settingOn(till.settings.get('peer_sync_enabled'))
  forgetResumed(till, news.events)
  const ended = isShared ? endElsewhere(till, news.events) : {}
  if (isShared) followTablesElsewhere(till, news)
  till.events.emit('peer:events', { ...news, ...ended })
}

/** Ends this till's copies of orders that are over on another one. */
function endElsewhere(till: Till, events: readonly PeerEvent[]): Partial<PeerNews> {
  try {
    const ended = endCopies(till, events)
    const idsOf = (wanted: string) =>
      ended.flatMap(({ order_id, status }) => (status === wanted ? order_id : []))
    const [paid, cancelled] = [idsOf('closed'), idsOf('cancelled')]
    if (paid.length > 0)
      till.log.info('[peer] addition(s) encaissée(s) sur une autre caisse, close(s) ici :', paid.join(', '))
    const paidTwice = ended.filter(({ left }) => left > 0)
    return {
      ...(cancelled.length && { cancelled }),
      ...(paidTwice.length && {
        moneyLeft: r2(paidTwice.reduce((sum, { left }) => sum + left, 0)),
        moneyLeftAt: paidTwice.map((order) => tableOf(till, order)).join(', '),
      }),
    }
  } catch (error) {
    till.log.warn('[peer] clôture des additions encaissées ailleurs :', messageOf(error))
    return {}
  }
}

/** An order without a table has the number that the register shows. */
const tableOf = ({ db }: Till, { table_id, order_id }: { table_id: string | null; order_id: string }) =>
  db.prepare<{ name: string }>('SELECT name FROM tables WHERE id = ?').get(table_id)?.name ??
  `#${order_id.slice(-6)}`
