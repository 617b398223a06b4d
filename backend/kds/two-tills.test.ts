/*
 * Runs two tills, Bar and Terrace, against one demo shop in memory and checks which dishes its
 * kitchen list ends up with. In the first test each till acts before it knows of the other, and
 * the list has to come right once they meet. In the second one the news between them is carried by
 * hand, so the test decides who knows what at which moment. Time moves only where the shared clock
 * is advanced.
 */
import { accepted } from '@zoltpos/cloud-sync/line/testing'
import { startLanPeer } from '@zoltpos/lan/peers/poll'
import { meet, type ShopTill, seat, shopTill } from '@zoltpos/lan/testing'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { fireAll } from '@zoltpos/pos-services/kitchen/fire'
import { linesOfOrder } from '@zoltpos/pos-services/kitchen/lines'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { addOrderItem, removeOrderItem } from '@zoltpos/pos-services/orders/lines'
import { adoptPeerOrder } from '@zoltpos/pos-services/orders/peers/adoption'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { expect, test, vi } from 'vitest'
import { PATHS } from '../../tools/back-office/routes'
import { demoShop } from '../../tools/back-office/shop'

// Two tills write on one kitchen list, each what it knows of the same table.

async function openBoth() {
  const clock = handClock()
  const shop = demoShop()
  // Empties the shop's own array in place, so that only what the tills send is counted.
  shop.tickets.length = 0
  const both = [await shopTill({ clock, name: 'Bar' }), await shopTill({ clock, name: 'Terrace' })] as const
  for (const each of both)
    each.cloud.reply = ({ method = 'GET', path, body }) => {
      const { pathname } = new URL(path, 'https://cloud.test')
      // `/api/pos/kds/k7/status` gives the id `k7` and a name that ends in
      // `/api/pos/kds/:id/status`, as PATHS has it. Another path leaves the id empty and is looked
      // up as it stands.
      const [, id = ''] = /^\/api\/pos\/kds\/([^/]+)\/status$/.exec(pathname) ?? []
      const name = `${method} ${id ? pathname.replace(id, ':id') : pathname}`
      const ask = { shop, body, params: [id], query: {}, headers: { 'x-pos-token': each.url } }
      return accepted(/kds/.test(pathname) ? PATHS[name]?.(ask as never).json : {})
    }
  return { clock, shop, both }
}

const add = ({ till }: ShopTill, product_name: string) =>
  addOrderItem(till, { order_id: 'order-1', product_name, unit_price: 10 })
const send = ({ till }: ShopTill) => fireAll(till, 'order-1')
const cancel = ({ till }: ShopTill) => cancelOrder(till, 'order-1')
const takeOffSoup = ({ till }: ShopTill) => removeOrderItem(till, 'order-1-1')
/**
 * One slice of a bill split between two people: the table is partly paid and keeps its order.
 */
const payHalf = ({ till }: ShopTill) =>
  createReceipt(till, {
    ...{ order_id: 'order-1', total: 5, payments: [{ media: 'cash', amount: 5 }] },
    ...{ split_people: 2, split_paid_slices: 1 },
  })

type Act = (at: ShopTill) => unknown
const sendA =
  (name: string): Act =>
  async (at) => {
    await add(at, name)
    await send(at)
  }

// The columns are the title, what the bar does, what the terrace does after it, and the dishes
// still to be cooked.
test.each<[string, Act[], Act[], string[]]>([
  ['each sent a dish', [sendA('Cake')], [sendA('Steak')], ['Cake', 'Soup', 'Steak']],
  ['one took off what the other one sent', [send], [takeOffSoup], []],
  ['one cancelled the table, and the other one sent its dish', [cancel], [send], []],
  ['one cancelled the table of which the other one took a half', [send, payHalf], [cancel], ['Soup']],
])('cooks see what guests will eat: %s', async (_, atBar, atTerrace, expected) => {
  const { clock, shop, both } = await openBoth()
  for (const each of both) {
    seat(each, 'order-1')
    // Both tills start from the same table with its lines not yet sent.
    each.till.db.write((tx) => tx.prepare("UPDATE order_items SET status = 'pending'").run())
    meet([each])
  }
  // The index picks the till: 0 is the bar, 1 the terrace. The bar has done all its acts before
  // the terrace begins.
  for (const [at, acts] of [atBar, atTerrace].entries())
    for (const act of acts) {
      await act(both[at]!)
      await clock.advance(1000)
    }
  // Only from here on do the tills hear of each other; started earlier, they could settle the
  // conflict before it arises.
  for (const { till, lan } of both) startLanPeer(till, lan)
  meet([...both])
  const listed = () =>
    shop.tickets
      .filter(({ status }) => status === 'new')
      .flatMap(({ items }) => (items as unknown[]).map((dish) => fieldsOf(dish).name))
      .sort()
  // Each try moves the clock four seconds on and compares again, since the tills need some rounds
  // to agree.
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(listed()).toEqual(expected)
  })
  await Promise.all(both.map(({ lan }) => lan.stopServer()))
})

test('of two served beers one is taken off at the till that has not sent them: the third one stays on its ticket', async () => {
  const { clock, shop, both } = await openBoth()
  const [bar, terrace] = both
  // The round trip through JSON leaves what a real message would carry: plain data that shares no
  // object with the sender.
  const tell = (from: ShopTill, to: ShopTill) => {
    const told = JSON.parse(JSON.stringify(peerOrderSnapshot(from.till.db, 'order-1')))
    return adoptPeerOrder(to.till, { order_id: 'order-1', table_id: 'table-5', ...told })
  }
  seat(bar, 'order-1')
  await sendA('Beer')(bar)
  await sendA('Beer')(bar)
  await clock.advance(1000)
  // Set on the shop's list alone, as if the kitchen had served the bar's beers.
  for (const ticket of shop.tickets) ticket.status = 'served'
  await tell(bar, terrace)
  await sendA('Beer')(terrace)
  await clock.advance(1000)
  await tell(terrace, bar)

  const [served] = linesOfOrder(terrace.till.db, 'order-1').filter((line) => line.product_name === 'Beer')
  await removeOrderItem(terrace.till, served!.id)
  // The bar hears the same news twice, with a second between, and then gets ten seconds for
  // whatever work is still due.
  await tell(terrace, bar)
  await clock.advance(1000)
  await tell(terrace, bar)
  await clock.advance(10_000)
  // The served ticket keeps its three dishes although one beer was taken off, and the terrace's
  // own beer is still to be made.
  expect(shop.tickets.map(({ status, items }) => [status, (items as unknown[]).length])).toEqual([
    ['served', 3],
    ['new', 1],
  ])
  await Promise.all(both.map(({ lan }) => lan.stopServer()))
})
