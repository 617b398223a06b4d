/*
 * Keeps the rules and single prices for the two services and works them into each product:
 * price_list2 holds takeaway, price_list3 delivery. storeServicePricing only replaces the two
 * tables, so products keep their old prices until recomputeServicePrices runs, which is also
 * needed after a base price or category changes. Both work in the caller's transaction and take
 * effect or are undone together with the rest of it.
 */
import { randomUUID } from 'node:crypto'
import type { Tx } from '@zoltpos/local-db/store'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { type Fields, flagOr, numberOr, textOf, textOrNull } from './fields'

// What a product costs when it is taken away or delivered: its base price, changed by the back office's rules.

const SERVICES = ['takeaway', 'delivery'] as const
type Service = (typeof SERVICES)[number]

/**
 * Rows for any other service, or for none, are dropped before they reach a table. The cast only
 * satisfies the type of includes.
 */
const isService = ({ service_type }: Fields) => SERVICES.includes(service_type as Service)

/** Replaces both lists by what the back office sent. */
export function storeServicePricing(tx: Tx, rules: Fields[], prices: Fields[]) {
  // Emptied first, so a rule that is no longer sent disappears, and an empty list clears them all.
  tx.prepare('DELETE FROM service_pricing_rules').run()
  const addRule = tx.prepare(
    `INSERT OR REPLACE INTO service_pricing_rules (id, service_type, scope, category_id, mode, value, active)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
  )
  for (const rule of rules.filter(isService)) {
    // An entry without an id gets a random one, so its id changes each time the list is stored.
    addRule.run(
      textOf(rule.id) || randomUUID(),
      textOf(rule.service_type),
      textOf(rule.scope) || 'all',
      textOrNull(rule.category_id),
      textOf(rule.mode) || 'percent',
      numberOr(rule.value, 0),
      flagOr(rule.active, 1),
    )
  }
  tx.prepare('DELETE FROM product_service_prices').run()
  const addPrice = tx.prepare(
    `INSERT OR REPLACE INTO product_service_prices (id, product_id, service_type, mode, value)
       VALUES (?, ?, ?, ?, ?)`,
  )
  for (const price of prices.filter(isService)) {
    addPrice.run(
      textOf(price.id) || randomUUID(),
      textOf(price.product_id),
      textOf(price.service_type),
      textOf(price.mode) || 'absolute',
      numberOr(price.value, 0),
    )
  }
}

/**
 * The meaning of value hangs on mode: the price itself for absolute, a percentage taken off for
 * percent, an amount taken off for fixed. A negative value in the last two raises the price.
 */
export interface PriceChange {
  mode: string
  value: number
}

/** A price is never below zero. */
export function priceEffective(base: number, { mode, value }: PriceChange): number {
  // From a base of 10, percent 10 gives 9, percent -10 gives 11, fixed 2 gives 8 and absolute 7
  // gives 7. An unknown mode leaves the base as it is.
  const price =
    mode === 'absolute'
      ? value
      : mode === 'percent'
        ? base * (1 - value / 100)
        : mode === 'fixed'
          ? base - value
          : base
  return Math.max(0, r2(price))
}

interface Rule extends PriceChange {
  service_type: string
  scope: string
  category_id: string | null
}

interface PricedProduct {
  id: string
  category_id: string | null
  price: unknown
  price_list2: number | null
  price_list3: number | null
}

const UNCHANGED: PriceChange = { mode: 'fixed', value: 0 }

/** Rewrites the takeaway and delivery price of every product. */
export function recomputeServicePrices(tx: Tx) {
  // The order matters: where two rules cover the same case, findLast and the Map below both let
  // the later one win.
  const rules = tx.prepare<Rule>('SELECT * FROM service_pricing_rules WHERE active = 1 ORDER BY rowid').all()
  const own = new Map(
    tx
      .prepare<PriceChange & { product_id: string; service_type: string }>(
        'SELECT * FROM product_service_prices',
      )
      .all()
      .map((price) => [`${price.product_id}:${price.service_type}`, price]),
  )
  const changeFor = (service: Service) => {
    const those = rules.filter(({ service_type }) => service_type === service)
    const general = those.findLast(({ scope }) => scope === 'all')
    const byCategory = new Map(
      those.filter(({ scope }) => scope === 'category').map((rule) => [rule.category_id, rule]),
    )
    // The first match decides and changes aren't added up: own price, then category, then general
    // rule. With 10 percent off everything and a fixed 1 off its category, a product at 8 costs 7.
    return ({ id, category_id }: PricedProduct) =>
      own.get(`${id}:${service}`) ??
      (category_id ? byCategory.get(category_id) : undefined) ??
      general ??
      UNCHANGED
  }
  const takeaway = changeFor('takeaway')
  const delivery = changeFor('delivery')
  const products = tx
    .prepare<PricedProduct>('SELECT id, category_id, price, price_list2, price_list3 FROM products')
    .all()
  const update = tx.prepare('UPDATE products SET price_list2 = ?, price_list3 = ? WHERE id = ?')
  for (const product of products) {
    const base = numberOf(product.price)
    const prices = [priceEffective(base, takeaway(product)), priceEffective(base, delivery(product))] as const
    // Writes only rows that change. A price that is still null differs from any number, so it is
    // filled in the first time.
    if (prices[0] !== product.price_list2 || prices[1] !== product.price_list3) {
      update.run(...prices, product.id)
    }
  }
}
