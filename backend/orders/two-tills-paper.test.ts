/*
 * Plays random evenings on two tills that share a clock and a printer, then compares what the
 * cooks made from the paper with the open bills. A step may cut or restore the line, takes over a
 * table, does one random act, lets the tills hear each other and sometimes moves the clock. The
 * seed steers the choices and stands in front of a fault, so that the evening can be played again.
 * Before the comparison the line is up and the tills get three rounds to catch up.
 */
import { createOrderClaims } from '@zoltpos/lan/peers/claims'
import { takePeerNews } from '@zoltpos/lan/peers/news'
import { createPeerPoll } from '@zoltpos/lan/peers/poll'
import { peerRoutes } from '@zoltpos/lan/peers/routes'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { activeOrderOf } from '@zoltpos/pos-services/orders/bill/order'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { handClock } from '@zoltpos/runtime/clock'
import { noPeers, type PeersDoor } from '@zoltpos/till/peers'
import { expect, test } from 'vitest'
import { randomNumbers } from '../fiscal/testing'
import { paperCooks, wantedDishes } from './paper-cooks'
import { openPrinters, openShop } from './testing'

const STEPS = 60
/**
 * The index is also that of a till: without a line, till 0 serves 't4' and till 1 serves 't5'. The
 * cooks know a table without its first letter, as '4'.
 */
const TABLES = ['t4', 't5']

/** Two tills that reach each other while the line is up. */
function openTills(shared: Parameters<typeof openShop>[0]) {
  // Both tills read this one object at the moment they ask, so flipping `isUp` cuts both
  // directions at once.
  const line = { isUp: true }
  const tills = ['a', 'b'].map((id) => {
    const shop = openShop(shared)
    const { till } = shop
    till.settings.set('cloud.company_id', 'shop')
    const scope = () => 'shop'
    const ask: PeersDoor['ask'] = async (url, { query, body } = {}) => {
      // Looked up at call time, because `tills` has no value yet while the map runs.
      const other = tills.find((one) => one.id !== id)!
      // A body makes it a POST. The host is ignored, which is why both tills can use the same URL
      // for each other.
      const route = `${body ? 'POST' : 'GET'} ${new URL(url).pathname}`
      const asked = { query: new URLSearchParams(query), body: { ...body, company_id: scope() } }
      const answer = line.isUp && (await other.routes[route]!.answer(asked as never))
      // Going through JSON text keeps the tills from sharing objects, as on a real network. A line
      // that is down gives null, and so does an answer without `json`.
      return answer && 'json' in answer ? storedRecord(JSON.stringify(answer.json)) : null
    }
    const peers = () => [{ url: 'http://other' }]
    const claims = createOrderClaims(till, { id, ready: Promise.resolve(), peers, ask })
    const routes = peerRoutes(till, { id, claims, scope, online: () => false } as never)
    const live = () => [{ id: 'other', urls: ['http://other'], answeredAt: 0 }]
    const poll = createPeerPoll({ ...till, discovery: { live, prefer: () => {} }, ask })
    till.peers = { ...noPeers, scope, ask, claim: claims.claim }
    return { ...shop, id, routes, hear: async () => takePeerNews(till, await poll()) }
  })
  return { tills, line }
}

async function evening(seed: number): Promise<string[]> {
  // `below(n)` serves as a draw from 0 to n − 1, so `!below(8)` holds about one time in eight.
  const below = randomNumbers(seed * 7919)
  const clock = handClock()
  const { printer, papers } = openPrinters('kitchen', 'bar')
  const { tills, line } = openTills({ clock, printer })
  const cooks = paperCooks()
  // The splice empties the pile, so that no paper is read twice.
  const read = () => {
    for (const { text } of papers.splice(0)) cooks.read(text)
  }
  const hear = async () => {
    // Both tills hear twice, so that what the second one changes on hearing the first still
    // reaches the first in the same call.
    for (const till of [...tills, ...tills]) {
      await till.hear()
      // What is heard is taken over behind it.
      for (let turn = 0; turn < 20; turn++) await null
    }
  }
  type Shop = (typeof tills)[number]
  let notes = 0
  // Picks a random line that has no parent. An order without such lines gives undefined, because
  // `below(1)` then points at index 0 of an empty list; the acts have to reckon with that.
  const dish = ({ orders }: Shop, id: string) => {
    const lines = orders['db:order-items:list'](id).filter(({ parent_item_id }) => !parent_item_id)
    return lines[below(lines.length || 1)]
  }
  // An act is drawn by its position, so adding or reordering acts changes what a seed plays.
  const acts: Record<string, (shop: Shop, id: string) => unknown> = {
    add: ({ add }, order_id) =>
      add({ order_id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10, qty: 1 + below(3) }),
    beer: ({ add }, order_id) => add({ order_id, product_id: 'beer', product_name: 'Beer', unit_price: 4 }),
    send: ({ orders }, id) => orders['db:orders:fire-all'](id),
    again: ({ orders }, id) => orders['db:orders:resend'](id, null),
    less: (shop, id) => {
      // An order line, which hides the connection of the same name further out.
      const line = dish(shop, id)
      if (line?.qty === 1) return shop.orders['db:order-items:remove'](line.id)
      return line && shop.orders['db:order-items:update'](line.id, { qty: line.qty - 1 })
    },
    note: (shop, id) => {
      const line = dish(shop, id)
      // One time in three the note is cleared. Otherwise it gets a fresh number, from the same
      // counter as `one`, so notes don't repeat within an evening.
      return line && shop.orders['db:order-items:update'](line.id, { notes: below(3) ? `N${++notes}` : null })
    },
    // Splits a portion off with a note of its own: a line of 3 goes down to 2, and a new line
    // points back to it through `part_of`.
    one: async (shop, order_id) => {
      const line = dish(shop, order_id)
      if (!line || line.qty < 2) return
      await shop.orders['db:order-items:update'](line.id, { qty: line.qty - 1 })
      const { product_id, product_name, unit_price } = line
      await shop.add({
        order_id,
        product_id,
        product_name,
        unit_price,
        part_of: line.id,
        notes: `N${++notes}`,
      })
    },
  }
  // What was printed up to the end of the transfer is read before the cooks rename the table; read
  // later, papers for the old number would land on the wrong pile. A refused transfer leaves the
  // cooks' tables as they are.
  const move = async ({ till }: Shop, from: string) => {
    const to = TABLES.find((table) => table !== from)!
    const moved = await transferTable(till, from, to)
    read()
    if (moved.ok) cooks.move(from.slice(1), to.slice(1))
  }
  const [first] = tills as [Shop, Shop]
  for (const table_id of TABLES) {
    const { id } = first.orders['db:orders:create']({ table_id })
    await first.add({ order_id: id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10, qty: 2 })
  }
  await hear()
  for (let step = 0; step < STEPS; step++) {
    if (!below(8)) {
      line.isUp = !line.isUp
      // After a restored line both catch up before the next act.
      await hear()
    }
    const at = below(2)
    // Without a line, each of them has his own table.
    const table = TABLES[line.isUp ? below(2) : at]!
    const shop = tills[at]!
    const id = await takeOverTable(shop.till, table)
    const act = Object.values(acts)[below(Object.keys(acts).length)]!
    // Moving and deleting need the line. A table without an order is opened again by the first
    // till alone, and with the line up, so that the two don't open one each.
    if (id && line.isUp && !below(12)) await move(shop, table)
    else if (id && line.isUp && !below(20)) await shop.orders['db:orders:delete'](id)
    else if (id) await act(shop, id)
    else if (line.isUp && !at) shop.orders['db:orders:create']({ table_id: table })
    await hear()
    // In about two steps of three the clock stands still, so several acts fall into the same
    // moment.
    if (!below(3)) await clock.advance(below(2) ? 400 : 1000)
    read()
  }
  line.isUp = true
  // Hearing can cause new papers, and these may wait for the clock, hence several rounds of both.
  for (const _ of [1, 2, 3]) {
    await hear()
    await clock.advance(1000)
  }
  read()
  // Of what both tills say of a dish in the same second, the cooks read one thing after the other.
  const names = (dishes: readonly string[]) => dishes.map((dish) => dish.split(' / ')[0]).join(', ')
  const faults = TABLES.flatMap((table) => {
    // A till without an open order adds no bill. If neither has one, the cooks must have made
    // nothing; if one has, `other` falls back to it.
    const [bill = [], other = bill] = tills.flatMap(({ till }) => {
      const order = activeOrderOf(till.db, table)
      return order ? [wantedDishes(till.db, order.id)] : []
    })
    const made = cooks.madeFor(table.slice(1))
    // Three checks: the names in order, without what follows ' / ' ('Pizza / N3' counts as
    // 'Pizza'); the bills of both tills against each other; and the billed dishes, with their
    // notes, among those made.
    return [
      ...(names(made) === names(bill!) ? [] : [`table ${table}: ${names(made)} for ${names(bill!)}`]),
      ...(String(bill) === String(other) ? [] : [`table ${table}: ${bill}, or ${other}`]),
      ...bill!.filter((dish) => !made.includes(dish)).map((dish) => `nobody makes ${dish}, but ${made}`),
    ]
  })
  return faults.map((fault) => `${seed}: ${fault}`)
}

test('cooks of two tills make what is on the bills, dish by dish, also when the line between them fails', async () => {
  // Gathered over 25 evenings before the expectation, so that one run shows all seeds that fail.
  const faults: string[] = []
  for (let seed = 1; seed <= 25; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
})
