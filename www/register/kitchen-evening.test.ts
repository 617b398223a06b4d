/*
 * Plays seeded random evenings at a register, with one kitchen list in memory between the till and
 * a kitchen display, and compares what cooks would make with what was sold. evening draws the acts
 * of waiter and cook from one stream of numbers and answers with a line for each dish that is off.
 * Fixed cases follow for dishes that came back, were taken off or were marked ready. There the
 * tests set a ticket's status on the shared list themselves, before the till sends more.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { KdsItem } from '@zoltpos/pos-core/kitchen-display'
import { createKdsService } from '@zoltpos/pos-services/kds/service'
import { linesOfOrder } from '@zoltpos/pos-services/kitchen/lines'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { onPaper } from '@zoltpos/receipt/testing'
import { closedPrinter, type PrinterConfig } from '@zoltpos/till/printer'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { randomNumbers } from '../../backend/fiscal/testing'
import { tableChannels } from '../../backend/tables/channels'
import { servicePaths } from '../../tools/back-office/paths/service'
import { shell } from '../shell/testing'
import { useCartStore } from './cart/cart'
import { persistAllNewItems } from './cart/saving'
import { openWaiter } from './evening/waiter'
import { openRegister } from './testing'

const STEPS = 40
const TABLES = ['t4', 't5']
/**
 * Served and cancelled have no next step: the cook's act returns before it looks one up for them.
 */
const NEXT = { new: 'preparing', preparing: 'ready', ready: 'served' } as const
const usb: PrinterConfig = {
  type: 'escpos',
  escpos: { interface: 'usb', address: '/dev/lp0', width: 42, dedicated: true },
}

type Ticket = { id: string; status: string; items: KdsItem[] }
type Counts = Map<string, number>
const add = (counts: Counts, { name, qty }: Pick<KdsItem, 'name' | 'qty'>) => {
  // Cuts the name at its first space and bracket, so "Pizza (large)" and "Pizza" are counted as
  // one dish.
  const dish = name.replace(/ \(.*/, '')
  counts.set(dish, (counts.get(dish) ?? 0) + qty)
}

/** The kitchen list of the demo shop, as a device with this token reaches it. */
function kitchenList() {
  // One shop for all tokens: the routes work on the same tickets, whether the till or the display
  // calls.
  const shop = { tickets: [] as Ticket[], received: {} }
  const cloud = (token: string) =>
    testCloud(({ method = 'GET', path, body = {} }) => {
      // servicePaths is keyed by method and pattern, so the id is taken out of the path:
      // "/x/k1/status" becomes "/x/:id/status" with "k1" as its parameter. Other paths stay as
      // they are, with an undefined id.
      const id = /([^/]+)\/status$/.exec(path)?.[1]
      const [route, query] = (id ? path.replace(id, ':id') : path).split('?')
      const answer = servicePaths[`${method} ${route}`]?.({
        shop,
        params: [id],
        query: Object.fromEntries(new URLSearchParams(query)),
        headers: { 'x-pos-token': token },
        body: JSON.parse(JSON.stringify(body)),
      } as never)
      // Bodies are copied on the way in and answers on the way out, so a device that changes its
      // own object does not change the list with it.
      return accepted(structuredClone(answer?.json))
    })
  return { tickets: shop.tickets, cloud }
}

/** What cooks make who read nothing but these papers. */
function madeFrom(papers: readonly string[][]): Counts {
  const made: Counts = new Map()
  // A paper with this line is skipped whole: its quantities do not count as dishes to make.
  for (const text of papers.filter((lines) => !lines.includes('>> CHANGEMENT <<')))
    for (const line of text) {
      // "2 x Pizza" gives 2 and "Pizza". A line of another form falls back to the empty array,
      // which leaves name undefined.
      const [, qty, name] = /^(\d+) x (.*)/.exec(line) ?? []
      if (name) add(made, { name, qty: Number(qty) })
    }
  return made
}

async function evening(seed: number): Promise<string[]> {
  // The waiter and the loop below draw from the same generator, so one draw more or less anywhere
  // changes the rest of the evening for that seed.
  const below = randomNumbers(seed * 7919)
  const register = await openRegister({ modules: ['tables', 'kitchen'] })
  const { till } = register
  const list = kitchenList()
  Object.assign(till, { cloud: list.cloud('till') })

  const ownPapers: string[][] = []
  const print = async (lines: Parameters<typeof onPaper>[0]) => {
    ownPapers.push(onPaper(lines))
    return { ok: true } as const
  }
  // The display has a store of its own but shares the till's clock: advancing that clock moves
  // time for both.
  const display = testTill(openTestStore(), {
    clock: till.clock,
    cloud: list.cloud('display'),
    printer: { ...closedPrinter, config: () => usb, print },
  })
  display.settings.set('kds.config', { stations: ['kitchen', 'bar'], auto_print: true })
  const kds = createKdsService(display, () => {})
  await kds.step()

  const waiter = openWaiter(register, below)
  const { fire, goTo } = waiter
  const stopReasons = waiter.giveReasons()
  const cooked: Counts = new Map()
  const acts = [
    ...waiter.acts,
    // Another window sends what this one is still changing.
    fire,
    async () => {
      // A cook makes what he reads, and his screen may be old.
      const { tickets } = kds.snapshot()
      // With no tickets this still asks for a number below 1, finds nothing at index 0 and returns
      // on the next line.
      const ticket = tickets[below(tickets.length || 1)]
      if (!ticket || ticket.status === 'served' || ticket.status === 'cancelled') return
      const done = await kds.setStatus(ticket.id, NEXT[ticket.status], ticket)
      // Dishes count as cooked at one step only, from preparing to ready, and only when the change
      // was accepted. Counting at other steps too would add the same dish again. The items are
      // those of the snapshot, which is what this cook has read.
      if (done.ok && ticket.status === 'preparing') for (const item of ticket.items) add(cooked, item)
    },
    () => goTo(TABLES[below(2)]!),
    async () => {
      // toReversed makes a copy, so TABLES keeps its order for the closing round.
      const [from, to] = below(2) ? TABLES : TABLES.toReversed()
      // The cart is saved and let go before its order may move, then the register opens the table
      // that the transfer went to.
      await persistAllNewItems()
      useCartStore.getState().leaveOrder()
      await tableChannels(till)['tables:transfer'](from!, to!)
      goTo(to!)
    },
  ]
  const send = async () => {
    await persistAllNewItems()
    await till.clock.advance(1000)
  }
  const look = async () => {
    await kds.step()
    await till.clock.advance(3000)
  }

  goTo('t4')
  for (let step = 0; step < STEPS; step++) {
    await acts[below(acts.length)]!()
    // Sending and looking are drawn separately, so several changes can pile up before a send, and
    // the display can fall several sends behind.
    if (below(2)) await send()
    if (below(2)) await look()
  }
  await send()
  await look()
  // Each table is opened, saved and fired once more, so that no line is left waiting when the
  // counts are compared.
  for (const table of TABLES) {
    goTo(table)
    await persistAllNewItems()
    await fire()
    await send()
    await look()
  }
  stopReasons()

  const sold: Counts = new Map()
  // Orders that are still open count as well; only cancelled ones are left out.
  const paid = till.db.prepare<{ id: string }>("SELECT id FROM orders WHERE status <> 'cancelled'").all()
  const lines = paid.flatMap(({ id }) => linesOfOrder(till.db, id))
  for (const { product_name: name, qty } of lines) add(sold, { name, qty })
  // Each recorded cancellation counts as one piece. The dish may have been made before it was
  // cancelled, so this number only raises the upper limit below.
  const off: Counts = new Map()
  for (const [record] of shell.called('cancellation:record') as [{ product_name: string }][])
    add(off, { name: record.product_name, qty: 1 })

  // Adds what is still to be made to what was cooked. Tickets that are ready or served are left
  // out here, since their dishes were counted when they became ready.
  const listed = new Map(cooked)
  const toMake = list.tickets.filter(({ status }) => status === 'new' || status === 'preparing')
  for (const item of toMake.flatMap(({ items }) => items)) add(listed, item)
  // Where cooks are asked whether they have a dish already, they look.
  const sure = ownPapers.filter((text) => !text.includes('>> PEUT-ÊTRE DÉJÀ REÇU <<'))
  // Each kitchen has a least and a most. For the screen they are the same; for the printer they
  // differ by the papers that ask whether a dish was received already, which count only towards
  // the most.
  const kitchens: [string, Counts, Counts][] = [
    ['display', listed, listed],
    ['display’s printer', madeFrom(sure), madeFrom(ownPapers)],
  ]
  return kitchens.flatMap(([where, least, most]) =>
    ['Pizza', 'Beer', 'Lunch'].flatMap((name) => {
      const [wanted, gone] = [sold.get(name) ?? 0, off.get(name) ?? 0]
      // With 3 sold and 1 cancelled, the most must be at least 3 and the least at most 4: no guest
      // goes without, and nothing is made beyond what was sold or cancelled.
      const isRight = (most.get(name) ?? 0) >= wanted && (least.get(name) ?? 0) <= wanted + gone
      return isRight ? [] : [`${seed}: ${where} makes ${most.get(name) ?? 0} ${name} of ${wanted}`]
    }),
  )
}

test('whatever is changed after it was sent, cooks at a display make each dish once', async () => {
  const faults: string[] = []
  // The evenings run one after another because they share the cart store. Faults are gathered
  // first, so a failure names all seeds that went wrong.
  for (let seed = 1; seed <= 40; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
})

test.each([true, false])(
  'cooks at a display make the dish that replaces one that came back (ordered first: %s)',
  async (isLate) => {
    const { till, orders } = await openRegister({ modules: ['tables', 'kitchen'] })
    const list = kitchenList()
    Object.assign(till, { cloud: list.cloud('till') })
    const { id: order_id } = orders['db:orders:create']({ table_id: 't4' })
    const order = async () => {
      const pizza = { order_id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10 }
      const { id = '' } = await orders['db:order-items:add'](pizza)
      await orders['db:orders:fire-all'](order_id)
      await till.clock.advance(1000)
      return id
    }
    const first = await order()
    list.tickets[0]!.status = 'served'
    // With true the new pizza is ordered while the first is still on the order, with false only
    // after it was taken off. Both must end with one served ticket and one new one.
    if (isLate) await order()
    orders['db:order-items:returned'](first, 1)
    await orders['db:order-items:remove'](first)
    if (!isLate) await order()
    await till.clock.advance(1000)
    expect(list.tickets.map(({ status }) => status)).toEqual(['served', 'new'])

    // Another till goes on with the order.
    const other = await openRegister({ modules: ['tables', 'kitchen'] })
    Object.assign(other.till, { cloud: list.cloud('other') })
    // Going through JSON leaves the second till with plain data and no object of the first till's.
    const told = JSON.parse(JSON.stringify(peerOrderSnapshot(till.db, order_id)))
    await other.orders['db:orders:adopt-peer']({ order_id, table_id: 't4', ...told })
    const pizza = { order_id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10 }
    await other.orders['db:order-items:add'](pizza)
    await other.orders['db:orders:fire-all'](order_id)
    await other.till.clock.advance(1000)
    // Three pizzas in all: the served one stays alone, and the replacement shares the new ticket
    // with the one from the second till. A replacement sent again would make a third item or
    // ticket.
    expect(list.tickets.map(({ status, items }) => [status, items.length])).toEqual([
      ['served', 1],
      ['new', 2],
    ])
  },
)

// Whatever happens in a case, two pizzas must be left to make at its end. In the first, two are
// served, one comes back, the line goes down to 1 and is marked ready; the two ordered next must
// still be listed in full.
test.each<[string, (at: Table) => Promise<unknown>]>([
  [
    'one of them came back, and a till has marked the other one ready',
    async ({ order, change, served, orders }) => {
      const first = await order()
      served()
      orders['db:order-items:returned'](first, 1)
      await change(first, { qty: 1 })
      await change(first, { status: 'ready' })
      await order()
    },
  ],
  [
    'they are taken off, and a till has marked others ready',
    async ({ order, change, served, remove }) => {
      await change(await order(), { status: 'ready' })
      const second = await order()
      served()
      await remove(second)
      await order()
    },
  ],
  [
    'whoever took two others off that nobody had made said that they came back',
    async ({ order, served, remove, orders }) => {
      await order()
      served()
      const wrong = await order()
      // Only the ticket before this one was served, so the two pizzas said to be back were never
      // made. They must not be set off against the next order.
      orders['db:order-items:returned'](wrong, 2)
      await remove(wrong)
      await order()
    },
  ],
  [
    'they are taken off meanwhile',
    async ({ order, served, remove }) => {
      const first = await order()
      served()
      await order()
      // The line taken off is the one already served, so the two ordered after it stay to be made.
      await remove(first)
    },
  ],
])('cooks at a display make two pizzas after two that they have served: %s', async (_, happens) => {
  const { till, orders } = await openRegister({ modules: ['tables', 'kitchen'] })
  const list = kitchenList()
  Object.assign(till, { cloud: list.cloud('till') })
  const { id: order_id } = orders['db:orders:create']({ table_id: 't4' })
  const pizzas = { order_id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10, qty: 2 }
  const told = () => till.clock.advance(1000)
  await happens({
    orders,
    async order() {
      const { id = '' } = await orders['db:order-items:add'](pizzas)
      await orders['db:orders:fire-all'](order_id)
      await told()
      return id
    },
    change: (id, patch) => orders['db:order-items:update'](id, patch).then(told),
    remove: (id) => orders['db:order-items:remove'](id).then(told),
    served: () => {
      // This marks the last ticket on the list, so a case calls it before it orders anything that
      // should stay unserved.
      list.tickets.at(-1)!.status = 'served'
    },
  })
  expect(list.tickets.at(-1)).toMatchObject({ status: 'new', items: [{ name: 'Pizza', qty: 2 }] })
})

/**
 * What a case can do at its table. order answers with the line id that change and remove take;
 * these three let a second pass on the till's clock before they resolve, while served acts at
 * once.
 */
interface Table {
  orders: Awaited<ReturnType<typeof openRegister>>['orders']
  order(): Promise<string>
  change(lineId: string, patch: object): Promise<unknown>
  remove(lineId: string): Promise<unknown>
  served(): void
}
