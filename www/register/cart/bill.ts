import { type Bill, computeBill, lineGross, lineNet, type OrderAmounts } from '@zoltpos/pos-core/bill'
import { type BilledLine, leftOf } from '@zoltpos/pos-core/bill-left'
import { isRecord } from '@zoltpos/pos-core/fields'
import { lineDiscountCents } from '@zoltpos/pos-core/line-discounts'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { mealVoucherCap } from '@zoltpos/pos-core/payment-step'
import { isMedia, type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import { type PromotableLine, type Promotion, promotionsOn } from '@zoltpos/pos-core/promotions'
import { NOTHING_SETTLED } from '@zoltpos/pos-core/settled'
import { lineCents } from '@zoltpos/pos-core/vat'
import { uiLocale } from '../../format/locale'
import { formatMoney } from '../../format/money'
import type { TextKey } from '../../shell/i18n/keys'
import { catalogueIndex, lastAnswer } from '../catalogue/catalogue'
import { type OrderMeta, type Product, usePosScreenStore } from '../screen'
import { type CartLine, useCartStore } from './cart'
import { rowId } from './stored-line'

/** The bill that stored lines make. */
export function billOfLines(
  lines: readonly BilledLine[],
  { settled, ...order }: Pick<OrderMeta, 'settled'> & OrderAmounts,
  promotion: number,
  smallestCoin: number,
) {
  const bill = { ...computeBill(lines, order, promotion), promotion }
  return {
    ...bill,
    /** A happy hour that begins after somebody has paid lowers no receipt. */
    total: Math.max(bill.total, bill.paid),
    ...leftOf(lines, settled, bill, smallestCoin),
  }
}

export interface LineCost {
  /** As on paper. */
  gross: number
  /** After its own discount. */
  net: number
}

type LinePromotions = { name: string; amount: number }[]

/** The bill of the open order as it stands now. */
export interface RegisterBill {
  bill: ReturnType<typeof billOfLines>
  /** After every discount and what was prepaid. */
  billTotal: number
  /** Less what earlier receipts of the order took in. */
  amountDue: number
  promoAmount: number
  /** Less the payments already taken: what the payment dialog collects. */
  dueAfterPrepaid: number
  /** Cart line id → the automatic promotions on that line. */
  promoByItem: ReadonlyMap<string, LinePromotions>
  /** What a cart line costs, with its share of the bill's odd cents. */
  costOf(line: CartLine): LineCost
  /** The most that meal vouchers may pay. */
  mealCap: number
}

/** What a guest was asked for holds until that payment is over, whatever promotion begins or ends meanwhile. */
export const askedSince = (): number | null =>
  usePosScreenStore.getState().dialogs.find(({ name }) => name === 'payment' || name === 'split')?.since ??
  null

/** The automatic promotions of any lines, such as those that a ticket closes with. */
export function promoFor(lines: readonly (PromotableLine & { id: string })[], settled = NOTHING_SETTLED) {
  const { products, orderMeta, promotions } = usePosScreenStore.getState()
  const { byId } = catalogueIndex(products)
  const context = { loyaltyCustomer: Boolean(orderMeta.customer), lang: uiLocale() }
  const categoryOf = (id: string) => byId.get(id)?.category_id
  return promotionsOn(lines, settled, promotions, categoryOf, askedSince() ?? Date.now(), context)
}

const billOfCart = lastAnswer(
  (
    items: CartLine[],
    meta: OrderMeta,
    prepaidLines: PaymentLine[],
    products: Product[],
    promotions: Promotion[],
    lang: string | undefined,
    since: number | null,
    cashRounding: number,
  ): RegisterBill => {
    const { byId } = catalogueIndex(products)
    const lines = items.map((line) => ({ ...line, id: rowId(line) }))
    const { total, perLine, index } = promotionsOn(
      lines,
      meta.settled,
      promotions,
      (id) => byId.get(id)?.category_id,
      since ?? Date.now(),
      { loyaltyCustomer: Boolean(meta.customer), lang },
    )
    const bill = billOfLines(lines, meta, total, cashRounding)
    const charged = toCents(bill.net - bill.prepaid)
    const { gross } = lineDiscountCents(lines, charged)
    const nets = lineCents(lines, toCents(bill.afterLine))
    const costs = new Map(
      items.map(({ id }, at) => [id, { gross: gross[at]! / 100, net: nets[at]! / 100 }] as const),
    )
    const promoted = perLine.map((promos, at) => [items[index[at]!]!.id, promos] as const)
    return {
      bill,
      billTotal: bill.total,
      amountDue: bill.due,
      promoAmount: total,
      dueAfterPrepaid: Math.max(0, r2(bill.due - sumPayments(prepaidLines))),
      promoByItem: new Map(promoted.filter(([, promos]) => promos.length)),
      costOf: (line) => costs.get(line.id) ?? { gross: lineGross(line), net: lineNet(line) },
      mealCap: mealVoucherCap({
        items,
        eligible: (productId) => byId.get(productId)?.meal_voucher_eligible !== 0,
        billTotal: bill.total,
      }),
    }
  },
)

export function currentBill(): RegisterBill {
  const { orderMeta, prepaidLines, products, promotions, cashRounding } = usePosScreenStore.getState()
  return billOfCart(
    useCartStore.getState().items,
    orderMeta,
    prepaidLines,
    products,
    promotions,
    uiLocale(),
    askedSince(),
    cashRounding,
  )
}

/** The bill, for a component that shows it. */
export function useBill(): RegisterBill {
  useCartStore(currentBill)
  return usePosScreenStore(currentBill)
}

/** What stands between the lines and what is left to pay, so that the one adds up to the other. */
export function reductionsOf({
  afterLine,
  orderDiscount,
  promo,
  prepaid,
  paid,
  due,
}: Bill): { name: TextKey; amount: number }[] {
  const all: { name: TextKey; amount: number }[] = [
    { name: 'pos.discount_applied', amount: orderDiscount },
    { name: 'pos.promo_applied', amount: promo },
    { name: 'pos.prepaid_applied', amount: prepaid },
    { name: 'pos.split_already_paid', amount: paid },
  ]
  const [first, ...others] = all.filter(({ amount }) => amount > 0)
  if (!first) return []
  // The bill rounds each of its sums: the first one here takes what lies between. More is no rounding.
  const odd = r2(afterLine - due - [first, ...others].reduce((sum, { amount }) => sum + amount, 0))
  return [{ ...first, amount: Math.abs(odd) < 0.03 ? r2(first.amount + odd) : first.amount }, ...others]
}

/** "Happy hour −1,00 €", or null. */
export function promoLabelFor(lineId: string): string | null {
  const promotions = currentBill().promoByItem.get(lineId) ?? []
  return promotions.map(({ name, amount }) => `${name} −${formatMoney(amount)}`).join(' · ') || null
}

/** What was paid before checkout, as the order keeps it. */
export function parsePrepaidLines(text: string | null | undefined): PaymentLine[] {
  let list: unknown
  try {
    list = JSON.parse(text || '[]')
  } catch {
    return []
  }
  return (Array.isArray(list) ? list : [])
    .filter((line) => typeof line?.amount === 'number' && line.amount > 0 && isMedia(String(line.media)))
    .map(({ id, media, amount, label, qty, automatic, dishes, redeem_id, hold_id }) => ({
      ...(typeof id === 'string' && { id }),
      media,
      amount,
      label,
      qty,
      ...(automatic === true && { automatic }),
      ...(isRecord(dishes) && { dishes: dishes as PaymentLine['dishes'] }),
      ...(typeof redeem_id === 'string' && { redeem_id }),
      ...(typeof hold_id === 'string' && { hold_id }),
    }))
}
