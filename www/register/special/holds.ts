import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { isDepositVoucher, isVidangeLine } from '@zoltpos/pos-core/cart-lines'
import { jointNote } from '@zoltpos/pos-core/joint-note'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import type { HeldLine } from '@zoltpos/pos-services/orders/bill/answers'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { oneAtATime } from '../../shell/turns'
import { uiAlert } from '../../state/dialogs'
import { printerFaultText, reportFiscalError } from '../../state/fiscal-texts'
import { requireSupervisorAlways } from '../../state/supervisor'
import { addLine } from '../cart/adding'
import { currentBill } from '../cart/bill'
import { lineNow, type NewCartLine, useCartStore } from '../cart/cart'
import { switchPriceList } from '../cart/repricing'
import { persistAllNewItems } from '../cart/saving'
import { rowId } from '../cart/stored-line'
import { giveVouchersBack } from '../closing/money-taken'
import { linkCustomer } from '../codes/codes'
import { STICKER } from '../codes/scan-codes'
import { isUnsent } from '../courses'
import { registerFlags } from '../flags'
import { resetSaleState, startFreshSale } from '../leaving'
import { tell } from '../message'
import { readOrder } from '../order'
import { tellOtherMode } from '../other-mode'
import { staff } from '../sale'
import { usePosScreenStore } from '../screen'
import { leaveUnconfirmed, notCancelledText } from './cancel'

const screen = usePosScreenStore

/** Parks the sale under a code, which is printed. Its gift cards and vouchers stay usable. */
export async function holdTicket(): Promise<void> {
  const { t } = translator
  if (!useCartStore.getState().items.length) return tell('err', t('hold.empty'), 2000)
  if (isPartPaid()) return tell('err', t('hold.is_paid'), 8000)
  if (hasMoneyOfItsOwn()) return tell('err', t('hold.has_order_money'), 4000)
  if (screen.getState().holding || !(await requireSupervisorAlways('hold_ticket'))) return
  screen.setState({ holding: true })
  try {
    await hold()
  } finally {
    screen.setState({ holding: false })
  }
}

function isPartPaid() {
  const { orderMeta, prepaidLines } = screen.getState()
  return orderMeta.paid_amount > 0 || prepaidLines.some(({ media }) => media !== 'gift_card')
}

/** Whoever takes the sale up again would not find it. A redeemed deposit voucher can't be given back either. */
function hasMoneyOfItsOwn() {
  const { discount_value, prepaid_total, coupon_code } = screen.getState().orderMeta
  return (
    discount_value > 0 ||
    prepaid_total > 0 ||
    coupon_code !== null ||
    useCartStore.getState().items.some(isDepositVoucher)
  )
}

async function hold() {
  const { t } = translator
  // The old order is cancelled with everything that it has.
  await persistAllNewItems()
  // Only the order knows what its lines were when they were rung up.
  await readOrder().catch(() => null)
  const { items, orderId, priceList } = useCartStore.getState()
  const { prepaidLines } = screen.getState()
  // Its slip reads like the cart, and a dish is there again before its add-ons.
  const kept = underTheirDish(items, rowId).filter((line) => !isVidangeLine(line))
  if (!kept.length) return tell('err', t('hold.empty'), 2000)
  const vouchers = items.filter((line) => !kept.includes(line))
  const released = vouchers.length + prepaidLines.length > 0
  const total = r2(
    vouchers.reduce((sum, { qty, unit_price }) => sum - qty * unit_price, currentBill().billTotal),
  )
  const created = await api.invoke('hold:create', {
    items: kept.map(({ parent_item_id, ...line }) => ({
      ...lineFields(line),
      ...(parent_item_id && { dish: kept.findIndex((dish) => rowId(dish) === parent_item_id) }),
      ...(!isUnsent(line) && { in_kitchen: true, status: line.status }),
    })),
    total,
    staffId: staff()?.id,
    staffName: staff()?.name,
    customerId: screen.getState().orderMeta.customer?.id,
    priceList,
    orderId,
  })
  if (!created?.ok) {
    const reason = created?.reason ?? '?'
    const text = reason === 'empty_cart' ? t('hold.empty') : t('pos.receipt.unknown_error', { reason })
    return tell('err', text, 2500)
  }

  const { code } = created
  // It gives back what it holds of gift cards, vouchers and stock. A refusal leaves the sale where it is.
  const ended = orderId ? await api.deleteOrder(orderId, staff()?.id, code) : null
  if (ended && !ended.ok) {
    await api.invoke('hold:consume', code)
    if (!(await reportFiscalError(ended))) tell('err', notCancelledText(ended), 4000)
    return leaveUnconfirmed(ended)
  }
  giveVouchersBack()
  // The next customer's goods don't wait for a printer, and must not be in the cart that is cleared.
  useCartStore.getState().clearOrder()
  resetSaleState()
  await startFreshSale()

  const printed = await api
    .invoke('print:hold', {
      code,
      items: kept.map(({ product_name, qty, unit_price }) => ({ product_name, qty, unit_price })),
      total,
      staffId: staff()?.id,
      labels: { title: t('hold.ticket_title'), hint: t('hold.hint') },
    })
    .catch(() => ({ ok: false as const, reason: 'print_failed' }))
  const done = [t('hold.created', { code }), ...(released ? [t('hold.gift_released')] : [])]
  if (printed.ok) tell('ok', done.join(' — '), 3500)
  else void uiAlert(`${printerFaultText(t, printed.reason)}\n\n${done.join('\n')}`)
}

type Resumed = { ok: true; n: number } | { ok: false; reason: string }

/** Brings a parked sale back into the cart. */
export async function resumeHold(typed: string): Promise<Resumed> {
  const code = typed.trim().toUpperCase()
  return code ? resume(code) : { ok: false, reason: 'empty' }
}

const REFUSALS = { already_used: 'hold.already_used', offline: 'hold.offline' } as const

const resume = oneAtATime(
  async (code: string): Promise<Resumed> => {
    const found = await api.invoke('hold:lookup', code).catch(() => null)
    if (!found?.ok) {
      const reason = found?.reason ?? 'not_found'
      if (!tellOtherMode({ reason }))
        tell('err', translator.t(REFUSALS[reason as keyof typeof REFUSALS] ?? 'hold.not_found'), 3000)
      return { ok: false, reason }
    }
    const isNew = !useCartStore.getState().items.length
    // Before its lines: those have the prices of this list.
    if (isNew && found.price_list && registerFlags().pricelistsOn) switchPriceList(found.price_list)
    const added: string[] = []
    const dishes = new Set(found.items.map(({ dish }) => dish))
    for (const held of found.items) {
      const line = lineOfHold(held)
      const dish = added[held.dish ?? -1]
      const parent_item_id = dish && rowId(lineNow({ id: dish }) ?? { id: dish })
      // Its add-ons come after it, and are for nothing else. What is being cooked is not rung up anew.
      const isOwn = dishes.has(added.length) || held.in_kitchen
      const add = isOwn ? useCartStore.getState().appendItem : addLine
      added.push(add({ ...line, parent_item_id }))
      if (line.variant_id) void api.consumeVariantStock(line.variant_id, line.qty).catch(() => {})
    }
    // A till that is killed now must find the lines in the order or the code still open.
    const isSaved = await persistAllNewItems().then(
      () => true,
      () => false,
    )
    const { notes, order_id: parkedId } = found
    const { orderId } = useCartStore.getState()
    const into = orderId ? { orderId, parkedId, notes } : null
    if (isSaved) void api.invoke('hold:consume', found.code, into).catch(() => {})
    if (notes)
      screen.setState(({ orderMeta }) => ({
        orderMeta: { ...orderMeta, notes: jointNote([orderMeta.notes, notes]) ?? '' },
      }))
    const customer = found.customer_id && (await api.getCustomer(found.customer_id).catch(() => null))
    if (customer && !screen.getState().orderMeta.customer) await linkCustomer(customer).catch(() => {})
    const n = found.items.length
    tell('ok', translator.t('hold.imported', { n }), 2500)
    return { ok: true, n }
  },
  { ok: false, reason: 'busy' } as const,
)

const DISCOUNTS = ['percent', 'amount', STICKER]

function lineOfHold(line: HeldLine): NewCartLine {
  const value = Number(line.discount_value) || 0
  const isDiscount = value > 0 && DISCOUNTS.includes(line.discount_type ?? '')
  return {
    ...lineFields({ ...line, vat_rate: line.vat_rate ?? 10 }),
    product_name: String(line.product_name ?? '?'),
    qty: line.qty ?? 1,
    unit_price: line.unit_price ?? 0,
    course: line.course ?? screen.getState().defaultCourse,
    ...(line.in_kitchen && { status: line.status ?? 'served' }),
    discount_type: isDiscount ? line.discount_type : null,
    discount_value: isDiscount ? value : null,
  }
}
