/*
 * Plays a till, a kitchen display and the office's ticket list against each other. Lines are added
 * and fired through the till's order channels, a cook changes a ticket through a connection of its
 * own, and the tests compare the whole list after each step. The till's clock is moved by hand and
 * the expectations poll, so a step counts as done only when the list has settled. Tickets are
 * addressed by their position in the office's array, which the helpers and the tests share.
 */
import { kdsSetStatus } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import type { TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import { undelivered } from '@zoltpos/pos-services/kitchen/undelivered'
import type { NewLine } from '@zoltpos/pos-services/orders/bill/answers'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import type { TestTill } from '@zoltpos/till/testing'
import { expect, test, vi } from 'vitest'
import { orderChannels } from '../../backend/orders/channels'
import { tableChannels } from '../../backend/tables/channels'
import type { Item } from './shop'
import { connectTill, startConnected } from './testing'

// What cooks finish at a display, and what the tills make of it.

/** A till whose kitchen has a display. */
async function openKitchen() {
  const { office, till } = await startConnected()
  await syncOnce(till)
  // The display has a token of its own, so it reaches the office as a connection apart from the
  // till's.
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  // This is the office's own array, not a copy, so tickets that arrive later show up in it. A test
  // that wants an empty list must empty it in place; a new array would leave the helpers looking
  // at the old one.
  const { tickets } = office.shop
  return {
    till,
    orders,
    tickets,
    counterSale: () => orders['db:orders:create']({ type: 'counter' }).id,
    /** Sent at once. Answers its line. */
    async order(order_id: string) {
      // Two calls for one order ask for the very same dish twice, which is what most cases here
      // turn on.
      const added = await orders['db:order-items:add']({ order_id, product_name: 'Pizza', unit_price: 10 })
      await orders['db:orders:fire-all'](order_id)
      return added.id!
    },
    /** What the list has of each ticket once it has been told. */
    async listed(wanted: unknown[], of: (ticket: Item) => unknown = ({ status }) => status) {
      await till.clock.advance(900)
      // The whole list is compared, so a superfluous ticket fails as surely as a missing one.
      await vi.waitFor(() => expect(tickets.map(of)).toEqual(wanted))
      // A matching list is not enough: the till must also have nothing undelivered left, or the
      // next step would start in the middle of this one.
      await vi.waitFor(() => expect(undelivered(till.db)).toEqual([]))
    },
    /** A cook does, at the display. */
    mark: (at: number, status: TicketStatus) => kdsSetStatus(display, tickets[at]!.id, status),
  }
}

/**
 * Reduces a ticket's items to what a cook reads, so that comparisons do not hang on other fields.
 */
const dishesOf = ({ items }: Item) =>
  (items as { name: string; qty: number; note?: string }[]).map(({ name, qty, note }) => ({
    name,
    qty,
    note,
  }))

// The same ending is played twice: first a cook finishes the dish, then, on an emptied list, the
// till does.
test('a note on a finished dish stands on its ticket, and one more of the dish is on a new one', async () => {
  const { orders, tickets, counterSale, order, mark, ...kitchen } = await openKitchen()
  const listed = (...wanted: string[]) =>
    kitchen.listed(wanted, (ticket) => {
      // Quantity and note are joined without a gap, hence the leading space in ' hot': one pizza
      // with that note reads 'ready: 1 hot'.
      const dishes = dishesOf(ticket).map(({ qty, note }) => `${qty}${note ?? ''}`)
      return `${ticket.status}: ${dishes}`
    })
  const id = counterSale()
  const pizza = await order(id)
  await listed('new: 1')
  await mark(0, 'ready')
  await orders['db:order-items:update'](pizza, { notes: ' hot' })
  await listed('ready: 1 hot')
  // The second pizza must not raise the finished ticket to 2; it comes on a ticket of its own.
  await order(id)
  await listed('ready: 1 hot', 'new: 1')

  // What the till has marked ready itself it sends no more.
  tickets.length = 0
  const next = counterSale()
  const ready = await order(next)
  await listed('new: 1')
  await orders['db:order-items:update'](ready, { status: 'ready' })
  await listed('ready: 1')
  await order(next)
  await listed('ready: 1', 'new: 1')
})

test('a dish that is ready is carried to the table at which its guests sit now', async () => {
  const { till, orders, order, listed, mark } = await openKitchen()
  const tables = tableChannels(till)
  // The shop needs at least two tables; the first two of the list are used.
  const [from, to] = tables['db:tables:list']()
  // Status and table are compared as one text, so the right status with the old table name still
  // fails.
  const stands = (status: TicketStatus, table: string) =>
    listed([`${status} for ${table}`], (ticket) => `${ticket.status} for ${ticket.table_name}`)
  await order(orders['db:orders:create']({ table_id: from!.id }).id)
  await stands('new', from!.name)
  await mark(0, 'ready')
  await tables['tables:transfer'](from!.id, to!.id)
  await stands('ready', to!.name)
})

test('a dish that was finished on a display and at the till is made again when it is ordered again', async () => {
  const { orders, tickets, counterSale, order, listed, mark } = await openKitchen()
  const id = counterSale()
  const first = await order(id)
  await listed(['new'])
  await mark(0, 'served')
  // The till's line goes back and forth, but a ticket served at the display must stay served each
  // time.
  for (const status of ['ready', 'preparing', 'ready'] as const) {
    await orders['db:order-items:update'](first, { status })
    await listed(['served'])
  }
  const second = await order(id)
  await listed(['served', 'new'])
  await orders['db:order-items:update'](second, { status: 'ready' })
  await listed(['served', 'ready'])

  // A ticket that is only ready can go back: 'preparing' lands on the same ticket instead of
  // opening a third.
  await orders['db:order-items:update'](second, { status: 'preparing' })
  await listed(['served', 'preparing'])
  await mark(1, 'ready')
  await orders['db:order-items:update'](second, { status: 'ready' })
  await listed(['served', 'ready'])
  await order(id)
  await listed(['served', 'ready', 'new'])
  // A quantity of 1 shows that neither of the finished pizzas is counted again.
  expect(tickets.at(-1)).toMatchObject({ items: [{ name: 'Pizza', qty: 1 }] })
})

// Each value runs the test once and picks who orders the second pizza: 'sent it' is the first
// till, 'marked it ready' the second.
test.each(['marked it ready', 'sent it'])(
  'a dish that another till marks ready is made again when the one that %s orders it again',
  async (who) => {
    const { office, till } = await startConnected()
    const tills = [till, connectTill(office, { token: `${office.token}-2` })] as const
    const [here, there] = [orderChannels(tills[0]), orderChannels(tills[1])]
    const { id: order_id } = here['db:orders:create']({ type: 'counter' })
    const order = async (orders: typeof here) => {
      const added = await orders['db:order-items:add']({ order_id, product_name: 'Pizza', unit_price: 10 })
      await orders['db:orders:fire-all'](order_id)
      return added.id!
    }
    // Reads the order from one till's database and has the other adopt it. The order must already
    // exist on the giving side, or there is no snapshot to spread.
    const tell = (from: TestTill, to: typeof here) =>
      to['db:orders:adopt-peer']({ order_id, ...peerOrderSnapshot(from.db, order_id)! })
    const listed = async (...wanted: string[]) => {
      // Both clocks move, since either till may be the one with something to send.
      for (const { clock } of tills) await clock.advance(900)
      await vi.waitFor(() => expect(office.shop.tickets.map(({ status }) => status)).toEqual(wanted))
    }
    const pizza = await order(here)
    await listed('new')
    await tell(tills[0], there)
    await there['db:order-items:update'](pizza, { status: 'ready' })
    await listed('ready')
    // The first till hears of the finished pizza before anyone orders again; without this the case
    // 'sent it' would order on a stale copy.
    await tell(tills[1], here)
    await order(who === 'sent it' ? here : there)
    await listed('ready', 'new')
    expect(office.shop.tickets).toMatchObject([{ items: [{ qty: 1 }] }, { items: [{ qty: 1 }] }])
  },
)

test('a dish that went back to the kitchen is made again when it is ordered again', async () => {
  const { till, orders, tickets, counterSale, mark } = await openKitchen()
  const order_id = counterSale()
  // Fires the order and compares only the dishes on tickets that are still new, so an empty list
  // means the cooks have nothing to do.
  const toMake = async (wanted: string[]) => {
    await orders['db:orders:fire-all'](order_id)
    await till.clock.advance(900)
    const open = () => tickets.filter(({ status }) => status === 'new').flatMap(dishesOf)
    await vi.waitFor(() => expect(open().map(({ qty, name }) => `${qty} ${name}`)).toEqual(wanted))
  }
  const order = async (product_name: string, more: object = {}) =>
    (await orders['db:order-items:add']({ order_id, product_name, unit_price: 10, ...more })).id!
  const steak = await order('Steak')
  const combo_id = till.db.prepare<{ id: string }>('SELECT id FROM combos').get()!.id
  const menus = await order('Lunch', { combo_id, qty: 2 })
  // The menu's name goes on with its contents in brackets, so a pattern checks just the start, '2
  // Lunch (', and a '2 x ' further on.
  await toMake(['1 Steak', expect.stringMatching(/^2 Lunch \(.*2 x /)])
  // Steak and menus share the first ticket, so one mark finishes both.
  await mark(0, 'served')

  await orders['db:order-items:remove'](steak)
  // Two menus are on two lines now.
  await orders['db:order-items:update'](menus, { qty: 1 })
  // The line of 2 becomes 1 and 1, and part_of names the line it was split from. The total is
  // still 2, all served, so nothing may be sent again.
  await order('Lunch', { combo_id, part_of: menus })
  await toMake([])
  const again = await order('Steak')
  await toMake(['1 Steak'])

  // Nothing is left to make: no empty ticket stays on the displays.
  await orders['db:order-items:remove'](again)
  await toMake([])
  expect(tickets.map(({ status }) => status)).toEqual(['served', 'cancelled'])
})

test('the only dish of a table is made again when it was served, taken off and ordered again', async () => {
  const { orders, counterSale, order, listed, mark } = await openKitchen()
  const id = counterSale()
  const pizza = await order(id)
  await listed(['new'])
  await mark(0, 'served')
  // The order has no lines left now, yet its ticket must stay served and not turn into a cancelled
  // one.
  await orders['db:order-items:remove'](pizza)
  await listed(['served'])
  await order(id)
  await listed(['served', 'new'])
})

test('tables that get one bill: what the cooks have finished is not made again', async () => {
  const { till, orders, tickets, mark } = await openKitchen()
  const tables = tableChannels(till)
  const [from = '', to = ''] = tables['db:tables:list']().map(({ id }) => id)
  const openDishes = () =>
    tickets
      .filter(({ status }) => status === 'new')
      .flatMap(dishesOf)
      .map(({ name, qty }) => `${qty} ${name}`)
  // Sends one round and waits until as many dishes are open as the round has. Earlier rounds must
  // therefore be finished before the next call, or the count never fits.
  const send = async (
    order_id: string,
    dishes: Omit<NewLine, 'order_id' | 'unit_price'>[],
    status?: TicketStatus,
  ) => {
    for (const dish of dishes) await orders['db:order-items:add']({ order_id, unit_price: 10, ...dish })
    await orders['db:orders:fire-all'](order_id)
    await till.clock.advance(900)
    await vi.waitFor(() => expect(openDishes()).toHaveLength(dishes.length))
    for (const [at, ticket] of tickets.entries())
      if (status && ticket.status === 'new') await mark(at, status)
  }
  const { id } = orders['db:orders:create']({ table_id: from })
  const { id: other } = orders['db:orders:create']({ table_id: to })
  await send(other, [{ product_name: 'Steak' }], 'served')
  await send(
    id,
    [
      { product_name: 'Steak', qty: 2, notes: 'rare' },
      { product_name: 'Fish (0.350 kg)', qty: 0.35 },
    ],
    'served',
  )
  await send(id, [{ product_name: 'Fries' }], 'ready')
  await send(id, [{ product_name: 'Steak', notes: 'rare' }])
  // Not on the list yet.
  await orders['db:order-items:add']({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await orders['db:orders:fire-all'](id)

  // The target table has an order of its own, so the two are merged. The served steaks and fish
  // and the ready fries drop out; left to make are the one steak sent without a status and the
  // soup.
  expect(await tables['tables:transfer'](from, to)).toMatchObject({ mode: 'merged' })
  await till.clock.advance(900)
  await vi.waitFor(() => expect(openDishes()).toEqual(['1 Steak', '1 Soup']))
})
