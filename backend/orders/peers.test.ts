/*
 * Plays out what happens when several tills share one order. Each scenario opens its tills,
 * changes the order through their channels and carries the last announcement of one into another
 * through 'db:orders:adopt-peer'. Nothing travels by itself here, so the moment at which an
 * announcement is read and the order of the adoptions are the scenario: two messages read before
 * either is adopted have crossed. Orders that ended take a second way, as events that go through
 * endCopies or closePeerEndedOrders. The results are read back from the channels, the database
 * rows, the printed papers and the requests to the cloud.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { closePeerEndedOrders, endCopies } from '@zoltpos/pos-services/orders/peers/end-copies'
import { recentEndedTableOrders } from '@zoltpos/pos-services/orders/peers/ended-here'
import { endedOrdersFromEvents } from '@zoltpos/pos-services/orders/peers/ended-order'
import type { PeerOrder } from '@zoltpos/pos-services/orders/peers/peer-order'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { expect, test } from 'vitest'
import { customerChannels } from '../customers/channels'
import { openCounter, written } from '../receipts/testing'
import { openPrinters, openShop } from './testing'

/**
 * Shops from openCounter go through the same helpers, so what it returns has to fit this type too.
 */
type Shop = ReturnType<typeof openShop>

/**
 * Resolves to { ok, order_id, ended } for an order and to { ok: false } for a payload without one.
 * A line that can't be stored makes it reject.
 */
const adopt = (shop: Shop, order: PeerOrder) => shop.orders['db:orders:adopt-peer'](order)

/**
 * The fixed id lets a later message mean the same line again. Two at 10 make a total of 20, which
 * several tests below count on.
 */
const pizza = { id: 'line', product_id: 'pizza', product_name: 'Pizza', qty: 2, unit_price: 10, vat_rate: 12 }

/** What the other tills were told last about a table, as their screens send it back. */
const announced = (shop: Shop) => JSON.parse(JSON.stringify(shop.told.at(-1)?.state?.payload)) as PeerOrder

test('an order travels to another till and back with all it carries', async () => {
  const [here, there] = [openShop(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4', guests: 3 })
  await here.orders['db:order-items:add']({
    order_id: id,
    product_name: 'Lunch',
    unit_price: 12,
    combo_id: 'lunch',
  })
  await here.orders['db:order-items:add']({
    order_id: id,
    product_name: 'Card',
    unit_price: 50,
    gift_card_code: '123456',
  })
  await here.orders['db:orders:update'](id, { customer_id: 'cem', suite_mode: true, notes: 'ALLERGY: NUTS' })
  // announced reads the newest message alone, so it has to be called before the till says anything
  // else. The table is given beside it, as adoption takes it from the order it is handed.
  expect(await adopt(there, { ...announced(here), table_id: 't4' })).toMatchObject({ ok: true, ended: false })
  expect(there.orders['db:orders:get'](id)).toMatchObject({
    status: 'in-progress',
    table_id: 't4',
    guests: 3,
    customer_id: 'cem',
    suite_mode: 1,
    notes: 'ALLERGY: NUTS',
    total: 62,
    items: [{ combo_id: 'lunch' }, { gift_card_code: '123456' }],
  })
  // Taking over an order is no news of its own. If it were told again, two tills would keep
  // answering each other.
  expect(there.told).toEqual([])

  // Switching the mode off must travel as well: a false that was taken for "not told" would leave
  // the 1 standing on the first till.
  await there.orders['db:orders:update'](id, { suite_mode: false })
  await adopt(here, { ...announced(there), table_id: 't4' })
  expect(here.orders['db:orders:get'](id)).toMatchObject({ suite_mode: 0 })
})

test('a till that hasn’t heard of the new sorbet and the new customer leaves both as they were', async () => {
  const [here, there] = [openShop(), openShop()]
  // Product and customer are added to the first till's database alone, so the ids in its
  // announcement point to nothing on the other one.
  here.run(
    "INSERT INTO products (id, category_id, name, price, vat_rate, print_target) VALUES ('sorbet', 'drinks', 'Sorbet', 6, 12, 'inherit')",
  )
  here.run("INSERT INTO customers (id, name) VALUES ('new', 'New')")
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.add({ order_id: id, product_id: 'sorbet', product_name: 'Sorbet', unit_price: 6 })
  await here.orders['db:orders:update'](id, { customer_id: 'new' })
  await adopt(there, { ...announced(here), table_id: 't4' })
  await there.orders['db:orders:update'](id, { guests: 3 })
  await there.orders['db:orders:fire-all'](id)
  // The second till has no sorbet to look a station up for, and still the line ends up at the bar.
  expect(there.orders['db:order-items:list'](id)).toMatchObject([{ station: 'bar' }])
  // On the way back the ids must not come home empty: a till that couldn't resolve them may not
  // wipe them where they are known.
  await adopt(here, announced(there))
  expect(here.orders['db:orders:get'](id)).toMatchObject({
    guests: 3,
    customer_id: 'new',
    items: [{ product_id: 'sorbet', station: 'bar' }],
  })
})

test('what only this till knows of a line survives, the rest is the other till’s', async () => {
  const shop = openShop()
  await adopt(shop, { order_id: 'o', items: [{ ...pizza, combo_id: 'lunch', discount_value: 5 }] })
  // Written straight into the table, because no message carries these two values; the next
  // adoption has to leave them alone.
  shop.run(`UPDATE order_items SET sent_at = '2027-01-04 08:00:00', variant_stock_taken = 1`)
  // A field that is missing and one that is null differ: combo_id isn't in this message, so
  // 'lunch' stays, while discount_value is null, so the 5 becomes 0.
  const later = { ...pizza, qty: 3, status: 'served' as const, discount_value: null, revision: 9 }
  await adopt(shop, { order_id: 'o', items: [later] })
  expect(shop.orders['db:order-items:list']('o')).toMatchObject([
    {
      id: 'line',
      qty: 3,
      status: 'served',
      discount_value: 0,
      combo_id: 'lunch',
      sent_at: '2027-01-04 08:00:00',
      variant_stock_taken: 1,
    },
  ])
})

test('bottles from a till of 1.1, which tells them by name alone, are bottles, and stay so under another name', async () => {
  const shop = openShop()
  const bottles = { id: 'line', product_name: 'VIDANGE Cola', qty: 2, unit_price: -0.3 }
  // The order of the names matters. The first one marks the line as returned bottles; the second
  // has no such word in it, so the mark has to outlast the renaming.
  for (const product_name of ['VIDANGE Cola', 'Crate']) {
    await adopt(shop, { order_id: 'o', items: [{ ...bottles, product_name }] })
    expect(shop.orders['db:order-items:list']('o')).toMatchObject([{ product_name, bottles: 'returned' }])
  }
})

test('a deleted line stays deleted, whichever till deleted it, and gives its stock back', async () => {
  const shop = openShop()
  // Without an id, and with a product this till doesn't have. It comes in three times below and
  // must still be one line, with its product_id emptied.
  const other = { ...pizza, id: undefined, product_id: 'gone', product_name: 'Soup' }
  const shirt = { ...pizza, id: 'shirt', variant_id: 'shirt-l' }
  await adopt(shop, { order_id: 'o', items: [pizza, shirt, other] })
  shop.run(`UPDATE order_items SET variant_stock_taken = 2 WHERE id = 'shirt'`)
  // The two deletions come from different sides: 'line' is removed here, and 'shirt' by the
  // deleted_ids of the next message.
  await shop.orders['db:order-items:remove']('line')
  await adopt(shop, { order_id: 'o', items: [pizza, shirt, other], deleted_ids: ['shirt'] })
  // This message lists both deleted lines again and names none as deleted, like one from a till
  // that hasn't heard yet. Neither may come back.
  await adopt(shop, { order_id: 'o', items: [pizza, shirt, other] })
  expect(shop.orders['db:order-items:list']('o')).toMatchObject([{ product_name: 'Soup', product_id: null }])
  // The 2 shirts that were marked as taken went back once. The third adoption must neither take
  // them again nor return them twice.
  expect(shop.row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 12 })
})

test('what two tills add to one table at the same moment stays on both', async () => {
  const [here, there] = [openShop(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const gone = await here.add({ order_id: id, product_name: 'Bread', unit_price: 2 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  // The other till has already copied the bread, so its next message still lists it. The removal
  // here must win over that, while the beer in the same message is taken in.
  await here.orders['db:order-items:remove'](gone.id)
  await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await there.add({ order_id: id, product_name: 'Beer', unit_price: 4 })

  await adopt(here, announced(there))
  // Read after the first till has adopted, so this is its newest word including what it made of
  // the beer.
  await adopt(there, announced(here))
  const names = (shop: Shop) => shop.orders['db:order-items:list'](id).map(({ product_name }) => product_name)
  expect([names(here).sort(), names(there).sort()]).toEqual([
    ['Beer', 'Soup'],
    ['Beer', 'Soup'],
  ])
  // Both sides agree by now. The same message once more must cause no new announcement, or the
  // tills would go on talking for ever.
  const told = there.told.length
  await adopt(there, announced(here))
  expect(there.told.length).toBe(told)
})

test('a dish that was taken off while another till had the last word goes there, too', async () => {
  const [here, there] = [openShop(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const bread = await here.add({ order_id: id, product_name: 'Bread', unit_price: 2 })
  const soup = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  await here.orders['db:order-items:remove'](bread.id)
  // The second till changes its copy before it hears of the removal, so its announcement has two
  // soups and still the bread.
  await there.orders['db:order-items:update'](soup.id, { qty: 2 })

  // The back office keeps one word of a table.
  await adopt(here, announced(there))
  // By now the second till has to learn of the removal from what the first one says after
  // adopting. Once it has, it has nothing to add, so its count of messages stays the same.
  const told = there.told.length
  await adopt(there, announced(here))
  for (const shop of [here, there])
    expect(shop.orders['db:order-items:list'](id)).toMatchObject([{ product_name: 'Soup', qty: 2 }])
  expect(there.told.length).toBe(told)
})

test('two tills serve one table: the later change of each line wins, whatever their clocks say', async () => {
  const [here, there] = [openShop(), openShop()]
  // The second till's clock runs behind, so its later changes bear earlier times. Were they
  // compared by time, the steak, the removed bread and the discount could lose to older ones.
  await there.till.clock.advance(-15_000)
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const soup = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  const bread = await here.add({ order_id: id, product_name: 'Bread', unit_price: 2 })
  await adopt(there, { ...announced(here), table_id: 't4' })

  await here.orders['db:order-items:update'](soup.id, { qty: 3 })
  await here.orders['db:orders:update'](id, { guests: 4 })
  // Kept for later: this message has three soups and the bread, but neither the steak nor the
  // discount. Adopted last, it must not bring back the bread or drop the steak.
  const older = announced(here)
  await there.add({ order_id: id, product_name: 'Steak', unit_price: 30 })
  await there.orders['db:order-items:remove'](bread.id)
  await there.orders['db:orders:update'](id, { discount_type: 'fixed', discount_value: 1 })
  await adopt(here, announced(there))
  await adopt(there, announced(here))
  // It comes in once more, and late.
  await adopt(there, older)

  const lines = (shop: Shop) =>
    shop.orders['db:order-items:list'](id).map(({ product_name, qty }) => `${qty} ${product_name}`)
  for (const shop of [here, there]) {
    expect(lines(shop).sort()).toEqual(['1 Steak', '3 Soup'])
    // One steak at 30 and three soups at 5 make 45, less the fixed discount of 1.
    expect(shop.row('SELECT total FROM orders')).toEqual({ total: 44 })
  }
  // Hearing the same thing again must leave the order untouched: a higher version would make this
  // copy look changed, and a new message would start another round.
  const version = there.version(id)
  const told = there.told.length
  await adopt(there, announced(here))
  expect([there.version(id), there.told.length]).toEqual([version, told])
})

test('a table that moves, is paid and taken up again on one till is so on the other', async () => {
  const [here, there] = [openCounter(), openCounter()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.add({ order_id: id, product_name: 'Pizza', unit_price: 13, vat_rate: 12 })
  // Carries the first till's last word to the second and returns the status and table that the
  // second one then has.
  const tell = async (table_id: string) => {
    await adopt(there, { ...announced(here), table_id })
    const { status, table_id: table } = there.orders['db:orders:get'](id)
    return [status, table]
  }
  await tell('t4')
  await transferTable(here.till, 't4', 't5')
  expect(await tell('t5')).toEqual(['in-progress', 't5'])

  // Read while the order was still open. It arrives after the closing below, as a late message
  // would, and must not open the order again.
  const beforePayment = announced(here)
  await here.pay(id, 13)
  // The payment itself isn't told here, just that the order ended. That is enough to close the
  // copy.
  closePeerEndedOrders(there.till, [{ order_id: id, status: 'closed' }])
  await adopt(there, beforePayment)
  expect(there.orders['db:orders:get'](id).status).toBe('closed')
  expect(await here.orders['db:orders:reopen'](id)).toMatchObject({
    ok: true,
    paid: [{ media: 'cash', amount: 13 }],
  })
  // Again a message that says 'in-progress' to a till whose copy is closed, but this one comes
  // from a real reopening and has to be believed, unlike beforePayment.
  expect(await tell('t5')).toEqual(['in-progress', 't5'])
  // Reopening hands the 13 in cash back as a payment still to be settled, so the other till counts
  // nothing as paid and the whole 13 is due.
  expect(stillDue(there.till.db, id, 0)).toBe(13)
})

// Each row holds the end of the title, the fields to hold back from messages, and the bills
// expected on both tills. The match also checks their number. With all fields told, the order is
// cancelled and the steak stands on a new bill of 30; without them the old order goes on with 5 +
// 30 = 35.
test.each<[string, string[], object[]]>([
  ['a bill of its own', [], [{ status: 'cancelled' }, { status: 'in-progress', total: 30 }]],
  // It says how often its copy had changed, and no more.
  [
    'the whole bill, told by a till of 1.1',
    ['ended_lines', 'ended_items', 'waits'],
    [{ status: 'in-progress', total: 35 }],
  ],
])(
  'an order that one till cancels is over on the other; what was added there since is %s',
  async (_, untold, bills) => {
    const [here, there] = [openShop(), openShop()]
    // Takes the unknown fields out of a message, so that it looks like one from a till that
    // doesn't send them. Both the event and the announcement go through it.
    const without = <T extends object>(told: T) =>
      Object.fromEntries(Object.entries(told).filter(([field]) => !untold.includes(field))) as T
    const serve = async () => {
      const { id } = here.orders['db:orders:create']({ table_id: 't4' })
      await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
      await adopt(there, { ...announced(here), table_id: 't4' })
      return id
    }
    const cancel = async (id: string) => {
      await here.orders['db:orders:delete'](id)
      // An ending is read from the event of the last message and not from its state, which is what
      // announced returns.
      const { event_type, payload } = here.told.at(-1)!.event!
      endCopies(there.till, [{ event_type, payload: without(payload) }])
      return there.orders['db:orders:get'](id).status
    }
    // With nothing added on the other till, its copy is cancelled in both cases. The steak in the
    // second round makes the difference.
    expect(await cancel(await serve())).toBe('cancelled')
    const id = await serve()
    await there.add({ order_id: id, product_name: 'Steak', unit_price: 30 })
    await cancel(id)
    // Whoever cancelled it sees those guests again.
    await adopt(here, { ...without(announced(there)), table_id: 't4' })
    // The id that the other till now uses for this table: a new one if the steak got its own bill,
    // else the old one. The Set below then leaves one id, in step with the single bill expected.
    const since = announced(there).order_id
    for (const { orders } of [here, there])
      expect([...new Set([id, since])].map((bill) => orders['db:orders:get'](bill))).toMatchObject(bills)
  },
)

test('two guests pay their halves at two tills at the same moment, and owe nothing', async () => {
  const [here, there] = [openCounter(), openCounter()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.add({ order_id: id, product_name: 'Pizza', unit_price: 13, vat_rate: 12 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  const half = { split_people: 2, split_paid_slices: 1 }
  // Neither till knows of the other's payment, so each sees 6.5 of 13 paid and leaves the order
  // open.
  await Promise.all([here.pay(id, 6.5, half), there.pay(id, 6.5, half)])
  // Read before this till adopts anything, so the message holds its own half alone. The halves
  // must be added up: if one replaced the other, both tills would stay at 6.5.
  const told = announced(there)
  await adopt(there, announced(here))
  await adopt(here, told)
  for (const { orders } of [here, there]) expect(orders['db:orders:get'](id).status).toBe('closed')
})

test('a guest whose receipt was voided pays again, at whichever till', async () => {
  const [here, there] = [openCounter(), openCounter()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.add({ order_id: id, product_name: 'Pizza', unit_price: 13, vat_rate: 12 })
  const half = written(await here.pay(id, 6.5, { split_people: 2, split_paid_slices: 1 }))
  // The other till has to count the half first. Only then does the next message show that a voided
  // receipt is taken off again, and not just that it isn't added.
  await adopt(there, { ...announced(here), table_id: 't4' })
  await here.receipts['db:receipts:void'](half.id)
  await adopt(there, { ...announced(here), table_id: 't4' })
  expect(there.orders['db:orders:get'](id)).toMatchObject({ paid_amount: 0, split_paid_slices: 0 })
})

test('a table that has paid for all it ate goes on with its meal at whichever till', async () => {
  const [here, there] = [openCounter(), openCounter()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const { id: wine } = await here.add({ order_id: id, product_name: 'Wine', unit_price: 9, vat_rate: 21 })
  const { id: soup } = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5, vat_rate: 12 })
  const split_lines = [{ order_item_id: wine, qty: 1 }]
  written(await here.pay(id, 9, { split_mode: 'items', split_lines }))
  // With the soup gone, the wine's 9 is both the total and what was paid. Nothing is due, and
  // still the order has to stay open: a full payment alone doesn't close a copy.
  await here.orders['db:order-items:remove'](soup)
  await adopt(there, { ...announced(here), table_id: 't4' })
  expect(there.orders['db:orders:get'](id)).toMatchObject({ status: 'in-progress', paid_amount: 9 })
})

test('what a till of 1.1 counts as paid was paid there but for this till’s own payments', async () => {
  const shop = openShop()
  await adopt(shop, { order_id: 'o', items: [{ ...pizza, qty: 5 }] })
  // A receipt of this till's own: 10 in cash for one of the five pizzas.
  shop.run(
    `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, vat_breakdown, split_mode, split_lines)
     VALUES ('r', 'o', 1, 'cash', 10, '{}', 'items', '[{"order_item_id":"line","qty":1}]')`,
  )
  // The other till counts in totals: 30 paid and three pieces, this till's receipt included. So 30
  // - 10 = 20 and 3 - 1 = 2 were paid over there. The line 'x' with 0 pieces isn't stored.
  await adopt(shop, {
    order_id: 'o',
    items: [{ ...pizza, qty: 5 }],
    paid_amount: 30,
    paid_qty: { line: 3, x: 0 },
  })
  expect(shop.row('SELECT peer_paid_amount, peer_paid_qty, paid_amount FROM orders')).toEqual({
    peer_paid_amount: 20,
    peer_paid_qty: '{"line":2}',
    paid_amount: 30,
  })
  // Asked for the split, the till puts both parts together again: 20 + 10 and 2 + 1.
  expect(shop.orders['db:orders:split-state']('o')).toMatchObject({ paid_amount: 30, paid_qty: { line: 3 } })
})

test('a till that takes the rest of a bill knows what was paid and redeemed elsewhere', async () => {
  const [here, there] = [openCounter(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.add({ order_id: id, product_name: 'Pizza', qty: 2, unit_price: 10, vat_rate: 12 })
  await here.pay(id, 10, { split_people: 2, split_paid_slices: 1 })
  await adopt(there, announced(here))
  expect(stillDue(there.till.db, id, 0)).toBe(10)

  // Points belong to a customer, so the order needs one before they can be redeemed. The 20 points
  // bring what is due from 10 down to 9.
  await here.orders['db:orders:update'](id, { customer_id: 'cem' })
  await customerChannels(here.till)['db:loyalty:redeem']({ order_id: id, points: 20 })
  await adopt(there, announced(here))
  expect(stillDue(there.till.db, id, 0)).toBe(9)
})

test('who pays the rest of a bill is charged for each line what no till has charged yet', async () => {
  const [here, there] = [openCounter(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const { id: pizza } = await here.add({ order_id: id, product_name: 'Pizza', unit_price: 20, vat_rate: 12 })
  // One guest's half of the pizza: one piece at 10, where the line itself costs 20. This has to
  // count as half a pizza and not as a whole one.
  const split_lines = [{ order_item_id: pizza, qty: 1, unit_price: 10, vat_rate: 12 }]
  written(await here.pay(id, 10, { split_people: 2, split_paid_slices: 1, split_mode: 'equal', split_lines }))
  // Added after the payment, so none of the 10 may go to the wine. Spread over the whole bill of
  // 50, it would settle a fifth of each dish; instead 0.5 of the pizza is settled and all of the
  // wine is left.
  await here.add({ order_id: id, product_name: 'Wine', unit_price: 30, vat_rate: 21 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  const { paid_amount, settled } = there.row('SELECT paid_amount, settled FROM orders')!
  expect([paid_amount, JSON.parse(String(settled)).qty]).toEqual([10, { [pizza]: 0.5 }])
})

test('of a till that still runs 1.1, the dishes that its guests chose are paid', async () => {
  const [here, there] = [openCounter(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const { id: steak } = await here.add({ order_id: id, product_name: 'Steak', unit_price: 20, vat_rate: 12 })
  await here.add({ order_id: id, product_name: 'Cake', unit_price: 5, vat_rate: 12 })
  written(await here.pay(id, 20, { split_mode: 'items', split_lines: [{ order_item_id: steak, qty: 1 }] }))
  const told = announced(here)
  // Without settled, the till must work it out from the rest of the receipt. The 20 paid for the
  // steak; shared out over the bill of 25 it would leave a fifth of the steak open and count most
  // of the cake as paid.
  await adopt(there, { ...told, receipts: told.receipts?.map((part) => ({ ...part, settled: null })) })
  const { settled } = there.row('SELECT settled FROM orders')!
  expect(JSON.parse(String(settled)).qty).toEqual({ [steak]: 1 })
})

test('lines that another till merged into this order leave the one they stood in', async () => {
  const shop = openShop()
  await adopt(shop, { order_id: 'merged', items: [pizza] })
  // The same line id turns up under another order, so the line moves and isn't doubled. The order
  // it leaves is empty, which ends it as cancelled with a total of 0.
  await adopt(shop, { order_id: 'kept', items: [{ ...pizza, id: 'beer' }, pizza] })
  expect(shop.orders['db:order-items:list']('kept').length).toBe(2)
  // Its table is free here too, and an older copy of it changes nothing any more.
  await adopt(shop, { order_id: 'merged', items: [pizza] })
  expect(shop.orders['db:orders:get']('merged')).toMatchObject({ items: [], total: 0, status: 'cancelled' })
  expect(shop.orders['db:order-items:list']('kept').length).toBe(2)
})

test('an order that ended here is not taken over, and a payload without an order is refused', async () => {
  const shop = openShop()
  await adopt(shop, { order_id: 'o', items: [pizza] })
  // The pizza is unpaid, so the order is closed with its rest given up.
  await shop.orders['db:orders:update']('o', { status: 'closed', give_up_rest: true })
  const version = shop.version('o')
  // The message has no lines at all. Were it adopted, it would empty a closed order; the answer is
  // ended instead, and lines and version stay.
  expect(await adopt(shop, { order_id: 'o', items: [] })).toEqual({ ok: true, order_id: 'o', ended: true })
  expect(shop.orders['db:order-items:list']('o').length).toBe(1)
  expect(shop.version('o')).toBe(version)
  expect(await adopt(shop, {} as PeerOrder)).toEqual({ ok: false })
})

test('an order opened here and filled on another till can be cashed here, however long its copy stood empty', async () => {
  const shop = openShop()
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  // Cancelled while empty, which isn't final in the way a closed order is: a message without lines
  // leaves it so, but the first one with a dish opens it again, on its old table t4.
  await shop.orders['db:orders:update'](id, { status: 'cancelled' })
  await adopt(shop, { order_id: id, items: [] })
  expect(shop.orders['db:orders:get'](id).status).toBe('cancelled')
  await adopt(shop, { order_id: id, items: [pizza] })
  expect(shop.orders['db:orders:open-for-table']('t4')).toMatchObject({
    id,
    status: 'in-progress',
    total: 20,
  })
})

test('a table that another till begins in training is a practice ticket here too', async () => {
  const [here, there] = [openShop(), openShop()]
  // Training is switched on for the second till alone. The order begins empty on the first one, so
  // the soup added there decides what kind it is.
  for (const key of ['fdm.sce_enabled', 'fdm.training']) there.till.settings.set(key, '1')
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await adopt(there, { ...announced(here), table_id: 't4' })
  await there.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await adopt(here, { ...announced(there), table_id: 't4' })
  // The first till isn't in training itself, so its refusal can only come from what it adopted.
  expect(
    await here.orders['db:order-items:add']({ order_id: id, product_name: 'Soup', unit_price: 5 }),
  ).toEqual({
    ok: false,
    reason: 'order_is_training',
  })
})

test('a bad line undoes the whole adoption', async () => {
  const shop = openShop()
  await adopt(shop, { order_id: 'o', items: [pizza] })
  // The cast gets a status past the type checker that the order can't take. The adoption rejects,
  // and the line has to keep its old status: nothing may be stored halfway.
  await expect(
    adopt(shop, { order_id: 'o', items: [{ ...pizza, status: 'burnt' as 'sent' }] }),
  ).rejects.toThrow()
  expect(shop.orders['db:order-items:list']('o')).toMatchObject([{ id: 'line', status: 'pending' }])
})

test('an order cashed on another till is closed here and stays so', async () => {
  const shop = openShop()
  // Two orders on one table; the numbers just say how many to make.
  const [paid, gone] = [1, 2].map(() => shop.orders['db:orders:create']({ table_id: 't4' }).id) as [
    string,
    string,
  ]
  await shop.orders['db:orders:update'](gone, { status: 'cancelled' })
  // A payment of 5 that is still on the order when the other till closes it. That money isn't lost
  // from sight: it is written to the activity log as order.money_left.
  await shop.orders['db:orders:add-payment'](paid, { id: 'card', media: 'card', amount: 5 })
  // Two shapes of the same news: table.changed names the order in ended_order_id, order.ended in
  // order_id. The second order is cancelled here already, and 'x' was never here.
  const ended = endedOrdersFromEvents([
    { event_type: 'table.changed', payload: { ended_order_id: paid, ended_status: 'closed' } },
    { event_type: 'order.ended', payload: { order_id: gone, status: 'closed' } },
    { event_type: 'order.ended', payload: { order_id: 'x', status: 'cancelled' } },
  ])
  // Just the order that this call closed comes back. The cancelled one keeps its status and the
  // unknown one is passed over.
  expect(closePeerEndedOrders(shop.till, ended)).toMatchObject([{ order_id: paid, table_id: 't4' }])
  expect(shop.row("SELECT details FROM activity_log WHERE action = 'order.money_left'")).toEqual({
    details: '{"amount":5}',
  })
  expect(shop.version(paid)).toBe(2)
  // The status can't be changed any more, as the money was taken elsewhere, but a note can still
  // be added.
  expect(await shop.orders['db:orders:update'](paid, { status: 'ready' })).toEqual({
    ok: false,
    reason: 'paid_elsewhere',
  })
  expect(await shop.orders['db:orders:update'](paid, { notes: 'paid at the bar' })).toEqual({ ok: true })
  expect(shop.orders['db:orders:get'](gone).status).toBe('cancelled')
})

test('tills that missed an event learn of the table orders closed in the last whole hours', async () => {
  const shop = openShop()
  const close = (id: string, closedAt: string) =>
    shop.run(
      `INSERT INTO orders (id, table_id, status, closed_at) VALUES (?, 't4', 'closed', ?)`,
      id,
      closedAt,
    )
  close('now', '2027-01-04T08:30:00.000Z')
  // Times are stored in two forms, with a T and with a space. As plain text a space sorts before a
  // T, so on the same day they would compare wrongly without being brought to one form.
  close('early', '2027-01-04 07:59:00')
  close('yesterday', '2027-01-03T20:59:59.000Z')
  const ids = (hours?: number) => recentEndedTableOrders(shop.till, hours).map((order) => order.order_id)
  // Half an hour finds the latest order, 2.9 hours the one before it too. Without a number the
  // range still stops short of yesterday evening.
  expect([ids(0.5), ids(2.9), ids()]).toEqual([['now'], ['now', 'early'], ['now', 'early']])
})

test('a till that keeps to itself tells nobody', () => {
  const shop = openShop()
  shop.till.settings.set('peer_sync_enabled', '0')
  shop.orders['db:orders:create']({ table_id: 't4' })
  expect(shop.told).toEqual([])
})

// Two of three pizzas get paid while the other till changes the line. What was paid for stays:
// removing the line or setting it to one leaves 2, and a lower price is undone for all 3, so the
// 20 still matches the dishes.
test.each<[string, (shop: Shop) => unknown, object[]]>([
  ['takes a dish off', ({ orders }) => orders['db:order-items:remove']('line'), [{ qty: 2, unit_price: 10 }]],
  [
    'takes some off',
    ({ orders }) => orders['db:order-items:update']('line', { qty: 1 }),
    [{ qty: 2, unit_price: 10 }],
  ],
  [
    'makes it cheaper',
    ({ orders }) => orders['db:order-items:update']('line', { unit_price: 2 }),
    [{ qty: 3, unit_price: 10 }],
  ],
])('one till takes the money for a dish while another one %s', async (_, change, items) => {
  const [here, there] = [openCounter(), openCounter()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.orders['db:order-items:add']({ order_id: id, ...pizza, qty: 3 })
  const tell = (from: Shop, to: Shop) => adopt(to, { ...announced(from), table_id: 't4' })
  await tell(here, there)
  written(
    await here.pay(id, 20, {
      split_mode: 'items',
      split_lines: [{ order_item_id: 'line', qty: 2, unit_price: 10 }],
    }),
  )
  // Done on a copy that knows nothing of the payment yet, so the change goes through there and is
  // put right when the tills hear of each other.
  await change(there)
  // One round may leave a till with an answer that the other hasn't heard. The second round
  // carries it over.
  for (const _ of [1, 2]) {
    await tell(here, there)
    await tell(there, here)
  }
  const both = [here, there].map(({ orders }) => orders['db:orders:get'](id))
  expect(both).toMatchObject([
    { items, paid_amount: 20 },
    { items, paid_amount: 20 },
  ])
  // The same revision on both sides means that neither till takes its own line for the later one.
  expect(both[0]!.items[0]!.revision).toBe(both[1]!.items[0]!.revision)
})

test('a dish that one till has sent isn’t cooked again because another one changed it meanwhile', async () => {
  // Both tills print on this one printer, so papers holds what the cooks got from either.
  const { printer, papers } = openPrinters('kitchen')
  const [here, there] = [openShop({ printer }), openShop({ printer })]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const soup = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  const beer = await here.add({ order_id: id, product_name: 'Beer', unit_price: 4 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  await here.orders['db:orders:fire-all'](id)
  // Changed twice here against one sending there. That the first till has sent the soup must
  // survive, although this copy was changed more often.
  for (const notes of ['hot', 'very hot']) await there.orders['db:order-items:update'](soup.id, { notes })
  // One of them is in the kitchen already.
  for (const qty of [2, 3]) await there.orders['db:order-items:update'](beer.id, { qty })
  for (const _ of [1, 2]) {
    await adopt(there, announced(here))
    await adopt(here, announced(there))
  }
  // The new note joins the soup that was sent. The beer is split: of the 3 wanted 1 is in the
  // kitchen, so 2 wait on a line of their own.
  for (const { orders } of [here, there])
    expect(orders['db:order-items:list'](id)).toMatchObject([
      { notes: 'very hot', status: 'sent' },
      { qty: 1, status: 'sent' },
      { qty: 2, status: 'pending' },
    ])
  // Gives both tills time for what they hold back for the kitchen. Two papers with the note would
  // mean that each till had told the cooks.
  for (const { till } of [here, there]) await till.clock.advance(900)
  // Its cooks had read nothing of that.
  expect(papers.filter(({ text }) => text.includes(' - very hot'))).toHaveLength(1)
})

test('a dish that a display has served is listed once, marked ready and undone beside another till', async () => {
  const served: object[] = []
  // The answer is built when the cloud is asked, so tickets pushed to served later show up in the
  // history from then on.
  const cloud = testCloud(({ path }) => accepted({ tickets: path.includes('/history') ? served : [] }))
  const [here, there] = [openShop({ cloud }), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const { id: dish = '' } = await here.add({ order_id: id, product_name: 'Pizza', unit_price: 10 })
  await here.orders['db:orders:fire-all'](id)
  served.push({ id: 'k', local_ref: `${id}:kitchen`, status: 'served', items: [{ name: 'Pizza', qty: 1 }] })
  // First marked ready, then undone, each time with a trip through the other till. That trip must
  // not make the pizza look like a new dish.
  for (const status of ['ready', 'preparing'] as const) {
    await here.till.clock.advance(900)
    await here.orders['db:order-items:update'](dish, { status })
    await here.till.clock.advance(900)
    // Another till hears of it, and says so.
    await here.orders['db:orders:update'](id, { guests: 2 })
    await adopt(there, { ...announced(here), table_id: 't4' })
    await there.orders['db:orders:update'](id, { guests: 3 })
    await adopt(here, announced(there))
  }
  await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await here.orders['db:orders:fire-all'](id)
  await here.till.clock.advance(900)
  // The soup joins the ticket, and the pizza is on it once: neither lost because a display served
  // it nor listed again because its status went back.
  expect(cloud.asked.at(-1)?.body).toMatchObject({ items: [{ name: 'Pizza' }, { name: 'Soup' }] })
})

test('a dish that a display has served and one till has marked ready is made again when another till orders it', async () => {
  const served: object[] = []
  const cloud = testCloud(({ path }) => accepted({ tickets: path.includes('/history') ? served : [] }))
  const [here, there] = [openShop({ cloud }), openShop({ cloud })]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  // Adds a pizza, sends it and moves the clock on, so the request to the cloud has gone out when
  // this resolves.
  const order = async (shop: Shop) => {
    const { id: dish = '' } = await shop.add({ order_id: id, product_name: 'Pizza', unit_price: 10 })
    await shop.orders['db:orders:fire-all'](id)
    await shop.till.clock.advance(900)
    return dish
  }
  const dish = await order(here)
  served.push({ id: 'k', local_ref: `${id}:kitchen`, status: 'served', items: [{ name: 'Pizza', qty: 1 }] })
  await here.orders['db:order-items:update'](dish, { status: 'ready' })
  await here.till.clock.advance(900)
  await adopt(there, { ...announced(here), table_id: 't4' })
  // Same name, but a new order after the first was served and marked ready. Matching by name would
  // swallow it, so the ticket must list two pizzas.
  await order(there)
  expect(cloud.asked.at(-1)?.body).toMatchObject({ items: [{ name: 'Pizza' }, { name: 'Pizza' }] })
})

test('cooks read the same name and waiter from a till that speaks another language', async () => {
  const { printer, papers } = openPrinters('kitchen')
  const [here, there] = [openShop({ printer }), openShop({ printer })]
  there.till.settings.set('app_language', 'it')
  const { id } = here.orders['db:orders:create']({ table_id: 't4', staff_id: 'ada' })
  await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await here.orders['db:orders:fire-all'](id)
  await adopt(there, { ...announced(here), table_id: 't4' })
  await there.add({ order_id: id, product_name: 'Beer', unit_price: 4 })
  await there.orders['db:orders:fire-all'](id)
  // Each till writes the word for a table in its own language. The number 4 and the waiter Ada
  // have to be the same on both, though the order was opened on the first.
  expect(papers.map(({ text }) => text[1])).toEqual([
    expect.stringMatching(/^Table 4 - Ada - /),
    expect.stringMatching(/^Tavolo 4 - Ada - /),
  ])
})

test('of a table that has moved, cooks read the name on their paper from each till', async () => {
  const { printer, papers } = openPrinters('kitchen')
  const [here, there] = [openShop({ printer }), openShop({ printer })]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const soup = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await here.orders['db:orders:fire-all'](id)
  await transferTable(here.till, 't4', 't5')
  // The second till gets the order at its new table and never had it at the old one.
  await adopt(there, { ...announced(here), table_id: 't5' })
  await there.orders['db:order-items:remove'](soup.id)
  await there.till.clock.advance(900)
  // The cooks' first paper said Table 4, so the cancellation has to name it beside the new table,
  // or they couldn't tell which soup is meant.
  expect(papers.at(-1)?.text[3]).toMatch(/^Table 5 \(Table 4\) - /)
})

test('cooks hear that fewer are wanted than one till has sent, as another one knew before', async () => {
  const { printer, papers } = openPrinters('kitchen')
  const [here, there] = [openShop({ printer }), openShop({ printer })]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const soup = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5, qty: 3 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  await here.orders['db:orders:fire-all'](id)
  // The second till lowers 3 to 1 while it still takes the soup for unsent, so it has no reason to
  // tell the kitchen. Once it hears of the sending, 3 - 1 = 2 are too many.
  for (const qty of [2, 1]) await there.orders['db:order-items:update'](soup.id, { qty })
  for (const _ of [1, 2]) {
    await adopt(there, announced(here))
    await adopt(here, announced(there))
  }
  for (const { till } of [here, there]) await till.clock.advance(900)
  // The first paper is the order itself. After it just one more may come, for 2 soups: the tills
  // share the printer, so a second one would cancel them twice.
  expect(papers.slice(1).map(({ text }) => [text[1], text.at(-1)])).toEqual([
    ['>> ANNULATION <<', '2 x Soup'],
  ])
})

test.each<[string, (shop: Shop, line: string) => unknown]>([
  [
    'says something of it',
    ({ orders }, line) => orders['db:order-items:update'](line, { notes: 'very hot' }),
  ],
  ['makes it cheaper', ({ orders }, line) => orders['db:order-items:update'](line, { unit_price: 4 })],
  [
    'says several things of it',
    async ({ orders }, line) => {
      for (const notes of ['hot', 'very hot']) await orders['db:order-items:update'](line, { notes })
    },
  ],
])('what one till takes off stays off while another one %s', async (_, change) => {
  const [here, there] = [openShop(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  const soup = await here.add({ order_id: id, product_name: 'Soup', unit_price: 5, qty: 3 })
  await here.orders['db:orders:fire-all'](id)
  await adopt(there, { ...announced(here), table_id: 't4' })
  // One of the three sent soups is taken off here, while the other till changes its copy of three.
  // In the last row it does so twice, so the number of changes can't decide the quantity.
  await here.orders['db:order-items:update'](soup.id, { qty: 2 })
  await change(there, soup.id)
  for (const _ of [1, 2]) {
    // Both messages are read before either is adopted, so they cross. Reading the second one later
    // would let a till answer what it had just heard.
    const [mine, theirs] = [announced(here), announced(there)]
    await adopt(there, mine)
    await adopt(here, theirs)
  }
  const [line, other] = [here, there].map(({ orders }) => orders['db:order-items:list'](id))
  expect([line, other]).toMatchObject([[{ qty: 2 }], [{ qty: 2 }]])
  // Which note wins is left open; the tills just have to agree.
  expect(line![0]!.notes).toBe(other![0]!.notes)
})

test('two tills that change an order without hearing of each other agree on it afterwards', async () => {
  const [here, there] = [openShop(), openShop()]
  const { id } = here.orders['db:orders:create']({ table_id: 't4' })
  await here.add({ order_id: id, product_name: 'Soup', unit_price: 5 })
  await adopt(there, { ...announced(here), table_id: 't4' })
  await here.orders['db:orders:update'](id, { guests: 4 })
  await there.orders['db:orders:update'](id, { customer_id: 'cem' })
  // Kept from before the first till adopts, so it holds the 4 guests without the customer. The
  // test compares the tills with each other and doesn't fix what they settle on.
  const told = announced(here)
  await adopt(here, announced(there))
  await adopt(there, told)
  const [one, other] = [here, there].map(({ row }) => row('SELECT guests, customer_id FROM orders'))
  expect(one).toEqual(other)
})

test('of a half that was paid at a till of 1.1, the other half of each dish is left', async () => {
  const shop = openShop()
  // This receipt names no dishes, so its total has to be shared out: 10 of the bill's 20 is half,
  // and half of two pizzas is 1.
  const receipts = [{ id: 'r', total: 10, paid_qty: {}, settled: null, voided: 0 as const }]
  await adopt(shop, { order_id: 'o', items: [pizza], deleted_ids: [], receipts })
  expect(JSON.parse(String(shop.row('SELECT settled FROM orders')!.settled)).qty).toEqual({ line: 1 })
})
