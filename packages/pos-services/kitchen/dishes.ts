import type { Db } from '@zoltpos/local-db/store'
import { forCooks } from '@zoltpos/pos-core/for-cooks'
import { printedNames } from '@zoltpos/receipt/line-names'
import type { KitchenLine } from '../orders/bill/answers'
import type { Dish } from './difference'
import { isCooking, linesOfOrder, stationFinder } from './lines'
import { type Heading, headingOf } from './push'
import { returnedOf } from './returned'

/** What the cooks have of an order. */
export interface Read {
  heading: Heading | null
  note: string | null
  dishes: SentDish[]
}

export interface SentDish extends Dish, Pick<KitchenLine, 'product_id' | 'combo_id' | 'ordered_as'> {
  station: string
  /** Of its line and its add-ons, those that still have to be made. Until 1.3: missing from what 1.2 wrote. */
  toMake?: string[]
  /** No longer on the bill. */
  cameBack?: true
}

export function sentDishes(db: Db, orderId: string): Read {
  const heading = headingOf(db, orderId)
  const returned = returnedOf(db, orderId).flatMap(({ dish }) => dish ?? [])
  if (!heading) return { heading, note: null, dishes: returned }
  const lines = printedNames(db, linesOfOrder(db, orderId))
  const stationOf = stationFinder(db, lines)
  const dishes = new Map<string, SentDish>()
  for (const line of lines) {
    const { id, status, product_id, combo_id, ordered_as } = line
    const { name = '', qty = 1, notes, course, parent_item_id } = forCooks(line)
    const dish = dishes.get(parent_item_id ?? '')
    if (dish) {
      // It is told with its dish, and not before it.
      dishes.set(id, dish)
      const addOn = { name: notes ? `${name} (${notes})` : name, qty: qty / dish.qty }
      if (status !== 'pending') dish.addOns.push(addOn)
      if (isCooking(line)) dish.toMake?.push(id)
      continue
    }
    const of = { line: id, status, product_id, combo_id, ordered_as, station: stationOf(line) }
    const toMake = isCooking(line) ? [id] : []
    dishes.set(id, { ...of, name, qty, note: notes, course: course ?? 1, addOns: [], toMake })
  }
  const sent = new Set([...dishes.values()].filter(({ status }) => status !== 'pending'))
  return { heading, note: heading.note, dishes: [...returned, ...sent] }
}
