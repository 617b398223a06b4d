import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { kdsSetStatus } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { loadVerifiedCatalog, refreshIntegrityCatalog } from '@zoltpos/integrity/catalogue'
import type { TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import { undelivered } from '@zoltpos/pos-services/kitchen/undelivered'
import type { NewLine } from '@zoltpos/pos-services/orders/bill/answers'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import type { TestTill } from '@zoltpos/till/testing'
import { expect, test, vi } from 'vitest'
import { orderChannels } from '../../backend/orders/channels'
import { receiptChannels } from '../../backend/receipts/channels'
import { tableChannels } from '../../backend/tables/channels'
import { startBackOffice } from './back-office'
import { connectTill, startConnected } from './testing'
import { troubleMaker } from './troubles'

test('after a sale, a refund and a void the back office counts as the till does', async () => {
  const { office, till } = await startConnected()
  office.change(({ products }) => {
    products.find(({ id }) => id === 'tiramisu')!.price = 10
  })
  await syncOnce(till)
  const [orders, receipts] = [orderChannels(till), receiptChannels(till)]
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  await orders['db:orders:update'](order_id, { customer_id: 'customer-1' })
  const line = { product_id: 'tiramisu', product_name: 'Tiramisù', qty: 3, unit_price: 10, vat_rate: 10 }
  const { id: order_item_id } = (await orders['db:order-items:add']({ order_id, ...line })) as { id: string }

  const counts = async () => {
    await flushOutbound(till, true)
    const own = till.db.prepare(
      `SELECT loyalty_points AS points, (SELECT qty FROM inventory WHERE product_id = 'tiramisu') AS stock
       FROM customers WHERE id = 'customer-1'`,
    )
    const { loyalty_points } = office.shop.customers.find(({ id }) => id === 'customer-1')!
    const { qty } = office.shop.stock.find(({ product_id }) => product_id === 'tiramisu')!
    expect({ points: loyalty_points, stock: qty }).toEqual(own.get())
    return [loyalty_points, qty]
  }
  expect(await counts()).toEqual([120, 14])
  const sale = await receipts['db:receipts:create']({
    order_id,
    total: 30,
    payments: [{ media: 'cash', amount: 30 }],
  })
  expect(await counts()).toEqual([150, 11])
  const refund = await receipts['db:receipts:refund']({
    number: 1,
    method: 'cash',
    items: [{ order_item_id, qty: 1 }],
  })
  expect(await counts()).toEqual([140, 12])
  receipts['db:receipts:void']((refund as { id: string }).id)
  expect(await counts()).toEqual([150, 11])
  receipts['db:receipts:void']((sale as { id: string }).id)
  expect(await counts()).toEqual([120, 14])
})

test('a shop is there again after a restart, and a void that came before its receipt holds', async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'back-office-')), 'shop.db')
  let office = await startBackOffice({ file })
  const post = async (path: string, body: object) => {
    const answer = await fetch(`${office.url}/api/pos/receipts/${path}`, {
      method: 'POST',
      headers: { 'X-POS-Token': office.token },
      body: JSON.stringify(body),
    })
    return answer.json()
  }
  const sold = { local_receipt_id: 'r1', voided: false, items: [{ product_id: 'cannolo', qty: 2 }] }
  expect(await post('void', { local_receipt_id: 'r1' })).toEqual({ ok: true, found: false })
  const { url } = await post('upload', sold)
  await post('upload', { ...sold, pdf_base64: 'JVBERi0=' })
  office.change(({ settings }) => {
    settings.greeting = 'Ciao'
  })
  await office.close()

  office = await startBackOffice({ file })
  expect(office.shop.settings).toMatchObject({ greeting: 'Ciao' })
  expect(office.shop.stock.find(({ product_id }) => product_id === 'cannolo')?.qty).toBe(3)
  const published = await fetch(url.replace(/^http:\/\/[^/]+/, office.url))
  expect([office.shop.receipts.r1?.voided, await published.text()]).toEqual([true, '%PDF-'])
  await office.close()
})

test('the price list has each article at what the till asks for it, here, taken away and delivered', async () => {
  const { till } = await startConnected()
  await syncOnce(till)
  await refreshIntegrityCatalog(till)
  const { state, catalog } = loadVerifiedCatalog(till)
  const sold = till.db
    .prepare<{ id: string; price: number; price_list2: number; price_list3: number }>(
      'SELECT * FROM products',
    )
    .all()
  expect([state, sold.length]).toEqual(['unsigned', 60])
  const cents = (price: number) => Math.round(price * 100)
  for (const { id, price, price_list2, price_list3 } of sold) {
    expect([id, catalog?.p?.[id]?.slice(0, 3)]).toEqual([id, [price, price_list2, price_list3].map(cents)])
  }
})

test('somebody at the terminal can break the line to the back office and mend it', async () => {
  const { office, till } = await startConnected()
  const type = troubleMaker(office)
  const ask = async () => (await till.cloud.request({ path: '/api/pos/employees' })).status
  expect([type('half'), await ask()]).toEqual([expect.stringContaining('breaks off'), 0])
  expect([type('down'), await ask()]).toEqual([expect.stringContaining('is down'), 503])
  expect([type('ok'), await ask(), type('ABCD')]).toEqual([expect.any(String), 200, null])
})

test('a delivery belongs to the till that took it', async () => {
  const { office, till } = await startConnected()
  const other = connectTill(office, { token: `${office.token}-2` })
  office.shop.orders.delivery = [{ id: 'd1', status: 'placed', asap: true }]
  const tell = (from: typeof till, action: string) =>
    from.cloud.request({ method: 'POST', path: '/api/pos/delivery/d1/resolve', body: { action } })
  const seenBy = async ({ cloud }: typeof till) => {
    const answer = await cloud.request({ path: '/api/pos/delivery/orders' })
    return answer.ok && (answer.json.orders as object[])[0]
  }
  expect(await tell(till, 'accept')).toMatchObject({ ok: true })
  expect(await tell(other, 'claim')).toMatchObject({ ok: false, reason: 'order_changed' })
  expect([await seenBy(till), await seenBy(other)]).toMatchObject([
    { handled_here: true, handled_elsewhere: false },
    { handled_here: false, handled_elsewhere: true },
  ])
})

test('a gift card on a split bill is worth what is paid of it, also when a part is voided', async () => {
  const { office, till } = await startConnected()
  const [orders, receipts] = [orderChannels(till), receiptChannels(till)]
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  const line = { product_name: 'Gift card', qty: 1, unit_price: 40, vat_rate: 0 }
  const { id } = (await orders['db:order-items:add']({
    order_id,
    ...line,
    gift_card_code: '29316766139177',
  })) as { id: string }
  const worth = async () => {
    await flushOutbound(till, true)
    return office.shop.giftCards.find(({ code }) => code === '29316766139177')?.balance
  }
  const share = async (slice: number) => {
    const part = { order_item_id: id, ...line, unit_price: 20 }
    const payments = [{ media: 'cash' as const, amount: 20 }]
    const sale = { order_id, total: 20, payments, split_lines: [part], split_paid_slices: slice }
    return (await receipts['db:receipts:create'](sale)) as { id: string }
  }
  const first = await share(1)
  expect(await worth()).toBe(20)
  await share(2)
  expect(await worth()).toBe(40)
  await receipts['db:receipts:void'](first.id, 'not paid')
  expect(await worth()).toBe(20)
})

test('a note on a finished dish stands on its ticket, and one more of the dish is on a new one', async () => {
  const { office, till } = await startConnected()
  await syncOnce(till)
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  const tickets = () =>
    office.shop.tickets.map(({ status, items }) => {
      const dishes = (items as { qty: number; note?: string }[]).map(({ qty, note }) => `${qty}${note ?? ''}`)
      return `${status}: ${dishes}`
    })
  const listed = async (...wanted: string[]) => {
    await till.clock.advance(900)
    await vi.waitFor(() => expect(tickets()).toEqual(wanted))
  }
  const order = async (order_id: string) => {
    const added = await orders['db:order-items:add']({ order_id, product_name: 'Pizza', unit_price: 10 })
    await orders['db:orders:fire-all'](order_id)
    return added.id!
  }
  const { id } = orders['db:orders:create']({ type: 'counter' })
  const pizza = await order(id)
  await listed('new: 1')
  await kdsSetStatus(display, office.shop.tickets[0]!.id, 'ready')
  await orders['db:order-items:update'](pizza, { notes: ' hot' })
  await listed('ready: 1 hot')
  await order(id)
  await listed('ready: 1 hot', 'new: 1')

  // What the till has marked ready itself it sends no more.
  office.shop.tickets.length = 0
  const { id: next } = orders['db:orders:create']({ type: 'counter' })
  const ready = await order(next)
  await listed('new: 1')
  await orders['db:order-items:update'](ready, { status: 'ready' })
  await listed('ready: 1')
  await order(next)
  await listed('ready: 1', 'new: 1')
})

test('a dish that is ready is carried to the table at which its guests sit now', async () => {
  const { office, till } = await startConnected()
  await syncOnce(till)
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  const tables = tableChannels(till)
  const [from, to] = tables['db:tables:list']()
  const { id: order_id } = orders['db:orders:create']({ table_id: from!.id })
  await orders['db:order-items:add']({ order_id, product_name: 'Pizza', unit_price: 10 })
  await orders['db:orders:fire-all'](order_id)
  const listed = async (status: string, table_name: string) => {
    await till.clock.advance(900)
    await vi.waitFor(() => expect(office.shop.tickets).toMatchObject([{ status, table_name }]))
  }
  await listed('new', from!.name)
  await kdsSetStatus(display, office.shop.tickets[0]!.id, 'ready')
  await tables['tables:transfer'](from!.id, to!.id)
  await listed('ready', to!.name)
})

test('a dish that was finished on a display and at the till is made again when it is ordered again', async () => {
  const { office, till } = await startConnected()
  await syncOnce(till)
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  const listed = async (...wanted: string[]) => {
    await till.clock.advance(900)
    await vi.waitFor(() => expect(office.shop.tickets.map(({ status }) => status)).toEqual(wanted))
    await vi.waitFor(() => expect(undelivered(till.db)).toEqual([]))
  }
  const order = async () => {
    const added = await orders['db:order-items:add']({ order_id, product_name: 'Pizza', unit_price: 10 })
    await orders['db:orders:fire-all'](order_id)
    return added.id!
  }
  const first = await order()
  await listed('new')
  await kdsSetStatus(display, office.shop.tickets[0]!.id, 'served')
  for (const status of ['ready', 'preparing', 'ready'] as const) {
    await orders['db:order-items:update'](first, { status })
    await listed('served')
  }
  const second = await order()
  await listed('served', 'new')
  await orders['db:order-items:update'](second, { status: 'ready' })
  await listed('served', 'ready')

  await orders['db:order-items:update'](second, { status: 'preparing' })
  await listed('served', 'preparing')
  await kdsSetStatus(display, office.shop.tickets[1]!.id, 'ready')
  await orders['db:order-items:update'](second, { status: 'ready' })
  await listed('served', 'ready')
  await order()
  await listed('served', 'ready', 'new')
  expect(office.shop.tickets.at(-1)).toMatchObject({ items: [{ name: 'Pizza', qty: 1 }] })
})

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
    const tell = (from: TestTill, to: typeof here) =>
      to['db:orders:adopt-peer']({ order_id, ...peerOrderSnapshot(from.db, order_id)! })
    const listed = async (...wanted: string[]) => {
      for (const { clock } of tills) await clock.advance(900)
      await vi.waitFor(() => expect(office.shop.tickets.map(({ status }) => status)).toEqual(wanted))
    }
    const pizza = await order(here)
    await listed('new')
    await tell(tills[0], there)
    await there['db:order-items:update'](pizza, { status: 'ready' })
    await listed('ready')
    await tell(tills[1], here)
    await order(who === 'sent it' ? here : there)
    await listed('ready', 'new')
    expect(office.shop.tickets).toMatchObject([{ items: [{ qty: 1 }] }, { items: [{ qty: 1 }] }])
  },
)

test('a dish that went back to the kitchen is made again when it is ordered again', async () => {
  const { office, till } = await startConnected()
  await syncOnce(till)
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  const toMake = async (wanted: string[]) => {
    await orders['db:orders:fire-all'](order_id)
    await till.clock.advance(900)
    const dishes = () =>
      office.shop.tickets
        .filter(({ status }) => status === 'new')
        .flatMap(({ items }) =>
          (items as { qty: number; name: string }[]).map(({ qty, name }) => `${qty} ${name}`),
        )
    await vi.waitFor(() => expect(dishes()).toEqual(wanted))
  }
  const order = async (product_name: string, qty = 1) =>
    (await orders['db:order-items:add']({ order_id, product_name, qty, unit_price: 10 })).id!
  const steak = await order('Steak')
  const menus = await order('Lunch (2 x Soup, 2 x Tea)', 2)
  await toMake(['1 Steak', '2 Lunch (2 x Soup, 2 x Tea)'])
  await kdsSetStatus(display, office.shop.tickets[0]!.id, 'served')

  await orders['db:order-items:remove'](steak)
  // Two menus are on two lines now.
  await orders['db:order-items:update'](menus, { qty: 1, product_name: 'Lunch (Soup, Tea)' })
  await orders['db:order-items:add']({
    order_id,
    product_name: 'Lunch (Soup, Tea)',
    unit_price: 10,
    part_of: menus,
  })
  await toMake([])
  const again = await order('Steak')
  await toMake(['1 Steak'])

  // Nothing is left to make: no empty ticket stays on the displays.
  await orders['db:order-items:remove'](again)
  await toMake([])
  expect(office.shop.tickets.map(({ status }) => status)).toEqual(['served', 'cancelled'])
})

test('the only dish of a table is made again when it was served, taken off and ordered again', async () => {
  const { office, till } = await startConnected()
  await syncOnce(till)
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  const listed = async (...wanted: string[]) => {
    await till.clock.advance(900)
    await vi.waitFor(() => expect(office.shop.tickets.map(({ status }) => status)).toEqual(wanted))
  }
  const order = async () => {
    const added = await orders['db:order-items:add']({ order_id, product_name: 'Pizza', unit_price: 10 })
    await orders['db:orders:fire-all'](order_id)
    return added.id!
  }
  const pizza = await order()
  await listed('new')
  await kdsSetStatus(display, office.shop.tickets[0]!.id, 'served')
  await orders['db:order-items:remove'](pizza)
  await listed('cancelled')
  await order()
  await listed('cancelled', 'new')
})

test('tables that get one bill: what the cooks have finished is not made again', async () => {
  const { office, till } = await startConnected()
  await syncOnce(till)
  const display = connectTill(office, { token: `${office.token}-kitchen` })
  const orders = orderChannels(till)
  const tables = tableChannels(till)
  const [from = '', to = ''] = tables['db:tables:list']().map(({ id }) => id)
  const openDishes = () =>
    office.shop.tickets.flatMap(({ status, items }) =>
      status === 'new'
        ? (items as { name: string; qty: number }[]).map(({ name, qty }) => `${qty} ${name}`)
        : [],
    )
  const send = async (
    order_id: string,
    dishes: Omit<NewLine, 'order_id' | 'unit_price'>[],
    status?: TicketStatus,
  ) => {
    for (const dish of dishes) await orders['db:order-items:add']({ order_id, unit_price: 10, ...dish })
    await orders['db:orders:fire-all'](order_id)
    await till.clock.advance(900)
    await vi.waitFor(() => expect(openDishes()).toHaveLength(dishes.length))
    for (const ticket of office.shop.tickets.filter((each) => status && each.status === 'new'))
      await kdsSetStatus(display, ticket.id, status!)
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

  expect(await tables['tables:transfer'](from, to)).toMatchObject({ mode: 'merged' })
  await till.clock.advance(900)
  await vi.waitFor(() => expect(openDishes()).toEqual(['1 Steak', '1 Soup']))
})
