import { r2 } from '@zoltpos/pos-core/money'
import { stockOf } from '@zoltpos/pos-core/weight'
import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { oneAtATime } from '../../shell/turns'
import { uiAlert } from '../../state/dialogs'
import { printerFaultText } from '../../state/fiscal-texts'
import { requireSupervisor } from '../../state/supervisor'
import { promoFor } from '../cart/bill'
import { type CartLine, useCartStore } from '../cart/cart'
import { saveSoon } from '../cart/saving'
import { reloadExtras } from '../catalogue/catalogue-loading'
import { tell } from '../message'
import { isAvoirLine, sale, staff, variantBack } from '../sale'
import { usePosScreenStore } from '../screen'
import { askCloud } from './ask-cloud'

const screen = usePosScreenStore

/** Scanned goods give their deposit back. */
export async function toggleVidange() {
  const on = !screen.getState().vidangeMode
  if (on && !(await requireSupervisor('vidange'))) return
  screen.setState({ vidangeMode: on })
}

/** Goods that are rung up come back. At the end the customer gets a voucher for them. */
export async function toggleRefund() {
  if (!screen.getState().refundMode) {
    if (!(await requireSupervisor('refund_voucher'))) return
    // Somebody was called away from a return, and ends it now.
    if (!useCartStore.getState().items.some(isAvoirLine)) return screen.setState({ refundMode: true })
  }
  await issueCreditNote()
}

const asSold = (returned: readonly CartLine[]) =>
  returned.map((line) => ({ ...line, unit_price: Math.abs(line.unit_price) }))

/** What the customer gets for the goods that came back: no more than was paid for them. */
export function valueOfReturns(items: readonly CartLine[]): number {
  const lines = asSold(items.filter(isAvoirLine))
  const gross = lines.reduce((sum, { qty, unit_price }) => sum + qty * unit_price, 0)
  return Math.max(0, r2(gross - promoFor(lines).total))
}

const issueCreditNote = oneAtATime(async () => {
  const { t } = translator
  const { items, orderId } = useCartStore.getState()
  const returned = items.filter(isAvoirLine)
  const lines = asSold(returned)
  const amount = valueOfReturns(items)
  if (amount === 0) return endReturn(returned)

  const goods = returned.map((line) => ({
    product_id: line.product_id,
    variant_id: variantBack(line),
    qty: stockOf(line),
  }))
  const voucher = await askCloud(api.invoke('avoir:issue', amount, orderId, goods))
  if (voucher?.ok === false && voucher.reason === 'training') {
    return tell('err', t('fiscal_errors.FDM_TRAINING'), 5000)
  }
  if (!voucher?.ok) return tell('err', t('pos.avoir.issue_failed'), 3000)
  const title = t('pos.avoir.bon_title')
  const { code } = voucher
  // The customer has the money now: while a printer hangs, the lines must not lower the next bill too.
  endReturn(returned)
  void reloadExtras()
  if (orderId) void api.invoke('vouchers:booked', orderId).catch(() => {})
  const printed = await api
    .invoke('print:credit-note', {
      code,
      items: lines.map(({ product_name, qty, unit_price }) => ({ product_name, qty, unit_price })),
      total: amount,
      staffId: staff()?.id,
      labels: { title, hint: t('pos.avoir.bon_hint') },
    })
    .catch(() => null)
  const worth = formatMoney(amount)
  if (printed?.ok) return tell('ok', `${title} ${code} — ${worth}`, 3000)
  // Nothing else says the code, and somebody has to copy it.
  const written = `${title} — ${worth}\n${t('pos.avoir.code_is', { code })}`
  void uiAlert(`${printerFaultText(t, printed?.reason)}\n\n${written}`)
})

/** No line of a return stays on the bill of the next customer. */
function endReturn(returned: readonly { id: string }[]) {
  for (const { id } of returned) useCartStore.getState().takeOff(id)
  saveSoon()
  sale.avoirIds.clear()
  sale.avoirVariants.clear()
  screen.setState({ refundMode: false })
}
