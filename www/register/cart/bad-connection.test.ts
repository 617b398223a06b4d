/*
 * Plays random taps on two orders over slow, lossy answers and checks that both end up with
 * exactly the quantities tapped. Each piece added or taken off is counted in `tapped` under the
 * order open at that moment, before the register handles it. At the end the stored rows are summed
 * under the same keys and compared.
 */
import { expect, test, vi } from 'vitest'
import { shell } from '../../shell/testing'
import { openRegister } from '../testing'
import { addProduct } from './adding'
import { useCartStore } from './cart'
import { changeQty } from './quantities'
import { persistAllNewItems } from './saving'

const GOODS = ['pizza', 'beer', 'bag']
const STEPS = 60

/** The same chances in every run. */
function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    // The state stays below 2 ** 31, so a roll lies between 0 and sides - 1: seed 1 gives
    // 1103527590, about 0.514 of the range, and six sides make 3.
    state = (state * 1103515245 + 12345) % 2 ** 31
    return Math.floor((state / 2 ** 31) * sides)
  }
}

const moments = async (count: number) => {
  for (let at = 0; at < count; at++) await new Promise((done) => setTimeout(done))
}

// A cashier who taps, changes quantities and goes to and fro between two tables, while every answer takes its time and
// one in eight gets lost after its work was done.
test.each([1, 2, 3, 4])('each order gets what was tapped on it (%i)', async (seed) => {
  const roll = dice(seed)
  const shop = await openRegister()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let bad = true
  for (const channel of ['db:orders:get', 'db:order-items:add', 'db:order-items:update'] as const) {
    const answer = shop.orders[channel] as (...args: unknown[]) => unknown
    shell.answers[channel] = async (...args: unknown[]) => {
      await moments(roll(6))
      const answered = answer(...args)
      await moments(roll(6))
      // The order has the change by now although the register sees a failure; adding the line
      // again as new would count it twice.
      if (bad && roll(8) === 0) throw new Error('line dropped')
      return answered
    }
  }

  const tables = [shop.openTable('t4'), shop.openTable('t5')]
  const tapped: Record<string, number> = {}
  const count = (name: string, by: number) => {
    const key = `${useCartStore.getState().orderId} ${name}`
    tapped[key] = (tapped[key] ?? 0) + by
  }
  let leave = shop.enter()
  for (let step = 0; step < STEPS; step++) {
    const { items, orderId } = useCartStore.getState()
    // An empty cart leaves `line` undefined, and rolls 5 to 8 then change tables as a 9 does.
    const line = items[roll(items.length || 1)]
    const action = roll(10)
    if (action < 5) {
      const article = shop.product(GOODS[roll(GOODS.length)]!)
      count(article.name, 1)
      void addProduct(article)
    } else if (action < 7 && line) {
      count(line.product_name, 1)
      void changeQty(line, line.qty + 1)
    } else if (action < 9 && line) {
      // Pizzas cost enough for a reason to be asked.
      if (line.unit_price >= 10) continue
      count(line.product_name, -1)
      await changeQty(line, line.qty - 1)
    } else {
      leave()
      useCartStore.getState().setOrder(tables.find((id) => id !== orderId)!)
      leave = shop.enter()
    }
    await moments(roll(8))
  }
  // Answers still take their time, but the last writing loses none.
  bad = false
  await persistAllNewItems()
  leave()

  const stored: Record<string, number> = {}
  for (const id of tables)
    for (const { product_name, qty } of shop.orders['db:orders:get'](id).items)
      stored[`${id} ${product_name}`] = (stored[`${id} ${product_name}`] ?? 0) + qty
  // Goods that were all taken off stand at 0 here and have no row in the order.
  expect(stored).toEqual(Object.fromEntries(Object.entries(tapped).filter(([, qty]) => qty)))
  vi.restoreAllMocks()
})
