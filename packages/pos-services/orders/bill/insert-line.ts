import { asListed } from '@zoltpos/bill/ordered-as'
import { judged, type PriceTill } from '@zoltpos/integrity/honest-prices'
import { insertRow } from '@zoltpos/local-db/insert'
import { withMarks } from '@zoltpos/local-db/schema/until-1.3/named-credits'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { bottlesAt } from '@zoltpos/pos-core/cart-lines'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import { type OrderedAs, orderedAsOf, saidOf } from '@zoltpos/pos-core/ordered-as'
import { weighedIn } from '@zoltpos/pos-core/weight'
import type { OrderLine } from './order'

type OwnFields = Pick<OrderLine, 'id' | 'order_id'> &
  Partial<
    Pick<
      OrderLine,
      'status' | 'origin_device' | 'created_at' | 'sent_at' | 'variant_stock_taken' | 'revision'
    >
  >

type NewRow = Required<LineFields> & OwnFields

/** What is rung up now has its price judged now. */
export const ringUp = (till: PriceTill, tx: Tx, line: NewRow) =>
  insertOrderLine(tx, judged(till, { ...line, ordered_as: asOrdered(tx, line) }))

/** The only way in which a line comes into an order. */
export const insertOrderLine = (tx: Tx, line: NewRow) =>
  insertRow<Partial<OrderLine>>(tx, 'order_items', {
    ...withMarks(line),
    course: line.course ?? 1,
    discount_value: line.discount_value ?? 0,
    variant_id: line.variant_id || null,
    combo_id: line.combo_id || null,
    gift_card_code: giftCardCode(line.gift_card_code),
    ...(line.unit_price < 0 &&
      line.product_id && { bottles: line.bottles ?? ownBottles(tx, line.product_id) }),
    station: line.status && line.status !== 'pending' ? line.station : null,
    ordered_as: asOrdered(tx, line),
  })

/** Not every device says of an article below zero what it is. */
const ownBottles = (db: Db, productId: string) =>
  bottlesAt(db.prepare<{ price: number }>('SELECT price FROM products WHERE id = ?').get(productId)?.price)

/** From now on, nobody asks the catalogue about this line again, nor its name whether it was weighed. */
export function asOrdered(db: Db, line: LineFields): string | null {
  const article = orderedAsOf(line.ordered_as) ?? listed(db, line)
  if (article?.unit) article.weighed = weighedIn(line, article) !== null
  return article && JSON.stringify(article)
}

/** Whoever rings an article up says how, and nothing else of it. */
function listed(db: Db, line: LineFields): OrderedAs | null {
  const article = asListed(db, line)
  const { unit = article?.unit, weighed, weight } = saidOf(line.ordered_as)
  return article && { ...article, unit, weighed, weight }
}

/** A gift card's number as a line that sells it may carry it; null for anything else. */
const giftCardCode = (code: unknown): string | null =>
  typeof code === 'string' && /^\d{6,20}$/.test(code) ? code : null
