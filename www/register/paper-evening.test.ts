/*
 * Plays random evenings on two tables and checks that cooks who see only the printed papers end up
 * with the dishes that the database has on the bills. Each step draws one act, such as an order, a
 * return, a deletion or a move to another table, and about half of the steps then settle: save,
 * let the clock run, read the papers. At the end both tables are fired and settled once more
 * before the comparison.
 */
import { activeOrderOf } from '@zoltpos/pos-services/orders/bill/order'
import { expect, test } from 'vitest'
import { randomNumbers } from '../../backend/fiscal/testing'
import { paperCooks, wantedDishes } from '../../backend/orders/paper-cooks'
import { openPrinters } from '../../backend/orders/testing'
import { tableChannels } from '../../backend/tables/channels'
import '../shell/testing'
import { useCartStore } from './cart/cart'
import { persistAllNewItems } from './cart/saving'
import { openWaiter } from './evening/waiter'
import { openRegister } from './testing'

const STEPS = 40
const TABLES = ['t4', 't5']
async function evening(seed: number): Promise<string[]> {
  // The same seed gives the same evening, so the seed in front of a fault is enough to play it
  // again.
  const below = randomNumbers(seed * 7919)
  const register = await openRegister({ modules: ['tables', 'kitchen'] })
  const { till, orders } = register
  const { printer, papers } = openPrinters('kitchen', 'bar')
  Object.assign(till, { printer })
  const cooks = paperCooks()
  const waiter = openWaiter(register, below)
  const { fire, goTo } = waiter
  const stopReasons = waiter.giveReasons()
  const cart = () => useCartStore.getState()
  const read = () => {
    // `splice(0)` empties the pile, so a paper is read once.
    for (const { text } of papers.splice(0)) cooks.read(text)
  }
  const acts = [
    ...waiter.acts,
    waiter.weigh,
    () => goTo(TABLES[below(2)]!),
    async () => {
      await persistAllNewItems()
      await fire()
      await goTo(cart().tableId!)
      await settle()
      await waiter.returnOne(({ db_id }) => {
        const { orderId, tableId } = cart()
        cooks.serve(tableId!.slice(1), wantedDishes(till.db, orderId!, db_id!)[0]!)
      })
    },
    async () => {
      // Goes on only when the draw is 0, about one time in three.
      if (below(3)) return
      const { orderId, tableId } = cart()
      await persistAllNewItems()
      cart().leaveOrder()
      await orders['db:orders:delete'](orderId!)
      await goTo(tableId!)
    },
    async () => {
      const [from, to] = below(2) ? TABLES : TABLES.toReversed()
      await persistAllNewItems()
      cart().leaveOrder()
      const moved = await tableChannels(till)['tables:transfer'](from!, to!)
      // What is printed so far is read under the old table; the cooks move their dishes after
      // that, and only if the move was accepted.
      read()
      if (moved.ok) cooks.move(from!.slice(1), to!.slice(1))
      await goTo(to!)
    },
  ]
  const settle = async () => {
    await persistAllNewItems()
    await till.clock.advance(1000)
    read()
  }
  await goTo('t4')
  for (let step = 0; step < STEPS; step++) {
    await acts[below(acts.length)]!()
    if (below(2)) await settle()
  }
  await settle()
  for (const table of TABLES) {
    await goTo(table)
    await fire()
    await settle()
  }
  stopReasons()

  const noLines = till.db
    .prepare<{ product_name: string }>('SELECT * FROM order_items WHERE NOT qty > 0')
    .all()
  for (const { product_name } of noLines) cooks.faults.push(`0 x ${product_name}`)

  // The dishes are compared as joined text, so their order counts too.
  const faults = TABLES.flatMap((table) => {
    const made = cooks.madeFor(table.slice(1)).join(', ')
    const wanted = wantedDishes(till.db, activeOrderOf(till.db, table)!.id).join(', ')
    return made === wanted ? [] : [`table ${table}: ${made} for ${wanted}`]
  })
  return [...cooks.faults, ...faults].map((fault) => `${seed}: ${fault}`)
}

test('cooks who read nothing but paper make what is on the bills, dish by dish', async () => {
  const faults: string[] = []
  for (let seed = 1; seed <= 40; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
})
