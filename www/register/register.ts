import type { Bill } from '@zoltpos/pos-core/bill'
import type { CartLine, NewCartLine } from './cart'
import type { Combo, FiredCourse, Product, Variant } from './screen'

/** The bill of the open order as it stands now. */
export interface RegisterBill {
  bill: Bill
  /** After every discount and what was prepaid. */
  billTotal: number
  /** Less what earlier receipts of the order took in. */
  amountDue: number
  /** Less the payments already taken: what the payment dialog collects. */
  dueAfterPrepaid: number
  promoAmount: number
  /** Cart line id → the promotions on that line. */
  promoByItem: ReadonlyMap<string, { name: string; amount: number }[]>
  /** The most that meal vouchers may pay. */
  mealCap: number
}

/**
 * Everything that can be done to the sale on screen. Its state is in `useCartStore` (the lines) and
 * `usePosScreenStore` (open dialogs, order meta, settings); no action takes from a screen what it can read there.
 *
 * A change of the cart shows at once and is written to the order behind it. `persistAllNewItems` waits until the
 * order has everything: lines, quantities, notes, courses, prices and discounts.
 */
export interface Register {
  /** Begins a visit to the register. Answers the function that ends it. */
  enter(navigate: (path: string) => void): () => void

  /** A tap on an article: asks for its weight or variant first, where it has one. */
  addProduct(product: Product): Promise<void>
  /** Adds without asking, in the waiting quantity. In return mode it is a return line. */
  addProductDirect(product: Product, variant?: Variant | null): void
  addWeightedProduct(product: Product, weight: number): void
  /** Returned goods, at `price` each. */
  addAvoirLine(name: string, price: number, qty: number, vatRate: number, productId?: string | null): void
  addCombo(combo: Combo): void
  /** Any other line: a free amount, a gift card, a voucher. Answers its id; an equal article only grows. */
  addLine(line: NewCartLine): string
  /** Says so when an article runs low; true when it did. */
  warnLowStock(product: Product, added: number): boolean
  takePendingQty(): number

  /** The line as it is now, also when a reload gave it another id; nothing once it is gone. */
  lineNow(line: Pick<CartLine, 'id' | 'db_id'>): CartLine | undefined
  /**
   * From the quantity that the caller shows to another one, 0 to remove the line. Taking off asks for a supervisor
   * and a reason where the shop wants it. Two quick taps are two steps.
   */
  changeQty(line: CartLine, newQty: number): Promise<void>
  /** Returned goods that were rung up in return mode. */
  isAvoirLine(line: Pick<CartLine, 'id' | 'db_id'>): boolean
  /** Marks a line as a redeemed voucher: nobody can change it any more. */
  markVoucherLine(id: string): void
  /** Writes whatever the order doesn't have yet; answers how many new lines there were. Rejects when it couldn't. */
  persistAllNewItems(): Promise<number>
  /** Saves, reads the order again and shows what it has; false when it can't be read, and the cart stays. */
  reloadCart(context: string): Promise<boolean>

  bill(): RegisterBill
  /** The automatic promotions of any lines, such as the stored ones before a ticket closes. */
  promoFor(lines: readonly Omit<CartLine, 'id'>[]): { total: number }
  /** Saves, reads again, says when the amount changed, then opens the payment dialog. */
  openPayment(): Promise<void>
  openSplit(): Promise<void>

  sendComanda(): Promise<void>
  fireSuite(course: number): Promise<void>
  /** One course out of the kitchen dialog; the first services leave together. */
  sendCourse(course: number): Promise<void>
  firedCoursesInOrder(): FiredCourse[]
  doResend(courses: number[]): Promise<void>
  toggleSuite(): Promise<void>

  /** The customer's screen thanks for a while, whatever the register does next. */
  thankCustomer(): void
  /** Clears the cart and goes to the floor plan, or to the start page without one. */
  finishSale(): void
  /** Back: an order without lines is cancelled. */
  leavePos(): Promise<void>
  /** Forgets everything that belongs to the sale besides its lines. */
  resetSaleState(): void
  startFreshSale(previousOrderId?: string | null, options?: { cancelWithItems?: boolean }): Promise<void>

  reloadCatalog(): Promise<void>
  syncCloudMaster(): Promise<void>
  switchPriceList(list: number): void
  plLabel(list: number): string
  tryScaleBarcode(code: string): Promise<boolean>
  tryMarkdownBarcode(code: string, qty?: number): Promise<boolean>
  toggleCatIcons(): void
  toggleNumpad(): void
}

/** What the register remembers of the sale in progress; gone with `resetSaleState`. */
export interface SaleMemory {
  /** Ids of return lines and of redeemed vouchers: the cart's and the order's. */
  avoirIds: Set<string>
  voucherIds: Set<string>
  redeemedCodes: Set<string>
  /** Vouchers whose money was taken at once: a cancelled sale sends them back. */
  voucherRedeemIds: Set<string>
  coupon: { code: string; discount: number } | null
}

export const register = new Proxy({} as Register, {
  get: (_, name) => () => {
    throw new Error(`not built: register.${String(name)}`)
  },
})
