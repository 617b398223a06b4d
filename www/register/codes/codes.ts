import { isReservedCode } from '@zoltpos/pos-core/reserved-codes'
import { type Answer, api } from '../../shell/api'
import { playScanSound } from '../../shell/i18n/sounds'
import { translator } from '../../shell/i18n/translator'
import { createQueue } from '../../shell/turns'
import { addProductDirect } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { isOutOfStock } from '../cart/line-rules'
import { registerFlags } from '../flags'
import { tell } from '../message'
import { usePosScreenStore } from '../screen'
import { askCloud } from '../special/ask-cloud'
import { resumeHold } from '../special/holds'
import { applyCouponCode } from '../tenders/coupons'
import { redeemDepositVoucher, takeBottles, takeScannedCard } from '../tenders/vouchers'
import { findByBarcode, tryMarkdownBarcode, tryScaleBarcode } from './price-labels'
import { classifyScanCode, looksLikeVoucherCode } from './scan-codes'

const screen = usePosScreenStore

const inTurn = createQueue()

/** Takes its turn behind the code before it, whose article may still be looked up. */
export const enterCode = (code: string, qty: number) => inTurn(() => resolveScanCode(code, qty))

/** The first kind of code that fits, from what can't be anything else to what only the back office knows. */
async function resolveScanCode(code: string, qty: number): Promise<void> {
  const kind = classifyScanCode(code)
  const isEmpty = () => !useCartStore.getState().items.length
  if (kind === 'gift_card') return takeScannedCard(code)
  if (kind === 'coupon') return scanCoupon(code)
  if (await isLoyaltyCard(code)) return linkLoyaltyCard(code)
  if (/^28\d{2,}$/.test(code) && !isEmpty()) return void (await applyCouponCode(code))
  if (kind === 'vidange') return void (await redeemDepositVoucher(code))
  if (kind === 'hold') {
    if ((await resumeHold(code)).ok) playScanSound()
    return
  }
  if (screen.getState().vidangeMode) return takeBottles(code, qty)
  const product = await findByBarcode(code)
  if (product) return addScanned(product, qty)
  if ((await tryScaleBarcode(code)) || (await tryMarkdownBarcode(code, qty))) return
  const known = looksLikeVoucherCode(code) ? await askCloud(api.codeResolveCloud(code)) : null
  const found = known?.ok ? known.kind : null
  if (found === 'gift_card' || found === 'credit') return takeScannedCard(code)
  if (found === 'coupon') return scanCoupon(code)
  tell('err', translator.t('pos.scan_not_found', { code }), 2000)
}

async function scanCoupon(code: string) {
  if (!useCartStore.getState().items.length) return tell('err', translator.t('pos.coupon_need_cart'), 2500)
  await applyCouponCode(code)
}

type Scanned = NonNullable<Answer<'db:products:by-barcode'>>

function addScanned(product: Scanned, qty: number) {
  const variant = product.matched_variant
  const name = variant ? `${product.name} · ${variant.name}` : product.name
  const { refundMode, stock } = screen.getState()
  const stock_qty = variant ? variant.stock_qty : stock.get(product.id)
  // Goods that come back were sold before.
  if (!refundMode && isOutOfStock({ stock_qty }))
    return tell('err', translator.t('pos.scan_soldout', { name }), 2000)
  if (!refundMode) tell('ok', `+ ${qty > 1 ? `${qty}× ` : ''}${name}`, 1200)
  screen.setState({ pendingQty: qty })
  addProductDirect(product, variant)
}

const isLoyaltyCard = async (code: string) =>
  registerFlags().loyaltyOn &&
  !isReservedCode(code) &&
  Boolean((await api.invoke('loyalty:is-card', code).catch(() => null))?.isCard)

const FEEDBACK_MS = 3000

/** The customer's display answers too. */
function showFeedback(cdFeedback: { kind: 'found' | 'card_not_found'; name?: string }) {
  screen.setState({ cdFeedback })
  setTimeout(() => {
    if (screen.getState().cdFeedback === cdFeedback) screen.setState({ cdFeedback: null })
  }, FEEDBACK_MS)
}

export async function linkLoyaltyCard(code: string): Promise<void> {
  const { customer } = await api.invoke('loyalty:lookup-card', code)
  if (!customer) {
    showFeedback({ kind: 'card_not_found' })
    return tell('err', translator.t('pos.loyalty_card_unlinked'), 2500)
  }
  await linkCustomer(customer).catch(() => {})
  tell('ok', translator.t('pos.loyalty_card_found', { name: customer.name }), 2500)
}

type Customer = NonNullable<Answer<'db:customers:get'>>

/** The sale counts for this customer; null for nobody. */
export async function linkCustomer(customer: Customer | null): Promise<void> {
  screen.setState(({ orderMeta }) => ({ orderMeta: { ...orderMeta, customer } }))
  if (customer) showFeedback({ kind: 'found', name: customer.name })
  const { orderId } = useCartStore.getState()
  if (orderId) await api.updateOrder(orderId, { customer_id: customer?.id ?? null })
}
