import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiAlert, uiConfirm, uiError } from '../../state/dialogs'
import { reportFiscalError } from '../../state/fiscal-texts'
import { requireSupervisorAlways } from '../../state/supervisor'
import { currentBill } from '../bill'
import { useCartStore } from '../cart'
import { resetSaleState, startFreshSale } from '../leaving'
import { tell } from '../message'
import { giveVouchersBack, handBackAll } from '../money-taken'
import { staff } from '../sale'
import { persistAllNewItems } from '../saving'
import { usePosScreenStore } from '../screen'

const screen = usePosScreenStore

/** Gives the sale up: everything that it took goes back first, and a ticket says that it is worth nothing. */
export async function cancelCurrentTicket(): Promise<void> {
  if (!useCartStore.getState().items.length)
    return tell('err', translator.t('pos.special.cancel_current_empty'), 2000)
  if (screen.getState().cancelling) return
  screen.setState({ cancelling: true })
  try {
    await cancel()
  } finally {
    screen.setState({ cancelling: false })
  }
}

async function cancel() {
  const { t } = translator
  // What the order doesn't have yet can't be cancelled with it.
  await persistAllNewItems()
  const { orderId, items, tableName } = useCartStore.getState()
  if (!orderId) return
  const taken = await api.invoke('db:orders:money-taken', orderId)
  const money = (euros: number) => ({ amount: formatMoney(euros) })
  if (taken && taken.receipts > 0)
    return uiError(t('pos.special.cancel_current_receipts', money(taken.receipts)))
  const paid = taken?.toHandBack ?? 0
  const question = t('pos.special.cancel_current_confirm')
  if (
    !(await uiConfirm(
      paid ? `${question}\n\n${t('pos.special.cancel_current_paid', money(paid))}` : question,
    ))
  )
    return

  const { orderMeta } = screen.getState()
  const total = currentBill().billTotal
  const lines = items.map(({ product_name, qty, unit_price }) => ({ product_name, qty, unit_price }))
  const handBack = paid ? await handBackAll(orderId) : 0
  const say = () => handBack && uiAlert(t('pos.special.cancel_current_hand_back', money(handBack)))
  const answer = await api.deleteOrder(orderId, staff()?.id)
  if (!answer.ok) {
    if (!(await reportFiscalError(answer)))
      await uiError(t('pos.receipt.unknown_error', { reason: answer.reason }))
    return say()
  }
  giveVouchersBack()
  // The next customer's goods don't wait for a printer, and must not be in the cart that is cleared.
  useCartStore.getState().clearOrder()
  resetSaleState()
  await startFreshSale()
  void say()

  const cashier = staff()
  const printing = api
    .invoke('print:cancelled', {
      items: lines,
      total,
      staffId: cashier?.id,
      labels: {
        title: t('pos.cancelled_banner'),
        hint: paid ? t('pos.special.cancel_current_paid', money(paid)) : t('pos.cancelled_hint'),
      },
    })
    .catch(() => null)
  void api
    .logActivity({
      action: 'ticket.cancel_current',
      staffId: cashier?.id,
      entity: 'order',
      entityId: orderId,
      details: { total, lines: lines.length },
    })
    .catch(() => {})
  void api
    .invoke('cancellation:record-ticket', {
      order_id: orderId,
      cashier_id: cashier?.id ?? null,
      cashier_name: cashier?.name ?? null,
      customer_name: orderMeta.customer?.name ?? null,
      table_name: tableName,
      total,
      items: lines,
    })
    .catch(() => {})
  if ((await printing)?.ok) tell('ok', t('pos.special.cancel_current_ok'), 3000)
  else tell('err', t('pos.receipt.printer_unavailable'), 3000)
}

export async function quitApp(): Promise<void> {
  const { t } = translator
  if (useCartStore.getState().items.length) return tell('err', t('pos.special.quit_cart_busy'), 3000)
  if (!(await requireSupervisorAlways('quit_app'))) return
  if (await uiConfirm(t('pos.special.quit_confirm'))) await api.quitApp().catch(() => {})
}
