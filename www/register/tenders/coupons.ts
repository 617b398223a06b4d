/*
 * Applies a coupon to the current order and keeps its discount true while the cart changes. A code
 * goes with the basket to the back office; a discount above zero is stored on the order first and
 * only then in `sale.coupon` and the screen's `orderMeta`. From then on each change of the cart's
 * items has the same coupon judged again, which may alter or remove it. An order opened later gets
 * its coupon back from its stored credits.
 */
import { lineNet } from '@zoltpos/pos-core/bill'
import { r2 } from '@zoltpos/pos-core/money'
import { reservedCodeKind } from '@zoltpos/pos-core/reserved-codes'
import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import { playScanSound } from '../../shell/i18n/sounds'
import { translator } from '../../shell/i18n/translator'
import { oneAtATime } from '../../shell/turns'
import { useCartStore } from '../cart/cart'
import { sayCharged } from '../cart/charged'
import { persistAllNewItems } from '../cart/saving'
import { catalogueIndex } from '../catalogue/catalogue'
import { type CouponAnswer, couponReasonKey } from '../codes/coupon-reasons'
import { tell } from '../message'
import { tellOtherMode } from '../other-mode'
import { sale } from '../sale'
import { usePosScreenStore } from '../screen'
import { askCloud } from '../special/ask-cloud'

const screen = usePosScreenStore

const sameCode = (a: string, b: string) => a.trim().toUpperCase() === b.trim().toUpperCase()

/** What the back office looks at. A gift card that is being sold is no goods. */
function basket(code: string) {
  const { items, total } = useCartStore.getState()
  const { byId } = catalogueIndex(screen.getState().products)
  // A unit's price is the line's net divided by its quantity: a net of 9 for 2 pieces is sent as
  // 4.5. At a quantity of zero or less the plain unit price goes instead, so nothing is divided by
  // zero.
  return {
    code,
    cart_total: total(),
    items: items
      .filter((line) => !line.gift_card_code)
      .map((line) => ({
        product_id: line.product_id ?? null,
        category_id: (line.product_id && byId.get(line.product_id)?.category_id) || null,
        combo_id: line.combo_id ?? null,
        qty: line.qty,
        price: line.qty > 0 ? lineNet(line) / line.qty : line.unit_price,
      })),
  }
}

/** One for each ticket. False: it gave nothing, and the cashier knows why. */
export const applyCouponCode = oneAtATime(async (code: string): Promise<boolean> => {
  const { t } = translator
  if (!useCartStore.getState().items.length) return false
  // Either place may know the coupon, so both are asked before a second one is let in.
  const present = screen.getState().orderMeta.coupon_code ?? sale.coupon?.code
  if (present) {
    tell('err', t(sameCode(present, code) ? 'pos.coupon_already_applied' : 'pos.coupon_one_per_ticket'), 2500)
    return false
  }
  const answer = await askCloud(api.couponValidateCloud(basket(code)))
  // No answer, a refusal and a discount that rounds to zero all end as 0 and are refused below.
  const discount = answer?.ok ? r2(answer.discount) : 0
  if (discount <= 0) {
    tell('err', refusalText(answer ?? { ok: false, reason: 'net' }, code), 4000)
    return false
  }
  // Has to come before `keepCoupon`, which gives up when the cart has no order id.
  await persistAllNewItems()
  const kept = await keepCoupon({ code, discount })
  if (!kept.ok) {
    if (kept.reason === 'has_payments') sayCharged(screen.getState().orderMeta.paid_amount)
    // The order has ended meanwhile, at another till.
    else if (!tellOtherMode(kept)) tell('err', t('tables.paid_elsewhere'), 4000)
    return false
  }
  playScanSound()
  tell('ok', t('pos.coupon_applied_toast', { code, amount: formatMoney(discount) }), 2000)
  return true
}, false)

function refusalText(answer: CouponAnswer, code: string): string {
  const key = couponReasonKey(answer)
  if (key === 'pos.coupon_invalid' && reservedCodeKind(code) === 'coupon')
    return translator.t('pos.coupon_unknown', { code })
  // A reason such as "http_503" is shown to the cashier as "503".
  return translator.t(key, { code: (answer.reason ?? '').replace('http_', '') })
}

/** The order keeps it too: another till or the next start find the same bill. */
async function keepCoupon(
  coupon: { code: string; discount: number } | null,
): Promise<{ ok: boolean; reason?: string }> {
  const { orderId } = useCartStore.getState()
  if (!orderId) return { ok: false }
  const kept = coupon && { code: coupon.code, euros: coupon.discount }
  const answer = await api.invoke('db:orders:set-coupon', orderId, kept)
  // The cart may have moved to another order during the call; this coupon must then not land on
  // that sale.
  if (!answer?.ok || useCartStore.getState().orderId !== orderId) return { ...answer, ok: false }
  sale.coupon = coupon
  screen.setState(({ orderMeta }) => ({
    orderMeta: { ...orderMeta, prepaid_total: answer.prepaid_total, coupon_code: coupon?.code ?? null },
  }))
  return { ok: true }
}

const SETTLE_MS = 400

/** A coupon has to earn its discount again whenever the cart has changed. Answers the function that ends it. */
export function followCoupon(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let changes = 0
  const end = useCartStore.subscribe((cart, before) => {
    if (cart.items === before.items || !sale.coupon) return
    // The number tells a late answer from the current one: if change 4 comes while change 3 is
    // being judged, the answer to 3 is dropped.
    const change = ++changes
    clearTimeout(timer)
    timer = setTimeout(() => revalidate(() => change === changes).catch(() => {}), SETTLE_MS)
  })
  return () => {
    clearTimeout(timer)
    // Clearing the timer doesn't stop a request already under way; raising the count makes its
    // answer stale.
    changes++
    end()
  }
}

async function revalidate(isLatest: () => boolean) {
  const { coupon } = sale
  if (!coupon) return
  const answer = await api.couponValidateCloud(basket(coupon.code))
  // Without a real verdict on this very coupon and cart, the discount stays as it is.
  if (!isLatest() || sale.coupon !== coupon || !answer || isOffline(answer)) return
  const discount = answer.ok ? Math.max(0, r2(answer.discount)) : 0
  // Less than half a cent apart is the same discount, so nothing is written.
  if (Math.abs(discount - coupon.discount) < 0.005) return
  // Zero takes the coupon off the order, and the cashier is told; a merely different amount
  // replaces the old one silently.
  const { ok: kept } = await keepCoupon(discount > 0 ? { code: coupon.code, discount } : null)
  if (kept && discount === 0)
    tell('err', translator.t('pos.coupon_removed_condition', { code: coupon.code }), 4000)
}

/** Nobody said that the coupon is worth less. */
const isOffline = ({ ok, reason }: CouponAnswer) =>
  !ok &&
  /^net$|network|offline|timeout|fetch|no_(pos_)?token|no_company|not_activated|http_(0|5\d\d)$/i.test(
    reason ?? '',
  )

/** An order that had its coupon before this visit. */
export async function findCoupon(orderId: string) {
  const taken = await api.invoke('db:orders:money-taken', orderId).catch(() => null)
  const coupon = taken?.credits.find(({ kind }) => kind === 'coupon')
  // A coupon applied while this was being read wins, and an order left meanwhile is ignored.
  if (!coupon || sale.coupon || useCartStore.getState().orderId !== orderId) return
  sale.coupon = { code: coupon.owner, discount: coupon.euros }
  screen.setState(({ orderMeta }) => ({ orderMeta: { ...orderMeta, coupon_code: coupon.owner } }))
}
