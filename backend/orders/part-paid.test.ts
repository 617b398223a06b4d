/*
 * Plays scenes at a shop counter and checks what a bill still owes once part of it has been paid,
 * refunded, voided, discounted or moved to another table. In most scenes `open` sets up a shop,
 * `order` puts lines on a bill, `pay` turns part of them into a receipt, something then changes,
 * and `due` or a handler's answer shows what the rest is worth. The steps of a scene share one
 * till with its database and clock, so their order decides the outcome. A line that names no price
 * costs 10.00, and lines are addressed by order and position, such as `o1-2`.
 */
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { NOTHING_SETTLED, openLines, settledFrom } from '@zoltpos/pos-core/settled'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import { expect, test, vi } from 'vitest'
import { customerChannels } from '../customers/channels'
import { openCounter, written } from '../receipts/testing'
import { settleEarlierReceipts } from '../start/earlier-receipts'
import { openPrinters } from './testing'

/**
 * Promotions made by `promote` last this long in milliseconds, so moving the clock by twice as
 * much is sure to land after their end.
 */
const HOUR = 3_600_000

/**
 * The helpers below close over the one shop that this call creates, so a test must take `due`,
 * `promote` and `pay` from the same call. `doors` is handed on to `openCounter`, which is how one
 * scene plugs in its own printer.
 */
function open(doors: Parameters<typeof openCounter>[0] = {}) {
  const shop = openCounter(doors)
  const { till, run, orders, receipts, order, pay } = shop
  const { clock } = till
  // The clock is read at the moment of asking. After `clock.advance` the same bill can therefore
  // cost something else, because a promotion has ended meanwhile, though nobody touched the order.
  const due = (id = 'o1') => stillDue(till.db, id, clock.now())
  /** A promotion for an hour, from now on. */
  const promote = (fields: Record<string, string | number>) => {
    const iso = (ms: number) => new Date(ms).toISOString()
    // Without `fields` this is half price on everything. What a test passes replaces single
    // columns: `{ value: 10 }` makes it ten percent, and `{ type: 'fixed_euro', value: 9.98 }` an
    // amount.
    const columns = { id: 'p', name: 'Happy hour', type: 'percent', value: 50, applies_to: 'all', ...fields }
    // Both ends come from the till's clock and not from the machine's, since the till's is the one
    // that the tests move. The window is spread last, so `fields` can't shift it.
    const window = { starts_at: iso(clock.now()), ends_at: iso(clock.now() + HOUR) }
    const all = { ...columns, ...window }
    // An array inside a template string is joined with commas, which gives the list of columns and
    // as many question marks. Keys and values come from the same object in the same order, so each
    // value meets its own column.
    run(
      `INSERT INTO promotions (${Object.keys(all)}) VALUES (${Object.keys(all).map(() => '?')})`,
      ...Object.values(all),
    )
  }
  // Asks for `qty` pieces of one line at `price` each. The amount to pay isn't worked out here:
  // the caller passes it to `pay` and has to keep the two in step, so two pieces at 10 go with a
  // payment of 20. Name and VAT rate are fixed, whatever the line really holds.
  const part = (line: string, qty: number, price: number): Partial<SaleRequest> => ({
    split_mode: 'items',
    split_lines: [{ order_item_id: line, product_name: 'Beer', qty, unit_price: price, vat_rate: 21 }],
  })
  // Takes the texts in the `left` fields of the printed receipt and joins them into one string,
  // empty when there are none. That is enough to see whether a receipt still lists the same things
  // as before, or mentions a certain dish.
  const basket = async (id: string) =>
    JSON.stringify(await receipts['db:receipts:paper'](id))
      .match(/"left":"[^"]*"/g)
      ?.join() ?? ''
  // `number` is the receipt that the goods were paid on. Refunds take a number from the same
  // series, and so do receipts of other orders: after a payment (1) and its refund (2), the next
  // payment is receipt 3.
  const refund = (items: [string, number][], number = 1) =>
    receipts['db:receipts:refund']({
      number,
      method: 'cash',
      items: items.map(([order_item_id, qty]) => ({ order_item_id, qty })),
    })
  /** Receipts as 1.1 wrote them: what they sold had been ordered by then, whatever the machine's own clock says. */
  const forgetSettled = () => {
    // This touches every line in the database, so a line that should count as ordered after the
    // receipt has to be inserted after this call.
    run('UPDATE order_items SET created_at = (SELECT MIN(created_at) FROM receipts)')
    // What has been settled is kept on the receipt and on the order. Both have to go, or
    // `settleEarlierReceipts` would find one of them already filled in.
    run('UPDATE receipts SET settled = NULL')
    run('UPDATE orders SET settled = NULL')
  }
  return { ...shop, clock, refund, due, promote, part, basket, forgetSettled, orders, order, pay }
}

// With the clock an hour back, the beer gets an earlier time than the receipt for the pizza. Going
// by time alone, it would seem to be sold on receipt 1. So the printed text of that receipt must
// stay the same, and each lookup must offer just its own line for a refund.
test('what was paid in advance stays what that receipt sold, whatever is ordered later', async () => {
  const { order, pay, add, receipts, basket, clock } = open()
  order('o1', [{}], { type: 'takeaway', pickup_time: '20:00' })
  const pizza = written(await pay('o1', 10))
  const before = await basket(pizza.id)
  // Somebody puts the clock back meanwhile.
  clock.putBack(HOUR)
  const beer = await add({
    order_id: 'o1',
    product_id: 'beer',
    product_name: 'Beer',
    unit_price: 4,
    vat_rate: 21,
  })
  const rest = written(await pay('o1', 4))
  expect(await basket(pizza.id)).toBe(before)
  expect(await basket(rest.id)).not.toContain('Pizza')
  const look = (number: number) => receipts['db:receipts:refund-lookup']({ number })
  expect([look(1), look(2)]).toMatchObject([
    { items: [{ id: 'o1-1', qty: 1 }] },
    { items: [{ id: beer.id, qty: 1 }] },
  ])
  expect(
    await receipts['db:receipts:refund-preview']({ number: 1, items: [{ order_item_id: 'o1-1', qty: 1 }] }),
  ).toMatchObject({ total: 10 })
})

// The numbers are what the first guest pays and what is then left. Two beers at 10.00 under half
// price: if the promotion ran only for the first guest, he pays 5 and the other 10; if it began
// after him, it is 10 and then 5.
test.each<[string, 'before' | 'after', number, number]>([
  ['one that ended since keeps what it took off', 'before', 5, 10],
  ['one that began since leaves out what was paid', 'after', 10, 5],
])('two beers of 10.00, one guest pays: %s', async (_, when, first, rest) => {
  const { order, pay, part, promote, due, clock, row } = open()
  order('o1', [{ qty: 2 }])
  if (when === 'before') promote({})
  written(await pay('o1', first, part('o1-1', 1, first)))
  // It has to start after the first payment here, while in the other case the clock must pass its
  // end before `due` is asked.
  if (when === 'after') promote({})
  else await clock.advance(2 * HOUR)
  expect(due()).toBe(rest)
  written(await pay('o1', rest, part('o1-1', 1, rest)))
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})

// Two dishes of 10.00, one paid at 5. The other follows the promotion as it stands now: 20 percent
// off gives 8, no match or no promotion gives 10. Moving the product to another category changes
// nothing, so 5 stays: what counts is the category that the dish was ordered under.
test.each<[string, string, number]>([
  ['is worth less now', 'UPDATE promotions SET value = 20', 8],
  ['is for others now', "UPDATE promotions SET applies_id = 'drinks'", 10],
  ['is for a category that the dish has left', "UPDATE products SET category_id = 'drinks'", 5],
  ['is gone', 'DELETE FROM promotions', 10],
])('one guest has paid his dish at half price, and the promotion %s', async (_, edit, rest) => {
  const { order, pay, part, promote, due, run } = open()
  promote({ applies_to: 'category', applies_id: 'food' })
  order('o1', [{}, {}])
  written(await pay('o1', 5, part('o1-1', 1, 5)))
  run(edit)
  expect(due()).toBe(rest)
})

// The pizza is halved to 5 and the menu stays at 12, though its own category is `food` as well.
// The sorbet has no product id, so its category can come only from the `ordered_as` text; it is
// halved to 5, too.
test('a promotion for a category is for its articles, also one that this till hasn’t heard of, and not for its menus', () => {
  const { order, promote, due, run } = open()
  promote({ applies_to: 'category', applies_id: 'food' })
  run("UPDATE combos SET category_id = 'food'")
  const sorbet = { product_id: null, ordered_as: '{"id":"sorbet","code":"sorbet","category":"food"}' }
  order('o1', [{}, { product_id: null, combo_id: 'lunch', unit_price: 12 }, sorbet])
  expect(due()).toBe(5 + 12 + 5)
})

// Three beers with one free cost 20, and 10 of that is paid, so 10 is left. The paid beer must go
// on counting towards the three: the two unpaid ones alone would not earn a free one, and 20 would
// be due.
test('two and one free, also when the third beer comes after somebody has paid', async () => {
  const { order, pay, part, promote, due, run } = open()
  promote({ type: 'x_plus_x_free', buy_qty: 2, free_qty: 1 })
  order('o1', [{ qty: 2 }])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  run("UPDATE order_items SET qty = 3 WHERE id = 'o1-1'")
  expect(due()).toBe(10)
})

// Three beers cost 10, 5 and 5 here. If the promotion were laid over the whole bill, it would come
// to 15, all of it paid by the first two guests, and the third would drink for nothing.
test('a happy hour begins after the first of three, and counts for nothing that was paid before it', async () => {
  const { order, pay, part, promote, due } = open()
  order('o1', [{ qty: 3 }])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  promote({})
  written(await pay('o1', 5, part('o1-1', 1, 5)))
  expect(due()).toBe(5)
})

// The promotion asks for a customer, so the first beer costs its full 10. Once the customer is on
// the order, the second costs 5. Pricing both again would make the bill 10, and nothing would seem
// due.
test('a customer who joins after a part was paid lowers the rest alone', async () => {
  const { order, pay, part, promote, due, run } = open()
  promote({ requires_loyalty: 1 })
  order('o1', [{ qty: 2 }])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  run("UPDATE orders SET customer_id = 'cem'")
  expect(due()).toBe(5)
})

test('what a guest was asked for holds until the payment is over', async () => {
  const { order, pay, promote, clock, row } = open()
  order('o1', [{ qty: 5 }])
  // One millisecond before the promotion starts, so the five dishes are priced at 50. At the time
  // of paying they would cost 25, yet the 50 is accepted because `priced_at` goes along with the
  // payment.
  const priced_at = clock.now() - 1
  promote({})
  written(await pay('o1', 50, { priced_at }))
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})

// The columns are what was paid, which quantities stay open, what they cost, and how the payment
// was split. At half price the dishes of 10 and 30 cost 20. After the happy hour the open part is
// at full price, plus two beers for 8: 30 + 8 = 38 after chosen dishes, 5 + 15 + 8 = 28 after an
// equal share, and 8 when both were paid.
test.each<[string, number, string, number, Partial<SaleRequest>]>([
  [
    'chosen dishes',
    5,
    '1 o1-2, 2 o1-3',
    38,
    { split_mode: 'items', split_lines: [{ order_item_id: 'o1-1', qty: 1, unit_price: 5 }] },
  ],
  ['an equal share', 10, '0.5 o1-1, 0.5 o1-2, 2 o1-3', 28, { split_mode: 'equal', split_people: 2 }],
  ['the whole bill in advance', 20, '2 o1-3', 8, {}],
])('1.1 took %s in a happy hour: the next guest pays the rest', async (_, total, left, rest, how) => {
  const { till, order, pay, promote, due, clock, run, basket, forgetSettled, orders } = open()
  promote({})
  order('o1', [{}, { unit_price: 30 }], { type: 'takeaway', pickup_time: '20:00' })
  const first = written(await pay('o1', total, how))
  const before = await basket(first.id)
  // Has to come before the beer is inserted below, or the beer would be dated back to the receipt
  // and count as something that it sold.
  forgetSettled()
  // As a rule, it didn't note what a receipt sold either.
  run("UPDATE receipt_pricing SET pricing = json_remove(pricing, '$.lines')")
  // The promotion must be over before the old receipts are settled. That shows that what they sold
  // is worked out with the prices of their own time: at today's prices, 10 would be a quarter of
  // the 40 and not half.
  await clock.advance(2 * HOUR)
  // Goes straight into the table with the till's present time, two hours after the receipt, which
  // marks the beer as ordered later.
  run(
    `INSERT INTO order_items (id, order_id, product_name, qty, unit_price, vat_rate, created_at)
       VALUES ('o1-3', 'o1', 'Beer', 2, 4, 21, ?)`,
    new Date(clock.now()).toISOString(),
  )
  settleEarlierReceipts(till)
  const { items, settled } = await orders['db:orders:get']('o1')
  // `settled` is null on an order without any record; the text 'null' then parses to null, and the
  // fallback leaves the lines open in full.
  const goods = openLines(items, settledFrom(JSON.parse(settled ?? 'null')) ?? NOTHING_SETTLED)
  // Quantities can be fractions: a half share of two dishes leaves `0.5` of each, not one dish out
  // of two.
  expect([goods.map(({ id, qty }) => `${qty} ${id}`).join(', '), due()]).toEqual([left, rest])
  expect(await basket(first.id)).toBe(before)
  written(await pay('o1', rest))
  expect(due()).toBe(0)
})

// The clock stands still in this one, so the promotion is also valid for the second half. The
// quantities that stay open are broken ones, and two and one free must still come out at exactly
// half of the first sum.
test('half a bill that 1.1 took in a happy hour leaves the other half, also while that still lasts', async () => {
  const { till, order, pay, promote, due, forgetSettled } = open()
  promote({ type: 'x_plus_x_free', buy_qty: 2, free_qty: 1 })
  order('o1', [{ qty: 3 }, { unit_price: 4 }])
  const all = due()
  written(await pay('o1', all / 2, { split_mode: 'equal', split_people: 2 }))
  forgetSettled()
  settleEarlierReceipts(till)
  expect(due()).toBe(all / 2)
})

// The bill is 30 and 5, and both guests were shown their amounts before the first dish was taken
// off. The half share of 15 + 2.50 and the whole dish of 30 are both refused, since they contain
// the dish that is gone. The same share with just the second line is accepted and leaves the other
// 2.50.
test('a share is paid only as long as the bill has it', async () => {
  const { order, pay, part, orders, due } = open()
  order('o1', [{ unit_price: 30 }, { unit_price: 5 }])
  const share = {
    split_mode: 'equal',
    split_people: 2,
    split_paid_slices: 1,
    split_lines: [1, 2].map((line) => ({
      order_item_id: `o1-${line}`,
      qty: 1,
      unit_price: line === 1 ? 15 : 2.5,
    })),
  }
  const dish = part('o1-1', 1, 30)
  await orders['db:order-items:remove']('o1-1')
  expect(await pay('o1', 17.5, share)).toMatchObject({ reason: 'order_changed' })
  expect(await pay('o1', 30, dish)).toMatchObject({ reason: 'order_changed' })
  written(await pay('o1', 2.5, { ...share, split_lines: [share.split_lines[1]!] }))
  expect(due()).toBe(2.5)
})

// The two payments have ids of their own, so the second can't pass for a repeat of the first. Both
// are started before either has ended; the later one must be told `already_paid` instead of
// writing a second receipt.
test('two windows take the same money for one bill: one of them hears that it is paid', async () => {
  const { order, pay, rows } = open()
  order('o1', [{ qty: 3 }])
  const both = await Promise.all(['a', 'b'].map((payment_id) => pay('o1', 30, { payment_id })))
  expect([both[1], rows('SELECT id FROM receipts')]).toMatchObject([{ reason: 'already_paid' }, [{}]])
})

// The refunded beer is still on the table's bill, so both are due again, 20 in all. The order may
// then be deleted although receipts exist, because no money is left on it.
test('what went back to a guest is owed again while the others sit there', async () => {
  const { order, pay, part, refund, due, orders } = open()
  order('o1', [{ qty: 2 }])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  written(await refund([['o1-1', 1]]))
  expect([due(), await orders['db:orders:delete']('o1')]).toEqual([20, { ok: true }])
})

// Three pieces at 7.10, of which the first guest paid one third. Receipt 2 was for 14.20, two
// pieces' worth, so refunding "3" of it takes 2 off the line and leaves 1. Voiding must add those
// 2 again and not the 3 that were asked for, which would make 4.
test('a voided refund of a dish that guests share puts as much on the bill as it took off', async () => {
  const { order, pay, part, refund, receipts, row } = open()
  order('o1', [{ qty: 3, unit_price: 7.1 }], { type: 'takeaway', pickup_time: '20:00' })
  written(await pay('o1', 7.1, { ...part('o1-1', 1, 7.1), split_mode: 'equal', split_people: 3 }))
  written(await pay('o1', 14.2))
  const { id } = written(await refund([['o1-1', 3]], 2))
  expect(row('SELECT qty FROM order_items')).toEqual({ qty: 1 })
  expect(await receipts['db:receipts:void'](id)).toEqual({ ok: true })
  expect(row('SELECT qty FROM order_items')).toEqual({ qty: 3 })
})

// Voiding the first refund works, since the dish it freed is unpaid and can count as paid again.
// After the second refund somebody pays the whole 20. Voiding that one would count 10 more for a
// bill on which nothing is open, hence `nothing_due`.
test('a refund that others have paid for since stays as it is', async () => {
  const { order, pay, part, refund, receipts, row } = open()
  order('o1', [{}, {}])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  const { id } = written(await refund([['o1-1', 1]]))
  expect(await receipts['db:receipts:void'](id)).toEqual({ ok: true })
  const again = written(await refund([['o1-1', 1]]))
  written(await pay('o1', 20))
  expect(await receipts['db:receipts:void'](again.id)).toEqual({ ok: false, reason: 'nothing_due' })
  expect(row('SELECT paid_amount FROM orders')).toEqual({ paid_amount: 20 })
})

// The voided receipt was for the pizza, while the shirt was unpaid all along. It still lies on the
// bill with one piece taken from the stock, so the count must stay at 10 and not rise to 11.
test('what lies on a bill stays out of stock while its only receipt is voided', async () => {
  const { order, pay, part, receipts, row } = open()
  const shirt = { product_id: 'shirt', variant_id: 'shirt-l', variant_stock_taken: 1 }
  order('o1', [shirt, {}])
  const { id } = written(await pay('o1', 10, part('o1-2', 1, 10)))
  expect(await receipts['db:receipts:void'](id)).toEqual({ ok: true })
  expect(row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 10 })
})

// A patch of null stands for taking the line off. The line that was paid is locked in each of
// these cases; the other one, for 30, may change freely, and once the 20 have been refunded the
// first one may as well.
test.each<[string, object | null]>([
  ['taken off', null],
  ['fewer', { qty: 1 }],
  ['cheaper', { unit_price: 9 }],
  ['at a discount', { discount_type: 'percent', discount_value: 10 }],
])('dishes that a receipt has charged are not %s before it is refunded', async (_, patch) => {
  const { order, pay, part, refund, orders, due } = open()
  order('o1', [{ qty: 2 }, { unit_price: 30 }])
  written(await pay('o1', 20, part('o1-1', 2, 10)))
  const change = (id = 'o1-1') =>
    patch ? orders['db:order-items:update'](id, patch) : orders['db:order-items:remove'](id)
  expect(await change()).toEqual({ ok: false, reason: 'has_payments' })
  expect(due()).toBe(30)
  expect(await change('o1-2')).toEqual({ ok: true })
  written(await refund([['o1-1', 2]]))
  expect(await change()).toEqual({ ok: true })
})

test('what nobody has paid yet of a line can go', async () => {
  const { order, pay, orders, due } = open()
  order('o1', [{ qty: 4 }])
  const half = { split_mode: 'equal', split_people: 4, split_paid_slices: 2 }
  // A share is sent as one piece at the share's amount, here 20 for two slices out of four, and
  // not as two pieces at 10.
  const split_lines = [{ order_item_id: 'o1-1', qty: 1, unit_price: 20 }]
  written(await pay('o1', 20, { ...half, split_lines }))
  const change = (patch: object) => orders['db:order-items:update']('o1-1', patch)
  // Four at 8 make 32, which still covers the 20 that was paid. Four at 4.90 would make 19.60 and
  // is refused. Two at 10 are exactly 20: allowed, with nothing left to pay, after which no
  // further piece can go.
  expect(await change({ unit_price: 8 })).toEqual({ ok: true })
  // By small steps it would be lost as well.
  expect(await change({ unit_price: 4.9 })).toMatchObject({ reason: 'has_payments' })
  expect([await change({ unit_price: 10, qty: 2 }), due()]).toEqual([{ ok: true }, 0])
  expect(await change({ qty: 1 })).toMatchObject({ reason: 'has_payments' })
})

// The trout weighs 350 g at 0.04, so it costs 14; with the pizza that makes 24, or 12 for each
// guest. The quantity is in grams, so the refund names 350 for the half that the guest paid.
test('a guest gets his half of a trout back while it is made: the kitchen makes it for the other one', async () => {
  const { printer, papers } = openPrinters('kitchen')
  const { till, run, order, pay, refund, orders } = open({ printer })
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'g' WHERE id = 'pizza'")
  const trout = { product_name: 'Trout (350.000 g)', qty: 350, unit_price: 0.04 }
  order('o1', [trout, {}], { type: 'takeaway', pickup_time: '20:00' })
  await orders['db:orders:fire-all']('o1')
  for (const split_paid_slices of [1, 2])
    written(await pay('o1', 12, { split_mode: 'equal', split_people: 2, split_paid_slices }))
  written(await refund([['o1-1', 350]]))
  // Lets a second pass on the till's clock before the papers are counted, so that a late one would
  // show up. Exactly one may reach the kitchen, the first, with the trout still on it.
  await till.clock.advance(1000)
  const made = papers.filter(({ target }) => target === 'kitchen').map(({ text }) => text.slice(-2))
  expect(made).toEqual([['1 x Trout (350.000 g)', '1 x Pizza']])
})

// Two dishes less the fixed 10 cost 5 each. Without the second dish the discount would eat up the
// first, and the 5 already paid would be too much. So even the line that nobody paid for can't go.
test('money that would have to go back is refunded first, whichever line it is for', async () => {
  const { order, pay, part, orders } = open()
  order('o1', [{}, {}], { discount_type: 'fixed', discount_value: 10 })
  written(await pay('o1', 5, part('o1-1', 1, 5)))
  expect(await orders['db:order-items:remove']('o1-2')).toMatchObject({ reason: 'has_payments' })
})

// Ten percent off 4.25 is 3.825, and the receipt took 3.83; off 3.94 it is 3.546, and the receipt
// took 3.54. When the toast no longer costs anything, the bill is worked out again for the beer
// alone and may differ by a cent. That cent must neither block the change nor remain as a debt.
test.each([
  ['more than', 4.25, 5.05, 3.83],
  ['less than', 3.94, 4.11, 3.54],
])(
  'a receipt rounded its part to a cent %s the bill comes to without the other dish: nobody pays or refunds that',
  async (_, beer, toast, paid) => {
    // The toast can stop costing anything in three ways: taken off, priced at nothing, or fully
    // discounted. The order ends in each round, so every patch gets a shop of its own.
    for (const patch of [null, { unit_price: 0 }, { discount_type: 'percent', discount_value: 100 }]) {
      const { order, pay, part, promote, orders, due } = open()
      promote({ value: 10 })
      order('o1', [{ unit_price: beer }, { unit_price: toast }], { table_id: 't4' })
      written(await pay('o1', paid, part('o1-1', 1, paid)))
      const change = patch
        ? orders['db:order-items:update']('o1-2', patch)
        : orders['db:order-items:remove']('o1-2')
      expect([await change, due()]).toEqual([{ ok: true }, 0])
      // Nothing is left to pay of a toast on the house, but it is on no receipt yet.
      if (patch && 'discount_value' in patch) written(await pay('o1', 0, { payments: [] }))
      else expect(await orders['db:orders:update']('o1', { status: 'closed' })).toEqual({ ok: true })
    }
  },
)

test('a dish on the house is on a receipt, too, when the others have paid theirs', async () => {
  const { till, order, pay, part, orders, row } = open()
  order('o1', [{ unit_price: 20 }, { unit_price: 15, discount_type: 'percent', discount_value: 100 }])
  written(await pay('o1', 20, part('o1-1', 1, 20)))
  const close = await orders['db:orders:update']('o1', { status: 'closed' })
  // `still_due` with an amount of 0 means that a dish is on no receipt yet, not that money is
  // missing. A payment of 0 without any means of payment writes that receipt and closes the order.
  expect(close).toMatchObject({ reason: 'still_due', due: 0 })
  const { id } = written(await pay('o1', 0, { payments: [] }))
  expect(linesSold(till.db, id, 'o1')).toMatchObject([{ id: 'o1-2', qty: 1 }])
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})

// The counterpart of the one-cent case above: the beer comes to 3.825 and the receipt took 3.84.
// That is more than rounding can explain, so the other dish stays until the money has been
// refunded.
test('two cents too much on one receipt are refunded first', async () => {
  const { order, pay, part, promote, orders } = open()
  promote({ value: 10 })
  order('o1', [{ unit_price: 4.25 }, { unit_price: 5.05 }])
  written(await pay('o1', 3.84, part('o1-1', 1, 3.84)))
  expect(await orders['db:order-items:remove']('o1-2')).toMatchObject({ reason: 'has_payments' })
})

// Without the second dish the bill is 10 less 0.30 for the bottle, which is below the 10 that was
// paid. That must not count as a refund of the payment: the dish may go, and the 0.30 is handed
// out by `give-back` before the order is closed.
test('the money for a returned bottle is no refund of what somebody has paid', async () => {
  const { order, pay, part, orders } = open()
  order('o1', [
    {},
    {},
    { product_id: null, product_name: 'VIDANGE Cola', bottles: 'returned', unit_price: -0.3, vat_rate: 0 },
  ])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  expect(await orders['db:order-items:remove']('o1-2')).toEqual({ ok: true })
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 0.3 })
  expect(await orders['db:orders:update']('o1', { status: 'closed' })).toEqual({ ok: true })
})

// Half of the 10 is paid and the prepaid 5 covers the rest. So `give_up_rest` has nothing to give
// up, and the order can't simply be closed: the second half has been sold and needs a receipt,
// though of 0.
test('points pay for what somebody was about to give up: it is sold', async () => {
  const { order, pay, orders, run, row } = open()
  order('o1', [{}])
  written(await pay('o1', 5, { split_mode: 'equal', split_people: 2 }))
  run('UPDATE orders SET prepaid_total = 5')
  const close = () => orders['db:orders:update']('o1', { status: 'closed', give_up_rest: true })
  expect(await close()).toMatchObject({ reason: 'still_due', due: 0 })
  written(await pay('o1', 0, { payments: [] }))
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})

// The dish costs 2.50 at half price and the bottles are worth 4, so 1.50 goes to the customer. The
// second call has to find that this was paid out already and answer 0.
test('a happy hour leaves less to pay than the bottles are worth: the customer gets the rest, once', async () => {
  const { order, pay, orders, promote } = open()
  promote({})
  const bottles = {
    product_id: null,
    product_name: 'VIDANGE Cola',
    bottles: 'returned',
    unit_price: -4,
    vat_rate: 0,
  }
  order('o1', [{ unit_price: 5 }, bottles])
  const back = () => orders['db:orders:give-back']('o1', { promo_total: 2.5 })
  expect([await back(), await back()]).toMatchObject([{ cash: 1.5 }, { cash: 0 }])
  written(await pay('o1', 0, { payments: [], promo_total: 2.5 }))
})

test.each<[string, number, number, number, Partial<SaleRequest>]>([
  [
    'his own',
    9.4,
    5,
    0.3,
    {
      split_mode: 'items',
      split_lines: ['o1-1', 'o1-4'].map((order_item_id, at) => ({
        order_item_id,
        qty: 1 + at,
        unit_price: [10, -0.3][at]!,
      })),
    },
  ],
  ['half of all', 7.05, 7.5, 0.45, { split_mode: 'equal', split_people: 2 }],
])(
  'a guest paid with %s bottles: what is left of them is paid out once',
  async (_, total, rest, cash, part) => {
    const { order, pay, orders } = open()
    const bottles = {
      product_id: null,
      product_name: 'VIDANGE Cola',
      bottles: 'returned',
      unit_price: -0.3,
      vat_rate: 0,
    }
    order('o1', [{}, { unit_price: 5 }, bottles, { ...bottles, qty: 2 }])
    // The discount below equals what is left of the dishes, 5 or 7.50. With that gone, only the
    // bottles remain, and they become cash to pay out.
    written(await pay('o1', total, part))
    // Nothing is left of the other dish, either.
    await orders['db:orders:update']('o1', { discount_type: 'fixed', discount_value: rest })
    expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash })
    expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 0 })
  },
)

// Twenty percent off 20 makes 16: 10 is paid already, so the second guest pays 6. Thirty percent
// would bring the bill to 14, less than the 16 that the receipts hold, and a coupon of 1 would do
// the same. Both are refused, and the order must keep its earlier discount.
test('a discount lowers what is left to pay: of money that receipts have, nobody would hand it out', async () => {
  const { order, pay, part, orders, due } = open()
  order('o1', [{}, {}], { type: 'takeaway', pickup_time: '20:00' })
  const discount = (value: number) =>
    orders['db:orders:update']('o1', { discount_type: 'percent', discount_value: value })
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  expect(await discount(20)).toEqual({ ok: true })
  written(await pay('o1', due()))
  expect(await discount(30)).toEqual({ ok: false, reason: 'has_payments', amount: 16 })
  expect(await orders['db:orders:set-coupon']('o1', { code: 'SUMMER', euros: 1 })).toMatchObject({
    ok: false,
  })
  expect(orders['db:orders:get']('o1')).toMatchObject({ total: 16, discount_value: 20, prepaid_total: 0 })
})

// Whichever way the guests move, the bill with a payment on it is the one that survives, and it
// ends up at the table they go to. The 20 at the end is the unpaid beer of the first order plus
// the dish of the other.
test.each([
  ['t4', 't5'],
  ['t5', 't4'],
])('guests who have paid a part share a table with others: from %s to %s', async (from, to) => {
  const { order, pay, part, till, orders } = open()
  order('o1', [{ qty: 2 }], { table_id: 't4' })
  order('o2', [{}], { table_id: 't5' })
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  expect(await transferTable(till, from, to)).toMatchObject({ mode: 'merged', targetOrderId: 'o1' })
  expect(orders['db:orders:open-for-table'](to)).toMatchObject({ id: 'o1' })
  expect(orders['db:orders:open-for-table'](from)).toBeNull()
  written(await pay('o1', 20))
})

// `o2` pays first, so the receipt of `o1` is number 2, and that is the one to refund. As long as
// both bills hold money, neither can be merged into the other; after the refund, the one that
// moves holds none.
test('whoever has his money back keeps nobody from joining another table', async () => {
  const { order, pay, part, refund, till } = open()
  order('o1', [{ qty: 2 }], { table_id: 't4' })
  order('o2', [{ qty: 2 }], { table_id: 't5' })
  written(await pay('o2', 10, part('o2-1', 1, 10)))
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  const join = () => transferTable(till, 't4', 't5')
  expect(await join()).toMatchObject({ reason: 'source_has_payments' })
  written(await refund([['o1-1', 1]], 2))
  expect(await join()).toMatchObject({ ok: true, mode: 'merged' })
})

// Half of the 25 less half of the 20 was paid, 2.50 in all. Refunding the dish gives back 12.50,
// more than the guest paid, since his half of the empties stays settled. Due is then the whole
// dish less the other half of the empties, 25 - 10 = 15, and 2.50 - 12.50 + 15 leaves 5 paid.
test('a dish that went back to whoever had brought bottles, too, is owed whole', async () => {
  const { order, pay, refund, due, row } = open()
  const empties = { product_name: 'Empties', unit_price: -20, vat_rate: 0, bottles: 'returned' }
  order('o1', [{ unit_price: 25 }, { ...empties, product_id: null }])
  const share = { split_mode: 'equal', split_people: 2, split_paid_slices: 1 }
  const halves = [
    { order_item_id: 'o1-1', qty: 1, unit_price: 12.5 },
    { order_item_id: 'o1-2', qty: 1, unit_price: -10 },
  ]
  written(await pay('o1', 2.5, { ...share, split_lines: halves }))
  expect(written(await refund([['o1-1', 1]])).total).toBe(-12.5)
  expect(due()).toBe(15)
  written(await pay('o1', 15))
  expect(row('SELECT status, paid_amount FROM orders')).toEqual({ status: 'closed', paid_amount: 5 })
})

// The refund has to reset the count of paid shares along with the money. With one share still
// counted as paid, the next receipt would not hold both pieces.
test('a share that went back is paid by its guest again, not by the last one', async () => {
  const { order, pay, refund, orders, receipts } = open()
  order('o1', [{ qty: 2 }])
  const share = { split_mode: 'equal', split_people: 2, split_paid_slices: 1 }
  written(await pay('o1', 10, { ...share, split_lines: [{ order_item_id: 'o1-1', qty: 1, unit_price: 10 }] }))
  written(await refund([['o1-1', 2]]))
  expect(orders['db:orders:split-state']('o1')).toMatchObject({ paid_amount: 0, split_paid_slices: 0 })
  written(await pay('o1', 20))
  expect(receipts['db:receipts:refund-lookup']({ number: 3 })).toMatchObject({ items: [{ qty: 2 }] })
})

test('a guest has paid his share until all of it went back, whatever goes back to others', async () => {
  const { order, pay, add, refund, row } = open()
  order('o1', [{}], { type: 'takeaway', pickup_time: '20:00' })
  written(await pay('o1', 10))
  const { id: wine } = await add({
    order_id: 'o1',
    product_name: 'Wine',
    unit_price: 10,
    qty: 2,
    vat_rate: 21,
  })
  const share = { split_mode: 'equal', split_people: 2, split_paid_slices: 1 }
  written(await pay('o1', 10, { ...share, split_lines: [{ order_item_id: wine, qty: 1, unit_price: 10 }] }))
  // Refunds one piece from the given receipt and reads the count of paid shares after it.
  const sharesAfter = async (line: string, number: number) => {
    written(await refund([[line, 1]], number))
    return row('SELECT split_paid_slices FROM orders')?.split_paid_slices
  }
  // The awaits in this array run one after another. The pizza is from another receipt and doesn't
  // touch the share. The first wine returns only part of what the share paid for, so it still
  // counts; after the second, nothing of it is left.
  expect([await sharesAfter('o1-1', 1), await sharesAfter(wine, 2), await sharesAfter(wine, 2)]).toEqual([
    1, 1, 0,
  ])
})

// Soup at 7 that was refunded from a fully paid takeaway comes off the order instead of being owed
// again. If a credit note paid the bill, its line has to shrink along with it, from -34 to -27, or
// the order would stand at 7 below zero.
test.each([false, true])(
  'what was refunded of a bill that is paid and still to be fetched is neither made nor asked for again: by a note %s',
  async (byNote) => {
    const { till, order, pay, refund, due, orders, row, rows } = open()
    const soups = { product_name: 'Soup', unit_price: 7, qty: 2, status: 'sent' }
    const credit = {
      product_id: null,
      product_name: 'CREDIT VOUCHER 000001',
      credit_note: '000001',
      unit_price: -34,
      vat_rate: 0,
    }
    order('o1', [{ unit_price: 20 }, soups, ...(byNote ? [credit] : [])], {
      type: 'takeaway',
      pickup_time: '20:00',
    })
    if (byNote) {
      // The hold is for the same 34 as the credit line, and it is placed on the order before the
      // payment of 0 that relies on it.
      const hold = { hold_id: 'hold-0001', code: '29000001', amount: 34 }
      await customerChannels(till)['gift_cards:order-hold-add']('o1', hold)
    }
    written(await pay('o1', byNote ? 0 : 34, byNote ? { payments: [] } : {}))
    expect(await orders['db:order-items:remove']('o1-2')).toMatchObject({ reason: 'has_payments' })
    written(await refund([['o1-2', 1]]))
    expect([due(), rows('SELECT product_name AS name, qty, unit_price AS price FROM order_items')]).toEqual([
      0,
      [
        { name: 'Pizza', qty: 1, price: 20 },
        { name: 'Soup', qty: 1, price: 7 },
        ...(byNote ? [{ name: 'CREDIT VOUCHER 000001', qty: 1, price: -27 }] : []),
      ],
    ])
    written(await refund([['o1-2', 1]]))
    expect(await orders['db:orders:update']('o1', { status: 'ready' })).toEqual({ ok: true })
    expect(await orders['db:orders:update']('o1', { status: 'closed' })).toEqual({ ok: true })
    expect(row("SELECT qty FROM inventory WHERE product_id = 'pizza'")).toEqual({ qty: 49 })
  },
)

// The first 17 is paid and a beer for 4 is added later. Refunded dishes come off the bill, so only
// the beer is due, and voiding the refund doesn't change that either. Of 17 + 4 = 21, the receipts
// keep 14 when the soup went back and 4 when both dishes did.
test.each([
  ['the soup comes back', [['o1-2', 1]], 4],
  [
    'everything that was paid comes back',
    [
      ['o1-1', 1],
      ['o1-2', 1],
    ],
    4,
  ],
] as [string, [string, number][], number][])(
  'what was added to a bill that is paid and still to be fetched is all that is due there: %s',
  async (_, items, expected) => {
    const { order, pay, add, refund, due, receipts, row } = open()
    order('o1', [{}, { product_name: 'Soup', unit_price: 7 }], {
      ...{ type: 'takeaway', pickup_time: '20:00', customer_id: 'cem' },
    })
    written(await pay('o1', 17))
    await add({ order_id: 'o1', product_name: 'Beer', unit_price: 4, vat_rate: 21 })
    const { id } = written(await refund(items))
    expect(due()).toBe(expected)
    expect(receipts['db:receipts:void'](id)).toEqual({ ok: true })
    expect(due()).toBe(4)
    written(await refund(items))
    written(await pay('o1', expected))
    expect([due(), row('SELECT SUM(total) AS kept FROM receipts WHERE voided = 0')]).toEqual([
      0,
      { kept: 21 - items.reduce((sum, [line]) => sum + (line === 'o1-1' ? 10 : 7), 0) },
    ])
  },
)

// The two dishes of the category cost 10 together and the wine 10, so 20 was paid for goods of 30.
// The refund spreads this over the whole receipt: two thirds of 10, or 6.67, for a dish as well as
// for the wine. What stays on the bill must not be priced anew, so nothing becomes due.
test('whoever fetches a dish of a paid bill isn’t asked for what a promotion took off the refunded one', async () => {
  const { order, pay, refund, due, promote } = open()
  promote({ applies_to: 'category', applies_id: 'food' })
  const wine = { product_id: null, product_name: 'Wine' }
  order('o1', [{ qty: 2 }, wine], { type: 'takeaway', pickup_time: '20:00' })
  written(await pay('o1', 20))
  for (const [line, worth] of [
    ['o1-1', -6.67],
    ['o1-2', -6.67],
  ] as const)
    expect([written(await refund([[line, 1]])).total, due()]).toEqual([worth, 0])
})

// After two refunds of one soup each, its line is gone altogether. Voiding them, the later one
// first, has to bring the line back under its old id with both pieces, and the stock and the
// amount due with it.
test('a refund of a paid bill that was a mistake puts its dishes on it again', async () => {
  const { order, pay, refund, due, receipts, row, rows } = open()
  order('o1', [{ unit_price: 20 }, { product_name: 'Soup', unit_price: 7, qty: 2 }], {
    type: 'takeaway',
    pickup_time: '20:00',
  })
  written(await pay('o1', 34))
  const stock = () => row("SELECT qty FROM inventory WHERE product_id = 'pizza'")?.qty
  const lines = () => rows('SELECT id, qty FROM order_items ORDER BY id')
  const before = [lines(), stock(), due()]
  const [one, other] = [written(await refund([['o1-2', 1]])), written(await refund([['o1-2', 1]]))]
  expect([lines(), stock()]).toEqual([[{ id: 'o1-1', qty: 1 }], 49])
  for (const { id } of [other, one]) expect(receipts['db:receipts:void'](id)).toEqual({ ok: true })
  expect([lines(), stock(), due()]).toEqual(before)
  // When nothing is left, there is nothing to put them on.
  const all = written(
    await refund([
      ['o1-1', 1],
      ['o1-2', 2],
    ]),
  )
  // The order is cancelled some time after the refund has answered, so its status is polled. Only
  // then can the void be expected to fail with `order_ended`.
  await vi.waitFor(() => expect(row('SELECT status FROM orders')).toEqual({ status: 'cancelled' }))
  expect(receipts['db:receipts:void'](all.id)).toEqual({ ok: false, reason: 'order_ended' })
})

// In the first round the empties were on the receipt, 20 - 6 = 14, so nothing is open once the
// crate goes back. In the second they were added after the payment of 20, and the 6 is still owed
// to the customer, which keeps the order open.
test('a takeaway of which only returned bottles are left is over, unless they are still to be paid out', async () => {
  const empties = {
    product_id: null,
    product_name: 'Empties',
    unit_price: -6,
    vat_rate: 0,
    bottles: 'returned',
  }
  for (const arePaid of [true, false]) {
    const { order, pay, add, refund, row } = open()
    const crate = { product_name: 'Crate', unit_price: 20 }
    order('o1', [crate, ...(arePaid ? [empties] : [])], { type: 'takeaway', pickup_time: '20:00' })
    written(await pay('o1', arePaid ? 14 : 20))
    if (!arePaid) await add({ order_id: 'o1', ...empties })
    written(await refund([['o1-1', 1]]))
    const status = arePaid ? 'cancelled' : 'open'
    await vi.waitFor(() => expect(row('SELECT status FROM orders')).toEqual({ status }))
  }
})

// Three at 10 less 10 cost 20, and a piece then costs 6.67, which makes 20.01 for three. That cent
// must not cost a fraction of a piece: after the refund, three whole ones are open again and
// appear on receipt 3 beside the other dish.
test('three for twenty euros that went back are all on the next receipt', async () => {
  const { order, pay, part, refund, receipts } = open()
  order('o1', [{ qty: 3, discount_type: 'fixed', discount_value: 10 }, {}])
  written(await pay('o1', 20, part('o1-1', 3, 6.67)))
  written(await refund([['o1-1', 3]]))
  written(await pay('o1', 30))
  expect(receipts['db:receipts:refund-lookup']({ number: 3 })).toMatchObject({
    items: [{ qty: 3 }, { qty: 1 }],
  })
})

// The last guest paid 5 for half of the first dish and 20 for the wine. If his 25 were spread over
// the full prices of 10 and 20, the refunds would be 8.33 and 16.67, with the wrong VAT rates as
// well.
test('what the last guest brings back is worth what he paid for it, though he paid half of another dish', async () => {
  const { order, pay, receipts } = open()
  order('o1', [{ vat_rate: 12 }, { product_name: 'Wine', unit_price: 20, vat_rate: 21 }])
  const share = (line: number, unit_price: number) => ({ order_item_id: `o1-${line}`, qty: 1, unit_price })
  const half = { split_mode: 'equal', split_people: 2, split_paid_slices: 1 }
  written(await pay('o1', 5, { ...half, split_lines: [share(1, 5)] }))
  written(await pay('o1', 25, { split_lines: [share(1, 5), share(2, 20)], split_reason: 'balance' }))
  const worth = (line: string) => {
    const items = [{ order_item_id: line, qty: 1 }]
    return receipts['db:receipts:refund-preview']({ number: 2, items })
  }
  expect([worth('o1-1'), worth('o1-2')]).toMatchObject([{ total: 5 }, { total: 20 }])
})

test('two guests who shared a shirt bring back one, not the one that another guest has', async () => {
  const { order, pay, part, refund, row } = open()
  order('o1', [
    { product_id: 'shirt', unit_price: 20, qty: 2, variant_id: 'shirt-l', variant_stock_taken: 2 },
    {},
  ])
  // One of three guests buys a shirt of his own. The other two share the second shirt and the
  // pizza, each for 10 + 5 = 15. `slice` is the number of shares paid so far, including this one,
  // so it starts at 2.
  const half = (slice: number, shirt: number, pizza: number) => ({
    split_mode: 'equal',
    split_people: 3,
    split_paid_slices: slice,
    split_lines: [
      { order_item_id: 'o1-1', qty: 1, unit_price: shirt },
      { order_item_id: 'o1-2', qty: 1, unit_price: pizza },
    ],
  })
  written(await pay('o1', 20, part('o1-1', 1, 20)))
  written(await pay('o1', 15, half(2, 10, 5)))
  written(await pay('o1', 15, half(3, 10, 5)))
  // Both halves of the shared shirt go back, each on its own receipt and each as one piece.
  // Together they are one shirt, so the stock rises from 10 to 11 and the bill still holds one,
  // until the first guest returns his.
  for (const number of [2, 3]) written(await refund([['o1-1', 1]], number))
  const stock = () =>
    row(
      `SELECT (SELECT stock_qty FROM product_variants) AS size, variant_stock_taken AS held
       FROM order_items WHERE id = 'o1-1'`,
    )
  expect(stock()).toEqual({ size: 11, held: 1 })
  written(await refund([['o1-1', 1]], 1))
  expect(stock()).toEqual({ size: 12, held: 0 })
})

// Of 10.00 the promotion leaves 0.02, which no coin of 0.05 can pay. The empty receipt must settle
// the dish at that price. Otherwise it would be priced again after the promotion has ended, and
// the full amount would be due.
test('a receipt of nothing settles a bill below the smallest coin, with its promotion', async () => {
  const { till, order, pay, promote, clock, due } = open()
  till.settings.set('cash_rounding', '0.05')
  promote({ type: 'fixed_euro', value: 9.98 })
  order('o1', [{}])
  written(await pay('o1', 0, { payments: [] }))
  await clock.advance(2 * HOUR)
  expect(due()).toBe(0)
})

// The rest of 5.05 rounds to 5.10 in coins of ten cents. The extra 0.05 is rounding and may
// neither be refused as too much nor stay on the order as a balance.
test('who pays the rest in cash pays half a coin more where there is none smaller than ten cents', async () => {
  const { till, order, pay, part, due } = open()
  till.settings.set('cash_rounding', '0.10')
  order('o1', [{}, { unit_price: 5.05 }])
  written(await pay('o1', 10, part('o1-1', 1, 10)))
  written(await pay('o1', 5.1))
  expect(due()).toBe(0)
})

/**
 * What the two credits below have in common: 15.00 off, without VAT. Only the field that marks
 * them as a credit note or as returned bottles sets them apart.
 */
const credit = { product_id: null, unit_price: -15, vat_rate: 0 }
const note = { ...credit, product_name: 'CREDIT VOUCHER 000001', credit_note: '000001' }
const bottles = { ...credit, product_name: 'VIDANGE Cola', bottles: 'returned' }

// The dish of 15.02 less 15 leaves 0.02, which rounds to nothing. The bottles did pay for 15.00 of
// it, so VAT is due on that: 12.40 + 2.60 at 21 percent, against -15 at 0 percent. The two cents
// are not part of it.
test('what bottles pay for has its VAT also where they leave two cents that no coin pays', async () => {
  const { till, order, pay, row } = open()
  till.settings.set('cash_rounding', '0.05')
  order('o1', [{ unit_price: 15.02, vat_rate: 21 }, bottles])
  const { id } = written(await pay('o1', 0, { payments: [] }))
  const { vat_breakdown } = row('SELECT vat_breakdown FROM receipts WHERE id = ?', id)!
  expect(JSON.parse(String(vat_breakdown))).toEqual({
    0: { base: -15, vat: 0 },
    21: { base: 12.4, vat: 2.6 },
  })
})

// The first guest pays his 20, and the beer for 15 is covered by something else. Credit notes and
// bottles are lines of their own, so the receipt shows the VAT of the beer and the credit against
// it. A coupon or a discount lowers the bill itself, so no VAT is listed.
test.each<[string, object[], Record<string, string | number>, object]>([
  ['a credit note', [note], {}, { 0: { base: -15, vat: 0 }, 21: { base: 12.4, vat: 2.6 } }],
  ['bottles', [bottles], {}, { 0: { base: -15, vat: 0 }, 21: { base: 12.4, vat: 2.6 } }],
  ['a coupon', [], { prepaid_total: 15 }, {}],
  ['a discount', [], { discount_type: 'fixed', discount_value: 15 }, {}],
])('what %s pays for is on a receipt of nothing before the bill ends', async (_, credits, fields, vat) => {
  const { till, order, pay, part, orders, row, rows } = open()
  const dishes = [{ unit_price: 20 }, { product_id: 'beer', unit_price: 15, vat_rate: 21 }]
  order('o1', [...dishes, ...credits], fields)
  written(await pay('o1', 20, part('o1-1', 1, 20)))
  expect(await orders['db:orders:update']('o1', { status: 'closed' })).toMatchObject({
    reason: 'still_due',
    due: 0,
  })
  // Both requests are under way before either is awaited. Just one may write the receipt of
  // nothing, and the other has to hear `already_paid`, although no money is involved.
  const asked = ['a', 'b'].map((payment_id) => pay('o1', 0, { payments: [], payment_id }))
  const [receipt, again] = await Promise.all(asked)
  expect(again).toMatchObject({ reason: 'already_paid' })
  const { id } = written(receipt!)
  expect(linesSold(till.db, id, 'o1').map((line) => (line as { id: string }).id)).toEqual(
    credits.length ? ['o1-2', 'o1-3'] : ['o1-2'],
  )
  expect(
    JSON.parse(String(row('SELECT vat_breakdown FROM receipts WHERE id = ?', id)?.vat_breakdown)),
  ).toEqual(vat)
  expect(rows('SELECT status FROM orders')).toEqual([{ status: 'closed' }])
})
