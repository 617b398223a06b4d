/*
 * Checks that a line that was rung up at a right price can be paid later, whatever has happened to
 * the catalogue since, and that a line at a made-up price cannot. `openShop` fills the till's own
 * catalogue and publishes a signed list that agrees with it; `WAYS` holds the ways to a price,
 * `EDITS` what may change afterwards and `CHEATS` what must not work. Lines are judged when they
 * are rung up and carry the result in `ordered_as`, so the order of ringing up, editing and moving
 * the clock decides what each test proves.
 */
import { unreachable } from '@zoltpos/cloud-sync/line/testing'
import { keepOpenPrices } from '@zoltpos/integrity/until-1.3/open-bills'
import { startLanPeer } from '@zoltpos/lan/peers/poll'
import { meet, shopTill } from '@zoltpos/lan/testing'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import { createOrder } from '@zoltpos/pos-services/orders/create'
import { addOrderItem } from '@zoltpos/pos-services/orders/lines'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { expect, onTestFinished, test, vi } from 'vitest'
import { catalogueChannels } from '../catalogue/channels'
import { openPricedShop, priceOf, SHOP_KEY, signsPrices } from './signed-prices'

const HOUR = 3_600_000

/**
 * The text is cut at every semicolon and run piece by piece, so no value in it may contain one.
 * Prices here are in euros. Wine and oil are kept without VAT, and soup still waits in the outbox,
 * which is why the signed list below does not have it.
 */
const ARTICLES = `
  INSERT INTO products (id, category_id, name, price, price_list2, vat_rate, barcode, sold_by_weight, price_includes_vat) VALUES
    ('ham', 'food', 'Ham', 24.9, NULL, 12, '77', 1, 1), ('quiche', 'food', 'Quiche', 6.5, 6, 12, '1234', 0, 1),
    ('net', 'food', 'Wine', 8.2645, NULL, 21, NULL, 0, 0), ('half', 'food', 'Oil', 2.405, NULL, 21, NULL, 0, 0),
    ('new', 'food', 'Soup', 5, NULL, 12, NULL, 0, 1);
  INSERT INTO product_variants (id, product_id, name, price, price_modifier) VALUES
    ('large', 'pizza', 'Large', 13, 0), ('xl', 'pizza', 'XL', NULL, 1);
  INSERT INTO catalog_outbox (entity_key, kind, entity_id, payload, attempts, updated_at) VALUES
    ('product:new', 'product', 'new', '{}', 0, '2027-01-04');
  INSERT INTO settings (key, value) VALUES ('scale_barcode_mode', 'price');
  INSERT INTO settings (key, value) VALUES ('sync.combos_cloud', '{"lunch":"[\\"Lunch\\",11]"}')`

/**
 * Amounts are in cents, the second one being that of the other price list. The oil shows why
 * rounding matters: the till has 2.405, which with 21% makes 2.91, while the 240 of the list would
 * make 2.90. The line at 2.91 has to pass all the same.
 */
const LIST = {
  p: {
    pizza: [1000, 900, 1000, 0, 1],
    ham: [2490, 2490, 2490, 1, 1],
    quiche: [650, 600, 650, 0, 1],
    net: [826, 826, 826, 0, 1],
    half: [240, 240, 240, 0, 1],
  },
  vr: { large: ['pizza', 1300] },
  c: { lunch: 1100 },
}

/** How a line comes by its price. */
const WAYS: Record<string, Partial<LineFields>> = {
  tile: {},
  'other price list': { unit_price: 9 },
  size: { variant_id: 'large', unit_price: 13 },
  'size that costs more than its article': { variant_id: 'xl', unit_price: 11 },
  weighed: { product_id: 'ham', qty: 0.35, unit_price: 24.9 },
  label: { product_id: 'quiche', unit_price: 4 },
  'without VAT': { product_id: 'net', unit_price: 10, vat_rate: 21 },
  'without VAT, at half a cent': { product_id: 'half', unit_price: 2.91, vat_rate: 21 },
  'made at the till': { product_id: 'new', unit_price: 5 },
  'menu edited at the till': { product_id: null, combo_id: 'lunch', unit_price: 12 },
}

/**
 * Raises the three prices of each article, the size and the menu by the same number of cents, and
 * leaves the flags behind the prices as they are.
 */
const dearer = (by: number) => ({
  p: Object.fromEntries(
    Object.entries(LIST.p).map(([id, [one, two, three, ...flags]]) => [
      id,
      [one! + by, two! + by, three! + by, ...flags],
    ]),
  ),
  vr: { large: ['pizza', 1300 + by] },
  c: { lunch: 1100 + by },
})

type Shop = Awaited<ReturnType<typeof openShop>>

async function openShop() {
  const shop = openPricedShop()
  // The articles have to be in place before the list is published and before a test rings anything
  // up.
  for (const sql of ARTICLES.split(';')) shop.run(sql)
  await shop.publish(LIST)
  return shop
}

/** What the owner, or the back office, does before the guests pay. */
const EDITS: Record<string, (shop: Shop) => unknown> = {
  nothing: () => {},
  'all dearer': ({ publish }) => publish(dearer(100)),
  'dearer twice in a minute': async ({ publish }) => {
    // Two lists in a row replace the one the guests ordered from twice over, so keeping just the
    // list before the current one would not be enough here.
    await publish(dearer(100))
    await publish(dearer(200))
  },
  'all gone': async ({ publish, run }) => {
    run('DELETE FROM product_variants')
    run('UPDATE products SET active = 0')
    run('DELETE FROM combos')
    await publish({ p: {}, c: {} })
  },
  'sizes dearer': ({ run }) => run('UPDATE product_variants SET price_modifier = 2'),
  'another rate, and with VAT': ({ run }) =>
    run('UPDATE products SET vat_rate = 6, price = price + 1, price_includes_vat = 1'),
  'no more labels': ({ run }) => run("DELETE FROM settings WHERE key = 'scale_barcode_mode'"),
  'its own prices sent, and no list back': ({ run }) => {
    run('DELETE FROM catalog_outbox')
    run("DELETE FROM settings WHERE key = 'sync.combos_cloud'")
  },
}

/**
 * Leaves out what is merely noted: the codes returned are those that stop a payment.
 */
const codesOf = ({ fiscal }: Shop, id: string) =>
  fiscal['integrity:check'](id).issues.flatMap(({ code, severity }) => (severity === 'block' ? [code] : []))

test.each(Object.keys(EDITS))(
  'what was honest when it was rung up is paid without a word: %s',
  async (name) => {
    const shop = await openShop()
    const { order, orders, till, pay } = shop
    // Everything is rung up before the edit, each way on a bill of its own named after it. The
    // copy keeps `WAYS` itself unchanged for the next run.
    for (const [way, line] of Object.entries(WAYS)) order(way, [{ ...line }])
    await EDITS[name]!(shop)
    // Three hours are more than the hour for which a replaced list stays good, so the bills have
    // to pass on what was found when they were rung up.
    await till.clock.advance(3 * HOUR)
    const stopped: unknown[] = []
    for (const [way, { qty = 1, unit_price = 10 }] of Object.entries(WAYS)) {
      // A copy of the bill is sold at the old price too. If copying fails, the empty id makes the
      // payment fail, and the case shows up among those stopped.
      const again = orders['db:orders:duplicate']({ source_order_id: way })
      for (const id of [way, again.ok ? again.id : '']) {
        const answer = await pay(id, r2(qty * unit_price))
        if (answer.ok === false) stopped.push([way, id === way ? 'paid' : 'sold again', answer])
      }
    }
    // Failures are collected first, so that one run names every way that was stopped, with its
    // answer.
    expect(stopped).toEqual([])
  },
)

test('a price set at the till counts until a list comes that was asked for after the back office had taken it', async () => {
  const shop = await openShop()
  const { till, cloud, order, publish } = shop
  const isOffline = (path: string) => path.startsWith('/api/pos/integrity')
  const { reply } = cloud
  // Only the signed list is out of reach; the back office still takes the new price. The earlier
  // reply is held in a constant, since calling `cloud.reply` from in here would call itself.
  cloud.reply = (question) => (isOffline(question.path) ? unreachable : reply(question))
  await catalogueChannels(till)['db:products:update']('pizza', { price: 11 })
  // The change has to leave the outbox first. While it waits there, the price would pass for
  // another reason than the one tested.
  await vi.waitFor(() =>
    expect(shop.row('SELECT 1 FROM catalog_outbox WHERE entity_id = ?', 'pizza')).toBeUndefined(),
  )
  await till.clock.advance(2 * HOUR)
  expect(codesOf(shop, order('o1', [{ unit_price: 11 }]))).toEqual([])
  cloud.reply = reply
  await publish(LIST)
  // The list asked for afterwards still says 10, so a new line at 11 is stopped. The first bill
  // keeps the judgement it got while 11 was right.
  expect(codesOf(shop, order('o2', [{ unit_price: 11 }]))).toEqual(['price_mismatch'])
  expect(codesOf(shop, 'o1')).toEqual([])
})

test('a table that ordered before the till was updated pays what it ordered, whatever the owner does then', async () => {
  const shop = await openShop()
  for (const [way, line] of Object.entries(WAYS)) shop.order(way, [{ ...line }])
  shop.order('cheat', [{ unit_price: 1 }])
  // As 1.2.1 has left them.
  shop.run(
    "UPDATE order_items SET ordered_as = json_set(json_remove(ordered_as, '$.honest'), '$.at', ?)",
    shop.till.clock.now(),
  )
  // Has to run while catalogue and list are still those the table ordered from: it gives the
  // honest lines their mark back and leaves the one at 1 without. After the edit there would be
  // nothing left to compare them with.
  keepOpenPrices(shop.till)
  await EDITS['all gone']!(shop)
  await shop.till.clock.advance(3 * HOUR)
  const stopped = [...Object.keys(WAYS), 'cheat'].filter((way) => codesOf(shop, way).length)
  expect(stopped).toEqual(['cheat'])
})

test('prices stay honest at a till that has yet to get the key of its shop, and when it has', async () => {
  // The shop reads the key through a function, so setting this variable later is enough to give
  // the till its key.
  let key: Buffer | null = null
  const { order, publish, pay } = openPricedShop(() => key)
  await publish(priceOf(1000))
  for (const id of ['o1', 'o2']) order(id)
  // Two newer lists push the one at 10 aside, so both bills depend on what was noted when they
  // were rung up without a key.
  for (const cents of [1100, 1200]) await publish(priceOf(cents))
  const first = await pay('o1', 10)
  key = SHOP_KEY
  // The first bill is paid without the key and the second with it. Consecutive paper numbers show
  // that both became receipts.
  expect([first, await pay('o2', 10)]).toMatchObject([{ paper_number: 1 }, { paper_number: 2 }])
})

test('what one till of the shop has judged, the other one takes payment for', async () => {
  const clock = handClock()
  const tills = [await shopTill({ clock }), await shopTill({ clock, name: 'Terrace' })]
  const [bar, terrace] = tills.map(({ till }) => till)
  const publish = tills.map(({ till, cloud }) => {
    const publishAt = signsPrices(cloud)
    return (cents: number) => publishAt(till, priceOf(cents))
  })
  for (const { till, lan } of tills) {
    onTestFinished(() => lan.stopServer())
    till.db.write((tx) => {
      tx.prepare("INSERT INTO products (id, name, price) VALUES ('pizza', 'Pizza', 10)").run()
      tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
      tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t5', 'room', '5')").run()
    })
  }
  // Both tills get both lists, yet the terrace never judged this line itself. It has to accept
  // what the bar found, which reaches it with the table.
  for (const at of publish) await at(1000)
  const { id: order_id } = createOrder(bar!, { table_id: 't5' })
  await addOrderItem(bar!, { order_id, product_id: 'pizza', product_name: 'Pizza', unit_price: 10 })
  for (const at of publish) await at(1100)
  await clock.advance(3 * HOUR)
  // The tills meet only after the price has gone up and three hours have passed, so the terrace
  // cannot have seen the order while 10 was the current price.
  meet(tills)
  for (const { till, lan } of tills) startLanPeer(till, lan)
  await clock.advance(5000)
  expect(await takeOverTable(terrace!, 't5')).toBe(order_id)
  const sale = { order_id, total: 10, payments: [{ media: 'cash' as const, amount: 10 }] }
  expect(await createReceipt(terrace!, sale)).toMatchObject({ paper_number: 1 })
})

/** What somebody tries who can write into the database, or change the page. */
const CHEATS: Record<string, (shop: Shop) => unknown> = {
  'a price changed in the page': ({ orders }) => orders['db:order-items:update']('o1-1', { unit_price: 1 }),
  'an article rung up at a price of one’s own': ({ order }) => order('o2', [{ unit_price: 1 }]),
  'a price changed in the catalogue': ({ run, order }) => {
    run('UPDATE products SET price = 1')
    order('o2', [{ unit_price: 1 }])
  },
  'a price changed in the database': ({ run }) => run('UPDATE order_items SET unit_price = 1'),
  'a made-up mark': ({ run }) =>
    run(
      "UPDATE order_items SET unit_price = 1, ordered_as = json_set(ordered_as, '$.honest', ?)",
      '0'.repeat(32),
    ),
  'the mark of something cheaper': ({ run, order }) => {
    order('cheap', [{ product_id: 'new', unit_price: 5 }])
    // Gives the pizza the mark of a soup at 5. The mark has to hold for the article as well as the
    // price, or any cheap line could lend its own.
    run(
      "UPDATE order_items SET unit_price = 5, ordered_as = (SELECT ordered_as FROM order_items WHERE id = 'cheap-1')",
    )
  },
  'a menu that passes for edited': ({ run, order }) => {
    // Makes the menu look as if the till had changed it since the last exchange, which for the
    // honest menu at 12 is a reason to let it pass.
    run("UPDATE settings SET value = '{}' WHERE key = 'sync.combos_cloud'")
    order('o2', [{ product_id: null, combo_id: 'lunch', unit_price: 1 }])
  },
  'a forged list': ({ run, order }) => {
    // Turns the 1000 of the pizza into 100, so the line at 1 agrees with the stored list, but the
    // signature no longer agrees with the text.
    run("UPDATE integrity_catalog SET payload = replace(payload, '1000', '100')")
    order('o2', [{ unit_price: 1 }])
  },
}

test.each(Object.keys(CHEATS))('a mark helps nobody who sells at a price of his own: %s', async (name) => {
  const shop = await openShop()
  shop.order('o1')
  await CHEATS[name]!(shop)
  // Some tricks ring up a second bill, the others spoil the first one; where there is an o2, that
  // is the one to judge.
  const id = shop.row("SELECT 1 FROM orders WHERE id = 'o2'") ? 'o2' : 'o1'
  expect(codesOf(shop, id)).toHaveLength(1)
  expect(await shop.pay(id, 1)).toMatchObject({ reason: 'integrity_blocked' })
})

test('returned cups that were paid out for the most part are still sold at their price', async () => {
  const shop = await openShop()
  const { order, orders, pay, run, rows, publish } = shop
  run("INSERT INTO products (id, name, price, vat_rate) VALUES ('cup', 'Cup', -0.5, 0)")
  await publish({ p: { ...LIST.p, cup: [-50, -50, -50, 0, 1] } })
  // 10 for the pizza less 30 cups at 0.50 makes -5, so the shop owes the guest 5.
  order('o1', [{}, { product_id: 'cup', product_name: 'Cup', qty: 30, unit_price: -0.5, vat_rate: 0 }])
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ ok: true, cash: 5 })
  // Ten cups are worth the 5 that was paid out and leave the bill. The other twenty cancel the
  // pizza's 10, so it is settled at 0 without any payment.
  expect(rows('SELECT qty, unit_price FROM order_items')).toEqual([
    { qty: 1, unit_price: 10 },
    { qty: 20, unit_price: -0.5 },
  ])
  expect(codesOf(shop, 'o1')).toEqual([])
  expect(await pay('o1', 0, { payments: [] })).toMatchObject({ receipt_number: 1 })
})
