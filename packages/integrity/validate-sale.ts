import { lineNet } from '@zoltpos/pos-core/bill'
import { type CatalogPrices, grossPriceFor } from '@zoltpos/pos-core/catalog'
import { numberOf } from '@zoltpos/pos-core/money'
import { keptPayments, type PaymentLine } from '@zoltpos/pos-core/payments'
import type { CatalogState, SaleIssue } from '@zoltpos/pos-core/sale'
import type { VatBreakdown } from '@zoltpos/pos-core/vat'
import type { Catalogue } from './catalogue'
import { toCents, toMilli } from './document'

export interface SaleLine {
  product_id: string | null
  variant_id: string | null
  combo_id: string | null
  parent_item_id: string | null
  gift_card_code: string | null
  /** The device that took the line, when it wasn't this till. */
  origin_device: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  discount_type: string | null
  discount_value: number | null
  ordered_as: string | null
}

/** What its price is judged by. */
export type PricedLine = Pick<
  SaleLine,
  'product_id' | 'combo_id' | 'variant_id' | 'unit_price' | 'vat_rate' | 'ordered_as'
>

/** What the till itself knows of an article. */
export interface ListedArticle extends CatalogPrices {
  /** Of a variant without a price of its own: what it costs more than its product. */
  variant_extra: number | null
  /** A scale prints its price. */
  is_labelled: boolean
}

export interface SaleInput {
  lines: SaleLine[]
  order_origin: string | null
  total: number
  payments: PaymentLine[]
  vat_breakdown: VatBreakdown
  promo_total: number
  coupon_code: string | null
  /** Euros. */
  rounding_step: number
  split: boolean
}

export interface PriceList {
  state: CatalogState
  catalog: Catalogue | null
  /** The list before it, as long as that counts too. */
  previous: () => Catalogue | null
  /** Its article or menu was made or changed on this till, and no list knows yet. */
  isPending: (line: PricedLine) => boolean
  articleOf: (line: PricedLine) => ListedArticle | undefined
  /** Its price was judged when it was rung up. */
  wasHonest: (line: PricedLine) => boolean
}

export interface Verdict {
  ok: boolean
  blocked: boolean
  issues: SaleIssue[]
}

export function validateSale(sale: SaleInput, prices: PriceList): Verdict {
  const issues = [
    ...catalogIssues(prices),
    ...sale.lines.flatMap((line, at) => {
      const issue = lineIssues(line, sale, prices)
      return issue.map((found) => ({
        ...found,
        line: at,
        product_id: line.product_id,
        name: line.product_name,
      }))
    }),
    ...billIssues(sale, prices),
  ]
  const blocked = issues.some(isBlocking)
  return { ok: !blocked, blocked, issues }
}

const usable = ({ state, catalog }: PriceList) => (state === 'invalid_signature' ? null : catalog)

function catalogIssues(prices: PriceList): SaleIssue[] {
  if (prices.state === 'invalid_signature') return [{ code: 'catalog_signature_invalid', severity: 'block' }]
  if (!prices.catalog) return [{ code: 'no_catalog', severity: 'warn' }]
  return prices.state === 'unsigned' ? [{ code: 'catalog_unsigned', severity: 'info' }] : []
}

const isReadable = (line: SaleLine) =>
  [line.qty, line.unit_price, line.vat_rate].every((value) => Number.isFinite(value))

function lineIssues(line: SaleLine, sale: SaleInput, prices: PriceList): SaleIssue[] {
  if (!isReadable(line)) return [{ code: 'invalid_number', severity: 'block' }]
  if (toMilli(line.qty) === 0 || line.gift_card_code) return []
  const actual = toCents(line.unit_price)
  if (!line.product_id && !line.combo_id) {
    const code = line.parent_item_id ? 'supplement' : actual < 0 ? 'credit_line' : 'manual_line'
    return [{ code, severity: 'info', actual }]
  }
  const isExternal = Boolean(sale.order_origin?.trim() || line.origin_device?.trim())
  const issues = priceIssues(line, prices).map(
    (issue): SaleIssue =>
      isExternal && issue.code === 'price_mismatch'
        ? { ...issue, code: 'external_price_differs', severity: 'warn' }
        : issue,
  )
  return issues.some(isBlocking) && prices.wasHonest(line)
    ? issues.filter((issue) => !isBlocking(issue))
    : issues
}

const isBlocking = ({ severity }: SaleIssue) => severity === 'block'

/** Whether a list that is in force now lets an article be sold at its price. */
export const isHonest = (line: PricedLine, prices: PriceList): boolean =>
  Boolean(line.product_id || line.combo_id) &&
  usable(prices) !== null &&
  !priceIssues(line, prices).some(isBlocking)

function priceIssues(line: PricedLine, prices: PriceList): SaleIssue[] {
  const catalog = usable(prices)
  if (!catalog) return []
  const actual = toCents(line.unit_price)
  const price = Math.abs(actual)
  const pendingOr = (code: string, expected: number[]): SaleIssue =>
    prices.isPending(line)
      ? { code: 'pending_cloud_price', severity: 'warn', actual: price, expected }
      : { code, severity: 'block', actual: price, expected }

  const menu = line.product_id ? null : line.combo_id
  if (menu) {
    const expected = catalog.c?.[menu]
    if (expected === undefined) return [{ code: 'unknown_combo', severity: 'warn' }]
    const isListed = expected === price || prices.previous()?.c?.[menu] === price
    return isListed ? [] : [pendingOr('price_mismatch', [expected])]
  }

  const id = line.product_id!
  const entry = catalog.p?.[id]
  const issues: SaleIssue[] = entry?.[4] === 0 ? [{ code: 'inactive_product', severity: 'warn' }] : []
  // Most lines cost what the list says first: nothing more is asked about those.
  if (entry?.slice(0, 3).includes(price)) return issues
  const previous = prices.previous()
  if (!entry && !catalog.x?.[id] && !previous?.p?.[id]) {
    return prices.isPending(line)
      ? [{ code: 'pending_cloud_product', severity: 'warn', actual: price }]
      : [{ code: 'unknown_product', severity: 'block', actual: price }]
  }
  const article = prices.articleOf(line)
  const expected = expectedPrices(line, previous ? [catalog, previous] : [catalog], article)
  // An article may cost less than nothing.
  if (expected.includes(price) || expected.includes(actual)) return issues
  return entry?.[3] === 1 || article?.is_labelled
    ? [...issues, { code: 'scale_label', severity: 'warn', actual: price, expected }]
    : [...issues, pendingOr('price_mismatch', expected)]
}

/** What a list asks for a product. */
const pricesIn = ({ p, x }: Catalogue, id: string) => [...(p?.[id]?.slice(0, 3) ?? []), ...(x?.[id] ?? [])]

/** Every unit price that the lists accept for a product line, in cents. */
function expectedPrices(
  line: PricedLine,
  lists: readonly Catalogue[],
  article: ListedArticle | undefined,
): number[] {
  const own = lists.flatMap((list) => pricesIn(list, line.product_id!))
  const variants = lists.flatMap(({ vr }) => {
    const [product, price] = vr?.[line.variant_id ?? ''] ?? []
    return product === line.product_id ? [price!] : []
  })
  const extra = article?.variant_extra ?? null
  const withExtra = (prices: number[], more: number) => [...prices, ...prices.map((price) => price + more)]
  const prices = [...(extra === null ? own : withExtra(own, toCents(extra))), ...variants]
  if (article?.price_includes_vat !== 0) return sorted(prices)

  // The list has whole cents where the till's own price without VAT may have more decimals. Not everybody rounds half a
  // cent up.
  const exact = [article.price, article.price_list2, article.price_list3].map(numberOf)
  const known = (extra === null ? exact : withExtra(exact, extra)).filter((price) =>
    prices.some((cents) => Math.abs(price * 100 - cents) < 0.501),
  )
  const taxed = [...prices.map((price) => price / 100), ...known].flatMap((price) =>
    // The line may have the rate for taking away, or the one that the product had before.
    [article.vat_rate, line.vat_rate].map((vat_rate) =>
      toCents(grossPriceFor({ price, price_includes_vat: 0, vat_rate }, 1)),
    ),
  )
  return sorted([...prices, ...taxed])
}

const sorted = (prices: number[]) => [...new Set(prices.filter(Number.isInteger))].sort((a, b) => a - b)

function billIssues(sale: SaleInput, prices: PriceList): SaleIssue[] {
  const issues: SaleIssue[] = []
  const warn = (code: string, actual?: number, expected?: number[]) =>
    issues.push({ code, severity: 'warn', actual, expected })
  const total = toCents(sale.total)
  const step = Math.max(0, toCents(sale.rounding_step))

  if (sale.payments.length > 0) {
    const paid = keptPayments(sale.payments).reduce((sum, line) => sum + toCents(line.amount), 0)
    if (Math.abs(paid - total) > 1) warn('payments_mismatch', paid, [total])
  }

  const rates = Object.entries(sale.vat_breakdown).map(([rate, { base, vat }]) => ({
    rate: Number(rate),
    base: toCents(base),
    vat: toCents(vat),
  }))
  for (const { rate, base, vat } of rates) {
    const expected = (base * rate) / 100
    if (Math.abs(vat - expected) > 2) warn('vat_rate_mismatch', vat, [Math.round(expected)])
  }
  const taxed = rates.reduce((sum, { base, vat }) => sum + base + vat, 0)
  if (rates.length > 0 && Math.abs(taxed - total) > step + rates.length) {
    warn('vat_total_mismatch', taxed, [total])
  }

  const goods = toCents(
    sale.lines
      .filter((line) => isReadable(line) && toMilli(line.qty) !== 0)
      .reduce((sum, line) => sum + lineNet(line), 0),
  )
  if (!sale.split && total > goods + step + 1) warn('charged_above_lines', total, [goods])

  const catalog = usable(prices)
  if (sale.promo_total > 0 && catalog && !catalog.pr?.length && !sale.coupon_code) {
    warn('promo_without_promotion', toCents(sale.promo_total))
  }
  return issues
}
