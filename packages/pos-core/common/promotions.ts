import { isPricedElsewhere } from '../fiscal-belgium/device-id'
import { lineNet, type PricedLine } from './bill'
import { numberOf, r2 } from './money'
import { orderedAsOf } from './ordered-as'
import { KEPT, openPartOf, type Settled, sumOfAmounts } from './settled'
import { type Instant, readStamp } from './time'
import { translatedName } from './translations'

/** An automatic promotion as the back office defined it. */
export interface Promotion {
  id: string
  name: string
  name_translations?: string | null
  /** "percent", "fixed_euro", "x_plus_x_free" or "price_at_qty"; nothing else takes anything off. */
  type: string
  value?: number | null
  buy_qty?: number | null
  free_qty?: number | null
  fixed_price?: number | null
  requires_coupon?: number | null
  requires_loyalty?: number | null
  /** "all", "product", "category" or "menu". */
  applies_to: string
  applies_id?: string | null
  starts_at?: string | null
  ends_at?: string | null
}

export interface PromoLine {
  productId: string | null
  categoryId: string | null
  /** The unit price after the line's own discount. */
  price: number
  qty: number
  comboId: string | null
}

export interface PromoContext {
  loyaltyCustomer?: boolean
  lang?: string | null
}

interface PromoBreakdown {
  total: number
  /** What each promotion took off each line. Not cut when the total is, so their sum can exceed it. */
  perLine: { name: string; amount: number }[][]
}

export interface PromotableLine extends PricedLine {
  product_id?: string | null
  combo_id?: string | null
  gift_card_code?: string | null
  ordered_as?: string | null
  /** The device that took the line, when it wasn't this till. */
  origin_device?: string | null
}

/** The lines that promotions may touch, and where each one stands among the order's lines. */
export function promoLinesOf(
  orderLines: readonly PromotableLine[],
  categoryOf: (productId: string) => string | null | undefined,
): { lines: PromoLine[]; index: number[] } {
  const lines: PromoLine[] = []
  const index: number[] = []
  orderLines.forEach((line, at) => {
    if (numberOf(line.unit_price) < 0 || line.gift_card_code || isPricedElsewhere(line.origin_device)) return
    const qty = numberOf(line.qty)
    // A menu belongs to no category here. Of an article that this till hasn't heard of, only the line itself says more.
    const article = line.combo_id && !line.product_id ? null : orderedAsOf(line.ordered_as)
    const productId = line.product_id ?? article?.id ?? null
    lines.push({
      productId,
      categoryId: (article ? article.category : productId && categoryOf(productId)) || null,
      price: qty > 0 ? lineNet(line) / qty : 0,
      qty,
      comboId: line.combo_id ?? null,
    })
    index.push(at)
  })
  return { lines, index }
}

function lineMatches(promotion: Promotion, line: PromoLine): boolean {
  switch (promotion.applies_to) {
    case 'all':
      return true
    case 'product':
      return line.productId !== null && line.productId === promotion.applies_id
    case 'category':
      return line.categoryId !== null && line.categoryId === promotion.applies_id
    case 'menu':
      return !!line.comboId && (!promotion.applies_id || promotion.applies_id === line.comboId)
    default:
      return false
  }
}

/** A time without a zone is the till's own; a bare date is midnight UTC. */
const parseDate = (text: string | null | undefined): number | null => readStamp(text, 'local')

export function inWindow(
  start: string | null | undefined,
  end: string | null | undefined,
  at: Instant,
): boolean {
  const from = parseDate(start)
  const until = parseDate(end)
  const now = Number(at)
  return (from === null || now >= from) && (until === null || now <= until)
}

/** What one promotion takes off the lines it matches, given their amount and quantity. */
export function discountOf(promotion: Promotion, amount: number, qty: number): number {
  return Math.min(amount, fullDiscount(promotion, amount, qty))
}

function fullDiscount(promotion: Promotion, amount: number, qty: number): number {
  const value = numberOf(promotion.value)
  const buy = numberOf(promotion.buy_qty)
  const free = numberOf(promotion.free_qty)
  const unit = qty > 0 ? amount / qty : 0
  switch (promotion.type) {
    case 'percent':
      return r2((amount * value) / 100)
    case 'fixed_euro':
      return value
    case 'x_plus_x_free':
      return buy + free > 0 ? r2(Math.floor(qty / (buy + free)) * free * unit) : 0
    case 'price_at_qty': {
      if (buy <= 0) return 0
      const groups = Math.floor(qty / buy)
      return Math.max(0, r2(groups * buy * unit - groups * numberOf(promotion.fixed_price)))
    }
    default:
      return 0
  }
}

/** Every promotion is computed on the full amounts, whatever the others took; only the sum is capped. */
export function computePromoBreakdown(
  lines: readonly PromoLine[],
  promotions: readonly Promotion[],
  at: Instant,
  context: PromoContext = {},
): PromoBreakdown {
  const perLine: PromoBreakdown['perLine'] = lines.map(() => [])
  let total = 0
  for (const promotion of promotions)
    if (isOn(promotion, at, context)) total += takeOff(promotion, lines, perLine, context)
  return { total: capped(total, lines), perLine }
}

const isOn = (
  { requires_coupon, requires_loyalty, starts_at, ends_at }: Promotion,
  at: Instant,
  context: PromoContext,
) =>
  !requires_coupon &&
  (!requires_loyalty || context.loyaltyCustomer === true) &&
  inWindow(starts_at, ends_at, at)

/** Notes on each line what the promotion takes off it; answers the sum. */
function takeOff(
  promotion: Promotion,
  lines: readonly PromoLine[],
  perLine: PromoBreakdown['perLine'],
  { lang }: PromoContext,
): number {
  const matched = lines.flatMap((line, position) => (lineMatches(promotion, line) ? [position] : []))
  const amount = matched.reduce((sum, position) => sum + worthOf(lines[position]!), 0)
  const qty = matched.reduce((sum, position) => sum + lines[position]!.qty, 0)
  const discount = amount > 0 && qty > 0 ? discountOf(promotion, amount, qty) : 0
  if (discount <= 0) return 0

  const name = translatedName(promotion.name, promotion.name_translations, lang)
  let taken = 0
  for (const position of matched) {
    const isLast = position === matched.at(-1)
    const part = r2(isLast ? discount - taken : (discount * worthOf(lines[position]!)) / amount)
    taken = r2(taken + part)
    if (part > 0) perLine[position]!.push({ name, amount: part })
  }
  return discount
}

const capped = (total: number, lines: readonly PromoLine[]) =>
  r2(
    Math.min(
      total,
      lines.reduce((sum, line) => sum + worthOf(line), 0),
    ),
  )

export interface PromotionsOn extends PromoBreakdown {
  /** Of each promotion that is on, what it takes off the whole bill, be it nothing; and what others have taken off. */
  promos: Record<string, number>
  /** Where each entry of `perLine` stands among the lines. */
  index: number[]
}

/**
 * What promotions take off a bill of which a part may be settled. One that was on when somebody paid, and still is,
 * counts as if one guest paid for everything; one that began since leaves out what was paid; one that is over keeps what
 * it took off.
 */
export function promotionsOn(
  orderLines: readonly (PromotableLine & { id: string })[],
  settled: Settled,
  promotions: readonly Promotion[],
  categoryOf: (productId: string) => string | null | undefined,
  at: Instant,
  context: PromoContext = {},
): PromotionsOn {
  const { lines, index } = promoLinesOf(orderLines, categoryOf)
  const perLine: PromoBreakdown['perLine'] = lines.map(() => [])
  const { promos: known = null } = settled
  const open = known && promoLinesOf(openPartOf(orderLines, settled), categoryOf).lines
  const promos: Record<string, number> = {}
  let kept = sumOfAmounts(known ?? {})
  // 1.1 lowered what was priced elsewhere, too, and whoever paid his part of it so has paid it.
  if (kept > 0 && !lines.length) return { total: r2(kept), promos: { [KEPT]: kept }, perLine, index }
  for (const promotion of promotions) {
    if (!isOn(promotion, at, context)) continue
    const key = keyOf(promotion)
    // Receipts of 1.2.0 know promotions by their id alone.
    const before = known?.[key] ?? known?.[promotion.id]
    const taken = takeOff(promotion, open && before === undefined ? open : lines, perLine, context)
    // Guests have it, whatever they gave back since.
    promos[key] = Math.max(taken, before ?? 0)
    kept -= before ?? 0
  }
  if (known) promos[KEPT] = kept
  return { total: capped(sumOfAmounts(promos), lines), promos, perLine, index }
}

/** The owner may change what it takes off while guests are paying: then it is another one. */
const keyOf = ({ id, type, value, buy_qty, free_qty, fixed_price, applies_to, applies_id }: Promotion) =>
  [id, type, value, buy_qty, free_qty, fixed_price, applies_to, applies_id]
    .map((term) => term ?? '')
    .join('|')

const worthOf = (line: PromoLine) => line.price * line.qty

/** The name under which tickets ask for it. */
export const computeTicketPromoBreakdown = computePromoBreakdown

/** What a ticket prints below each line: "Happy hour -0,33 EUR", or null. */
export const ticketPromoLabels = (...input: Parameters<typeof computePromoBreakdown>): (string | null)[] =>
  computeTicketPromoBreakdown(...input).perLine.map(ticketPromoLabel)

export const ticketPromoLabel = (promotions: PromoBreakdown['perLine'][number]): string | null =>
  promotions.map(({ name, amount }) => `${name} -${amount.toFixed(2).replace('.', ',')} EUR`).join(', ') ||
  null
