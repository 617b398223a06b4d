import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { formatMoney } from '../../format/money'
import type { CloseRecord } from '../../payment/payable'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { oneAtATime } from '../../shell/turns'
import { createReceiptWithIntegrity } from '../../state/create-receipt'
import { uiError } from '../../state/dialogs'
import { fiscalRefusalText } from '../../state/fiscal-texts'
import { holdIdle } from '../../state/idle-holds'
import { askedSince, billOfLines, currentBill, promoFor } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { closeDialog, openDialog } from '../dialogs/open'
import { registerFlags } from '../flags'
import { toNextCustomer } from '../leaving'
import { tell } from '../message'
import { reloadCart } from '../order'
import { isAvoirLine, staff } from '../sale'
import { orderMetaFromOrder, usePosScreenStore } from '../screen'
import { openDrawer } from './drawer'
import { watchReceipts } from './lost-answer'
import { handBack } from './money-taken'
import { refusalText } from './sale-refusal'
import { saleRequest } from './sale-request'

const screen = usePosScreenStore
const { t } = translator

/** Turns the paid order into a receipt. True: the sale is over. False: it stays open, and the cashier knows why. */
export const closeTicket = oneAtATime(async (close: CloseRecord): Promise<boolean> => {
  const { orderId, items } = useCartStore.getState()
  if (!orderId) return false
  if (items.some(isAvoirLine)) return refuse(t('pos.avoir.close_first'))

  screen.setState({ closingTicket: true })
  const release = holdIdle('receipt')
  const given = { back: 0 }
  try {
    return await askForReceipt(orderId, close, given)
  } catch (error) {
    console.error('[pos] close ticket:', error)
    return refuse(t('pos.close_check_failed', { reason: messageOf(error) }), given.back)
  } finally {
    release()
    screen.setState({ closingTicket: false })
  }
}, false)

/** `given`: what went back to the customer. It is his also when the sale fails, and the next try won't say so again. */
async function askForReceipt(orderId: string, close: CloseRecord, given: { back: number }): Promise<boolean> {
  const { cashRounding, orderMeta } = screen.getState()
  // What the cashier saw when the payment was confirmed.
  const shown = currentBill().amountDue
  const since = askedSince()
  const staffId = staff()?.id

  await persistAllNewItems()
  if (registerFlags().kitchenOn) await api.fireAll(orderId, staffId ?? null).catch(logged('kitchen'))

  let { order, meta, bill } = await orderWithBill(orderId)
  const owed = bill.owed > 0
  if (bill.isBegun && bill.isCovered) {
    // Only the order was left open.
    if (shown === 0) return endCovered(orderId, await handBackSurplus(orderId, bill, owed))
    // Perhaps by this very payment, whose answer got lost. The till knows, and gives the same answer again.
    const before = { ...meta, paid_amount: orderMeta.paid_amount }
    bill = billOfLines(order.items, before, bill.promotion, cashRounding)
  }
  const back = await handBackSurplus(orderId, bill, owed)
  given.back = back
  // What was paid out for bottles is off the bill. The cart would offer it once more, should the sale fail.
  if (owed) {
    await reloadCart('vuoti pagati')
    ;({ order, meta, bill } = await orderWithBill(orderId))
  }
  if (order.items.every(isCreditNote)) return endEmpty(orderId, back)
  const priced = saleRequest({
    orderId,
    close,
    lines: order.items,
    bill,
    settled: meta.settled,
    since,
    shown,
    prepaid: screen.getState().prepaidLines,
    cashRounding,
  })
  if (!priced.ok) {
    const { shown, real } = priced
    return refuse(t('pos.total_mismatch', { shown: formatMoney(shown), real: formatMoney(real) }), back)
  }

  return takeReceipt(close, back, {
    ...priced.sale,
    order_revision: order.revision,
    clock_staff_id: staffId,
    coupon_code: orderMeta.coupon_code,
  })
}

/** `back`: what the customer got beside his change. */
async function takeReceipt(close: CloseRecord, back: number, sale: SaleRequest): Promise<boolean> {
  const { order_id: orderId, total = 0, amount_change = 0 } = sale
  const change = r2(amount_change + back)
  if (close.cash > 0) void openDrawer()
  const wasWritten = await watchReceipts(orderId)
  let answer: Awaited<ReturnType<typeof createReceiptWithIntegrity>>
  try {
    answer = await createReceiptWithIntegrity(sale)
  } catch (error) {
    if (!(await wasWritten())) throw error
    return endWritten(orderId, messageOf(error), change)
  }
  if (answer.ok === false) {
    if (answer.reason === 'already_paid')
      return await endPaid(orderId, answer.message ?? answer.reason, close, back)
    if (answer.reason === 'order_changed') await reloadCart('addition modifiée ailleurs')
    if (!('integrity_cancelled' in answer)) return refuse(refusalText(answer, 'sale', close), back)
    sayChange(back)
    return false
  }

  await closeOrder(orderId)
  screen.setState({ prepaidLines: [] })
  // One after the other, so that the customer's display never forgets the change.
  openDialog('receipt', {
    receipt: {
      id: answer.id,
      receiptNumber: answer.paper_number,
      total,
      cash: close.cash > 0,
      change,
      rtPrinted: Boolean(answer.rt) && screen.getState().rtOn,
    },
  })
  closeDialog('payment')
  return true
}

async function orderWithBill(orderId: string) {
  const order = await api.getOrderById(orderId)
  if (!order.id) throw new Error(t('pos.cart_reload_failed'))
  const meta = orderMetaFromOrder(order)
  const { total } = promoFor(order.items, meta.settled)
  return { order, meta, bill: billOfLines(order.items, meta, total, screen.getState().cashRounding) }
}

const closeOrder = (orderId: string) =>
  api.updateOrder(orderId, { status: 'closed' }).catch(logged('order not closed'))

/** Answers the cash that the customer gets. */
async function handBackSurplus(
  orderId: string,
  { due, promotion }: ReturnType<typeof billOfLines>,
  owed: boolean,
): Promise<number> {
  if (!owed && sumPayments(screen.getState().prepaidLines) <= due + 0.005) return 0
  const { cash } = await handBack(orderId, { promo_total: promotion })
  if (cash > 0) void openDrawer()
  return cash
}

/** Everything was taken off the bill, and what had been paid for it is back with the customer. */
async function endEmpty(orderId: string, back: number) {
  const answer = await api.deleteOrder(orderId, staff()?.id)
  if (!answer.ok) return refuse(fiscalRefusalText(answer, 'order'), back)
  sayChange(back)
  closeDialog('payment')
  toNextCustomer()
  return true
}

const sayChange = (back: number) => {
  if (back > 0) tell('ok', `${t('pos.change')}: ${formatMoney(back)}`, 8000)
}

/** Somebody closes a bill on which nothing is due. */
async function endCovered(orderId: string, back: number) {
  sayChange(back)
  const answer = await api.updateOrder(orderId, { status: 'closed' })
  if (!answer.ok && answer.reason !== 'to_be_made') throw new Error(answer.reason)
  leaveBill()
  if (!answer.ok) {
    const [button, page] = [t('takeaway.delivered'), t('nav.takeaway')]
    void uiError(t('pos.paid_until_delivered', { button, page }))
  }
  return true
}

/** The sale is over without a new receipt to hand out. */
async function endWithout(orderId: string) {
  await closeOrder(orderId)
  leaveBill()
  return true
}

function leaveBill() {
  screen.setState({ prepaidLines: [] })
  closeDialog('payment')
  toNextCustomer()
}

/** The receipt exists, although this payment was told otherwise. */
export function endWritten(orderId: string, reason: string, change: number) {
  void uiError(withChange(t('pos.receipt_written_despite_error', { reason }), change))
  return endWithout(orderId)
}

/** Somebody took the money at another window: what was taken here goes back, and a card stays open until it has. */
function endPaid(orderId: string, reason: string, { cash, card }: CloseRecord, back: number) {
  if (card > 0) return refuse(t('pos.receipt_written_despite_error', { reason }), back)
  return endWritten(orderId, reason, r2(cash + back))
}

function refuse(text: string, back = 0) {
  void uiError(withChange(text, back))
  return false
}

const withChange = (text: string, change: number) =>
  change > 0 ? `${text}\n\n${t('pos.change')}: ${formatMoney(change)}` : text

const logged = (what: string) => (error: unknown) => console.error(`[pos] ${what}:`, error)
