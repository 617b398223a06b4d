import { isCreditLine } from '@zoltpos/pos-core/cart-lines'
import { useAuthStore } from '../state/auth'
import type { CartLine } from './cart/cart'

/** What the register remembers of the sale in progress, besides the cart and the screen. */
export const sale = {
  /** Ids of return lines: the cart's and the order's. */
  avoirIds: new Set<string>(),
  /** Return line → the variant that came back. The line itself has none: it holds no stock. */
  avoirVariants: new Map<string, string>(),
  redeemedCodes: new Set<string>(),
  /** Vouchers whose money was taken at once: a cancelled sale sends them back. */
  voucherRedeemIds: new Set<string>(),
  coupon: null as { code: string; discount: number } | null,
}

export function forgetSale() {
  for (const ids of [sale.avoirIds, sale.avoirVariants, sale.redeemedCodes, sale.voucherRedeemIds])
    ids.clear()
  sale.coupon = null
}

const isIn = (ids: ReadonlySet<string>, line: Pick<CartLine, 'id' | 'db_id'>) =>
  ids.has(line.id) || (line.db_id !== undefined && ids.has(line.db_id))

/** Goods that came back, rung up in return mode: in this visit, or in one before it. */
export const isAvoirLine = (line: Pick<CartLine, 'id' | 'db_id' | 'product_id' | 'unit_price' | 'bottles'>) =>
  isIn(sale.avoirIds, line) || (line.unit_price < 0 && !isCreditLine(line))

/** As far as this visit knows it. */
export const variantBack = ({ id, db_id }: Pick<CartLine, 'id' | 'db_id'>) =>
  sale.avoirVariants.get(id) ?? sale.avoirVariants.get(db_id ?? '')

export const staff = () => useAuthStore.getState().currentStaff
