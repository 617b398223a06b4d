import { isReservedCode } from '@zoltpos/pos-core/reserved-codes'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { type Answer, api } from '../../shell/api'
import { playScanSound } from '../../shell/i18n/sounds'
import { translator } from '../../shell/i18n/translator'
import { isPageCovered } from '../../shell/keys'
import { createQueue } from '../../shell/turns'
import { addProduct, addProductDirect, keepPendingQty, takePendingQty } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { isOutOfStock } from '../cart/line-rules'
import { closeDialog, dialogData } from '../dialogs/open'
import { registerFlags } from '../flags'
import { startNextSale } from '../leaving'
import { tell } from '../message'
import { readOrder } from '../order'
import { tellOtherMode } from '../other-mode'
import { usePosScreenStore } from '../screen'
import { askCloud } from '../special/ask-cloud'
import { resumeHold } from '../special/holds'
import { applyCouponCode } from '../tenders/coupons'
import { redeemDepositVoucher, takeBottles, takeScannedCard } from '../tenders/vouchers'
import { findByBarcode, isListed, tryMarkdownBarcode, tryScaleBarcode } from './price-labels'
import { classifyScanCode, looksLikeVoucherCode } from './scan-codes'

const screen = usePosScreenStore

const inTurn = createQueue()

/** Typed by hand. Takes its turn behind the code before it, whose article may still be looked up. */
export const enterCode = (code: string, qty: number) => inTurn(() => resolveScanCode(code, qty, true))

/**
 * From a reader, which doesn't see what lies over the register: whoever holds it hears that nothing was rung up. A paid
 * sale is over with the next one's first article. `typed`: somebody may have put digits in front of the code.
 */
export function scanCode(code: string, typed = false): Promise<void> {
  const qty = takePendingQty()
  return inTurn(async () => {
    while (isBusy()) await changeOfScreen()
    closeDialog('keypad')
    const paid = registerFlags().tablesHome ? undefined : dialogData('receipt')?.receipt
    if (paid) await startNextSale()
    if (await isCovered()) {
      keepPendingQty(qty)
      return tell('err', translator.t('pos.scan_refused', { code }), 4000)
    }
    await resolveScanCode(code, qty, typed)
    // The cashier may still be counting it out.
    if (paid?.change) tell('ok', `${translator.t('pos.change')}: ${formatMoney(paid.change)}`, 8000)
  })
}

/** It passes by itself. */
const isBusy = () => screen.getState().closingTicket || screen.getState().cloudBusy

async function isCovered(): Promise<boolean> {
  const covered = () => isPageCovered() || screen.getState().dialogs.length > 0
  // What was just closed goes when the page is drawn again.
  if (covered()) await new Promise((drawn) => setTimeout(drawn))
  return covered()
}

const changeOfScreen = () =>
  new Promise<void>((changed) => {
    const end = screen.subscribe(() => {
      end()
      changed()
    })
  })

/** The first kind of code that fits, from what can't be anything else to what only the back office knows. */
async function resolveScanCode(code: string, qty: number, typed: boolean): Promise<void> {
  const kind = classifyScanCode(code)
  const isEmpty = () => !useCartStore.getState().items.length
  if (kind === 'gift_card') return takeScannedCard(code)
  if (kind === 'coupon') return scanCoupon(code)
  if (await isLoyaltyCard(code)) return linkLoyaltyCard(code)
  if (kind === 'vidange') return void (await redeemDepositVoucher(code))
  if (kind === 'hold') {
    if ((await resumeHold(code)).ok) playScanSound()
    return
  }
  if (screen.getState().vidangeMode) return takeBottles(code, qty)
  // An article that the register doesn't know may be new, or no article: whoever holds the reader waits for both at once.
  const elsewhere =
    looksLikeVoucherCode(code) && !isListed(code) ? api.codeResolveCloud(code).catch(() => null) : null
  const product = await findByBarcode(code)
  if (product) return addScanned(product, qty)
  if ((await tryScaleBarcode(code, typed)) || (await tryMarkdownBarcode(code, qty, typed))) return
  if (isShortCoupon(code) && !isEmpty()) return void (await applyCouponCode(code))
  const known = elsewhere && (await askCloud(elsewhere))
  const found = known?.ok ? known.kind : null
  if (found === 'gift_card' || found === 'credit') return takeScannedCard(code)
  if (found === 'coupon') return scanCoupon(code)
  tell('err', translator.t('pos.scan_not_found', { code }), 2000)
}

/** Articles may begin like this too. */
const isShortCoupon = (code: string) => /^28\d{2,}$/.test(code)

async function scanCoupon(code: string) {
  if (!useCartStore.getState().items.length) return tell('err', translator.t('pos.coupon_need_cart'), 2500)
  await applyCouponCode(code)
}

type Scanned = NonNullable<Answer<'db:products:by-barcode'>>

/** Sells what a tap on the article sells, questions included. */
async function addScanned(product: Scanned, qty: number) {
  const variant = product.matched_variant
  const name = variant ? `${articleName(product)} · ${variant.name}` : articleName(product)
  // Goods that come back were sold before.
  if (variant && isOutOfStock(variant) && !screen.getState().refundMode)
    return tell('err', translator.t('pos.scan_soldout', { name }), 2000)
  keepPendingQty(qty)
  const done = variant ? addProductDirect(product, variant) : await addProduct(product)
  if (done) tell('ok', `+ ${qty > 1 ? `${qty}× ` : ''}${name}`, 1200)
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
  if (await linkCustomer(customer).catch(() => true))
    tell('ok', translator.t('pos.loyalty_card_found', { name: customer.name }), 2500)
}

type Customer = NonNullable<Answer<'db:customers:get'>>

/** The sale counts for this customer; null for nobody. False: it stays as it was, and the cashier knows why. */
export async function linkCustomer(
  customer: Customer | null,
  orderId = useCartStore.getState().orderId,
): Promise<boolean> {
  const showCustomer = (customer: Customer | null) => {
    if (useCartStore.getState().orderId === orderId)
      screen.setState(({ orderMeta }) => ({ orderMeta: { ...orderMeta, customer } }))
  }
  showCustomer(customer)
  const answer = orderId && (await api.updateOrder(orderId, { customer_id: customer?.id ?? null }))
  if (answer && !answer.ok) {
    // Another till may have named them, or somebody has just erased them.
    const { customer_id } = await api.getOrderById(orderId)
    const kept = customer_id ? await api.getCustomer(customer_id) : null
    showCustomer(kept)
    if (!tellOtherMode(answer))
      tell('err', translator.t('pos.customer_stays', { name: kept?.name ?? '' }), 6000)
    return false
  }
  if (customer) showFeedback({ kind: 'found', name: customer.name })
  // The points of whoever it counted for before are off the bill.
  await readOrder()
  return true
}
