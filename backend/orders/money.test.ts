/*
 * Follows money that waits on an order: payments are added before a receipt exists, and later a
 * receipt uses them up, they go back to the guest, or a call is refused because of them. Each test
 * opens its own shop, calls the order, payment, gift card, terminal and closure channels, and then
 * reads the tables to see what was written. The usual bill is 25, which a card of 15 and a gift
 * card of 10 cover exactly, so taking a dish off leaves too much money on it. The order of calls
 * matters: as a rule card money must go back or onto a receipt before the order can end.
 */
import { noteTrail } from '@zoltpos/local-db/errands'
import { chargeId } from '@zoltpos/pos-core/payments'
import { chargeOnce } from '@zoltpos/pos-services/orders/peers/paid-there'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { chargeFor, declineCharges, noteCharge } from '@zoltpos/terminals/card-charges'
import { noPeers } from '@zoltpos/till/peers'
import { expect, test } from 'vitest'
import { closureChannels } from '../closures/channels'
import { customerChannels } from '../customers/channels'
import { openCounter, written } from '../receipts/testing'
import { terminalChannels } from '../terminals/channels'

/**
 * Counts as money taken: while it waits it blocks deletion, and it has to be handed back.
 */
const card = { id: 'card-1', media: 'card', amount: 15 } as const
/**
 * Only a hold, known by its hold_id. Undoing it writes a release to the outbox and pays out no
 * cash.
 */
const gift = { id: 'gift', media: 'gift_card', amount: 10, label: 'G1', hold_id: 'hold-0001' } as const

/**
 * Order o1 costs 20 + 5 = 25, and its lines have the ids o1-1 and o1-2. `released` and `out` query
 * the tables at each call, so call them after the step they check.
 */
function open() {
  const shop = openCounter()
  const { orders, order, rows } = shop
  order('o1', [{ unit_price: 20 }, { unit_price: 5, product_name: 'Soup' }])
  const released = () => rows("SELECT hold_id FROM giftcard_hold_outbox WHERE op = 'release'")
  const out = () => rows("SELECT amount, reason FROM cash_movements WHERE type = 'out'")
  return {
    ...shop,
    // The cast lets a test pass any object, so a mistake in a line shows up only when the test
    // runs.
    add: (line: object) => orders['db:orders:add-payment']('o1', line as never),
    released,
    out,
  }
}

test('a payment waits on its order once, however often it is told', async () => {
  const { orders, add } = open()
  await add(card)
  // The id makes adding repeatable: the same line told twice stays one payment of 15, not 30.
  expect(await add(card)).toEqual({ ok: true, payments: [card] })
  await add(gift)
  // The payments cover 25, but toHandBack is 15: the hold of 10 is no money that the shop has
  // received. The refused deletion names the same 15.
  expect(orders['db:orders:money-taken']('o1')).toMatchObject({ payments: [card, gift], toHandBack: 15 })
  expect(await orders['db:orders:delete']('o1')).toEqual({ ok: false, reason: 'has_payments', amount: 15 })
})

test('what the dishes no longer cost goes back: first to gift cards, then over the counter', async () => {
  const { orders, add, released, out, pay, row } = open()
  await add(gift)
  await add(card)
  await orders['db:order-items:remove']('o1-1')
  // The bill fell to 5 with 25 on it, so 20 is too much. The hold of 10 is released first, the
  // other 10 leaves as cash, and the card line keeps 15 − 10 = 5.
  expect(await orders['db:orders:give-back']('o1', { staff_id: 'ada' })).toEqual({
    ok: true,
    cash: 10,
    cards: 0,
    payments: [{ ...card, amount: 5 }],
  })
  expect([out(), released()]).toEqual([
    [{ amount: 10, reason: 'Trop-perçu rendu au client' }],
    [{ hold_id: 'hold-0001' }],
  ])
  // A second call pays nothing, since the first one already lowered the payments to the 5 that is
  // due.
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 0 })
  written(await pay('o1', 5, { payments: [{ ...card, amount: 5 }] }))
  expect(row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})

test('a dish comes off after a card paid for it: the books have the card as its terminal does, and the cash as given back', async () => {
  const { orders, add, pay, receipts, till } = open()
  await add(card)
  await orders['db:order-items:remove']('o1-1')
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 10 })
  written(await pay('o1', 5, { payments: [{ ...card, amount: 5 }] }))
  // The terminal took 15 and its figure stays 15, although the bill ended at 5. The 10 given back
  // is cash that left without any cash sale, so the drawer is expected at −10.
  expect(receipts['db:cash:summary']()).toMatchObject({
    cash_out: 10,
    cash_sales: 0,
    expected: -10,
    media: [
      { media: 'cash', funds: -10, qty: 0 },
      { media: 'card', funds: 15, qty: 1 },
    ],
  })
  // The closure has the 10 in its cash figure and 0 in cash_out, so it counts once: 15 − 10 = 5,
  // the revenue, with nothing unexplained.
  expect(await closureChannels(till)['closure:do']({ type: 'z' })).toMatchObject({
    totals: { revenue: 5, cash: -10, card: 15, unexplained: 0, cash_out: 0, expected_drawer: -10 },
  })
})

test('a gift card that gets its money back pays for nothing any more', async () => {
  const { orders, add, till } = open()
  const debit = { id: 'debit', media: 'gift_card', amount: 2, redeem_id: 'redeem-01' }
  for (const line of [gift, debit, card]) await add(line)
  const gifts = customerChannels(till)
  // The queues name a hold or a debit and no order. The waiting line with that hold_id or
  // redeem_id must go too, or the order would still count money that the gift card has back.
  await gifts['gift_cards:release-queue'](['hold-0001'])
  await gifts['gift_cards:refund-queue'](['redeem-01'])
  expect(orders['db:orders:money-taken']('o1')?.payments).toEqual([card])
})

test('an order whose dishes are all gone gives everything back, and can be cancelled then', async () => {
  const { orders, add, out } = open()
  await add(card)
  for (const line of ['o1-1', 'o1-2']) await orders['db:order-items:remove'](line)
  // With no dishes left the whole 15 is too much, so it goes out even without `all`. Only after
  // this does the deletion pass.
  await orders['db:orders:give-back']('o1')
  expect(out()).toMatchObject([{ amount: 15 }])
  expect(await orders['db:orders:delete']('o1')).toEqual({ ok: true })
})

test('a card that its receipt contains is not taken for another payment', async () => {
  const { add, pay } = open()
  written(await pay('o1', 25, { payments: [{ media: 'card_debit', amount: 25 }] }))
  const late = { id: 'late', media: 'card', amount: 25 }
  // The receipt's line has no id and says card_debit, so the amount decides: 25 is found on it, 20
  // is not.
  expect(await add(late)).toEqual({ ok: false, reason: 'order_ended', on_receipt: true })
  expect(await add({ ...late, amount: 20 })).toMatchObject({ on_receipt: false })

  // Two guests pay equal parts by card, and only one of them has his receipt.
  const other = open()
  // Both charges are 25 and differ only in `at`, so here the id must decide. Going by the amount
  // would report his payment as being on her receipt.
  const [hers, his] = [1, 2].map(
    (at) => ({ id: chargeId({ orderId: 'o1', at }), media: 'card', amount: 25 }) as const,
  )
  written(await other.pay('o1', 25, { payments: [hers!] }))
  expect(await other.add(hers!)).toMatchObject({ on_receipt: true })
  expect(await other.add(his!)).toMatchObject({ on_receipt: false })
})

test('a receipt for a part of the bill uses its payments up', async () => {
  const { orders, add, pay } = open()
  await add(card)
  written(await pay('o1', 10, { split_paid_slices: 1, payments: [{ ...card, amount: 10 }] }))
  // The receipt took 10 of the card's 15, so the same payment goes on waiting with 5.
  expect(orders['db:orders:money-taken']('o1')).toMatchObject({ receipts: 10, payments: [{ amount: 5 }] })
  // The rest is on the next receipt, and none of it comes back when a register that heard of neither tells it again.
  written(await pay('o1', 5, { split_paid_slices: 2, payments: [{ ...card, amount: 5 }] }))
  // The two receipts used 10 + 5, all of the card, while the order still has 10 due. The repeated
  // line is therefore accepted, but adds nothing.
  expect(await add(card)).toEqual({ ok: true, payments: [] })
})

test('one coupon at a time lowers the bill, and goes with the order', async () => {
  const { orders, row, run } = open()
  // Money prepaid apart from any coupon; it must survive each change of coupon.
  run('UPDATE orders SET prepaid_total = 3')
  const off = (coupon: { code: string; euros: number } | null) => orders['db:orders:set-coupon']('o1', coupon)
  expect(await off({ code: 'TEN', euros: 10 })).toEqual({ ok: true, prepaid_total: 13 })
  // The second coupon replaces the first: 3 + 2 = 5, not 13 + 2 = 15. The total below is then 25 −
  // 5 = 20.
  expect(await off({ code: 'TWO', euros: 2 })).toEqual({ ok: true, prepaid_total: 5 })
  expect(orders['db:orders:money-taken']('o1')?.credits).toMatchObject([{ kind: 'coupon', owner: 'TWO' }])
  expect(row('SELECT total FROM orders')).toEqual({ total: 20 })
  await orders['db:orders:delete']('o1')
  // Deleting takes off the coupon's 2 and leaves the 3 that was there before it.
  expect(row('SELECT prepaid_total FROM orders')).toEqual({ prepaid_total: 3 })
})

test('what a card paid for an order that nobody takes up again is handed back, never lost', async () => {
  const { orders, till, out, row, order } = open()
  const terminals = terminalChannels(till)
  // Notes a charge in cents without adding a payment line, so the order's channels have to find
  // this money by themselves.
  const charged = (id: string, cents: number) =>
    till.db.write((tx) => noteCharge(tx, id, { cents, cardLabel: 'Visa' }, till.clock.now()))
  charged('o1', 2500)
  expect(await orders['db:orders:delete']('o1')).toEqual({ ok: false, reason: 'has_payments', amount: 25 })
  // The bill is still 25, so nothing is in excess; `all` is what makes everything go back. It goes
  // to the card: no cash movement is written, and the charge is no longer open.
  expect(await orders['db:orders:give-back']('o1', { all: true })).toMatchObject({ cash: 0, cards: 25 })
  expect([out(), terminals['payterm:open']('o1')]).toEqual([[], null])
  expect(row("SELECT details FROM activity_log WHERE action = 'order.card_refund'")).toEqual({
    details: '{"amount":25}',
  })
  expect(await orders['db:orders:delete']('o1')).toEqual({ ok: true })

  order('o2', [{ unit_price: 8 }])
  charged('o2', 800)
  const charge = terminals['payterm:open']('o2')!
  // The id joins the order and the charge's `at`, which ties the line to the open charge. Adding
  // it turns the charge into a waiting payment, so the 8 isn't counted in both places.
  const line = { id: `o2:${charge.at}`, media: 'card', amount: 8 } as const
  expect(await orders['db:orders:add-payment']('o2', line)).toEqual({ ok: true, payments: [line] })
  expect([terminals['payterm:open']('o2'), row('SELECT * FROM errands')]).toEqual([null, undefined])
})

test('no order ends with money on it: not by hand, and not by whoever takes the whole bill at another window', async () => {
  const { orders, add, pay, row, released, out } = open()
  await add(card)
  await add(gift)
  // The card's 15 leaves 10 due, so a receipt for all 25 would take too much. The hold doesn't
  // lower this figure.
  expect(await pay('o1', 25)).toEqual({ ok: false, reason: 'paid_in_part', asked: 25, due: 10 })
  await orders['db:order-items:remove']('o1-1')
  // Not even give_up_rest closes the order while the card's 15 waits on it.
  expect(await orders['db:orders:update']('o1', { status: 'closed', give_up_rest: true })).toEqual({
    ok: false,
    reason: 'has_payments',
    amount: 15,
  })
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 10 })
  written(await pay('o1', 5, { payments: [{ ...card, amount: 5 }] }))
  expect([row('SELECT status, prepaid_lines FROM orders'), released(), out()]).toMatchObject([
    { status: 'closed', prepaid_lines: null },
    [{ hold_id: 'hold-0001' }],
    [{ amount: 10 }],
  ])
})

test('a gift card that waited on a bill which others paid gets its money back', async () => {
  const { add, pay, row, released } = open()
  await add(gift)
  // A hold doesn't stop others from paying the full 25. The receipt doesn't name it, so closing
  // has to release it, or the 10 would stay blocked on the gift card.
  written(await pay('o1', 25))
  expect([row('SELECT status, prepaid_lines FROM orders'), released()]).toEqual([
    { status: 'closed', prepaid_lines: null },
    [{ hold_id: 'hold-0001' }],
  ])
})

test('a reopened order is still paid by its card and gift card; cancelled, the gift cards get all of it back', async () => {
  const { orders, till, add, pay, row, rows } = open()
  const gifts = customerChannels(till)
  // This hold belongs to the order and isn't among its payments, yet the receipt commits it along
  // with the other one.
  await gifts['gift_cards:order-hold-add']('o1', { hold_id: 'hold-note', code: 'N1', amount: 3 })
  await add(card)
  await add(gift)
  const waiting = () => orders['db:orders:money-taken']('o1')?.payments ?? []
  const debits = () =>
    rows("SELECT request_id, hold_id FROM giftcard_hold_outbox WHERE op = 'commit' ORDER BY hold_id")
  written(await pay('o1', 25, { payments: [card, gift] }))
  // Sorted by hold_id, hold-0001 comes before hold-note, so the first debit is the payment's and
  // the second is this note's.
  const [paid, note] = debits() as { request_id: string }[]

  expect(await orders['db:orders:reopen']('o1')).toEqual({ ok: true })
  // The hold has been debited, so the line now carries a redeem_id, the request_id of that commit.
  // Paying with it again adds no third commit, and the gift card isn't debited twice.
  expect(waiting()).toMatchObject([card, { media: 'gift_card', amount: 10, redeem_id: paid?.request_id }])
  written(await pay('o1', 25, { payments: waiting() }))
  expect(debits()).toHaveLength(2)

  await orders['db:orders:reopen']('o1')
  await orders['db:orders:give-back']('o1', { all: true })
  expect(await orders['db:orders:delete']('o1')).toEqual({ ok: true })
  // A debit needs a refund where a hold needs a release. Each of the two is refunded once, under
  // its own request_id, although the order was paid twice.
  expect(rows('SELECT request_id FROM giftcard_refund_outbox ORDER BY rowid')).toEqual(
    [paid, note].map((debit) => ({ request_id: debit?.request_id })),
  )
  expect(row('SELECT prepaid_lines FROM orders')).toEqual({ prepaid_lines: null })
})

test('what bottles are worth beyond the goods is paid out once; a credit note only pays', async () => {
  const { orders, order, pay, rows, row } = openCounter()
  // Makes a line that lowers the bill: the price is negated, while the quantity stays positive.
  const back = (credit: object, qty: number, price: number) => ({
    product_id: null,
    ...credit,
    qty,
    unit_price: -price,
    vat_rate: 0,
  })
  const cola = { product_name: 'VIDANGE Cola', bottles: 'returned' }
  const beer = { product_name: 'Empty crate', bottles: 'returned' }
  order('o1', [{ unit_price: 1 }, back(cola, 10, 0.1), back(beer, 20, 0.1)])
  // 1 − 10 × 0.1 − 20 × 0.1 = −2. A receipt for 0 would drop what the customer is owed, so it is
  // refused until the 2 has been paid out.
  expect(await pay('o1', 0, { payments: [] })).toMatchObject({ reason: 'owes_customer', due: -2 })
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 2 })
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 0 })
  written(await pay('o1', 0, { payments: [] }))
  expect([row('SELECT status FROM orders'), rows('SELECT amount FROM cash_movements')]).toEqual([
    { status: 'closed' },
    [{ amount: 2 }],
  ])
  order('o2', [{ unit_price: 1 }, back({ product_name: 'VIDANGE', credit_note: '123456' }, 1, 5)])
  // This bill stands at 1 − 5 = −4, but a credit note is never turned into cash here.
  expect(await orders['db:orders:give-back']('o2')).toMatchObject({ cash: 0 })
})

test('a bill is paid in the coins that the cashier was shown, whatever the setting says by now', async () => {
  const { order, pay, row, till } = openCounter()
  const status = (id: string) => row(`SELECT status FROM orders WHERE id = '${id}'`)
  const sale = (id: string, cash_rounding: number, total = 12.3) =>
    pay(id, total, { cash_rounding, payments: [{ media: 'cash', amount: total }] })
  for (const id of ['o1', 'o2', 'o3']) order(id, [{ unit_price: 12.32 }])
  // The receipt brings its own coin: 12.32 in steps of 0.05 is 12.30, which pays the bill before
  // the setting is made.
  written(await sale('o1', 0.05))
  till.settings.set('cash_rounding', '0.05')
  // With 0 nothing is rounded, so 0.02 stays due and the order stays open, although the setting is
  // 0.05 by now.
  written(await sale('o2', 0))
  // Nobody gets a bill for nothing by naming a coin that doesn't exist.
  written(await sale('o3', 50, 5))
  expect(['o1', 'o2', 'o3'].map(status)).toMatchObject([
    { status: 'closed' },
    { status: 'open' },
    { status: 'open' },
  ])
})

test('money that went back counts for nothing, whichever window still shows it', async () => {
  const { orders, add, pay } = open()
  await add(card)
  expect(await orders['db:orders:give-back']('o1', { all: true })).toMatchObject({ cards: 15 })
  // 15 + 10 matches the bill of 25, so the sum alone wouldn't give it away. The card line must be
  // checked against what still waits on the order.
  const stale = { payments: [card, { media: 'cash', amount: 10 }] }
  expect(await pay('o1', 25, stale)).toMatchObject({ reason: 'invalid_payments' })
  // A register that didn't hear of it tells the payment again.
  expect(await add(card)).toEqual({ ok: true, payments: [] })
})

test('an order is not cancelled while a card is being charged for it', async () => {
  const { orders, till } = open()
  // Replaced by the promise's resolver once chargeFor runs the callback, which keeps the charge
  // under way until the test answers. Awaiting `charging` before that would never end.
  let answer = (_: { ok: boolean; code?: string }) => {}
  const charging = chargeFor(till, 'o1', 2500, ({ id }) => {
    till.db.write((tx) => noteTrail(tx, id, {}))
    return new Promise<{ ok: boolean; code?: string }>((done) => (answer = done))
  })
  // No payment line was added; the 2500 cents being charged are enough to block both ways of
  // ending the order.
  const refused = { ok: false, reason: 'has_payments', amount: 25 }
  expect(await orders['db:orders:delete']('o1')).toEqual(refused)
  expect(await orders['db:orders:update']('o1', { status: 'cancelled' })).toEqual(refused)
  till.db.write((tx) => declineCharges(tx, 'o1'))
  answer({ ok: false, code: 'DECLINED' })
  await charging
  expect(await orders['db:orders:delete']('o1')).toEqual({ ok: true })
})

test('what a guest has paid at another till is not taken here too', async () => {
  // Plays another till that has the same order with 5 waiting on it. It reads `shop`, declared
  // further down, so it may run only once the shop is open.
  const claim = async (id: string) => {
    const copy = { ...peerOrderSnapshot(shop.till.db, id), waiting: 5 }
    return { ok: true as const, copies: [copy], end: () => {} }
  }
  const shop = openCounter({ peers: { ...noPeers, claim } })
  shop.order('o1', [{ unit_price: 20 }])
  expect(await shop.pay('o1', 20)).toEqual({ ok: false, reason: 'money_elsewhere', due: 5 })
  expect(await shop.orders['db:orders:paid-there']('o1')).toBe(5)
  const charge = async () => 'charged'
  // Of the 20, 5 is paid elsewhere, so at most 1500 cents may be charged here. 1501 fails for that
  // reason, while 2001 is more than the whole bill.
  expect(await chargeOnce(shop.till, 'o1', 1501, charge)).toEqual({ ok: false, code: 'PAID_ELSEWHERE' })
  expect(await chargeOnce(shop.till, 'o1', 1500, charge)).toBe('charged')
  expect(await chargeOnce(shop.till, 'o1', 2001, charge)).toEqual({ ok: false, code: 'LESS_DUE' })
  // A part of 10 passes, since 10 + 5 stays within the 20.
  written(await shop.pay('o1', 10, { split_paid_slices: 1 }))
})

test('a cent that no coin pays keeps no order from ending', async () => {
  const { till, orders, add, pay, row } = open()
  till.settings.set('cash_rounding', '0.05')
  await add({ ...card, amount: 0.01 })
  // 24.99 and the waiting 0.01 make 25. No 0.05 coin can hand that cent back, so give-back pays 0,
  // and the order must still be able to close.
  written(await pay('o1', 24.99))
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 0 })
  await orders['db:orders:update']('o1', { status: 'closed' })
  expect(row('SELECT status, prepaid_lines FROM orders')).toEqual({ status: 'closed', prepaid_lines: null })
})

test('bottles worth more than what is left of a part-paid bill are paid out, too', async () => {
  const { orders, pay, row, out } = open()
  const split_lines = [{ order_item_id: 'o1-1', qty: 1, unit_price: 20 }]
  written(await pay('o1', 20, { split_mode: 'items', split_lines }))
  await orders['db:order-items:add']({
    order_id: 'o1',
    product_name: 'VIDANGE Cola',
    bottles: 'returned',
    unit_price: -8,
  })
  // After the receipt for 20 only 5 is left, and the bottles take off 8, so 3 is paid out.
  expect(await orders['db:orders:give-back']('o1')).toMatchObject({ cash: 3 })
  expect(await orders['db:orders:update']('o1', { status: 'closed' })).toMatchObject({ due: 0 })
  written(await pay('o1', 0, { payments: [] }))
  // The total agrees with the receipt: 25 − 8 = 17, and the 3 paid out brings it to 20.
  expect([out(), row('SELECT status, total FROM orders')]).toMatchObject([
    [{ amount: 3 }],
    { status: 'closed', total: 20 },
  ])
})
