import type { Db } from '@zoltpos/local-db/store'
import { type Fields, itemsOf, numberOr, textOf } from '@zoltpos/pos-core/fields'
import { deletedItemIds } from '../bill/deletions'
import type { OrderLine } from '../bill/order'
import { billsFrom } from './merged'

/** What a till knew of an order when that ended there. */
export interface KnownLines {
  /** All of its lines, also those that were taken off it, or are on another bill since. */
  lines: readonly string[]
  /** Those that it still had, with how many of each. */
  items: readonly KnownLine[]
}

type KnownLine = Pick<OrderLine, 'id' | 'qty' | 'revision'>

export function knownLinesOf(db: Db, orderId: string): KnownLines {
  const linesOf = db.prepare<KnownLine>('SELECT id, qty, revision FROM order_items WHERE order_id = ?')
  const known = billsFrom(db, orderId).map(({ id }) => ({
    items: linesOf.all(id),
    gone: deletedItemIds(db, id),
  }))
  return {
    lines: known.flatMap(({ items, gone }) => [...items.map(({ id }) => id), ...gone]),
    items: known.flatMap(({ items }) => items),
  }
}

/** What another till told of it. Until 1.3: one of 1.1 tells nothing, or the lines alone. */
export function knownLinesFrom({ lines, items }: Fields): KnownLines | undefined {
  if (!Array.isArray(lines)) return undefined
  const counted = itemsOf(items) ?? []
  return {
    lines: lines.map(String),
    items: counted.map(({ id, qty, revision }) => ({
      id: textOf(id),
      qty: numberOr(qty, 0),
      revision: numberOr(revision, 0),
    })),
  }
}

/** Of several tills that ended one order, each may have known of other lines. */
export const joinKnown = (a: KnownLines | undefined, b: KnownLines | undefined): KnownLines | undefined =>
  a && b ? { lines: [...a.lines, ...b.lines], items: [...a.items, ...b.items] } : (a ?? b)
