import { hasEnded } from '@zoltpos/pos-core/order-status'
import { stopTerminal } from '../payment/card-terminal'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { translator } from '../shell/i18n/translator'
import { buildAdoptPeerPayload, usePeerTablesStore } from '../state/peer-tables'
import { uiNews } from '../state/unread'
import { useVoidReasonStore } from '../state/void-reasons'
import { useCartStore } from './cart/cart'
import { writeCart } from './cart/saving'
import { closeDialog, dialogData } from './dialogs/open'
import { finishSale } from './leaving'
import { followSuite, readOrder } from './order'
import { usePosScreenStore } from './screen'

/** Follows what other tills do to the order on screen, until the answered function is called. */
export function followOtherTills(): () => void {
  let taken = ''
  return usePeerTablesStore.subscribe((peers, before) => {
    const { orderId } = useCartStore.getState()
    if (!orderId) return
    if (peers.endedOrders !== before.endedOrders && peers.endedOrders.includes(orderId)) {
      if (!before.endedOrders.includes(orderId)) return leaveEnded()
      // It was taken up again since, and perhaps paid again.
      look().catch((error) => console.error('[pos]', error))
    }
    if (peers.cancelledOrders.includes(orderId)) return leaveEnded('tables.cancelled_elsewhere')

    // They may have moved it to another table.
    const held = [...peers.tables].find(([, { occupied, order_id }]) => occupied && order_id === orderId)
    if (!held) return
    const [tableId, peer] = held
    // The same is told every few seconds.
    const told = JSON.stringify(peer)
    if (told === taken) return
    taken = told
    takeOver(buildAdoptPeerPayload(peer, tableId)).catch((error) =>
      console.error('[pos] adozione conto da altra cassa:', error),
    )
  })
}

const takeOver = (peer: ReturnType<typeof buildAdoptPeerPayload>) =>
  look(async () => {
    await writeCart()
    await api.adoptPeerOrder(peer)
  })

async function look(before?: () => Promise<unknown>) {
  const order = await readOrder(before)
  if (!order) return
  if (hasEnded(order.status)) return leaveEnded()
  followSuite(order)
}

export function leaveEnded(text: TextKey = 'tables.paid_elsewhere') {
  // It ended here, and the other tills only say so too.
  if (usePosScreenStore.getState().closingTicket || dialogData('receipt')) return
  // A guest who is still looking for his card needn't pay any more.
  if (dialogData('payment') || dialogData('split')) void stopTerminal()
  closeDialog('payment')
  closeDialog('split')
  // Why a dish comes off it is nobody's question any more.
  useVoidReasonStore.getState().cancel()
  finishSale()
  uiNews('info', translator.t(text))
}
