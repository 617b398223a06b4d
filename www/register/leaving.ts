import { api } from '../shell/api'
import { oneAtATime } from '../shell/turns'
import { useCartStore } from './cart/cart'
import { afterSaves } from './cart/saving'
import { createCounterOrder } from './counter-order'
import { thankCustomer } from './customer-display'
import { closeDialog } from './dialogs/open'
import { registerFlags } from './flags'
import { forgetOrderMeta, openOrder, openPayment } from './order'
import { forgetSale, staff } from './sale'
import { usePosScreenStore } from './screen'

const cart = () => useCartStore.getState()

let navigate: (path: string) => void = () => {}

/** The page's router, while the register is open. */
export function setNavigate(go: (path: string) => void) {
  navigate = go
}

/** Where a sale ends: the shop's start page, the floor plan where there is one. */
export const goHome = () => navigate('/')

/** The sale is done, or has gone on without this register. */
export function finishSale() {
  cart().clearOrder()
  goHome()
}

/** The cashier has ended the sale. At the counter, the next customer waits already. */
export function toNextCustomer() {
  if (!usePosScreenStore.getState().isCounterSale) return finishSale()
  cart().clearOrder()
  usePosScreenStore.setState({ dialogs: [], search: '', searchOpen: false })
  resetSaleState()
  void startFreshSale()
}

/** Back. An order that nobody rang anything up on is cancelled, unless somebody still has to get money back. */
export const leavePos = oneAtATime(async (): Promise<void> => {
  const { orderId, items } = cart()
  if (orderId && !items.length && !(await cancelWhenEmpty(orderId))) return openPayment()
  cart().leaveOrder()
  goHome()
})

/** False: it has payments on it. Only the order itself can say that it is empty: the cart may not be loaded yet. */
async function cancelWhenEmpty(orderId: string): Promise<boolean> {
  try {
    const order = await afterSaves(() => api.getOrderById(orderId))
    const tapped = cart().orderId === orderId && cart().items.length > 0
    if (!order.id || order.items.length || tapped) return true
    const answer = await api.deleteOrder(orderId, staff()?.id)
    return !('reason' in answer && answer.reason === 'has_payments')
  } catch (error) {
    console.error('[pos] empty order not cancelled:', error)
    return true
  }
}

/** Forgets everything that belongs to the sale besides its lines. */
export function resetSaleState() {
  forgetOrderMeta()
  forgetSale()
  usePosScreenStore.setState({ pendingQty: null, entry: '', defaultCourse: 1 })
}

/** Goes on with another order. What is rung up stays on its own. */
export async function takeUp(orderId: string) {
  const before = cart().orderId
  if (before && before !== orderId && !cart().items.length) await cancelWhenEmpty(before)
  const order = await api.getOrderById(orderId)
  resetSaleState()
  usePosScreenStore.setState({ refundMode: false, vidangeMode: false })
  const { setOrder, setOrderType } = cart()
  setOrder(orderId, order.table_id, order.table_name)
  setOrderType(order.type || 'counter')
  await openOrder(goHome, { isChosen: true })
}

/** The customer has the receipt. */
function endPaidSale() {
  thankCustomer()
  usePosScreenStore.setState({ cdQr: null })
  closeDialog('receipt')
}

export function leaveReceipt() {
  endPaidSale()
  toNextCustomer()
}

/** From the receipt of one customer to the goods of the next. */
export async function startNextSale(): Promise<void> {
  endPaidSale()
  cart().clearOrder()
  resetSaleState()
  await startFreshSale()
}

/** A sale is over: the counter has its next one, and where guests sit, the floor plan shows. */
export async function startFreshSale(): Promise<void> {
  if (registerFlags().tablesHome) return goHome()
  const id = await createCounterOrder().catch(ignore)
  if (!id || cart().orderId) return
  usePosScreenStore.setState({ suiteMode: false, refundMode: false, vidangeMode: false })
  cart().startOrder(id)
}

const ignore = () => undefined
