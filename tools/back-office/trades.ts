/*
 * Small catalogues of articles for different kinds of shops, as database rows and as order lines.
 * stockTrades writes them through the statement runner it gets: articles with dishes become combos
 * with their items, the others become products. rungUp builds the order line for one article, with
 * price and weight taken through the same pos-core functions that the program offers for them.
 * Both work from the same Article objects, so the ids on a line match the ids in the database.
 */
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import { ofKilograms, rungUpAs, weightUnitOf } from '@zoltpos/pos-core/weight'

// What other shops than the demo shop sell, where it differs from a pizza: whatever holds for goods holds for these.

export interface Article {
  id: string
  name: string
  /**
   * For one weight_unit where there is one: cheese at 2.49 per hg and nuts at 0.0249 per g both
   * come to 24.90 a kilogram. It may be 0, as for a dish sold within a menu, or negative, as for a
   * returned cup.
   */
  price: number
  vat_rate: number
  /**
   * Stored as null where it is missing, which keeps "no rate of its own" apart from a rate of 0.
   */
  vat_rate_takeaway?: number
  /** 0: kept without VAT. */
  price_includes_vat?: 0
  weight_unit?: 'kg' | 'hg' | 'g'
  vat_out_of_scope?: 1
  /** Of a menu: what it consists of. */
  dishes?: { id: string; section?: string; menu_price?: number }[]
}

/**
 * Ids have to be unique across the trades, not just within one, as all of them go into the same
 * tables. A menu may therefore name a dish of another trade: "Menu with wine" takes its chianti
 * from the drinks.
 */
export const TRADES: Record<string, Article[]> = {
  clothes: [
    { id: 'coat', name: 'Coat', price: 120.66, vat_rate: 21, price_includes_vat: 0 },
    { id: 'button', name: 'Button', price: 0.125, vat_rate: 21 },
    { id: 'socks', name: 'Socks', price: 3.33, vat_rate: 21 },
  ],
  grocery: [
    { id: 'ham', name: 'Ham', price: 32.9, vat_rate: 6, weight_unit: 'kg' },
    { id: 'cheese', name: 'Cheese', price: 2.49, vat_rate: 6, weight_unit: 'hg' },
    { id: 'nuts', name: 'Nuts', price: 0.0249, vat_rate: 6, weight_unit: 'g' },
    { id: 'rice', name: 'Rice (0.500 kg)', price: 2.15, vat_rate: 6 },
  ],
  drinks: [
    { id: 'chianti', name: 'Chianti Classico (0.750 l)', price: 7.5, vat_rate: 21, price_includes_vat: 0 },
    { id: 'crate', name: 'Crate', price: 18.65, vat_rate: 21 },
    { id: 'deposit', name: 'Deposit', price: 4.5, vat_rate: 0, vat_out_of_scope: 1 },
    { id: 'returned', name: 'Returned cup', price: -2, vat_rate: 0, vat_out_of_scope: 1 },
  ],
  bakery: [
    { id: 'bread', name: 'Bread', price: 2.65, vat_rate: 6 },
    { id: 'roll', name: 'Roll', price: 0.45, vat_rate: 6 },
    { id: 'sandwich', name: 'Sandwich', price: 4.35, vat_rate: 12, vat_rate_takeaway: 6 },
  ],
  brasserie: [
    { id: 'stew', name: 'Stew', price: 0, vat_rate: 12, vat_rate_takeaway: 6 },
    { id: 'flan', name: 'Flan', price: 0, vat_rate: 12, vat_rate_takeaway: 6 },
    { id: 'daily', name: 'Daily menu', price: 18, vat_rate: 12, dishes: [{ id: 'stew' }, { id: 'flan' }] },
    {
      ...{ id: 'wine-menu', name: 'Menu with wine', price: 39, vat_rate: 12 },
      dishes: [
        { id: 'stew', menu_price: 31 },
        { id: 'chianti', menu_price: 8 },
      ],
    },
  ],
  ice: [
    { id: 'tub', name: 'Ice cream', price: 17.8, vat_rate: 12, vat_rate_takeaway: 6, weight_unit: 'kg' },
    { id: 'scoop', name: 'Scoop', price: 1.8, vat_rate: 12, vat_rate_takeaway: 6 },
  ],
  'fast food': [
    { id: 'burger', name: 'Burger', price: 5.95, vat_rate: 12, vat_rate_takeaway: 6 },
    { id: 'cola', name: 'Cola', price: 2.2, vat_rate: 12, vat_rate_takeaway: 6 },
    { id: 'water', name: 'Water', price: 1.9, vat_rate: 12, vat_rate_takeaway: 6 },
    {
      ...{ id: 'meal', name: 'Meal', price: 8.95, vat_rate: 12 },
      dishes: [{ id: 'burger' }, { id: 'cola', section: 'Drink' }, { id: 'water', section: 'Drink' }],
    },
  ],
}

const ALL = Object.values(TRADES).flat()

type Run = (sql: string, ...values: (string | number | null)[]) => unknown

/**
 * Goes over the articles twice, because a menu's items copy the names of products that must be
 * there by then.
 */
export function stockTrades(run: Run) {
  for (const { dishes, weight_unit, ...article } of ALL) {
    const { id, name, price, vat_rate } = article
    if (dishes)
      run('INSERT INTO combos (id, name, price, vat_rate) VALUES (?, ?, ?, ?)', id, name, price, vat_rate)
    else
      run(
        `INSERT INTO products (id, name, price, vat_rate, vat_rate_takeaway, price_includes_vat, vat_out_of_scope,
           sold_by_weight, weight_unit) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ...[id, name, price, vat_rate, article.vat_rate_takeaway ?? null, article.price_includes_vat ?? 1],
        ...[article.vat_out_of_scope ?? 0, Number(Boolean(weight_unit)), weight_unit ?? 'kg'],
      )
  }
  // With the products in place, the subselect finds each name; for an id that isn't there it would
  // give null. The position makes the item's id: the second dish of "wine-menu" becomes
  // "wine-menu-1", with a menu_price of 8 next to the stew's 31, together the 39 of the menu.
  for (const { id: combo, dishes = [] } of ALL)
    for (const [at, { id, section, menu_price }] of dishes.entries())
      run(
        `INSERT INTO combo_items (id, combo_id, product_id, product_name, qty, section, menu_price)
         VALUES (?, ?, ?, (SELECT name FROM products WHERE id = ?), 1, ?, ?)`,
        ...[`${combo}-${at}`, combo, id, id, section ?? null, menu_price ?? null],
      )
}

/** The article as the register rings it up; `grams` of what is weighed. */
export function rungUp(article: Article, qty: number, grams: number) {
  const { id, name, vat_rate, dishes, weight_unit } = article
  const line = { product_name: name, unit_price: grossPriceFor(article, 1), vat_rate, qty }
  // A menu goes by combo_id and has no product_id, so this comes before both kinds of product.
  if (dishes) return { ...line, combo_id: id }
  if (!weight_unit) return { ...line, product_id: id }
  // For a weighed article the weight takes the place of `qty`, in the unit that the price is for.
  // 250 grams of ham go in as 0.25 kg and read "Ham (0.250 kg)"; the three decimals are for the
  // name, while the line's qty keeps the weight as it was worked out.
  const weight = ofKilograms(grams / 1000, weightUnitOf(article))
  const product_name = `${name} (${weight.toFixed(3)} ${weight_unit})`
  const ordered_as = rungUpAs(article, { weighed: true })
  return { ...line, product_id: id, product_name, qty: weight, ordered_as }
}
