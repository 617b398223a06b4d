import { vatRateUpdates } from '@zoltpos/pos-core/cart-lines'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isCalledFor, isCounterSale } from '@zoltpos/pos-core/whose-order'
import { formatMoney } from '../format/money'
import { forgetCardAuth, getCardAuth } from '../payment/card-auths'
import { type Answer, api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { oneAtATime } from '../shell/turns'
import { uiError } from '../state/dialogs'
import { currentBill, parsePrepaidLines } from './cart/bill'
import { useCartStore } from './cart/cart'
import { sayCharged } from './cart/charged'
import { afterSaves, persistAllNewItems, persistOrder, writeCart } from './cart/saving'
import { keepCharge, toHandBack } from './closing/money-taken'
import { moneyElsewhereText } from './closing/sale-refusal'
import { openCounterOrder } from './counter-order'
import { dialogData, openDialog } from './dialogs/open'
import { registerFlags } from './flags'
import { tell } from './message'
import { tellOtherMode } from './other-mode'
import { isAvoirLine } from './sale'
import { emptyOrderMeta, type OrderMeta, orderMetaFromOrder, usePosScreenStore } from './screen'
import { findCoupon } from './tenders/coupons'

type OrderAnswer = Answer<'db:orders:get'>
type Order = Extract<OrderAnswer, { id: string }>

const cart = () => useCartStore.getState()
const screen = usePosScreenStore

/** An order that isn't there is answered without an id, and with no lines: that is no empty order. */
const isOrder = (order: OrderAnswer | null | undefined): order is Order =>
  Boolean(order?.id) && Array.isArray(order?.items)

/**
 * The order that this visit edits: the one another page opened, or the counter's. `leave` is where a table leads whose
 * order has ended.
 */
export async function openOrder(leave: () => void, { again = true, isChosen = false } = {}): Promise<void> {
  if (!cart().orderId) {
    const id = await openCounterOrder()
    if (id && !cart().orderId) cart().startOrder(id)
  }
  const { orderId } = cart()
  // What cannot be written yet stays in the cart, beside the order's lines.
  const order = await readOrder(() =>
    writeCart().catch((error) => console.error('[pos] save failed:', error)),
  )
  if (cart().orderId !== orderId) return
  if (!order || hasEnded(order.status) || (await closedAsPaid(order))) {
    if (order) void forgetPaidCard(order.id)
    if (!again || (!order && cart().items.length)) return
    const { tableId } = cart()
    cart().clearOrder()
    forgetOrderMeta()
    // Whoever wanted a table mustn't find another guest's order at the counter.
    return tableId ? leave() : openOrder(leave, { again: false })
  }
  // On the screen from before somebody began to practise, or ended it: the next customer gets another one.
  if (order.other_mode && isCounterSale(order) && !isChosen) {
    cart().leaveOrder()
    forgetOrderMeta()
    return openOrder(leave)
  }
  const { setPriceList, priceList } = cart()
  const list = priceListOf(order)
  if (list !== priceList) setPriceList(list)
  if (registerFlags().pricelistsOn && order.price_list !== list) void writePriceList(order.id, list)
  followSuite(order)
  // Paid for what was taken off again: the next customer's goods must not be paid with it.
  if (order.prepaid_total) void findCoupon(order.id)
  if (!cart().items.length && toHandBack() > 0) void openPayment()
}

/** A page that was loaded anew may still remember the card that the order's receipt has. */
async function forgetPaidCard(orderId: string) {
  const card = getCardAuth(orderId)
  if (card && (await keepCharge(card).catch(() => null)) === 'on receipt') forgetCardAuth(orderId)
}

/**
 * Its receipts may cover it although nobody closed it: only the main process can tell. At a table the guests go on with
 * their bill, and what somebody comes for ends when he has it.
 */
const closedAsPaid = async (order: Order): Promise<boolean> =>
  order.paid_amount > 0 &&
  !order.table_id &&
  !isCalledFor(order) &&
  (await api.updateOrder(order.id, { status: 'closed' }).then(
    ({ ok }) => ok,
    () => false,
  ))

/** Served course by course: any till of the shop may say so. */
export const followSuite = ({ suite_mode }: Pick<Order, 'suite_mode'>) =>
  screen.setState({ suiteMode: registerFlags().suiteUiOn && suite_mode === 1 })

function priceListOf({ type, price_list }: Order): number {
  if (price_list) return price_list
  if (!registerFlags().pricelistsOn) return 1
  return type === 'takeaway' ? 2 : type === 'delivery' ? 3 : 1
}

/** The order keeps its price list; its service may have other VAT rates. */
export async function writePriceList(orderId: string, price_list: number) {
  try {
    await api.updateOrder(orderId, { price_list })
    await refreshCartVat(orderId)
  } catch (error) {
    console.error('[pos] price list not saved:', error)
  }
}

const refreshCartVat = (orderId: string) =>
  afterSaves(async () => {
    const rows = await api.getOrderItems(orderId)
    const { orderId: open, items, patchItems } = cart()
    if (open !== orderId) return
    // The order has these rates already: to write them back could undo a newer change.
    patchItems(
      vatRateUpdates(items, rows).map(({ id, vat_rate }) => {
        const stored = items.find((line) => line.id === id)?.stored
        return { id, vat_rate, stored: stored && { ...stored, vat_rate } }
      }),
    )
  })

/**
 * Writes what the order doesn't have yet, then shows what it has. Null when it cannot be read, or when the register
 * has another order by then.
 */
export function readOrder(before: () => Promise<unknown> = writeCart): Promise<Order | null> {
  const { orderId } = cart()
  const isOpen = () => orderId !== null && cart().orderId === orderId
  return afterSaves(async () => {
    if (!orderId || !isOpen()) return null
    await before()
    const order = await api.getOrderById(orderId)
    if (!isOrder(order)) return null
    const customer = await customerOf(order)
    return isOpen() ? show(order, customer) : null
  })
}

/** Any till of the shop may change a table's order. At the counter something may be said before there is one. */
const saidBefore = ({ table_id }: Order) => (table_id ? emptyOrderMeta : screen.getState().orderMeta)

async function customerOf(order: Order) {
  const { customer } = screen.getState().orderMeta
  if (!order.customer_id) return saidBefore(order).customer
  return order.customer_id === customer?.id ? customer : api.getCustomer(order.customer_id).catch(() => null)
}

function show(order: Order, customer: OrderMeta['customer']) {
  cart().setOrder(order.id, order.table_id, order.table_name)
  cart().setGuests(order.guests || 1)
  cart().loadItems(order.items)
  const notes = order.notes || saidBefore(order).notes
  screen.setState(({ orderMeta }) => ({
    orderMeta: { ...orderMeta, ...orderMetaFromOrder(order), notes, customer },
    prepaidLines: parsePrepaidLines(order.prepaid_lines),
    guestName: order.customer_name || order.table_name || null,
    isCounterSale: isCounterSale(order),
    otherMode: order.other_mode,
    platform: order.platform ? { name: order.platform, pays: order.platform_pays } : null,
  }))
  return order
}

/** False: the cart stays as it was, and the cashier is told. */
export async function reloadCart(context: string): Promise<boolean> {
  const { orderId } = cart()
  const order = await readOrder().catch((error) => void console.error('[pos]', error))
  if (order) return true
  if (cart().orderId !== orderId) return false
  console.error(`[pos] ricarico carrello ANNULLATO (${context}): conto non disponibile`)
  tell('err', translator.t('pos.cart_reload_failed'), 5000)
  return false
}

/** Saves, reads again, says when the amount changed, then opens the payment dialog. */
export const openPayment = oneAtATime(async (presetMediaLabel?: string): Promise<void> => {
  if (dialogData('payment')) return
  // Before a card is charged for a bill that these lines lower.
  if (cart().items.some(isAvoirLine)) return void uiError(translator.t('pos.avoir.close_first'))
  // What was rung up without an order gets one.
  if (!cart().orderId && cart().items.length) await persistAllNewItems()
  if (cart().orderId) {
    const shown = currentBill().amountDue
    if (!(await reloadCart('apertura incasso'))) return
    // Before a guest gives money for it, or a card.
    if (tellOtherMode({ reason: screen.getState().otherMode })) return
    const { amountDue: due } = currentBill()
    if (Math.abs(due - shown) > 0.005)
      tell('err', translator.t('pos.total_realigned', { amount: formatMoney(due) }), 6000)
  }
  const { platform } = screen.getState()
  openDialog(
    'payment',
    platform ? { presetMediaLabel: platform.name, presetMost: platform.pays } : { presetMediaLabel },
  )
  void sayPaidThere('payment')
})

/** Before the guest looks for money: what waits for its receipt at another till isn't on this bill. */
export async function sayPaidThere(asking: 'payment' | 'preconto') {
  const { orderId, tableId } = cart()
  // Only tables are served at several tills.
  const paid = orderId && tableId ? await api.invoke('db:orders:paid-there', orderId).catch(() => 0) : 0
  if (paid > 0 && cart().orderId === orderId && dialogData(asking)) void uiError(moneyElsewhereText(paid))
}

export async function openSplit(): Promise<void> {
  await persistAllNewItems()
  const { orderId } = cart()
  if (!orderId) return
  if (!(await reloadCart('divisione')) || tellOtherMode({ reason: screen.getState().otherMode })) return
  openDialog('split')
}

/** False: the order stays as it was, and the cashier knows why. */
export async function changeOrder(
  patch: Parameters<typeof api.updateOrder>[1],
  orderId = cart().orderId,
): Promise<boolean> {
  const answer = orderId && (await api.updateOrder(orderId, patch))
  if (!answer || answer.ok) return true
  if (answer.reason === 'has_payments') sayCharged(answer.amount)
  else if (!tellOtherMode(answer)) tell('err', translator.t('tables.paid_elsewhere'), 4000)
  return false
}

export async function changeOrderMeta(
  patch: Partial<Pick<OrderMeta, 'notes' | 'discount_type' | 'discount_value'>>,
) {
  const orderId = await persistOrder()
  if ((await changeOrder(patch, orderId)) && cart().orderId === orderId)
    screen.setState(({ orderMeta }) => ({ orderMeta: { ...orderMeta, ...patch } }))
}

export const forgetOrderMeta = () =>
  screen.setState({
    orderMeta: emptyOrderMeta,
    prepaidLines: [],
    guestName: null,
    isCounterSale: true,
    otherMode: null,
    platform: null,
  })
