import { type LineFields, lineFields } from '@zoltpos/pos-core/line-fields'
import type { Answer } from '../../shell/api'
import type { CartLine } from './cart'

// A line of the cart beside the same line in its order.

export type OrderRow = Answer<'db:orders:get'>['items'][number]

/** Nobody has said that the order lacks it. */
export const mayBeStored = (line: CartLine) => Boolean(line.db_id || line.stored)

/** A new line keeps its id in the order. */
export const rowId = (line: Pick<CartLine, 'id' | 'db_id'>) => line.db_id ?? line.id

/** Read again it is the same line: what a finger taps stays where it is. */
export const lineOf = (row: OrderRow): CartLine => ({
  id: row.id,
  db_id: row.id,
  status: row.status,
  origin_device: row.origin_device,
  ...lineFields(row),
  stored: lineFields(row),
})

/** The fields in which a stored line differs from its order; nothing while they agree. */
export function unwrittenFields({ stored, ...line }: CartLine): Partial<LineFields> | null {
  if (!stored) return null
  const now = lineFields(line)
  const changed = (Object.keys(now) as (keyof LineFields)[]).filter(
    (field) => !(field in stored) || (now[field] ?? null) !== (stored[field] ?? null),
  )
  return changed.length ? Object.fromEntries(changed.map((field) => [field, now[field]])) : null
}

/** A unit that was added while the order was read comes on top of what the order says now. */
export function withOwnChanges(fresh: CartLine, known: CartLine | undefined): CartLine {
  const own = known && unwrittenFields(known)
  if (!own) return fresh
  const { qty, stored } = known
  return { ...fresh, ...own, qty: stored?.qty === undefined ? qty : fresh.qty + qty - stored.qty }
}
