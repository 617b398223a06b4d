import { lineFields } from '@zoltpos/pos-core/line-fields'
import { api } from '../../shell/api'
import { STICKER, withQty } from '../codes/scan-codes'
import { isAvoirLine, sale } from '../sale'
import { addOnsWith, type CartLine, type NewCartLine, useCartStore } from './cart'
import { mayBeStored, rowId } from './stored-line'

/** More of such a line is another one: the kitchen makes what it was told. */
export const isInKitchen = ({ status }: Pick<CartLine, 'status'>) => (status ?? 'pending') !== 'pending'

/** The same goods with the same add-ons that the kitchen doesn't have yet: more of them is no other line. */
export function unsentTwin(line: CartLine): CartLine | undefined {
  const { items } = useCartStore.getState()
  // What only the order says of a line, such as where the kitchen has it, makes it no other dish.
  const ofOrder = { ordered_as: null, station: null }
  const goodsOf = (one: CartLine) => ({ ...lineFields(one), ...discountOf(one, 1), ...ofOrder, qty: 1 })
  const unitOf = (dish: CartLine) =>
    JSON.stringify([
      goodsOf(dish),
      ...addOnsWith(dish, -dish.qty, items).map(({ line }) => ({
        ...goodsOf(line),
        parent_item_id: null,
        qty: line.qty / dish.qty,
      })),
    ])
  if (!items.includes(line)) return
  return items.find((one) => !isInKitchen(one) && unitOf(one) === unitOf(line))
}

/**
 * Some units leave a line, with their share of the add-ons, but for those that `stay`. The kitchen has them as it had the
 * line. Answers the lines that they are now, the dish first.
 */
export const takeUnits = (
  line: CartLine,
  units: number,
  change: Partial<CartLine>,
  stay?: (addOn: CartLine) => boolean,
) => separate(line, units, change, (from) => ({ status: from.status, part_of: rowId(from) }), stay)

/** What is wanted beyond that which the kitchen has is still to be sent. */
export const takeUnsent = (line: CartLine, units: number) =>
  separate(line, units, {}, () => ({ status: undefined, origin_device: null }))

function separate(
  line: CartLine,
  units: number,
  change: Partial<CartLine>,
  inKitchen: (from: CartLine) => Pick<CartLine, 'status' | 'part_of' | 'origin_device'>,
  stay: (addOn: CartLine) => boolean = () => false,
): string[] {
  const { items, left, updateItemQty, appendItem } = useCartStore.getState()
  const leave = (from: CartLine, qty: number): NewCartLine => {
    const { id, db_id, stored, part_of, ...goods } = from
    updateItemQty(id, from.qty - qty)
    return { ...goods, ...discountOf(from, qty), ...inKitchen(from), qty }
  }
  // The order gives its stock back with the units that leave this line; the new line takes it again.
  if (line.variant_id && mayBeStored(line)) {
    void api
      .consumeVariantStock(line.variant_id, units)
      .catch((error) => console.error('[pos] variant stock:', error))
  }
  const own = appendItem({ ...leave(line, units), ...change }, line.id)
  if (isAvoirLine(line)) sale.avoirIds.add(own)
  const moved = addOnsWith(line, units, [...items, ...left])
    .filter((addOn) => !stay(addOn.line))
    .map((addOn) => {
      const goods = leave(addOn.line, addOn.units)
      return appendItem({ ...goods, course: change.course ?? goods.course, parent_item_id: own }, line.id)
    })
  return [own, ...moved]
}

/** A percentage and a sticker hold for every unit; an amount was taken off the line once. */
function discountOf(line: CartLine, units: number) {
  const { discount_type, discount_value } = line
  if (discount_type === 'percent') return { discount_type, discount_value }
  if (discount_type === STICKER) return { discount_type, discount_value: withQty(line, units).discount_value }
  return { discount_type: null, discount_value: null }
}
