import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { useCartStore } from '../register/cart'
import { inTurn } from '../register/saving'
import { usePosScreenStore } from '../register/screen'
import { api } from '../shell/api'

/**
 * A payment that can't be undone, such as a charged card, goes to the order at once: whoever opens the order again, or
 * after a restart, doesn't take it a second time.
 */
export const addPrepaidLine = (line: PaymentLine): Promise<void> =>
  // Between the reads of the order, or an older answer would drop the line.
  inTurn(async () => {
    const prepaidLines = [...usePosScreenStore.getState().prepaidLines, line]
    usePosScreenStore.setState({ prepaidLines })
    const { orderId } = useCartStore.getState()
    if (orderId) await storePrepaidLines(orderId, prepaidLines)
  })

export function storePrepaidLines(orderId: string, lines: readonly PaymentLine[]) {
  const store = () => api.updateOrder(orderId, { prepaid_lines: JSON.stringify(lines) })
  return store()
    .catch(store)
    .catch((error) => console.error('[pos] payments not saved on the order:', error))
}
