interface PricedUnits {
  qty: number
  unit_price: number
}

/** Units that add up to exactly the given cents. Whole ones are priced in whole cents, which differ where they must. */
export function unitsFor(qty: number, cents: number, isWeighed = false): PricedUnits[] {
  if (Number.isInteger(qty) && !isWeighed) {
    const price = Math.floor(cents / qty)
    const dearer = cents - price * qty
    const units = [
      { qty: qty - dearer, unit_price: price / 100 },
      { qty: dearer, unit_price: (price + 1) / 100 },
    ]
    return units.filter((group) => group.qty > 0)
  }
  // No price per kilo in whole cents comes to every amount.
  return [{ qty, unit_price: cents / 100 / qty }]
}
