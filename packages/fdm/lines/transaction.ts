/*
 * Turns sale lines into the transaction to be signed, for a sale or, with sign -1, for taking one
 * back. A line with components becomes a menu whose worth sits in its sub-products; another
 * becomes a single product with its own VAT entry. In both, the price before reductions is kept
 * and what came off stands beside it as numbered, signed price changes. Menu amounts are divided
 * in whole cents, so that the parts still add up to what is charged.
 */
import { allocateCents, spreadCents } from '@zoltpos/pos-core/apportion'
import { round2, round4, sumOf } from '../amounts'
import type { CostCenter, PriceChange, Product, Transaction, TransactionLine, VatEntry } from '../event'
import { fdmText } from '../text'
import { vatLabelForRate } from './vat-label'

/** What a reduction took off a line, in euros. */
export interface Change {
  id: string
  name: string
  scope: 'LINE' | 'EVENT'
  /**
   * Positive when it lowers the price; the sign is turned when the price change is built.
   */
  amount: number
}

interface Article {
  productId?: string | null
  name?: string | null
  qty: number
  unitPrice: number
  vatRate: number
  outOfScope?: boolean
  departmentId?: string | null
  departmentName?: string | null
}

/** One article of a menu; `qty` for one menu. */
export interface Component extends Article {
  /** Its part of the menu's price. */
  menuPrice?: number | null
}

export interface SaleLine extends Article {
  /** The line's amount before its changes, where that isn't quantity times unit price. */
  price?: number
  gtin?: string | null
  quantityType?: string
  negReason?: string
  changes?: Change[]
  /**
   * One or more make the line a menu: VAT then comes from the components and the line's own rate
   * isn't used.
   */
  components?: Component[]
  menuChangeName?: string
}

interface Options {
  /** -1 takes back what the lines sold. */
  sign?: 1 | -1
  /**
   * Goes before the reason of each line, and is only written where a quantity is negative.
   */
  negReason?: string
}

export function buildTransaction(
  lines: readonly SaleLine[],
  { sign = 1, negReason }: Options = {},
): Transaction {
  // One numbering for the whole transaction; each line then asks for its own counter, which starts
  // again at 1.
  const nextLine = changeGroups()
  const transactionLines = lines.map((line) => {
    const build = line.components?.length ? compositeLine : singleLine
    return build(line, { sign, negReason: negReason ?? line.negReason ?? 'CORRECTION', groupOf: nextLine() })
  })
  return { transactionLines, transactionTotal: round2(sumOf(transactionLines, (line) => line.lineTotal)) }
}

type GroupOf = (change: Pick<Change, 'id' | 'name' | 'scope'>) => number

/** Numbers the changes: within their line, or, when made on the whole ticket, the same on every line. */
function changeGroups(): () => GroupOf {
  let highest = 0
  const ofTicket = new Map<string, number>()
  return () => {
    let last = 0
    return ({ id, name, scope }) => {
      const key = JSON.stringify([id, name])
      // A ticket change seen before keeps its number; a new one goes above every number given so
      // far. With a line discount and a ticket discount on the first line these are 1 and 2, and a
      // second line with only the ticket discount has 2.
      const known = scope === 'EVENT' ? (ofTicket.get(key) ?? Math.max(highest, last) + 1) : last + 1
      if (scope === 'EVENT') ofTicket.set(key, known)
      last = Math.max(last, known)
      highest = Math.max(highest, known)
      return known
    }
  }
}

interface LineContext {
  sign: 1 | -1
  negReason: string
  groupOf: GroupOf
}

function singleLine(line: SaleLine, { sign, negReason, groupOf }: LineContext): TransactionLine {
  const quantity = round4(sign * line.qty)
  // Ten pieces at 0.125 cost 1.25: only what they cost is rounded.
  const price = round2(line.price === undefined ? quantity * line.unitPrice : sign * line.price)
  // Changes that round to nothing are dropped before they are numbered, so they use up no number.
  // On a negative price the sign turns: 1 off a soup of 10 that comes back gives -10 and +1, so
  // -9.
  const priceChanges = (line.changes ?? [])
    .filter(({ amount }) => round2(amount) !== 0)
    .map((change) => priceChange(change, groupOf(change), price < 0 ? change.amount : -change.amount))
  const mainProduct: Product = {
    ...(line.gtin && { gtin: fdmText(line.gtin, '').slice(0, 20) }),
    ...nameOf(line, ARTICLE),
    ...quantityOf(quantity, line.quantityType, negReason),
    unitPrice: round2(line.unitPrice),
    vats: [vatEntry(line, quantity < 0, price, priceChanges)],
  }
  return {
    lineType: 'SINGLE_PRODUCT',
    mainProduct,
    lineTotal: round2(price + sumOf(priceChanges, ({ amount }) => amount)),
  }
}

/**
 * The epsilon lifts amounts such as 1.005, which floating point holds just below the half cent, so
 * that they round up to 101.
 */
const cents = (amount: number) => Math.round((amount + Number.EPSILON) * 100)

/** A menu: its articles at their own prices, and what the menu and its discounts took off each. */
function compositeLine(line: SaleLine, { sign, negReason, groupOf }: LineContext): TransactionLine {
  const components = line.components ?? []
  const quantity = round4(sign * line.qty)
  const negative = quantity < 0
  const charged = cents(line.price === undefined ? quantity * line.unitPrice : sign * line.price)
  const gross = components.map(({ qty, unitPrice }) => cents(quantity * qty * unitPrice))
  const offs = menuOffs(components, quantity, gross, charged)

  const menuName = line.menuChangeName || 'Menu'
  const menuChange = { id: 'menu', name: menuName, scope: 'LINE' } as const
  // The menu's own change is numbered before the discounts, and takes no number when it takes
  // nothing off.
  const menuGroup = offs.some((off) => off !== 0) ? groupOf(menuChange) : 0
  const changes = offs.map((off): PriceChange[] =>
    off === 0 ? [] : [{ ...priceChange(menuChange, menuGroup, -off / 100), type: 'INTERNAL' }],
  )
  // Discounts are spread over what the menu price left of each article, not over its full price.
  const weights = gross.map((amount, at) => Math.abs(amount - offs[at]!))
  for (const change of line.changes ?? []) {
    const amount = cents(change.amount)
    if (amount === 0) continue
    const group = groupOf(change)
    // Spread without a sign, which is put back for each share: a reduction is negative on a sale
    // and positive on a return.
    const shares = spreadCents(weights, Math.abs(amount))
    shares.forEach((share, at) => {
      if (share === 0) return
      const off = (Math.sign(amount) * share) / 100
      changes[at]!.push(priceChange(change, group, negative ? off : -off))
    })
  }

  const subProducts = components.map((component, at): Product => {
    const each = round4(quantity * component.qty)
    return {
      ...nameOf(component, ARTICLE),
      ...quantityOf(each, undefined, negReason),
      unitPrice: round2(component.unitPrice),
      vats: [vatEntry(component, negative, gross[at]! / 100 + 0, changes[at]!)],
    }
  })
  // The main product has no VAT entry, as its worth would otherwise count twice; the total is
  // added up from the articles.
  return {
    lineType: 'COMPOSITE_PRODUCT',
    mainProduct: {
      ...nameOf(line, MENU),
      ...quantityOf(quantity, undefined, negReason),
      unitPrice: round2(line.unitPrice),
      vats: [],
    },
    subProducts,
    lineTotal: round2(sumOf(subProducts, ({ vats }) => sumOf(vats, worthOf))),
  }
}

/** What the menu's price takes off each article, in cents: as the shop set it, else in proportion. */
function menuOffs(
  components: readonly Component[],
  quantity: number,
  gross: number[],
  charged: number,
): number[] {
  // Null marks an article for which the shop set no part.
  const wanted = components.map(({ qty, menuPrice }) =>
    typeof menuPrice === 'number' ? cents(quantity * qty * menuPrice) : null,
  )
  // The shop's parts are used as they are only if every article has one and they match the charge
  // to the cent: 9 and 3 for a menu of 12.
  if (wanted.every((amount) => amount !== null) && sumOf(wanted, (amount) => amount ?? 0) === charged) {
    return gross.map((amount, at) => amount - (wanted[at] ?? 0))
  }
  const gap = sumOf(gross, (amount) => amount) - charged
  if (gap === 0) return gross.map(() => 0)
  const parts = wanted.map((amount) => amount ?? 0)
  const pieces = components.map(({ qty }) => qty)
  // The gap is negative for a dearer menu that is sold, but positive when it is taken back; its
  // product with the charge is below zero in both cases.
  const isDearer = gap * charged < 0
  // What a menu costs beyond its dishes is for those that have no price of their own, such as the dish of the day.
  const unpriced = [parts, pieces].map((weights) =>
    weights.map((weight, at) => (gross[at] ? 0 : Math.abs(weight))),
  )
  // For a dearer menu, free dishes bear the difference by their set parts, or else by their number
  // of pieces. Without free dishes, or when the menu is cheaper, the articles' own prices are the
  // weights.
  const weights = (isDearer && unpriced.find((each) => each.some(Boolean))) || gross.map(Math.abs)
  const all = sumOf(weights, (weight) => weight)
  const off = Math.abs(gap)
  // A menu may cost more than twice its dishes.
  const shares =
    off <= all
      ? spreadCents(weights, off)
      : allocateCents(
          weights.map((weight) => (weight * off) / all),
          off,
        )
  return shares.map((share) => Math.sign(gap) * share + 0)
}

/** The articles of a part of a menu, at prices that add up to what that part costs. */
export function pricedFor(
  components: readonly Component[],
  worths: readonly number[],
  qty: number,
  price: number,
): Component[] {
  // Signs are left out here; the quantity brings them back when the transaction is built.
  const shares = spreadCents(worths.map(Math.abs), Math.abs(cents(price)))
  // The price is for one piece and isn't rounded, so that multiplying by the quantities gives the
  // same cents again: 7.50 for two menus with one piece each is 3.75.
  return components.map((component, at) => ({
    ...component,
    menuPrice: shares[at]! / 100 / Math.abs(qty * component.qty),
  }))
}

/**
 * Changes carry their own sign, so they are added, also for a reduction.
 */
export const worthOf = ({ price, priceChanges }: VatEntry): number =>
  price + sumOf(priceChanges ?? [], ({ amount }) => amount)

const priceChange = (
  { id, name, scope }: Pick<Change, 'id' | 'name' | 'scope'>,
  groupingId: number,
  amount: number,
): PriceChange => ({
  groupingId,
  id: fdmText(id, 'discount'),
  name: fdmText(name, 'Discount'),
  scope,
  type: 'PUBLIC',
  amount: round2(amount),
})

const ARTICLE = { id: 'ITEM', name: 'Article', departmentId: 'GENERAL', departmentName: 'General' }
const MENU = { id: 'MENU', name: 'Menu', departmentId: 'MENU', departmentName: 'Menu' }

/**
 * An article without an id goes by its name, and only without either by the general id.
 */
const nameOf = (
  { productId, name, departmentId, departmentName }: Partial<Article>,
  missing: typeof ARTICLE,
) => ({
  productId: fdmText(productId, fdmText(name, missing.id)),
  productName: fdmText(name, missing.name),
  departmentId: fdmText(departmentId, missing.departmentId),
  departmentName: fdmText(departmentName, missing.departmentName),
})

const quantityOf = (quantity: number, type: string | undefined, negReason: string) => ({
  quantity,
  quantityType: type ?? 'PIECE',
  ...(quantity < 0 && { negQuantityReason: negReason }),
})

/**
 * A rate without a label is refused on a sale, but passes as X when the quantity is negative.
 */
const vatEntry = (
  article: Article,
  negative: boolean,
  price: number,
  priceChanges: PriceChange[],
): VatEntry => ({
  label: vatLabelForRate(article.vatRate, article.outOfScope, { name: article.name, negative }),
  price,
  ...(priceChanges.length > 0 && { priceChanges }),
})

export const tableCostCenter = (name: string | null | undefined, orderId: string): CostCenter => ({
  id: fdmText(name, 'TABLE'),
  type: 'TABLE',
  reference: fdmText(orderId, 'ORDER'),
})
