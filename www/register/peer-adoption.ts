import { parseServerTimestamp } from '../format/time'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiAlert } from '../state/dialogs'
import { buildAdoptPeerPayload, type PeerTable, usePeerTablesStore } from '../state/peer-tables'
import { useCartStore } from './cart/cart'
import { closeDialog, dialogData } from './dialogs/open'
import { finishSale } from './leaving'
import { readOrder } from './order'
import { sale } from './sale'
import { usePosScreenStore } from './screen'

const changedAt = ({ at }: PeerTable) => (at && parseServerTimestamp(at).getTime()) || 0

/** Follows what other tills do to the order on screen, until the answered function is called. */
export function followOtherTills(): () => void {
  let adoptedAt = 0
  return usePeerTablesStore.subscribe((peers, before) => {
    const { orderId, tableId } = useCartStore.getState()
    if (!orderId) return
    if (peers.endedOrders.includes(orderId) && !before.endedOrders.includes(orderId)) return leaveEnded()

    const peer = tableId ? peers.tables.get(tableId) : undefined
    if (!tableId || !peer?.occupied || peer.order_id !== orderId) return
    const at = changedAt(peer)
    if (at <= adoptedAt || at <= sale.lastLocalEdit) return
    adoptedAt = at
    readOrder(async () => {
      // The cashier may have changed the order while this waited for its turn.
      if (at > sale.lastLocalEdit) await api.adoptPeerOrder(buildAdoptPeerPayload(peer, tableId))
    }).catch((error) => console.error('[pos] adozione conto da altra cassa:', error))
  })
}

function leaveEnded() {
  // It ended here, and the other tills only say so too.
  if (usePosScreenStore.getState().closingTicket || dialogData('receipt')) return
  closeDialog('payment')
  closeDialog('split')
  finishSale()
  void uiAlert(translator.t('tables.paid_elsewhere'))
}
