import { api } from '../../shell/api'
import { requireSupervisor } from '../../state/supervisor'
import { addLine } from '../cart/adding'
import { addOnsWith, type CartLine, lineNow, useCartStore } from '../cart/cart'
import { isCharged } from '../cart/charged'
import { afterSaves, persistAllNewItems, saveSoon } from '../cart/saving'
import { mayBeStored, rowId } from '../cart/stored-line'
import { STICKER, withQty } from '../codes/scan-codes'
import { courseOf, isUnsent } from '../courses'
import { isAvoirLine, sale } from '../sale'
import type { LineDiscount } from './line-notes'

export interface LineChange {
  notes: string
  course: number
  discount: LineDiscount
  /** "one" takes one unit off into a line of its own. */
  applyTo: 'one' | 'all'
}

/** A line that can lose a unit: weighed goods are one piece, however heavy. */
export const hasUnits = ({ qty }: Pick<CartLine, 'qty'>) => qty > 1 && Number.isInteger(qty)

type LineStatus = Parameters<typeof api.updateOrderItem>[1]['status']

const cart = () => useCartStore.getState()
const logged = (error: unknown) => console.error('[pos] edited line:', error)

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
    const line = lineNow(opened)
    if (!line) return true

    const changed = discounted || notes !== (line.notes ?? '') || course !== courseOf(line)
    if (!changed && !additions.length) return true
    if (applyTo === 'one' && hasUnits(line)) {
      if (isCharged(line, line.qty - 1)) return false
      const unitDiscount = discounted ? discountFields(discount) : discountOfUnit(line)
      const written = takeUnit(line, { notes: notes || null, course, ...unitDiscount })
      void settle(written, line.status, course)
    } else {
      cart().setItemNotes(line.id, notes || null)
      if (course !== courseOf(line)) cart().setItemCourse(line.id, course)
      if (discounted) cart().setItemDiscount(line.id, discount.type, discount.value)
    }
    saveSoon()
    return true
  }

  /** One unit leaves the line, with its share of the add-ons. Answers the lines that they are now, the dish first. */
  function takeUnit(line: CartLine, change: Partial<CartLine> & { course: number }): string[] {
    const { id, db_id, stored, ...goods } = line
    // The order gives its stock back with the unit that leaves this line; the new line takes it again.
    if (line.variant_id && mayBeStored(line)) void api.consumeVariantStock(line.variant_id, 1).catch(logged)
    cart().updateItemQty(id, line.qty - 1)
    const unit = { ...goods, qty: 1, ...change }
    const shared = addOnsWith(line, 1, cart().items).filter(({ line }) => !isNew(line))
    const merges = isUnsent(line) && !additions.length && !shared.length
    const own = merges ? addLine({ ...unit, status: undefined }) : cart().appendItem(unit)
    if (isAvoirLine(line)) sale.avoirIds.add(own)
    const moved = shared.map((addOn) => {
      const { id, db_id, stored, ...goods } = addOn.line
      cart().updateItemQty(id, goods.qty - addOn.units)
      return cart().appendItem({ ...goods, qty: addOn.units, course: change.course, parent_item_id: own })
    })
    return [own, ...moved]
  }

  /** What the new line's row still lacks: where the dish is in the kitchen, and its add-ons. */
  async function settle(written: string[], status: string | undefined, course: number) {
    const moved = additions.splice(0)
    try {
      await persistAllNewItems()
      const rows = written.flatMap((id) => lineNow({ id })?.db_id ?? [])
      const [dbId] = rows
      if (!dbId) return
      if (status && status !== 'pending')
        for (const row of rows)
          await afterSaves(() => api.updateOrderItem(row, { status: status as LineStatus }))
      const ids = new Set(moved.map((added) => lineNow(added)?.id))
      useCartStore.setState(({ items }) => ({
        items: items.map((line) => (ids.has(line.id) ? { ...line, parent_item_id: dbId, course } : line)),
      }))
      saveSoon()
    } catch (error) {
      logged(error)
    }
  }

  return { add, cancel, save }
}

/** As the dialog names it: a sticker takes off an amount like any other. */
export const shownDiscount = ({ discount_type, discount_value }: CartLine): LineDiscount => ({
  type: discount_type ? (discount_type === 'percent' ? 'percent' : 'amount') : null,
  value: discount_value ?? null,
})

/** A percentage and a sticker hold for every unit; an amount was taken off the line once. */
function discountOfUnit(line: CartLine) {
  const { discount_type, discount_value } = line
  if (discount_type === 'percent') return { discount_type, discount_value }
  if (discount_type === STICKER) return { discount_type, discount_value: withQty(line, 1).discount_value }
  return { discount_type: null, discount_value: null }
}

const discountFields = ({ type, value }: LineDiscount) => ({ discount_type: type, discount_value: value })
