/*
 * Saves the new lines of the open order, asks for its bill on paper and then opens the dialog,
 * unless the order has ended or a fiscal error was reported. The precontoBusy flag keeps a second
 * call out meanwhile.
 */
import { api } from '../../shell/api'
import { reportFiscalError } from '../../state/fiscal-texts'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { openDialog } from '../dialogs/open'
import { reloadCart, sayPaidThere } from '../order'
import { leaveEnded } from '../peer-adoption'
import { staff } from '../sale'
import { usePosScreenStore } from '../screen'

const screen = usePosScreenStore

/** The bill before the payment. Its dialog also opens when the printer fails: it has a code to scan. */
export async function printPreconto(): Promise<void> {
  const { orderId } = useCartStore.getState()
  if (!orderId || screen.getState().precontoBusy) return
  screen.setState({ precontoBusy: true })
  try {
    if ((await persistAllNewItems()) > 0) await reloadCart('riapertura ticket')
    const answer = await api.invoke('print:preconto', orderId, staff()?.id).catch(() => null)
    // The cashier may have gone to another order during the calls above, so this is asked again
    // before the screen is changed.
    const isOpen = () => useCartStore.getState().orderId === orderId
    if (answer && !answer.ok && answer.reason === 'order_ended') {
      const { status } = await api.getOrderById(orderId)
      if (isOpen()) leaveEnded(status === 'cancelled' ? 'tables.cancelled_elsewhere' : undefined)
      return
    }
    if (await reportFiscalError(answer)) return
    if (!isOpen()) return
    openDialog('preconto', { orderId, owed: answer && 'owed' in answer ? answer.owed : undefined })
    void sayPaidThere('preconto')
  } finally {
    // Runs after the early returns and after a throw too; a flag left set would block the next
    // bill.
    screen.setState({ precontoBusy: false })
  }
}
