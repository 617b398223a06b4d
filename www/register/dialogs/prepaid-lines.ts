import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { api } from '../../shell/api'
import { useCartStore } from '../cart'
import { afterSaves } from '../saving'
import { usePosScreenStore } from '../screen'

/**
 * A payment that can't be undone, such as a charged card, goes to the order at once: whoever opens the order again, or
 * after a restart, doesn't take it a second time. Rejects when it couldn't be written: then it isn't paid yet, and the
 * cashier has to know.
 */
export const addPrepaidLine = (line: PaymentLine): Promise<void> =>
  // Between the reads of the order, or an older answer would drop the line.
  afterSaves(async () => {
    const { orderId } = useCartStore.getState()
    const prepaidLines = [...usePosScreenStore.getState().prepaidLines, line]
    if (orderId) {
      const store = () => api.updateOrder(orderId, { prepaid_lines: JSON.stringify(prepaidLines) })
      // The second call waits for a main process that is just starting again.
      await store().catch(store)
    }
    if (useCartStore.getState().orderId === orderId) usePosScreenStore.setState({ prepaidLines })
  })
