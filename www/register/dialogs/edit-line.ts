import { isWeighed } from '@zoltpos/pos-core/weight'
import { requireSupervisor } from '../../state/supervisor'
import { type CartLine, lineNow, useCartStore } from '../cart/cart'
import { isCharged } from '../cart/charged'
import { persistAllNewItems, saveSoon } from '../cart/saving'
import { rowId } from '../cart/stored-line'
import { takeUnits } from '../cart/units'
import { courseOf } from '../courses'
import type { LineDiscount } from './line-notes'

export interface LineChange {
  notes: string
  course: number
  discount: LineDiscount
  /** "one" takes one unit off into a line of its own. */
  applyTo: 'one' | 'all'
}

/** A line that can lose a unit: weighed goods are one piece, however heavy. */
export const hasUnits = (line: CartLine) => line.qty > 1 && !isWeighed(line)

const cart = () => useCartStore.getState()

/** Somebody may have sent the line since: the unit that was just rung up would then count as sent, too. */
async function untilQtyIsWritten(opened: CartLine) {
  const line = lineNow(opened)
  if (!line?.db_id || line.stored?.qty === line.qty) return
  await persistAllNewItems().catch((error) => console.error('[pos] edited line:', error))
}

/** One visit to a line's dialog. Add-ons are rung up at once, and taken off again when it is left without saving. */
export function editLine(opened: CartLine) {
  const additions: Pick<CartLine, 'id' | 'db_id'>[] = []

  function add(name: string, unit_price: number, qty: number) {
    const line = lineNow(opened) ?? opened
    const id = cart().appendItem({
      product_name: `+ ${name}`,
      qty,
      unit_price,
      vat_rate: line.vat_rate,
      course: courseOf(line),
      parent_item_id: rowId(line),
    })
    // A reload gives the line another id, but not another row.
    additions.push({ id, db_id: id })
    saveSoon()
  }

  const isNew = (line: CartLine) => additions.some((added) => added.db_id === rowId(line))

  function cancel() {
    for (const added of additions.splice(0)) {
      const line = lineNow(added)
      if (line) cart().takeOff(line.id)
    }
    saveSoon()
  }

  /** False: the discount wasn't allowed, and nothing has changed. */
  async function save({ notes, course, discount, applyTo }: LineChange): Promise<boolean> {
    const before = shownDiscount(opened)
    const discounted = discount.type !== before.type || (discount.value ?? 0) !== (before.value ?? 0)
    if (discounted && !(await requireSupervisor('discount'))) return false
    if (applyTo === 'one') await untilQtyIsWritten(opened)
    const line = lineNow(opened)
    if (!line) return true

    const changed = discounted || notes !== (line.notes ?? '') || course !== courseOf(line)
    if (!changed && !additions.length) return true
    if (applyTo === 'one' && hasUnits(line)) {
      if (isCharged(line, line.qty - 1)) return false
      const change = { notes: notes || null, course, ...(discounted && discountFields(discount)) }
      const [own] = takeUnits(line, 1, change, isNew)
      const moved = new Set(additions.splice(0).map((added) => lineNow(added)?.id))
      useCartStore.setState(({ items }) => ({
        items: items.map((line) => (moved.has(line.id) ? { ...line, parent_item_id: own, course } : line)),
      }))
    } else {
      cart().setItemNotes(line.id, notes || null)
      if (course !== courseOf(line)) cart().setItemCourse(line.id, course)
      if (discounted) cart().setItemDiscount(line.id, discount.type, discount.value)
    }
    saveSoon()
    return true
  }

  return { add, cancel, save }
}

/** As the dialog names it: a sticker takes off an amount like any other. */
export const shownDiscount = ({ discount_type, discount_value }: CartLine): LineDiscount => ({
  type: discount_type ? (discount_type === 'percent' ? 'percent' : 'amount') : null,
  value: discount_value && discount_value > 0 ? discount_value : null,
})

const discountFields = ({ type, value }: LineDiscount) => ({ discount_type: type, discount_value: value })
