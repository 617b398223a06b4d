import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import {
  type PromoContext,
  type PromotableLine,
  type Promotion,
  type PromotionsOn,
  promotionsOn,
} from '@zoltpos/pos-core/promotions'
import type { Settled } from '@zoltpos/pos-core/settled'
import type { Instant } from '@zoltpos/pos-core/time'

/** The promotions that apply by themselves, in the order in which they were first stored. */
export function loadAutoPromos(db: Db): Promotion[] {
  return (
    attempt(() =>
      db
        .prepare<Promotion>(
          `SELECT id, name, type, value, buy_qty, free_qty, fixed_price, requires_coupon, requires_loyalty,
             applies_to, applies_id, starts_at, ends_at, name_translations
           FROM promotions WHERE active = 1 AND requires_coupon = 0 ORDER BY rowid`,
        )
        .all(),
    ) ??
    // A database that is not migrated yet has no translated names.
    attempt(() =>
      db
        .prepare<Promotion>(
          `SELECT id, name, type, value, buy_qty, free_qty, fixed_price, requires_coupon, requires_loyalty,
             applies_to, applies_id, starts_at, ends_at
           FROM promotions WHERE active = 1 AND requires_coupon = 0 ORDER BY rowid`,
        )
        .all(),
    ) ??
    []
  )
}

/** Who the order is for: any customer counts as a loyal one, and reads the names in their own language. */
export function promoContextOf(db: Db, orderId: string | null | undefined): PromoContext {
  const context = attempt(() => {
    const order = orderId
      ? db
          .prepare<{ customer_id: string | null; language: string | null }>(
            `SELECT o.customer_id, c.language FROM orders o LEFT JOIN customers c ON c.id = o.customer_id
             WHERE o.id = ?`,
          )
          .get(orderId)
      : undefined
    const lang = order?.language?.trim() || readSetting(db, 'app_language')?.trim() || null
    return { loyaltyCustomer: !!order?.customer_id, lang }
  })
  return context ?? {}
}

/** What automatic promotions take off an order at a given time. A failure costs the discount, never the bill. */
export function promotionsOnOrder(
  db: Db,
  lines: readonly (PromotableLine & { id: string })[],
  settled: Settled,
  orderId: string,
  at: Instant,
): PromotionsOn {
  const found = attempt(() => {
    const promotions = loadAutoPromos(db)
    if (promotions.length === 0 && !settled.promos) return null
    const categories = categoriesOf(db, lines)
    const categoryOf = (productId: string) => categories.get(productId)
    return promotionsOn(lines, settled, promotions, categoryOf, at, promoContextOf(db, orderId))
  })
  return found ?? { total: 0, promos: {}, perLine: [], index: [] }
}

function categoriesOf(db: Db, lines: readonly PromotableLine[]): Map<string, string | null> {
  const ids = lines.flatMap((line) => (line.product_id ? [line.product_id] : []))
  const rows = db
    .prepare<{ id: string; category_id: string | null }>(
      'SELECT id, category_id FROM products WHERE id IN (SELECT value FROM json_each(?))',
    )
    .all(JSON.stringify(ids))
  return new Map(rows.map((row) => [row.id, row.category_id]))
}

function attempt<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}
