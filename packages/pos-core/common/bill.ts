import { numberOf, r2 } from './money'

/** What pricing reads of an order line. Prices include VAT; a credit line has a negative one. */
export interface PricedLine {
  qty?: number | null
  unit_price?: number | null
  /** "percent", or anything else for an amount in euros off the whole line. */
  discount_type?: string | null
  discount_value?: number | null
}

export interface OrderAmounts {
  /** "percent" or "fixed"; without a type there is no order discount. */
  discount_type?: string | null
  discount_value?: number | null
  prepaid_total?: number | null
  /** What earlier receipts of the order already paid. */
  paid_amount?: number | null
}

export interface Bill {
  gross: number
  afterLine: number
  goods: number
  credits: number
  lineDiscount: number
  orderDiscount: number
  promo: number
  /** After all of these; below zero where bottles are worth more than the goods. */
  net: number
  prepaid: number
  total: number
  paid: number
  due: number
}

export const lineGross = (line: PricedLine): number => numberOf(line.qty) * numberOf(line.unit_price)

export const clampLinePercent = (value: unknown): number => Math.min(100, Math.max(0, numberOf(value)))

/** The line after its own discount, not rounded. Credit lines and free lines never take one. */
export function lineNet(line: PricedLine): number {
  const gross = lineGross(line)
  const discount = numberOf(line.discount_value)
  if (discount <= 0 || gross <= 0) return gross
  if (line.discount_type === 'percent') return gross * (1 - clampLinePercent(discount) / 100)
  return Math.max(0, gross - discount)
}

export function orderDiscountOf(goods: number, type?: string | null, value?: number | null): number {
  const discount = numberOf(value)
  if (!type || discount <= 0 || goods <= 0) return 0
  return type === 'percent' ? (goods * Math.min(100, discount)) / 100 : Math.min(discount, goods)
}

export function computeBill(lines: readonly PricedLine[], order?: OrderAmounts | null, promotion = 0): Bill {
  let gross = 0
  let afterLine = 0
  let goods = 0
  let credits = 0
  for (const line of lines) {
    const net = lineNet(line)
    gross += lineGross(line)
    afterLine += net
    if (net >= 0) goods += net
    else credits += net
  }

  // On the goods alone: a returned bottle neither carries nor lowers the customer's discount.
  const orderDiscount = orderDiscountOf(goods, order?.discount_type, order?.discount_value)
  const afterOrder = afterLine - orderDiscount
  const offered = Math.max(0, numberOf(promotion))
  const promo = Math.min(offered, Math.max(0, afterOrder))
  const afterPromo = afterOrder - promo
  const prepaidAvailable = Math.max(0, numberOf(order?.prepaid_total))
  const prepaid = Math.min(prepaidAvailable, Math.max(0, afterPromo))
  // Below zero where guests brought bottles, paid the rest and got a dish back: it is on the bill again, and to be paid whole.
  const paid = r2(numberOf(order?.paid_amount))

  return {
    gross: r2(gross),
    afterLine: r2(afterLine),
    goods: r2(goods),
    credits: r2(credits),
    lineDiscount: r2(gross - afterLine),
    orderDiscount: r2(orderDiscount),
    promo: r2(promo),
    net: r2(afterOrder - offered),
    prepaid: r2(prepaid),
    total: Math.max(0, r2(afterPromo - prepaid)),
    paid,
    due: Math.max(0, r2(afterPromo - prepaid - paid)),
  }
}

/**
 * Scales the goods so that all weights add up to the target; credit lines keep their face value. Null when there
 * are no goods to scale.
 */
export function effectiveWeights(weights: readonly number[], target: number): number[] | null {
  let goods = 0
  let credits = 0
  for (const weight of weights) {
    if (weight > 0) goods += weight
    else credits += weight
  }
  if (goods <= 0) return null
  const factor = (target - credits) / goods
  return weights.map((weight) => (weight > 0 ? weight * factor : weight))
}
