import type { IntakeSource } from '@zoltpos/pos-core/intake'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import type { TextKey } from '../../shell/i18n/keys'
import { translator } from '../../shell/i18n/translator'
import { uiAlert, uiConfirm, uiError } from '../../state/dialogs'
import { type Refusal, reportFiscalError } from '../../state/fiscal-texts'
import { useInjectedOrdersStore } from '../../state/intake'
import { requireSupervisorAlways } from '../../state/supervisor'
import { currentBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { openDrawer } from '../closing/drawer'
import { giveVouchersBack, handBack } from '../closing/money-taken'
import { openDialog } from '../dialogs/open'
import { resetSaleState, startFreshSale, toNextCustomer } from '../leaving'
import { tell } from '../message'
import { tellOtherMode } from '../other-mode'
import { staff } from '../sale'
import { usePosScreenStore } from '../screen'
import type { OutsideChoice } from './outside-order-dialog'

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

/** Somebody is paying the order, or it has ended meanwhile. */
export const notCancelledText = ({ reason, amount }: { reason?: string; amount?: number }): string =>
  amount
    ? translator.t('tables.money_elsewhere', { amount: formatMoney(amount) })
    : reason === 'order_changed'
      ? translator.t('tables.more_elsewhere')
      : translator.t('pos.receipt.unknown_error', { reason: translator.t('pos.gone_meanwhile') })

/** While the fiscal printer is silent about its document, the bill stays open, and the next customer is served. */
export function leaveUnconfirmed(refusal: unknown) {
  if ((refusal as Refusal).code === 'DOCUMENT_UNCONFIRMED') toNextCustomer()
}

async function cancel() {
  const { t } = translator
  // What the order doesn't have yet can't be cancelled with it.
  await persistAllNewItems()
  const { orderId, items, tableName } = useCartStore.getState()
  if (!orderId) return
  // Before anything that its guests have paid goes back; what was practised can be cleared away.
  const { otherMode } = screen.getState()
  if (otherMode === 'order_is_real') return void tellOtherMode({ reason: otherMode })
  const taken = await api.invoke('db:orders:money-taken', orderId)
  if (taken && taken.receipts > 0)
    return uiError(t('pos.special.cancel_current_receipts', { amount: formatMoney(taken.receipts) }))
  const { toHandBack = 0, onCards = 0 } = taken ?? {}
  const paid = [
    ...textOf('pos.special.cancel_current_paid', r2(toHandBack - onCards)),
    ...textOf('pos.special.cancel_current_card', onCards),
  ]
  const question = [t('pos.special.cancel_current_confirm'), ...paid]
  if (!(await isMeant(orderId, question.join('\n\n')))) return

  const givenUp = {
    order_id: orderId,
    customer_name: screen.getState().orderMeta.customer?.name ?? null,
    table_name: tableName,
    total: currentBill().billTotal,
    items: items.map(({ product_name, qty, unit_price }) => ({ product_name, qty, unit_price })),
  }
  const back = paid.length
    ? await handBack(orderId, { all: true }).catch(async (error: Error) => {
        await uiError(`${messageOf(error)}.`)
        leaveUnconfirmed(error.cause ?? {})
      })
    : { cash: 0, cards: 0 }
  if (!back) return
  const { cash, cards } = back
  if (cash) void openDrawer()
  const say = async () => {
    const texts = [
      ...textOf('pos.special.cancel_current_hand_back', cash),
      ...textOf('pos.special.cancel_current_card', cards),
    ]
    if (texts.length) await uiAlert(texts.join('\n\n'))
  }
  const answer = await api.deleteOrder(orderId, staff()?.id)
  if (!answer.ok) {
    if (!(await reportFiscalError(answer))) await uiError(notCancelledText(answer))
    leaveUnconfirmed(answer)
    return say()
  }
  giveVouchersBack()
  // The next customer's goods don't wait for a printer, and must not be in the cart that is cleared.
  useCartStore.getState().clearOrder()
  resetSaleState()
  await startFreshSale()
  void say()
  await tellGivenUp(givenUp, paid.join(' '))
}

/** Of an order that was placed outside, the cashier says whether its guest still gets it, on another receipt. */
async function isMeant(orderId: string, question: string): Promise<boolean> {
  const journal = useInjectedOrdersStore.getState
  await journal().load()
  const outside = Object.entries(journal().entries).find(
    ([, { newOrderId, source }]) => newOrderId === orderId && hearsOfEnd(source),
  )
  if (!outside) return uiConfirm(question)
  const { guestName: guest } = screen.getState()
  const choice = await new Promise<OutsideChoice>((onChoice) =>
    openDialog('outsideOrder', { guest, question, onChoice }),
  )
  if (choice === 'back') return false
  const [key, entry] = outside
  await journal().put(key, { ...entry, staysOutside: choice === 'receipt' })
  return true
}

const hearsOfEnd = (source: IntakeSource) => source === 'online' || source === 'delivery'

const textOf = (key: TextKey, euros: number) =>
  euros > 0 ? [translator.t(key, { amount: formatMoney(euros) })] : []

interface GivenUp {
  order_id: string
  customer_name: string | null
  table_name: string | null
  total: number
  items: { product_name: string; qty: number; unit_price: number }[]
}

/** Goods that nobody pays for leave a trace in the journal, in the back office and on paper. */
export function tellGivenUp(givenUp: GivenUp, hint = '') {
  record(givenUp)
  return printSlip(givenUp, hint || translator.t('pos.cancelled_hint'))
}

async function printSlip({ items, total }: GivenUp, hint: string) {
  const { t } = translator
  const labels = { title: t('pos.cancelled_banner'), hint }
  const printed = await api
    .invoke('print:cancelled', { items, total, staffId: staff()?.id, labels })
    .catch(() => null)
  if (printed?.ok) tell('ok', t('pos.special.cancel_current_ok'), 3000)
  else tell('err', t('pos.receipt.printer_unavailable'), 3000)
}

/** In the till's journal, and for the back office. */
function record(givenUp: GivenUp) {
  const { order_id, total, items } = givenUp
  const cashier = staff()
  const ignore = () => {}
  void api
    .logActivity({
      action: 'ticket.cancel_current',
      staffId: cashier?.id,
      entity: 'order',
      entityId: order_id,
      details: { total, lines: items.length },
    })
    .catch(ignore)
  void api
    .invoke('cancellation:record-ticket', {
      ...givenUp,
      cashier_id: cashier?.id ?? null,
      cashier_name: cashier?.name ?? null,
    })
    .catch(ignore)
}

export async function quitApp(): Promise<void> {
  const { t } = translator
  if (useCartStore.getState().items.length) return tell('err', t('pos.special.quit_cart_busy'), 3000)
  if (!(await requireSupervisorAlways('quit_app'))) return
  if (await uiConfirm(t('pos.special.quit_confirm'))) await api.quitApp().catch(() => {})
}
