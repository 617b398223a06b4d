/*
 * Starts several tills in one process, each with its own database, lets them sell or move the same
 * bill, and checks what they make of it once they hear of each other. Most tests go the same way:
 * seat a shared order, part the tills with meet, act on each, then start the polls and let the
 * tills meet. Every till runs on one clock that the tests push forward, so polling moves on with
 * clock.advance inside vi.waitFor. Where a test needs no polling, it hands one till's news to
 * another directly through toldOffice and takePeerNews. Results are read from the tills' databases
 * and from the events they sent.
 */
import type { PeerNews } from '@zoltpos/pos-core/events'
import { type OrderLine, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { createOrder } from '@zoltpos/pos-services/orders/create'
import { addOrderItem } from '@zoltpos/pos-services/orders/lines'
import { addPayment } from '@zoltpos/pos-services/orders/money/money-taken'
import { chargeOnce, settleCards } from '@zoltpos/pos-services/orders/peers/paid-there'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { orderLines } from '@zoltpos/receipt/sale-pricing'
import { handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { receiptHistory } from '@zoltpos/sale-flow/receipt-queries'
import { refundReceipt } from '@zoltpos/sale-flow/refund'
import { vivaTerminal } from '@zoltpos/terminals/viva'
import { afterEach, expect, test, vi } from 'vitest'
import { takePeerNews } from './peers/news'
import { startLanPeer } from './peers/poll'
import { meet, type ShopTill, seat, shopTill, toldOffice } from './testing'

// Tills that hear nothing of one another for a while, or come back as somebody else.

const clock = handClock()
/**
 * Tills whose servers still have to be stopped. A test that starts tills without shareTable has to
 * push them here itself.
 */
const open: ShopTill[] = []
// splice empties the list while handing over its tills, so the next test doesn't stop the same
// servers again.
afterEach(() => Promise.all(open.splice(0).map(({ lan }) => lan.stopServer())))

/** Each has the order of 10.00 on table 5. */
async function shareTable(...names: string[]) {
  const tills = await Promise.all(names.map((name) => shopTill({ clock, name })))
  for (const till of tills) seat(till, 'order-1')
  open.push(...tills)
  // The cast promises three tills whatever the number of names. Take out as many as were named:
  // after two names the third is undefined, though its type says otherwise.
  return tills as [ShopTill, ShopTill, ShopTill]
}

/**
 * Pays in cash unless told otherwise. `more` is spread last, so it can replace the order or the
 * payments as well as add a split.
 */
const pay = ({ till }: ShopTill, total: number, more = {}) =>
  createReceipt(till, { order_id: 'order-1', total, payments: [{ media: 'cash', amount: total }], ...more })

/**
 * One of two equal shares: 5 of a bill of 10.
 */
const HALF = { split_people: 2, split_paid_slices: 1 }

// The two numbers are what each till takes, the last is what one guest must get back: all the
// money taken, less the price of the different dishes. For 14 and 13 that is 27 taken for a soup
// of 10 and coffees of 4 and 3, which leaves 10. For 5 and 10 it is 15 taken for 10, which leaves
// 5.
test.each<[string, number[], number]>([
  ['all of a bill: its guests get one of them back', [10, 10], 10],
  ['a half and all of it: the half goes back', [5, 10], 5],
  ['a bill to which one of them had added a coffee: the coffee stays paid', [14, 10], 10],
  ['a bill to which each had added something: that stays paid', [14, 13], 10],
])('two tills that don’t reach each other take %s', async (_, [atBar, atTerrace], back) => {
  const both = await shareTable('Bar', 'Terrace')
  const [bar, terrace] = both
  // Each call names a group of tills that reach one another, so two groups of one part the bar
  // from the terrace.
  meet([bar])
  meet([terrace])
  // An amount above 10 means that a coffee was added at that till alone, priced at the difference:
  // 14 adds one of 4. A till that takes 5 or 10 adds nothing.
  for (const [{ till }, paid] of [
    [bar, atBar!],
    [terrace, atTerrace!],
  ] as const)
    if (paid > 10)
      await addOrderItem(till, { order_id: 'order-1', product_name: 'Coffee', unit_price: paid - 10 })
  // Both receipts get number 1, since each till counts its own and knows nothing of the other's.
  expect(await pay(bar, atBar!, atBar! < 10 ? HALF : {})).toMatchObject({ receipt_number: 1 })
  expect(await pay(terrace, atTerrace!)).toMatchObject({ receipt_number: 1 })
  for (const { till, lan } of both) startLanPeer(till, lan)
  meet(both)
  // Reads the logs of both tills together, so a single entry proves that one of them speaks up and
  // the other stays silent. Two entries would send two guests their money.
  const told = () =>
    both.flatMap(({ till }) =>
      till.db.prepare("SELECT details FROM activity_log WHERE action = 'order.money_left'").all(),
    )
  // The callback runs again until its expectations hold, and each run moves the clock by four
  // seconds. Moving it once before the wait could fail, as the answers of the other till take real
  // time to arrive.
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(told()).toEqual([{ details: JSON.stringify({ amount: back }) }])
  })
  const shown = both.flatMap(({ till }) => till.events.sent.flatMap(({ args: [news] }) => news))
  expect(shown).toContainEqual(expect.objectContaining({ moneyLeft: back }))

  // Started again, they hear of each other's bills once more.
  for (const { till, lan } of both) startLanPeer(till, lan)
  // Nothing new is expected here, so there is no condition to wait for. Three rounds with a short
  // real pause give the polls time to repeat the message if they were going to.
  for (const _ of [1, 2, 3]) {
    await clock.advance(4000)
    await new Promise((done) => setTimeout(done, 50))
  }
  expect(told()).toHaveLength(1)

  // The receipt says so until the money is back.
  const owing = () =>
    both.flatMap(({ till }) =>
      receiptHistory(till.db).flatMap((receipt) => (receipt.owed_back ? [{ till, ...receipt }] : [])),
    )
  const [receipt] = owing()
  expect(owing()).toMatchObject([{ owed_back: back }])
  const { till, receipt_number: number } = receipt!
  const [soup] = orderLines(till.db, 'order-1')
  // Giving back the soup alone settles the debt in each case, also where a coffee was paid on the
  // same receipt, because the soup is what was paid twice.
  await refundReceipt(till, { number, method: 'cash', items: [{ order_item_id: soup!.id, qty: 1 }] })
  expect(owing()).toEqual([])
})

// The bill is 10: a friend's 5 in cash, 5 by card at the bar, and 5 in cash at the terrace make
// 15. The card's 5 are too much.
test('a card that waited while another till took the rest of a bill goes back, not what a friend had paid', async () => {
  const [bar, terrace] = await shareTable('Bar', 'Terrace')
  startLanPeer(terrace.till, terrace.lan)
  meet([bar, terrace])
  expect(await pay(bar, 5, HALF)).toMatchObject({ receipt_number: 1 })
  // The terrace must know of the first half before the tills part, or it would not take 5 as the
  // rest of the bill.
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(orderById(terrace.till.db, 'order-1')).toMatchObject({ paid_amount: 5 })
  })
  meet([terrace])
  await addPayment(bar.till, 'order-1', { id: 'card', media: 'card', amount: 5 })
  expect(await pay(terrace, 5)).toMatchObject({ receipt_number: 1 })
  takePeerNews(bar.till, { events: toldOffice(terrace), states: [], complete: true })
  expect(bar.till.events.sent.at(-1)?.args).toMatchObject([{ moneyLeft: 5 }])
  // The card never became a receipt, so the friend's receipt is the only one at the bar, and it
  // must not be marked as owing anything.
  expect(receiptHistory(bar.till.db)).toMatchObject([{ total: 5, owed_back: 0 }])
})

test('a card that pays after another till has closed its bill goes back', async () => {
  const [bar, terrace] = await shareTable('Bar', 'Terrace')
  meet([bar])
  meet([terrace])
  // The callback stands for the time during which the terminal is busy. The other till closes the
  // bill inside it, so the news arrives before the card has paid. The charge is in hundredths:
  // 1000 here is the 10 that is reported below.
  const charged = await chargeOnce(bar.till, 'order-1', 1000, async () => {
    expect(await pay(terrace, 10)).toMatchObject({ receipt_number: 1 })
    takePeerNews(bar.till, { events: toldOffice(terrace), states: [], complete: true })
    // As long as the card may still fail, there is nothing to give back, and the cashier must not
    // be told otherwise.
    expect(bar.till.events.sent.at(-1)?.args).not.toMatchObject([{ moneyLeft: expect.anything() }])
    return { ok: true }
  })
  expect(charged).toEqual({ ok: true })
  expect(bar.till.events.sent.at(-1)?.args).toMatchObject([{ moneyLeft: 10, moneyLeftAt: '5' }])
})

/** A till whose terminal took a payment without a word, and says later that the card has paid; `first`: until it does. */
async function payUnheard({ till }: ShopTill, first = async () => {}) {
  for (const [key, value] of [
    ['enabled', '1'],
    ['host', '127.0.0.1'],
    ['port', '8443'],
  ] as const)
    till.settings.set(`viva.${key}`, value)
  // The POST that starts the payment fails, so the till can't tell whether the card was charged.
  // Any later request with another method is answered with a success over 1000, once `first` is
  // done.
  const terminal = vivaTerminal(till, () => async (method) => {
    if (method === 'POST') throw new Error('timeout')
    await first()
    return { status: 200, body: { state: 'SUCCESS', payloadData: { saleResponse: { amount: 1000 } } } }
  })
  expect(await terminal.pay(1000, 'order-1')).toMatchObject({ ok: false })
  return terminal
}

test('a card that had paid before its bill was closed elsewhere goes back, too, once the terminal says so', async () => {
  const [bar, terrace] = await shareTable('Bar', 'Terrace')
  meet([bar])
  meet([terrace])
  // The order matters: the card pays first, the terrace closes the bill next, the news of that
  // comes third. What the card took becomes known last, in settleCards, which has to compare it
  // with a bill that is already closed.
  const terminal = await payUnheard(bar)
  expect(await pay(terrace, 10)).toMatchObject({ receipt_number: 1 })
  takePeerNews(bar.till, { events: toldOffice(terrace), states: [], complete: true })
  await settleCards(bar.till, terminal)
  expect(bar.till.events.sent.at(-1)?.args).toMatchObject([{ moneyLeft: 10, moneyLeftAt: '5' }])
})

test('a card whose payment the cashier writes down before the terminal answers doesn’t go back', async () => {
  const [bar] = await shareTable('Bar')
  const byCard = { payments: [{ media: 'card', amount: 10 }] }
  // The receipt is written while the terminal's answer is under way, so the till learns of the
  // success when the same 10 already stand on a bill.
  const terminal = await payUnheard(bar!, async () => {
    expect(await pay(bar!, 10, byCard)).toMatchObject({ receipt_number: 1 })
  })
  await settleCards(bar!.till, terminal)
  // Searches all events instead of the last one, since the message must not have been sent at any
  // point.
  expect(bar!.till.events.sent.flatMap(({ args }) => args)).not.toContainEqual(
    expect.objectContaining({ moneyLeft: 10 }),
  )
})

// Bar and kitchen both sell the first of two shares, and the terrace, which reaches the kitchen,
// takes the other 5. That makes 15 for a bill of 10. The kitchen's share was known to the terrace,
// the bar's was not, and the two look alike: if one were taken for the other, the 5 too much would
// go unnoticed.
test('a third till’s share that the others knew hides none that they didn’t', async () => {
  const tills = await shareTable('Bar', 'Terrace', 'Kitchen')
  const [bar, terrace, kitchen] = tills
  meet([bar])
  meet([terrace, kitchen])
  const share = { split_people: 2, split_paid_slices: 1 }
  for (const till of [bar, kitchen]) expect(await pay(till, 5, share)).toMatchObject({ receipt_number: 1 })
  expect(await pay(terrace, 5)).toMatchObject({ receipt_number: 1 })
  for (const { till, lan } of tills) startLanPeer(till, lan)
  meet(tills)
  const told = () =>
    tills.flatMap(({ till }) =>
      till.db.prepare("SELECT details FROM activity_log WHERE action = 'order.money_left'").all(),
    )
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(told()).toEqual([{ details: JSON.stringify({ amount: 5 }) }])
  })
})

test('who has heard of a payment keeps a third till from taking the money again', async () => {
  const [bar, terrace, kitchen] = await shareTable('Bar', 'Terrace', 'Kitchen')
  meet([bar, terrace])
  expect(await pay(bar, 5, HALF)).toMatchObject({ receipt_number: 1 })
  expect(await pay(terrace, 5, { split_people: 2, split_paid_slices: 2 })).toMatchObject({
    receipt_number: 1,
  })
  // The bar took one half, hears of the other, and is the only one that answers.
  startLanPeer(bar.till, bar.lan)
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(orderById(bar.till.db, 'order-1')?.status).toBe('closed')
  })
  // The kitchen runs no poll and its own copy of the bill is still unpaid, so the refusal has to
  // come from what the bar answers.
  meet([bar, kitchen])
  expect(await pay(kitchen, 10)).toMatchObject({ reason: 'paid_elsewhere' })
})

test('who was only told of a payment keeps a till that doesn’t know of it from taking the money again', async () => {
  const [bar, terrace, kitchen] = await shareTable('Bar', 'Terrace', 'Kitchen')
  meet([bar, terrace])
  await pay(bar, 5, { split_people: 2, split_paid_slices: 1 })
  await pay(terrace, 5, { split_people: 2, split_paid_slices: 2 })
  // No till polls in this test. The kitchen learns of the payments through the terrace's claim,
  // and took no money itself.
  meet([terrace, kitchen])
  expect(await terrace.lan.door.claim('order-1')).toMatchObject({ ok: true })
  meet([bar, kitchen])
  // The bar knows of its own 5 and would take the other 5 again. The kitchen, its only contact
  // now, has to pass on what it was told.
  expect(await bar.lan.door.claim('order-1')).toEqual({ ok: false, reason: 'paid_elsewhere' })
  expect(await pay(bar, 5)).toMatchObject({ reason: 'paid_elsewhere' })
})

test('what a till said before it was started again counts only until it says something else', async () => {
  const [bar, terrace] = await shareTable('Bar', 'Terrace')
  meet([bar, terrace])
  startLanPeer(terrace.till, terrace.lan)
  const shown = () => terrace.till.events.sent.at(-1)?.args[0] as PeerNews
  await clock.advance(4000)
  await vi.waitFor(() => expect(shown().states).toMatchObject([{ payload: { order_id: 'order-1' } }]))
  meet([bar])
  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  // The bar as it comes back: the same address under a new id.
  const again = { id: 'again', urls: [bar.url], answeredAt: 0 }
  // The old id stays in the list with an address where nothing answers, so its last word, a table
  // with an open order, is never taken back by itself. The new id has to outweigh it, or the table
  // would stay occupied on the terrace. The door's list calls discovery.live anew each time, which
  // is why replacing it here takes effect.
  terrace.lan.discovery.live = () => [{ id: bar.url, urls: ['http://127.0.0.1:1'], answeredAt: 0 }, again]
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(shown().states).toEqual([{ entity_type: 'table', entity_id: 'table-5', payload: null }])
  })
})

// The second value is put into the SQL as it stands, so it carries its own quotes, or is the bare
// NULL of an order without a table.
test.each<[string, string, string]>([
  ['was paid while it was off since yesterday', "'table-5'", '2027-01-02T20:00:00.000Z'],
  ['went on at the counter, and was paid there', 'NULL', '2027-01-04T08:00:00.000Z'],
])('a till that still shows a bill that %s hears that it is over', async (_, table, at) => {
  const [bar, terrace] = await shareTable('Bar', 'Terrace')
  meet([bar])
  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  // Changes the paid order behind the till's back: it was closed long ago, or no longer belongs to
  // the table on which the terrace still shows it. The terrace must learn of the end in both
  // cases.
  bar.till.db.write((tx) => tx.prepare(`UPDATE orders SET table_id = ${table}, closed_at = ?`).run(at))
  startLanPeer(terrace.till, terrace.lan)
  meet([bar, terrace])
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(orderById(terrace.till.db, 'order-1')?.status).toBe('closed')
  })
})

test('a bill that was paid back and cancelled while a till was silent doesn’t stay there', async () => {
  const both = await shareTable('Bar', 'Terrace')
  const [bar, terrace] = both
  for (const { till, lan } of both) {
    till.db.write((tx) => tx.prepare("UPDATE orders SET created_at = '2027-01-04 09:00:00'").run())
    startLanPeer(till, lan)
  }
  meet(both)
  const sale = await pay(bar, 5, HALF)
  const hear = (expected: object) =>
    vi.waitFor(async () => {
      await clock.advance(4000)
      expect(orderById(terrace.till.db, 'order-1')).toMatchObject(expected)
    })
  await hear({ paid_amount: 5 })
  meet([bar])
  meet([terrace])
  const number = 'receipt_number' in sale ? sale.receipt_number : 0
  const items = [{ order_item_id: 'order-1-1', qty: 1 }]
  // The soup costs 10, but the receipt covered half of the bill, so giving back the whole dish
  // returns 5.
  expect(await refundReceipt(bar.till, { number, items, method: 'cash' })).toMatchObject({ total: -5 })
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: true })
  meet(both)
  // The terrace still holds the 5 that it heard of earlier. That old payment must not keep the
  // bill open once the bar says that it was cancelled.
  await hear({ status: 'cancelled' })
})

// The kitchen hears from the terrace that the bill is paid, and repeats it without having taken
// money. When the bar joins, it may hear this from the kitchen as well, and the second payment of
// 10 must come to light all the same.
test('two tills that took the money for one bill hear of it, whoever else says that it is paid', async () => {
  const [kitchen, bar, terrace] = await shareTable('Kitchen', 'Bar', 'Terrace')
  for (const { till, lan } of [kitchen, bar, terrace]) startLanPeer(till, lan)
  meet([bar])
  meet([kitchen, terrace])
  for (const till of [bar, terrace]) expect(await pay(till, 10)).toMatchObject({ receipt_number: 1 })
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(orderById(kitchen.till.db, 'order-1')?.status).toBe('closed')
  })
  meet([kitchen, bar, terrace])
  await vi.waitFor(async () => {
    await clock.advance(4000)
    // Looks at the two tills that took money; either of them may be the one that reports it.
    const told = [bar, terrace].flatMap(({ till }) => till.events.sent.map(({ args: [news] }) => news))
    expect(told).toContainEqual(expect.objectContaining({ moneyLeft: 10 }))
  })
})

// Soup for 10 is paid at the terrace while the bar joins it with a cake for 7. A full payment
// takes the soup off the joint bill. If the joint 17 were paid as well, 27 came in for 17, so 10
// go back and the dishes stay. A half pays for no whole dish, so the soup stays on the bill and
// the 5 go back.
test.each<[string, number, boolean, string[], number]>([
  ['leave the joint bill', 10, false, ['Cake'], 0],
  ['are given back when the joint bill is paid, too', 10, true, ['Cake', 'Soup'], 10],
  ['stay on the joint bill when only a half was paid, which goes back', 5, false, ['Cake', 'Soup'], 5],
])(
  'dishes that were paid at one till while their table joined another one elsewhere %s',
  async (_, paid, isJointPaid, left, back) => {
    const both = await shareTable('Bar', 'Terrace')
    const [bar, terrace] = both
    meet([bar])
    meet([terrace])
    bar.till.db.write((tx) =>
      tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('table-6', 'room', '6')").run(),
    )
    const { id } = createOrder(bar.till, { table_id: 'table-6' })
    await addOrderItem(bar.till, { order_id: id, product_name: 'Cake', unit_price: 7 })
    expect(await pay(terrace, paid, paid < 10 ? HALF : {})).toMatchObject({ receipt_number: 1 })
    expect(await transferTable(bar.till, 'table-5', 'table-6')).toMatchObject({ mode: 'merged' })
    // The order in `more` replaces order-1, which was merged into this one; 17 is the soup and the
    // cake.
    if (isJointPaid) expect(await pay(bar, 17, { order_id: id })).toMatchObject({ receipt_number: 1 })

    for (const { till, lan } of both) startLanPeer(till, lan)
    meet(both)
    const onBill = () =>
      bar.till.db
        .prepare<OrderLine>('SELECT * FROM order_items WHERE order_id = ? ORDER BY product_name')
        .all(id)
        .map(({ product_name }) => product_name)
    const told = () =>
      both.flatMap(({ till }) =>
        till.events.sent.flatMap(({ args: [news] }) => (news as PeerNews).moneyLeft ?? []),
      )
    await vi.waitFor(async () => {
      await clock.advance(4000)
      // Both results are compared at once, so the wait ends when dishes and money are right at the
      // same time. The list of amounts also fails if the message is sent twice.
      expect([onBill(), told()]).toEqual([left, back ? [back] : []])
    })
  },
)

test('a half that was paid while another till took all of the bill goes back, also when the back office tells first', async () => {
  const [bar, terrace] = await shareTable('Bar', 'Terrace')
  meet([bar])
  meet([terrace])
  expect(await pay(terrace, 5, HALF)).toMatchObject({ receipt_number: 1 })
  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  // No poll runs here, so the terrace first hears of the bar's 10 by this way, and has to find its
  // own 5 too much. In the line below, the number is the amount and the text is the table.
  takePeerNews(terrace.till, { events: toldOffice(bar), states: [], complete: true })
  expect(terrace.till.events.sent.at(-1)?.args).toMatchObject([{ moneyLeft: 5, moneyLeftAt: '5' }])
})

test('a steak is not paid with its bill, though a hundred newer ones are open where it was ordered', async () => {
  const both = await shareTable('Bar', 'Terrace')
  const [bar, terrace] = both
  meet([bar])
  meet([terrace])
  // With 120 newer orders open, order-1 is far from the latest ones at the terrace. Whoever
  // compares just the newest hundred would miss it.
  for (let at = 0; at < 120; at++) {
    const { id } = createOrder(terrace.till, { type: 'takeaway' })
    await addOrderItem(terrace.till, { order_id: id, product_name: 'Pizza', unit_price: 9 })
  }
  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  await addOrderItem(terrace.till, { order_id: 'order-1', product_name: 'Steak', unit_price: 60 })
  for (const { till, lan } of both) startLanPeer(till, lan)
  meet(both)
  const bills = () =>
    terrace.till.db
      .prepare("SELECT status, total FROM orders WHERE table_id = 'table-5' ORDER BY rowid")
      .all()
  await vi.waitFor(async () => {
    await clock.advance(4000)
    // The bar was paid 10 for the soup alone, so the steak can't be closed along with it: it moves
    // to a new order on the same table, still to be paid.
    expect(bills()).toEqual([
      { status: 'closed', total: 10 },
      { status: 'in-progress', total: 60 },
    ])
  })
})

test('three tables that were joined in a ring by tills apart are one bill with the dishes of all', async () => {
  const tills = await Promise.all(['Bar', 'Terrace', 'Kitchen'].map((name) => shopTill({ clock, name })))
  // shareTable isn't used here, so the tills are listed by hand for afterEach to stop them.
  open.push(...tills)
  const tables = ['5', '6', '7']
  for (const { till } of tills)
    till.db.write((tx) => {
      tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
      for (const name of tables) {
        tx.prepare("INSERT INTO tables (id, room_id, name) VALUES (?, 'room', ?)").run(`t${name}`, name)
        tx.prepare("INSERT INTO orders (id, status, table_id) VALUES (?, 'in-progress', ?)").run(
          `order-${name}`,
          `t${name}`,
        )
        tx.prepare(
          "INSERT INTO order_items (id, order_id, product_name, unit_price) VALUES (?, ?, 'Soup', 10)",
        ).run(`soup-${name}`, `order-${name}`)
      }
    })
  for (const till of tills) meet([till])
  // The remainder closes the ring: the first till moves 5 to 6, the second 6 to 7, the third 7 to
  // 5. Each order was thus merged into another one somewhere, and following the moves from till to
  // till never comes to an end.
  for (const [at, { till }] of tills.entries())
    expect(await transferTable(till, `t${tables[at]}`, `t${tables[(at + 1) % 3]}`)).toMatchObject({
      mode: 'merged',
    })
  for (const { till, lan } of tills) startLanPeer(till, lan)
  meet(tills)
  const served = ({ till }: ShopTill) =>
    till.db
      .prepare<OrderLine>(
        `SELECT i.* FROM order_items i JOIN orders o ON o.id = i.order_id
         WHERE o.status NOT IN ('closed', 'cancelled') ORDER BY i.id`,
      )
      .all()
      .map(({ id, order_id }) => `${id} on ${order_id}`)
  await vi.waitFor(async () => {
    await clock.advance(4000)
    const all = tables.map((name) => `soup-${name} on order-5`)
    // Each till must arrive at the same order by itself, with no soup lost or doubled. If they
    // chose differently, the tables would stay split between several bills.
    expect(tills.map(served)).toEqual([all, all, all])
  })
})

test('who cancels a table at the moment another joins it cancels nothing that he hasn’t seen', async () => {
  const both = await shareTable('Bar', 'Terrace')
  const [bar, terrace] = both
  terrace.till.db.write((tx) =>
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('table-6', 'room', '6')").run(),
  )
  const { id } = createOrder(terrace.till, { table_id: 'table-6' })
  await addOrderItem(terrace.till, { order_id: id, product_name: 'Cake', unit_price: 7 })
  meet(both)
  expect(await transferTable(terrace.till, 'table-6', 'table-5')).toMatchObject({ mode: 'merged' })
  // No poll runs, so the bar still shows a soup for 10 when the terrace's bill has grown to 17.
  // Cancelling must stop there, or the cake would vanish unseen.
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: false, reason: 'order_changed' })
  expect(orderById(terrace.till.db, 'order-1')).toMatchObject({ status: 'in-progress', total: 17 })
  // The same call succeeds with nothing done in between: after the refusal, the cashier is taken
  // to have seen the joined bill.
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: true })
})
