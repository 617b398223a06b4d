import type { OrderedAs, OrderedDish, WeightUnit } from '@zoltpos/pos-core/ordered-as'
import { perKilogram } from '@zoltpos/pos-core/weight'
import { round2, round4 } from '../amounts'
import type { Component, SaleLine } from './transaction'

/** The module counts in kilograms, whatever unit the scale and the price list have. */
export function weighed(unit: WeightUnit, qty: number, unitPrice: number) {
  const factor = perKilogram(unit)
  return {
    quantityType: 'KILOGRAM',
    qty: round4(qty / factor),
    unitPrice: round2(unitPrice * factor),
    price: round2(qty * unitPrice),
  }
}

/** A menu's own code and department, and what it consists of when the guest had no choice. */
export const menuFields = (
  { code, department, dishes = [] }: OrderedAs,
  takeaway: boolean,
): Pick<SaleLine, 'productId' | 'departmentId' | 'departmentName' | 'components'> => ({
  productId: code,
  departmentId: department?.id,
  departmentName: department?.name,
  components: menuComponents(dishes, takeaway),
})

function menuComponents(dishes: readonly OrderedDish[], takeaway: boolean): Component[] {
  const sections = dishes.flatMap(({ section }) => section ?? [])
  // Nobody noted which of several dishes the guest took.
  if (new Set(sections).size < sections.length) return []
  const components = dishes.flatMap(({ name, qty, price, vat, menu_price, article }): Component[] => {
    if (price === undefined || !vat) return []
    return [
      {
        productId: article?.code,
        name,
        departmentId: article?.department?.id,
        departmentName: article?.department?.name,
        qty,
        unitPrice: price,
        vatRate: takeaway ? vat.takeaway : vat.here,
        ...(article?.untaxed && { outOfScope: true }),
        menuPrice: menu_price,
      },
    ]
  })
  // Of dishes that cost nothing, nobody can say which part of the menu's price is theirs.
  const isPriced = components.some(({ unitPrice, menuPrice }) => unitPrice > 0 || (menuPrice ?? 0) > 0)
  return isPriced && components.length === dishes.length ? components : []
}
