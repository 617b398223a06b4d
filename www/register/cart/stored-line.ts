import type { Answer } from '../../shell/api'
import { newUuid } from '../../state/uuid'
import type { CartLine, LineFields } from './cart'

// A line of the cart beside the same line in its order.

export type OrderRow = Answer<'db:orders:get'>['items'][number]

/** Nobody has said that the order lacks it. */
export const mayBeStored = (line: CartLine) => Boolean(line.db_id || line.stored)

/** A new line keeps its id in the order. */
export const rowId = (line: Pick<CartLine, 'id' | 'db_id'>) => line.db_id ?? line.id

export const lineOf = (row: OrderRow): CartLine => ({
  id: newUuid(),
  db_id: row.id,
  product_id: row.product_id,
  status: row.status,
  variant_id: row.variant_id ?? null,
  variant_name: row.variant_name ?? null,
  combo_id: row.combo_id ?? null,
  gift_card_code: row.gift_card_code ?? null,
  ...fieldsOf(row),
  stored: fieldsOf(row),
})

export const fieldsOf = (line: LineFields): LineFields => ({
  product_name: line.product_name,
  qty: line.qty,
  unit_price: line.unit_price,
  vat_rate: line.vat_rate,
  notes: line.notes,
  course: line.course,
  discount_type: line.discount_type ?? null,
  discount_value: line.discount_value ?? null,
  parent_item_id: line.parent_item_id ?? null,
})

/** The fields in which a stored line differs from its order; nothing while they agree. */
export function unwrittenFields({ stored, ...line }: CartLine): Partial<LineFields> | null {
  if (!stored) return null
  const now = fieldsOf(line)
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
