import { lineNet, type PricedLine } from './bill'
import type { LineFields } from './line-fields'
import { numberOf, r2 } from './money'
import { isWeighed } from './weight'

/**
 * Money given back on the bill: a deposit, a credit note. Other articles below zero are goods that came back, for which the
 * customer gets a voucher.
 */
export const isCreditLine = ({
  unit_price,
  product_id,
  bottles,
}: Pick<LineFields, 'unit_price' | 'product_id' | 'bottles'>): boolean =>
  unit_price < 0 && (!product_id || Boolean(bottles))

/** An article that costs less than nothing, such as a returned cup, is money for bottles. */
export const bottlesAt = (price: number | null | undefined) => (numberOf(price) < 0 ? 'returned' : null)

type MarkedLine = PricedLine & Pick<LineFields, 'unit_price' | 'product_id' | 'bottles' | 'credit_note'>

export const isBottles = (line: MarkedLine) => isCreditLine(line) && Boolean(line.bottles)

/** What a credit note pays: no goods, and nothing that anybody brings back or gets money for. */
export const isCreditNote = ({ credit_note }: Pick<LineFields, 'credit_note'>) => Boolean(credit_note)

/**
 * Returned bottles may be worth more than the goods beside them: the rest is the customer's, in cash. A credit note only
 * pays what they leave. `net` is what all lines come to after every discount.
 */
export function owedForBottles(lines: readonly MarkedLine[], net: number): number {
  if (net >= 0) return 0
  const worth = (is: (line: MarkedLine) => boolean) =>
    lines.filter(is).reduce((sum, line) => sum - lineNet(line), 0)
  return r2(Math.max(0, Math.min(-net - worth(isCreditNote), worth(isBottles))))
}

/** A redeemed deposit voucher: the back office has no way to make it good again. */
export const isDepositVoucher = ({ bottles }: Pick<LineFields, 'bottles'>) => bottles === 'voucher'

/** As much of a credit note's code as its line says. */
export const endOfCode = (code: string) => code.slice(-6)

/** A redeemed voucher, whose quantity nobody may change. */
export const isVidangeLine = (line: Pick<LineFields, 'bottles' | 'credit_note'>) =>
  isDepositVoucher(line) || Boolean(line.credit_note)

/** VAT rates that the main process changed since, to be taken over by the cart. */
export function vatRateUpdates(
  cart: readonly { id: string; db_id?: string | null; vat_rate: number }[],
  stored: readonly { id?: string | null; vat_rate?: number | null }[],
): { id: string; vat_rate: number }[] {
  const rates = new Map(stored.map((line) => [line.id, line.vat_rate]))
  return cart.flatMap(({ id, db_id, vat_rate }) => {
    const rate = db_id ? rates.get(db_id) : undefined
    const changed = typeof rate === 'number' && Number.isFinite(rate) && Math.abs(rate - vat_rate) > 1e-9
    return changed ? [{ id, vat_rate: rate }] : []
  })
}

/** More of one article is a slip: a code that landed where a quantity is typed. */
export const MOST_UNITS = 9_999
const HIGHEST_PRICE = 999_999.99
/** Weighed goods may be counted in grams. */
const MOST_WEIGHED = 99_999.999

export const isPossiblePrice = (price: number): boolean => Math.abs(price) <= HIGHEST_PRICE

/** No shop sells what this says: whoever typed it meant something else. */
export const isPossibleLine = ({ qty, unit_price }: { qty: number; unit_price: number }): boolean =>
  Math.abs(qty) <= MOST_WEIGHED && isPossiblePrice(unit_price)

/** Weighed goods count as one article, and so does half a pizza. */
export const countCartItems = (lines: readonly Parameters<typeof isWeighed>[0][]): number =>
  lines.reduce((count, line) => count + (isWeighed(line) || !Number.isInteger(line.qty) ? 1 : line.qty), 0)
