/*
 * Acts out a waiter at the register, driving the real cart code with random choices. The cart
 * store holds the order, and each action reads it afresh; a caller picks from acts, or changes
 * tables with goTo. giveReasons must be subscribed before returnOne for comesBack to reach the
 * void-reason prompt.
 */
import { isWeighed } from '@zoltpos/pos-core/weight'
import { useVoidReasonStore } from '../../state/void-reasons'
import { addCombo, addProduct, addWeightedProduct } from '../cart/adding'
import { type CartLine, useCartStore } from '../cart/cart'
import { changeQty } from '../cart/quantities'
import { persistAllNewItems } from '../cart/saving'
import { editLine } from '../dialogs/edit-line'
import { reloadCart } from '../order'
import type { Combo } from '../screen'
import type { openRegister } from '../testing'

const LUNCH = { id: 'lunch', name: 'Lunch', price: 12, vat_rate: 12 } as Combo

/** Somebody who serves tables at the register, and changes his mind. `below` gives random numbers. */
export function openWaiter(
  { orders, openTable, product }: Awaited<ReturnType<typeof openRegister>>,
  below: (limit: number) => number,
) {
  // Numbers the notes, N1, N2 and so on, so no two edits write the same one.
  let notes = 0
  let comesBack = false
  const cart = () => useCartStore.getState()
  const dish = () => {
    const dishes = cart().items.filter(({ parent_item_id }) => !parent_item_id)
    // With an empty cart this is below(1), which gives 0 and so undefined; callers check for it.
    return dishes[below(dishes.length || 1)]
  }
  const fire = () => orders['db:orders:fire-all'](cart().orderId!)
  return {
    fire,
    goTo(table: string) {
      cart().leaveOrder()
      const order = orders['db:orders:open-for-table'](table)
      if (order) cart().setOrder(order.id, table, table)
      else openTable(table)
      return reloadCart('')
    },
    /** Until it is called, whoever takes something off is asked why, and says it. */
    giveReasons: () =>
      useVoidReasonStore.subscribe(({ pending, submit }) => {
        // A microtask lets the store finish telling its subscribers about the prompt before submit
        // changes it again.
        if (pending) queueMicrotask(() => submit('Client', comesBack))
      }),
    /** A guest sends back what he was served. */
    async returnOne(served: (line: CartLine) => void) {
      const line = dish()
      if (!line) return
      served(line)
      // Stays true until changeQty is done, because the reason is submitted somewhere in between.
      comesBack = true
      await changeQty(line, line.qty - 1)
      comesBack = false
    },
    /** A piece of something, and never the same weight. */
    weigh: () => addWeightedProduct(product('pizza'), (101 + below(2000)) / 1000),
    acts: [
      () => addProduct(product(['pizza', 'beer'][below(2)]!)),
      () => addCombo(LUNCH),
      () => Promise.all([dish(), dish()].map((line) => line && changeQty(line, line.qty + 1))),
      async () => {
        const line = dish()
        if (line) await changeQty(line, line.qty - 1)
      },
      async () => {
        const line = dish()
        if (!line) return
        const edit = editLine(line)
        const applyTo = line.qty > 1 && below(2) ? 'one' : 'all'
        // One piece, or weighed goods, gets one portion; a line of 3 changed as a whole gets 3.
        if (!below(3)) edit.add('Olives', 1, applyTo === 'one' || isWeighed(line) ? 1 : line.qty)
        const discount = { type: null, value: null }
        // About three times in four the course stays, otherwise it becomes 1 or 2.
        const course = below(4) ? (line.course ?? 1) : 1 + below(2)
        await edit.save({ notes: below(4) ? `N${++notes}` : '', course, discount, applyTo })
        // Nobody taps on within a few milliseconds.
        await persistAllNewItems()
      },
      async () => {
        const addOns = cart().items.filter(({ parent_item_id }) => parent_item_id)
        const addOn = addOns[below(addOns.length || 1)]
        // Quantity 0 takes the add-on off and leaves its dish.
        if (addOn) await changeQty(addOn, 0)
      },
      () => persistAllNewItems().then(fire),
      () => reloadCart(''),
    ],
  }
}
