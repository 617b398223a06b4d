import { r2, toCents } from './money'

interface PricedUnits {
  qty: number
  unit_price: number
}

/** Units priced in whole cents that add up to exactly the given cents; prices differ where they must. */
export function unitsFor(qty: number, cents: number): PricedUnits[] {
  if (Number.isInteger(qty)) {
    const price = Math.floor(cents / qty)
    const dearer = cents - price * qty
    const units = [
      { qty: qty - dearer, unit_price: price / 100 },
      { qty: dearer, unit_price: (price + 1) / 100 },
    ]
    return units.filter((group) => group.qty > 0)
  }
  const unit_price = r2(cents / qty / 100)
  if (toCents(qty * unit_price) === cents) return [{ qty, unit_price }]
  // 2.5 kg have no price per kilo for every amount: one kilo carries the odd cent.
  const rest = Math.round((qty - 1) * 1e6) / 1e6
  return [
    { qty: rest, unit_price },
    { qty: 1, unit_price: (cents - toCents(rest * unit_price)) / 100 },
  ]
}
