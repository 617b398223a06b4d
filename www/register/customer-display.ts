/*
 * Mirrors the sale on the customer's display. While feedCustomerDisplay runs, each change of cart,
 * screen or language schedules a push, which compares what the customer would see with what was
 * last sent and, on a difference, sends an idle, cart or payment state. thankCustomer sends its
 * message outside that loop and notes the time, by which later pushes hold back the idle picture.
 * Branding, that time and the farewell timer belong to the module and outlive a single feed; the
 * last values sent and the push timer belong to one feed.
 */
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import type { CustomerDisplayState } from '@zoltpos/pos-core/customer-display'
import { knownLanguage } from '@zoltpos/pos-core/languages'
import { r2 } from '@zoltpos/pos-core/money'
import { translateLineNames } from '@zoltpos/pos-core/translations'
import { uiLocale } from '../format/locale'
import { modeAtRest, pushCustomerDisplay, readBranding } from '../shell/customer-display'
import { translator } from '../shell/i18n/translator'
import { currentBill, promoLabelFor } from './cart/bill'
import { useCartStore } from './cart/cart'
import { rowId } from './cart/stored-line'
import { catalogueIndex } from './catalogue/catalogue'
import { dialogData } from './dialogs/open'
import { usePosScreenStore } from './screen'

type Branding = Partial<Awaited<ReturnType<typeof readBranding>>>

const THANKS_MS = 6500

let branding: Branding = {}
/** While the customer is being thanked, across visits. A new sale ends it, an empty register doesn't. */
let thankedAt = Number.NEGATIVE_INFINITY
/** The customer who was thanked takes his language along. */
let farewell: ReturnType<typeof setTimeout> | undefined

/** After a sale: the display thanks for a while, whatever the register does next. */
export function thankCustomer() {
  thankedAt = Date.now()
  pushCustomerDisplay({ mode: 'thanks', ...branding, customer: null, customer_feedback: null })
}

/** Keeps the customer's screen in step with the sale, until the answered function is called. */
export function feedCustomerDisplay(): () => void {
  // Empty means that this feed has sent nothing yet, so the comparison is skipped until the first
  // state goes out.
  let shown: unknown[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  // A farewell left by an earlier feed would otherwise replace the picture of the new one.
  clearTimeout(farewell)

  const push = () => {
    const seen = whatCustomersSee()
    // Values are compared by position and identity. whatCustomersSee therefore has to keep its
    // order and must not build fresh objects, or every store change would be sent.
    if (shown.length && seen.every((value, at) => Object.is(value, shown[at]))) return
    const state = displayState()
    const thanksLeft = thankedAt + THANKS_MS - Date.now()
    // Two seconds after the thanks, 4500 ms are left, and the idle picture is tried again then.
    // Nothing is recorded as shown on this path, so the retry isn't mistaken for a repetition.
    if (state.mode === 'idle' && thanksLeft > 0) {
      timer = setTimeout(push, thanksLeft)
      return
    }
    // Once a new sale has been on the display, emptying the cart goes back to idle at once.
    if (state.mode !== 'idle') thankedAt = Number.NEGATIVE_INFINITY
    shown = seen
    pushCustomerDisplay(state)
  }
  // Behind the tap: the cashier's own screen comes first.
  const soon = () => {
    clearTimeout(timer)
    // Each call replaces the waiting timer, so several store changes in one go end in a single
    // push. It also replaces a timer that waits for the thanks to end; push then works out the
    // remaining time again.
    timer = setTimeout(push)
  }

  void readBranding().then(
    (read) => {
      branding = read
      soon()
    },
    () => {},
  )
  soon()
  const ends = [useCartStore.subscribe(soon), usePosScreenStore.subscribe(soon)]
  translator.on('languageChanged', soon)
  return () => {
    for (const end of ends) end()
    translator.off('languageChanged', soon)
    clearTimeout(timer)
    // Stopping in the middle of the thanks leaves them up for the rest of their time; otherwise
    // the display goes to its resting mode now, without the customer's data.
    const thanksLeft = thankedAt + THANKS_MS - Date.now()
    if (thanksLeft > 0) farewell = setTimeout(() => pushCustomerDisplay({ lang: uiLocale() }), thanksLeft)
    else {
      const nobody = { lang: uiLocale(), customer: null, customer_feedback: null }
      pushCustomerDisplay({ mode: modeAtRest(), ...branding, ...nobody })
    }
  }
}

const isPaying = () => Boolean(dialogData('payment') || dialogData('preconto') || dialogData('receipt'))

/** A change of one of these is news for the customer. */
function whatCustomersSee() {
  const { cdQr, cdCash, cdFeedback, orderMeta } = usePosScreenStore.getState()
  return [
    isPaying(),
    dialogData('receipt'),
    cdQr,
    cdCash,
    cdFeedback,
    orderMeta.customer,
    // The bill is a new one whenever lines, discounts, payments or promotions change.
    currentBill(),
    branding,
    uiLocale(),
  ]
}

function displayState(): CustomerDisplayState {
  const { cdQr, cdCash, cdFeedback, orderMeta, products } = usePosScreenStore.getState()
  const { items, vatTotal } = useCartStore.getState()
  const { customer } = orderMeta
  const { bill, amountDue, dueAfterPrepaid, costOf } = currentBill()
  const { t } = translator
  const common = {
    lang: knownLanguage(customer?.language) ?? uiLocale(),
    ...branding,
    customer: customer && { name: customer.name, loyalty_points: customer.loyalty_points },
    customer_feedback: cdFeedback && (cdFeedback.kind === 'found' ? 'found' : 'card_not_found'),
    pole: { welcome: t('pos.pole_welcome'), thanks1: t('pos.pole_thanks1'), thanks2: t('pos.pole_thanks2') },
  }
  const paying = isPaying()
  // An empty cart is idle only while no payment, preconto or receipt dialog is open.
  if (!paying && !items.length) return { mode: 'idle', ...common }

  const { byId } = catalogueIndex(products)
  // Lines without a product, or with one that the catalogue doesn't hold, add nothing here, but
  // they stay in the cart that is shown.
  const sold = items.flatMap(({ product_id }) => (product_id && byId.get(product_id)) || [])
  const cart = translateLineNames(underTheirDish(items, rowId), sold, common.lang).map((line) => ({
    product_name: line.product_name,
    qty: line.qty,
    unit_price: line.unit_price,
    amount: costOf(line).gross,
    promo: promoLabelFor(line.id),
  }))
  // Savings add up three kinds of reduction: 1.50 on lines, 2.00 on the order and no promotion
  // show 3.50. A negative sum is shown as zero.
  const sums = {
    cart,
    vat_total: vatTotal(),
    savings: Math.max(0, r2(bill.lineDiscount + bill.orderDiscount + bill.promo)),
  }
  if (!paying) return { mode: 'cart', total: amountDue, ...sums, ...common }
  return {
    mode: 'payment',
    total: dueAfterPrepaid,
    ...sums,
    qr_data_uri: cdQr?.qr ?? null,
    qr_url: cdQr?.url ?? null,
    receipt_number: dialogData('receipt')?.receipt.receiptNumber ?? null,
    amount_given: cdCash?.given ?? null,
    change_due: cdCash?.change ?? null,
    ...common,
  }
}
