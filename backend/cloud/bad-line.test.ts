/*
 * Puts a till through a full day while the back office drops, delays, falsifies or refuses
 * requests, and checks that both sides still end with the same figures. Faults are laid out in
 * advance from a seeded generator, guests are served and the day is closed. Then the outbound
 * queue is flushed again and again until it is empty, and only after that are the two sides
 * compared. The first sync must come before the faults, and the comparison after the queue has run
 * dry, because until then the office may lack some of the day.
 */
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { getOutboundPending } from '@zoltpos/cloud-sync/send/pending'
import { r2 } from '@zoltpos/pos-core/money'
import type { TestTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import type { BackOffice, Fault } from '../../tools/back-office/back-office'
import { startConnected } from '../../tools/back-office/testing'
import { catalogueChannels } from '../catalogue/channels'
import { closureChannels } from '../closures/channels'
import { customerChannels } from '../customers/channels'
import { orderChannels } from '../orders/channels'
import { receiptChannels } from '../receipts/channels'
import { timeclockChannels } from '../timeclock/channels'

/**
 * How long a request may wait. The delayed answer among the moods takes 100 ms longer, so it comes
 * too late.
 */
const PATIENCE_MS = 150

/** What the back office does with a request, in place of answering it. The first is what it should. */
const MOODS: Fault[] = [
  {},
  { line: 'drop' },
  { line: 'cut' },
  { line: 'falsify' },
  { line: 'fail' },
  { line: 'page' },
  { delayMs: PATIENCE_MS + 100 },
  { status: 200, json: 'We are back soon' },
  { status: 200, json: { ok: false } },
  { status: 503 },
  { status: 421, json: { ok: false, reason: 'not_home' } },
  { status: 429 },
  { status: 401, json: { ok: false, reason: 'bad_token' } },
]

/** The same numbers in every run. */
function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    // The seed must not be 0, or the state would stay 0 for ever. With seed 1 the first state is
    // 48271, and 48271 % 13 = 2 picks the third mood. The product stays far below 2^53, so no
    // digit is lost.
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

/**
 * Sets up the ways in which guests use the till, each a function that can be called any number of
 * times, and the Z that ends the day. They share one dice, so what they order depends on how often
 * it was rolled before.
 */
function openShop({ office, till }: { office: BackOffice; till: TestTill }, roll: (sides: number) => number) {
  const call = {
    ...orderChannels(till),
    ...receiptChannels(till),
    ...customerChannels(till),
    ...catalogueChannels(till),
    ...timeclockChannels(till),
    ...closureChannels(till),
  }
  const [card] = office.shop.giftCards
  const price = 5.5
  const sell = async (qty: number, payment: object = { media: 'cash' }) => {
    const { id: order_id } = call['db:orders:create']({ type: 'counter' })
    // Every sale belongs to this customer, whose loyalty points are compared at the end.
    await call['db:orders:update'](order_id, { customer_id: 'customer-1' })
    const line = { product_id: 'tiramisu', product_name: 'Tiramisù', qty, unit_price: price, vat_rate: 10 }
    await call['db:order-items:add']({ order_id, ...line })
    const amount = r2(qty * price)
    // The payment is spread after the amount, so a guest can add a medium, a hold or a code while
    // the full price stays paid.
    const payments = [{ amount, ...payment }] as { media: 'cash'; amount: number }[]
    const sale = await call['db:receipts:create']({ order_id, total: amount, payments, coupon_code: 'TEN' })
    // The sale has to succeed on the till whatever the back office is doing.
    expect(sale).toHaveProperty('id')
    return sale as { id: string; receipt_number: number }
  }
  const guests = [
    () => sell(1 + roll(3)),
    () => sell(1 + roll(3), { media: 'card' }),
    async () => {
      // The hold may be refused while the office misbehaves; then nothing is sold and the card
      // must keep its balance.
      const hold = await call['gift_cards:cloud-hold']({ code: card!.code, amount: price })
      if (hold.ok) await sell(1, { media: 'gift_card', hold_id: hold.hold_id, code: card!.code })
    },
    async () => call['db:receipts:void']((await sell(1)).id, 'wrong table'),
    async () => {
      const { receipt_number: number } = await sell(2)
      // The newest order line is the one just sold. One of its two pieces is refunded, so the sale
      // itself stays valid.
      const line = till.db.prepare('SELECT id FROM order_items ORDER BY rowid DESC').get()!
      const items = [{ order_item_id: String(line.id), qty: 1 }]
      expect(await call['db:receipts:refund']({ number, method: 'cash', items })).toHaveProperty('id')
    },
    async () => {
      const payments = [{ media: 'card', amount: price }]
      await call['db:receipts:correct-payment']({ receiptId: (await sell(1)).id, payments } as never)
    },
    () => call['db:cash:add']({ type: 'in', amount: r2(0.01 + roll(5000) / 100) } as never),
    () => syncOnce(till),
    () => call['db:customers:update']('customer-2', { phone: String(roll(1000)) }),
    () => call['db:products:update']('cannolo', { cost: roll(1000) }),
    async () => {
      const receipt = await sell(1)
      // The receipt number makes each address unique, so an address seen twice means an email sent
      // twice.
      await call['receipt:email']({ receiptId: receipt.id, to: `${receipt.receipt_number}@shop.example` })
    },
  ]
  return { guests, closeDay: () => call['closure:do']({ type: 'z' }) }
}

const sum = (amounts: unknown[]) => r2(amounts.reduce<number>((total, each) => total + Number(each), 0))

// Runs seeds 1 to 4, or as many as the DAYS variable says.
test.each(Array.from({ length: Number(process.env.DAYS ?? 4) }, (_, day) => day + 1))(
  'whatever the back office does (%i), it and the till agree to the cent about the day',
  async (seed) => {
    const { office, till } = await startConnected()
    await syncOnce(till)
    const { shop } = office
    const { request } = till.cloud
    // Overrides the timeout of every request, so that a dropped or delayed one costs the test 150
    // ms at most.
    till.cloud.request = (ask) => request({ ...ask, timeoutMs: PATIENCE_MS })
    // Read before the first sale, since gift card payments lower it at the office.
    const balance = shop.giftCards[0]!.balance

    const roll = dice(seed)
    for (let n = 0; n < 150; n++) office.fault({ ...MOODS[roll(MOODS.length)], times: 1 })
    const { guests, closeDay } = openShop({ office, till }, roll)
    // All eleven guests come once, then eleven more picked by the dice. The whole list is built
    // before the first is served, so these picks are rolled ahead of any quantity.
    for (const serve of [...guests, ...guests.map(() => guests[roll(guests.length)]!)]) await serve()
    expect(await closeDay()).toMatchObject({ ok: true })
    // The clock moves a minute before each attempt. The limit of 200 ends the loop if the queue
    // never empties, and the check below then fails.
    for (let pass = 0; pass < 200 && getOutboundPending(till.db).total > 0; pass++) {
      await till.clock.advance(60_000)
      await flushOutbound(till, true)
    }
    expect(getOutboundPending(till.db)).toMatchObject({ total: 0 })
    expect(await syncOnce(till)).toMatchObject({ ok: true })

    const own = (sql: string) => till.db.prepare<{ value: unknown }>(sql).get()?.value
    const all = (sql: string) => till.db.prepare(sql).all()
    // Keys begin with the kind and a colon, so this gathers everything of one kind that the office
    // took in.
    const received = (kind: string) =>
      Object.keys(shop.received).flatMap((key) => (key.startsWith(`${kind}:`) ? [shop.received[key]] : []))
    const emails = (received('email') as { to: string }[]).map(({ to }) => to)
    // Without at least one email, the check for doubles below would prove nothing.
    expect(emails).not.toEqual([])
    const amounts = (kind: string) => (received(kind) as { amount: number }[]).map(({ amount }) => amount)
    // Both lists are sorted by id before they are compared. A refund carries no coupon: its NULL
    // becomes undefined, which toEqual treats like a missing field.
    expect(
      Object.values(shop.receipts)
        .map(({ id, total, voided, coupon_code }) => ({ id, total, voided: Number(voided), coupon_code }))
        .sort((a, b) => (a.id < b.id ? -1 : 1)),
    ).toEqual(
      all(`SELECT id, total, voided, CASE WHEN refund_of IS NULL THEN 'TEN' END AS coupon_code
           FROM receipts ORDER BY id`).map((row) => ({ ...row, coupon_code: row.coupon_code ?? undefined })),
    )
    // The office's figures stand first and the till's own tables give what is expected. Two gift
    // card sales of 5.50, for example, must leave the card 11.00 below its starting balance. A
    // repeated delivery that was counted twice would show in stock, points or drawer, and a lost
    // one as well.
    expect({
      stock: shop.stock.find(({ product_id }) => product_id === 'tiramisu')?.qty,
      card: shop.giftCards[0],
      points: shop.customers.find(({ id }) => id === 'customer-1')?.loyalty_points,
      phone: shop.customers.find(({ id }) => id === 'customer-2')?.phone,
      cost: shop.products.find(({ id }) => id === 'cannolo')?.cost,
      drawer: sum(amounts('cash movement')),
      corrections: received('correction').length,
      closures: received('closure').length,
      emailsTwice: emails.length - new Set(emails).size,
    }).toMatchObject({
      stock: own("SELECT qty AS value FROM inventory WHERE product_id = 'tiramisu'"),
      card: {
        balance: r2(
          balance -
            Number(own("SELECT TOTAL(amount) AS value FROM receipt_payments WHERE media = 'gift_card'")),
        ),
        held: {},
      },
      points: own("SELECT loyalty_points AS value FROM customers WHERE id = 'customer-1'"),
      phone: own("SELECT phone AS value FROM customers WHERE id = 'customer-2'"),
      cost: own("SELECT cost AS value FROM products WHERE id = 'cannolo'"),
      drawer: r2(Number(own('SELECT TOTAL(amount) AS value FROM cash_movements'))),
      corrections: own('SELECT COUNT(*) AS value FROM receipt_payment_corrections'),
      closures: 1,
      emailsTwice: 0,
    })
  },
)
