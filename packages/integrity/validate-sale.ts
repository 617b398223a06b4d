import { lineNet } from '@zoltpos/pos-core/bill'
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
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
  /** Of the product, as the till knows it. */
  price_includes_vat: number | null
  product_vat_rate: number | null
  /** Of a variant without a price of its own: what it costs more than its product. */
  variant_extra: number | null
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

interface PriceList {
  state: CatalogState
  catalog: Catalogue | null
  /** The product was made or changed on this till and the back office doesn't know yet. */
  isPending: (productId: string) => boolean
  /** What it cost when the line was rung up, in cents: the list may have changed while the guests were eating. */
  former: (article: string | null, line: SaleLine) => number[]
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
  const blocked = issues.some((issue) => issue.severity === 'block')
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
  const catalog = usable(prices)
  if (!catalog) return []

  const price = Math.abs(actual)
  const isExternal = Boolean(sale.order_origin?.trim() || line.origin_device?.trim())
  const differs = (expected: number[]): SaleIssue =>
    isExternal
      ? { code: 'external_price_differs', severity: 'warn', actual: price, expected }
      : { code: 'price_mismatch', severity: 'block', actual: price, expected }

  if (!line.product_id) {
    const expected = catalog.c?.[line.combo_id!]
    if (expected === undefined) return [{ code: 'unknown_combo', severity: 'warn' }]
    const honest = [expected, ...prices.former(line.combo_id, line)]
    return honest.includes(price) ? [] : [differs(honest)]
  }

  const entry = catalog.p?.[line.product_id]
  if (!entry && !catalog.x?.[line.product_id] && !prices.former(line.product_id, line).length) {
    return prices.isPending(line.product_id)
      ? [{ code: 'pending_cloud_product', severity: 'warn', actual: price }]
      : [{ code: 'unknown_product', severity: 'block', actual: price }]
  }
  const issues: SaleIssue[] = entry?.[4] === 0 ? [{ code: 'inactive_product', severity: 'warn' }] : []
  const expected = expectedPrices(line, catalog, prices.former)
  // An article may cost less than nothing.
  if (expected.includes(price) || expected.includes(actual)) return issues
  if (entry?.[3] === 1) issues.push({ code: 'scale_label', severity: 'warn', actual: price, expected })
  else if (prices.isPending(line.product_id)) {
    issues.push({ code: 'pending_cloud_price', severity: 'warn', actual: price, expected })
  } else issues.push(differs(expected))
  return issues
}

/** Every unit price that the catalogue accepts for a product line, in cents. */
function expectedPrices(line: SaleLine, catalog: Catalogue, former: PriceList['former']): number[] {
  const entry = catalog.p?.[line.product_id!]?.slice(0, 3) ?? []
  const own = [...entry, ...former(line.product_id, line)]
  const prices = [...own, ...(catalog.x?.[line.product_id!] ?? []), ...former(line.variant_id, line)]
  const variant = catalog.vr?.[line.variant_id ?? '']
  if (variant && variant[0] === line.product_id) prices.push(variant[1])
  if (line.variant_extra !== null) prices.push(...own.map((price) => price + toCents(line.variant_extra!)))
  // The line may have the rate for taking away, or the one that the product had before.
  const rates = line.price_includes_vat === 0 ? [line.product_vat_rate, line.vat_rate] : []
  const taxed = rates.flatMap((vat_rate) =>
    prices.map((price) => toCents(grossPriceFor({ price: price / 100, price_includes_vat: 0, vat_rate }, 1))),
  )
  return [...new Set([...prices, ...taxed].filter(Number.isInteger))].sort((a, b) => a - b)
}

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
