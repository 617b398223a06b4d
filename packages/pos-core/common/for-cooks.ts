import { carrying, type LineFields } from './line-fields'
import { isWeighed, WEIGHT } from './weight'

const told = carrying({
  // With its size.
  product_name: true,
  qty: true,
  course: true,
  parent_item_id: true,
  notes: true,
  product_id: false,
  unit_price: false,
  vat_rate: false,
  discount_type: false,
  discount_value: false,
  variant_id: false,
  variant_name: false,
  combo_id: false,
  gift_card_code: false,
  bottles: false,
  credit_note: false,
  ordered_as: false,
  station: false,
})

/**
 * What of a line stands on kitchen tickets, on paper or on a display. Those know one note for each dish: whatever else is
 * told of it is said there.
 */
export function forCooks(line: Partial<LineFields>) {
  const { product_name: name = '', qty = 1, course, parent_item_id, ...wishes } = told(line)
  // "Trout (350.000 g)" is one dish.
  const isPiece = WEIGHT.test(name) && isWeighed({ ...line, product_name: name, qty })
  return { name, qty: isPiece ? 1 : qty, course, parent_item_id, notes: joined(wishes) }
}

const joined = (wishes: Record<string, string | null | undefined>): string | null =>
  Object.values(wishes)
    .filter((wish) => wish?.trim())
    .join('; ') || null
