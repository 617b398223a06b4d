/*
 * Lets several tills work together over real local sockets: who may read whom, how they find each
 * other, and how they keep one payment, dish or order from being handled twice. Tills are made by
 * start, and most tests introduce them with meet; those on discovery let them announce themselves
 * over UDP. Time is mostly a hand clock, while the network runs in real time, so many checks
 * advance the clock inside waitFor until the answers have come. shareTable gives two tills their
 * own copy of the same open order, which most payment tests begin with.
 */
import { createSocket } from 'node:dgram'
import { createServer as createWebServer, request } from 'node:http'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { accepted } from '@zoltpos/cloud-sync/line/testing'
import { addOrderGiftHold } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { utcStamp } from '@zoltpos/pos-core/time'
import { fireAll } from '@zoltpos/pos-services/kitchen/fire'
import { activeOrderOf, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { createOrder } from '@zoltpos/pos-services/orders/create'
import { addOrderItem } from '@zoltpos/pos-services/orders/lines'
import { addPayment } from '@zoltpos/pos-services/orders/money/money-taken'
import { pollPhoneOrders } from '@zoltpos/pos-services/orders/outside/phone-queue'
import { refuseOrder, takeInOrder } from '@zoltpos/pos-services/orders/outside/taken-in'
import { adoptPeerOrder } from '@zoltpos/pos-services/orders/peers/adoption'
import { chargeOnce } from '@zoltpos/pos-services/orders/peers/paid-there'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { chargeFor } from '@zoltpos/terminals/card-charges'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { takePeerNews } from './peers/news'
import { createPeerPoll, startLanPeer } from './peers/poll'
import { phoneTables } from './phones/tables'
import { meet, ownUdpPort, type ShopTill, seat, shopTill } from './testing'

const open: ShopTill[] = []
/**
 * Notes the till so that its server is stopped after the test, also when an expectation fails.
 */
async function start(...options: Parameters<typeof shopTill>) {
  const till = await shopTill(...options)
  open.push(till)
  return till
}
afterEach(() => Promise.all(open.splice(0).map(({ lan }) => lan.stopServer())))

/**
 * Gives the status with the reason, since both must be the same for paths that exist and paths
 * that don't.
 */
const get = async (url: string, path: string, headers = {}) => {
  const answer = await fetch(url + path, { headers })
  return [answer.status, (await answer.json()).reason]
}

test('who does not know the key learns nothing, not even which paths exist', async () => {
  const { url } = await start()
  // The same path in other case, percent-encoded ("%70" is "p") and behind a detour, and one that
  // leads nowhere. All must ask for the key before anything else is looked at.
  for (const path of ['/peer/state', '/Peer/state', '/%70eer/state', '/peer/nothing', '/x/../peer/state']) {
    expect(await get(url, path), path).toEqual([401, 'peer_auth'])
  }
  expect(await get(url, '/nothing')).toEqual([404, 'not_found'])
  // An absolute address in the request line leads to the same place.
  const { hostname, port } = new URL(url)
  // fetch can't send a whole address as the path, but request can. resume drops the body, so the
  // connection can finish.
  const status = await new Promise((done) =>
    request({ hostname, port, path: `${url}/peer/state` }, (answer) => {
      answer.resume()
      done(answer.statusCode)
    }).end(),
  )
  expect(status).toBe(401)
})

test('tills of one shop read each other; those of another only with its key', async () => {
  const bar = await start({ name: 'Bar' })
  const terrace = await start()
  const stranger = await start({ key: 'cd'.repeat(32) })
  seat(bar, 'order-1')
  expect(await terrace.lan.door.ask(`${bar.url}/peer/state`)).toMatchObject({
    pos_name: 'Bar',
    version: '2.0.0',
    online: true,
    tables: [{ order_id: 'order-1', total: 10, items: [{ product_name: 'Soup', qty: 1 }] }],
  })
  // The refusal for another company is still signed with the shop's key, hence verified: the till
  // can trust the 403. The stranger below can't verify even his 401.
  expect(await terrace.fetch(`${bar.url}/peer/state?company_id=other`)).toMatchObject({
    status: 403,
    verified: true,
  })
  expect(await stranger.fetch(`${bar.url}/peer/state`)).toMatchObject({
    ok: false,
    status: 401,
    verified: false,
  })
})

test('tills whose clocks differ go by the back office, and say so where they never heard it', async () => {
  const noon = Date.UTC(2027, 0, 4, 12)
  const bar = await start({ clock: handClock(noon) })
  // Five minutes ahead, which is what the bar's event then names as the difference.
  const terrace = await start({ clock: handClock(noon + 5 * 60_000) })
  const ask = () => terrace.fetch(`${bar.url}/peer/state`)
  expect((await ask()).status).toBe(401)
  expect(bar.till.events.sent).toMatchObject([{ name: 'peer:events', args: [{ clocksDiffer: 5 }] }])
  // With the same time from the back office, the two clocks no longer matter, though they still
  // differ.
  for (const { cloud } of [bar, terrace]) cloud.time = () => noon
  expect(await ask()).toMatchObject({ ok: true, verified: true })
})

test('tills find each other, show their tables and forget a till that fell silent', async () => {
  const clock = handClock()
  // The three tills share one port and so hear each other's announcements; what keeps the third
  // apart is its company.
  const discoveryPort = ownUdpPort()
  const bar = await start({ clock, discoveryPort, name: 'Bar' })
  const terrace = await start({ clock, discoveryPort })
  const elsewhere = await start({ clock, discoveryPort, company: 'company-2' })
  const stops = [bar, terrace, elsewhere].map(({ lan }) => lan.discovery.start())
  try {
    // The clock moves five seconds per attempt, because announcements go by the clock while the
    // packets need real time.
    await vi.waitFor(async () => {
      await clock.advance(5000)
      expect(terrace.lan.door.list()).toMatchObject([{ url: bar.url }])
    })
    expect(elsewhere.lan.door.list()).toEqual([])

    seat(bar, 'order-1')
    const { discovery, door } = terrace.lan
    const poll = createPeerPoll({ ...terrace.till, discovery, ask: door.ask })
    expect(await poll()).toMatchObject({
      events: [],
      states: [{ entity_id: 'table-5', payload: { by: 'Bar', order_id: 'order-1', total: 10 } }],
    })

    // One missed answer doesn't free the table.
    await bar.lan.stopServer()
    expect((await poll()).states).toMatchObject([{ entity_id: 'table-5', payload: { occupied: true } }])
    // Now the announcements end too. Once the bar has dropped out of the list, the next poll
    // reports its table as lost.
    stops[0]!()
    await vi.waitFor(async () => {
      await clock.advance(5000)
      expect(terrace.lan.door.list()).toEqual([])
    })
    expect(await poll()).toEqual({ events: [], states: [], lost: ['table-5'] })
  } finally {
    for (const stop of stops) stop()
  }
})

test('a stranger on the Wi-Fi is no till, whatever he announces', async () => {
  const clock = handClock()
  const discoveryPort = ownUdpPort()
  const bar = await start({ clock, discoveryPort })
  const terrace = await start({ clock, discoveryPort })
  const stops = [bar, terrace].map(({ lan }) => lan.discovery.start())
  let asked = 0
  // Answers whatever it is asked with a friendly but unsigned body, and counts the requests.
  const stranger = createWebServer((_, reply) => {
    asked++
    reply.end('{"ok":true,"till":"phone"}')
  })
  await new Promise<void>((listening) => stranger.listen(0, '127.0.0.1', listening))
  const own = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`
  const socket = createSocket('udp4')
  // Goes to the broadcast address of the loopback network, so both tills on this port receive it.
  const announce = (id: string, urls: string[]) =>
    socket.send(JSON.stringify({ id, urls, scope: 'company-1' }), discoveryPort, '127.255.255.255')
  try {
    await new Promise<void>((bound) => socket.bind(0, '127.0.0.1', bound))
    socket.setBroadcast(true)
    await vi.waitFor(async () => {
      // He announces his own address, and also the real tills' addresses under other ids, which
      // must not list a till twice or make it find itself.
      announce('phone', [own])
      announce('bar', [bar.url])
      announce('terrace', [terrace.url])
      await clock.advance(5000)
      // More than four requests show that his address was really tried, and still it is not
      // listed.
      expect([asked > 4, bar.lan.door.list(), terrace.lan.door.list()]).toMatchObject([
        true,
        [{ url: terrace.url }],
        [{ url: bar.url }],
      ])
    })
    expect([bar, terrace].map(({ lan }) => lan.door.list().length)).toEqual([1, 1])
    seat(bar, 'order-1')
    // A claim asks the listed tills; the stranger neither blocks it nor counts.
    expect(await bar.lan.door.claim('order-1')).toMatchObject({ ok: true })
  } finally {
    for (const stop of stops) stop()
    socket.close()
    stranger.close()
  }
})

test('of two tills that take the same payment at the same moment, one goes on', async () => {
  const clock = handClock()
  const tills = [await start({ clock }), await start({ clock }), await start({ clock })]
  for (const till of tills) seat(till, 'order-1')
  meet(tills)
  const claim = ({ lan }: ShopTill, order = 'order-1') => lan.door.claim(order)

  // All three ask at once, so each is asked by the others while its own claim is still open.
  const claims = await Promise.all(tills.map((till) => claim(till)))
  expect(claims.filter(({ ok }) => ok)).toHaveLength(1)
  const payer = claims.findIndex(({ ok }) => ok)
  // The next till in the circle: after number 2 comes number 0.
  const other = tills[(payer + 1) % 3]!
  // Still at the fiscal device.
  expect(await claim(other)).toEqual({ ok: false, reason: 'busy' })
  // A claim holds one order, not the till: another order can be claimed meanwhile.
  expect(await claim(other, 'order-2')).toMatchObject({ ok: true })

  // It gave up: the customer can pay at another till.
  for (const held of claims) if (held.ok) held.end()
  const later = await claim(other)
  // The winner gets the copies of both other tills, to see whether its own bill is still up to
  // date.
  expect(later).toMatchObject({ ok: true, copies: [{ order_id: 'order-1' }, { order_id: 'order-1' }] })
  if (later.ok) later.end()
  // What a guest has paid there, and waits for its receipt, is told with it, and what his card is paying.
  const prepaid = JSON.stringify([{ media: 'card', amount: 4 }])
  tills[payer]!.till.db.write((tx) => tx.prepare('UPDATE orders SET prepaid_lines = ?').run(prepaid))
  // Replaced once the terminal is called; until then the card payment hangs, and calling it makes
  // the terminal refuse.
  let refuse = () => {}
  const terminal = () => new Promise<{ ok: false }>((done) => (refuse = () => done({ ok: false })))
  const charging = chargeFor(tills[payer]!.till, 'order-1', 300, terminal)
  const told = await claim(other)
  // 4 is already paid by card, and the running charge of 300 is 3.00 more: 7 in all.
  expect(told.ok && told.copies).toContainEqual(expect.objectContaining({ waiting: 7 }))
  refuse()
  await charging
  if (told.ok) told.end()
  tills[payer]!.till.db.write((tx) => tx.prepare('UPDATE orders SET prepaid_lines = NULL').run())

  // It is paid: the other tills learn so even before they have closed their copy.
  tills[payer]!.till.db.write((tx) => {
    tx.prepare(
      `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total) VALUES ('r', 'order-1', 1, 'cash', 10)`,
    ).run()
    tx.prepare("UPDATE orders SET paid_amount = 10 WHERE id = 'order-1'").run()
  })
  expect(await claim(other)).toEqual({ ok: false, reason: 'paid_elsewhere' })
})

test('a till that has just started hears what the others have cashed before it cashes anything', async () => {
  const clock = handClock()
  const discoveryPort = ownUdpPort()
  const bar = await start({ clock, discoveryPort })
  const stops = [bar.lan.discovery.start()]
  try {
    seat(bar, 'order-1')
    await clock.advance(5000)
    expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })

    const restarted = await start({ clock, discoveryPort })
    seat(restarted, 'order-1')
    stops.push(restarted.lan.discovery.start())
    // Not awaited: the payment starts before the till knows of any other. It has to wait for
    // discovery, or it would go through as if the till were alone.
    const paying = pay(restarted, 10)
    await vi.waitFor(() => expect(restarted.lan.door.list()).toHaveLength(1))
    await clock.advance(5000)
    expect(await paying).toEqual({ ok: false, reason: 'paid_elsewhere' })
  } finally {
    for (const stop of stops) stop()
  }
})

/** Two tills with the same table open. */
async function shareTable() {
  // Each till has its own copy of order-1, a soup for 10, and knows the other. Nothing polls until
  // a test starts it, so by then the copies can differ.
  const clock = handClock()
  const [bar, terrace] = [await start({ clock, name: 'Bar' }), await start({ clock, name: 'Terrace' })]
  for (const till of [bar, terrace]) seat(till, 'order-1')
  meet([bar, terrace])
  return { bar, terrace, clock }
}
const pay = ({ till }: ShopTill, total: number, more = {}) =>
  createReceipt(till, { order_id: 'order-1', total, payments: [{ media: 'cash', amount: total }], ...more })

test('a bill that another till has changed is looked at again before it is paid', async () => {
  const { bar, terrace } = await shareTable()
  await addOrderItem(bar.till, { order_id: 'order-1', product_name: 'Steak', unit_price: 30 })
  // The bar's bill is at 40, the terrace's at 10. The refused attempt has brought the steak over,
  // so 40 is accepted next.
  expect(await pay(terrace, 10)).toEqual({ ok: false, reason: 'order_changed' })
  expect(await pay(terrace, 40)).toMatchObject({ receipt_number: 1 })
  expect(await pay(bar, 40)).toEqual({ ok: false, reason: 'paid_elsewhere' })
})

test('what two tills know beyond a paid bill is one bill for both', async () => {
  const { bar, terrace, clock } = await shareTable()
  const kitchen = await start({ clock, name: 'Kitchen' })
  seat(kitchen, 'order-1')
  const others = [terrace, kitchen]
  await addOrderItem(terrace.till, { order_id: 'order-1', product_name: 'Coffee', unit_price: 2 })
  // Gives the kitchen the terrace's coffee, so both hold 12 while the bar still has 10.
  for (const { till } of others)
    await adoptPeerOrder(till, { order_id: 'order-1', ...peerOrderSnapshot(terrace.till.db, 'order-1') })
  // It reaches neither of them.
  meet([bar])
  meet(others)
  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  for (const { till, lan } of [bar, ...others]) startLanPeer(till, lan)
  meet([bar, ...others])
  const open = () => others.map(({ till }) => activeOrderOf(till.db, 'table-5'))
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(open()).toMatchObject([{ total: 2 }, { total: 2 }])
  })
  // The terrace and the kitchen each split off the coffee for 2 by themselves. The first till's id
  // is used at both, so the kitchen's refusal shows that they chose the same one; with two ids the
  // coffee could be paid twice.
  const id = open()[0]!.id
  expect(await pay(terrace, 2, { order_id: id })).toMatchObject({ receipt_number: 1 })
  expect(await pay(kitchen, 2, { order_id: id })).toMatchObject({ ok: false })
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(open()).toEqual([undefined, undefined])
  })
})

test('nobody pays for a bill that another till has cancelled, but for what was ordered since', async () => {
  const { bar, terrace } = await shareTable()
  expect(await cancelOrder(terrace.till, 'order-1')).toEqual({ ok: true })
  const emit = vi.spyOn(bar.till.events, 'emit')
  const charge = vi.fn()
  // 1000 is the 10.00 of the bill in cents. Nothing is due any more, so the card must not be
  // charged at all.
  expect(await chargeOnce(bar.till, 'order-1', 1000, charge)).toMatchObject({ code: 'LESS_DUE' })
  expect(charge).not.toHaveBeenCalled()
  // A screen that shows it leaves it.
  expect(emit).toHaveBeenCalledWith('peer:events', { events: [], states: [], cancelled: ['order-1'] })
  expect(await pay(bar, 10)).toEqual({ ok: false, reason: 'order_ended' })

  const { bar: inside, terrace: outside } = await shareTable()
  expect(await cancelOrder(outside.till, 'order-1')).toEqual({ ok: true })
  await addOrderItem(inside.till, { order_id: 'order-1', product_name: 'Coffee', unit_price: 2 })
  // 12 is the cancelled soup and the coffee together. The refusal ends the old bill and leaves the
  // coffee on a new one, which can then be paid for 2.
  expect(await pay(inside, 12)).toEqual({ ok: false, reason: 'order_ended' })
  const { id } = activeOrderOf(inside.till.db, 'table-5')!
  expect(await pay(inside, 2, { order_id: id })).toMatchObject({ receipt_number: 1 })
})

test('two guests pay their halves at two tills at once, and nobody pays a third', async () => {
  const { bar, terrace, clock } = await shareTable()
  const payBoth = async (split_paid_slices: number) => {
    // Both tills name the same slice, as neither knows of the other's guest yet.
    const half = { split_people: 2, split_paid_slices }
    const answers: unknown[] = []
    // Both payments are started without waiting. One may find the other busy, and the clock is
    // moved in small steps so that it can try again.
    for (const till of [bar, terrace]) void pay(till, 5, half).then((answer) => answers.push(answer))
    await vi.waitFor(async () => {
      await clock.advance(250)
      expect(answers).toHaveLength(2)
    })
    return answers
  }
  // 5 and 5 make up the 10. A further half at either till would be more than the bill.
  expect(await payBoth(1)).toMatchObject([{ receipt_number: 1 }, { receipt_number: 1 }])
  expect(await payBoth(2)).toMatchObject([{ ok: false }, { ok: false }])
})

test('what is ordered while another till takes the money is a bill of its own, which ends with its table', async () => {
  const { bar, terrace, clock } = await shareTable()
  for (const { till, lan } of [bar, terrace]) startLanPeer(till, lan)
  // In the order the bills were written. SQLite turns a decimal total into text with its fraction,
  // hence "10.0".
  const bills = () =>
    terrace.till.db
      .prepare<{ bill: string }>(
        `SELECT o.status || ' ' || o.total AS bill FROM orders o WHERE table_id = 'table-5' ORDER BY o.rowid`,
      )
      .all()
      .map(({ bill }) => bill)
  const hear = (expected: string[]) =>
    vi.waitFor(async () => {
      // Long before the next look.
      await clock.advance(100)
      expect(bills()).toEqual(expected)
    })

  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  // The terrace hasn't been told of the payment when it adds the coffee, so the coffee lands on
  // the paid order first and has to be moved to a bill of its own.
  await addOrderItem(terrace.till, { order_id: 'order-1', product_name: 'Coffee', unit_price: 2 })
  await hear(['closed 10.0', 'in-progress 2.0'])

  await vi.waitFor(async () => {
    await clock.advance(100)
    // Fails until the bar has heard of the coffee's bill, so it is repeated.
    expect(await takeOverTable(bar.till, 'table-5')).toBeTruthy()
  })
  bar.till.db.write((tx) =>
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('table-6', 'room', '6')").run(),
  )
  const { id } = createOrder(bar.till, { table_id: 'table-6' })
  await addOrderItem(bar.till, { order_id: id, product_name: 'Soup', unit_price: 5 })
  // The coffee now belongs to table 6 at the bar, so the terrace must end its copy; otherwise it
  // could be paid at both tills.
  expect(await transferTable(bar.till, 'table-5', 'table-6')).toMatchObject({ mode: 'merged' })
  await hear(['closed 10.0', 'cancelled 2.0'])
})

test('whoever ends a bill knows what another till holds for it', async () => {
  const { bar, terrace } = await shareTable()
  const paid = { id: 'visa', media: 'card', amount: 4 } as const
  expect(await addPayment(terrace.till, 'order-1', paid)).toMatchObject({ ok: true })
  // The 4 were taken at the terrace and the bar learns of them on asking. Cancelling would lose a
  // payment.
  expect(await cancelOrder(bar.till, 'order-1')).toEqual({ ok: false, reason: 'has_payments', amount: 4 })
  terrace.till.db.write((tx) => tx.prepare('UPDATE orders SET prepaid_lines = NULL').run())

  // A credit note that was taken into the bill there is spent with it, once: each guest's part with his receipt.
  const note = { hold_id: 'hold-0001', code: 'NOTE1', amount: 3 }
  // The hold and the line of -3 belong together: with the soup for 10 the bill comes to 7.
  terrace.till.db.write((tx) => addOrderGiftHold(tx, 'order-1', note))
  await addOrderItem(terrace.till, {
    order_id: 'order-1',
    product_name: 'BUONO A CREDITO NOTE1',
    credit_note: 'NOTE1',
    unit_price: -3,
  })
  const spent = () => bar.till.db.prepare('SELECT request_id, amount FROM giftcard_hold_outbox').all()
  const half = { split_people: 2, split_paid_slices: 1 }
  expect(await pay(bar, 3, half)).toMatchObject({ receipt_number: 1 })
  expect(await pay(bar, 4)).toMatchObject({ receipt_number: 2 })
  // The note is shared out by what each guest pays. The first pays 3 of 7: 3 × 3 / 7 = 1.2857, so
  // 1.29; the second gets the rest, 1.71, and together that is the 3 of the note. The ids differ
  // so that the second part isn't taken for a repeat of the first.
  expect(spent()).toEqual([
    { request_id: 'note-hold-0001', amount: 1.29 },
    { request_id: 'note-hold-0001-p2', amount: 1.71 },
  ])
})

test('a dish is sent, and an order from outside taken in, by one till', async () => {
  const { bar, terrace } = await shareTable()
  // Both copies look as if the soup had not been sent to the kitchen yet.
  for (const { till } of [bar, terrace])
    till.db.write((tx) => tx.prepare("UPDATE order_items SET status = 'pending', revision = 0").run())
  // One after the other: the terrace learns on asking that the soup has gone out, and fires
  // nothing.
  const fired = [await fireAll(bar.till, 'order-1'), await fireAll(terrace.till, 'order-1')]
  expect(fired).toEqual([
    { ok: true, fired: 1 },
    { ok: true, fired: 0 },
  ])
  const taken = await Promise.all([bar, terrace].map(({ till }) => takeInOrder(till, 'kiosk:7')))
  expect(taken.filter(({ ok }) => ok)).toHaveLength(1)
  // The till that took the order in may ask again and gets the same yes; only the other one is
  // refused.
  expect(await takeInOrder(taken[0]!.ok ? bar.till : terrace.till, 'kiosk:7')).toEqual({ ok: true })
})

test('what one till has refused is cooked by no other, unless its guest never heard of it', async () => {
  const tills = [await start({ name: 'Bar' }), await start({ name: 'Terrace' })] as const
  meet([...tills])
  const [bar, terrace] = tills
  const isTakenIn = async (key: string, heard: boolean) => {
    // The last argument tells the guest. If that fails, the refusal doesn't count for the other
    // tills, and one of them may still cook the order.
    await refuseOrder(bar.till, key, async () => ({ ok: heard }))
    return (await takeInOrder(terrace.till, key)).ok
  }
  expect([await isTakenIn('online:8', true), await isTakenIn('online:9', false)]).toEqual([false, true])
})

test('what a waiter’s phone ordered through the back office is written by one till', async () => {
  const tills = [await start({ name: 'Bar' }), await start({ name: 'Terrace' })]
  meet(tills)
  const items = [{ product_name: 'Soup', qty: 1, unit_price: 7 }]
  const waiting = [1, 2, 3, 4].map((id) => ({ id: `phone-${id}`, customer_name: `Guest ${id}`, items }))
  // The back office's waiting list, shared by both tills. An order leaves it when some till
  // acknowledges it.
  const left = new Set(waiting)
  const reply = ({ path }: { path: string }) => {
    for (const order of waiting) if (path.endsWith(`/${order.id}/ack`)) left.delete(order)
    return accepted({ ok: true, orders: path.endsWith('/pending') ? [...left] : [] })
  }
  for (const { cloud } of tills) cloud.reply = reply
  const written = () =>
    tills.flatMap(({ till }) => till.db.prepare('SELECT customer_name FROM orders').all()).length
  await vi.waitFor(async () => {
    // Both ask at the same moment and may be given the same orders. Four written orders, not
    // eight, show that they agreed on who takes which.
    await Promise.all(tills.map(({ till }) => pollPhoneOrders(till)))
    expect(left.size).toBe(0)
  })
  expect(written()).toBe(4)
})

test('what another till has cooked and cashed isn’t cooked again; what was ordered since is, on its own bill', async () => {
  const { bar, terrace, clock } = await shareTable()
  // Only the terrace still believes that the soup has to be cooked; the bar's copy is left as it
  // was.
  terrace.till.db.write((tx) => tx.prepare("UPDATE order_items SET status = 'pending'").run())
  expect(await pay(bar, 10)).toMatchObject({ receipt_number: 1 })
  await addOrderItem(terrace.till, { order_id: 'order-1', product_name: 'Coffee', unit_price: 2 })
  // The coffee isn't sent either: it still stands on the paid bill, and has to get its own through
  // polling first.
  expect(await fireAll(terrace.till, 'order-1')).toEqual({ ok: false, reason: 'paid_elsewhere' })
  const sent = () =>
    terrace.till.db.prepare("SELECT product_name AS name FROM order_items WHERE status = 'sent'").all()
  expect(sent()).toEqual([])
  for (const { till, lan } of [bar, terrace]) startLanPeer(till, lan)
  await vi.waitFor(async () => {
    await clock.advance(100)
    expect(activeOrderOf(terrace.till.db, 'table-5')).toMatchObject({ total: 2 })
  })
  const { id } = activeOrderOf(terrace.till.db, 'table-5')!
  expect([await fireAll(terrace.till, id), sent()]).toEqual([{ ok: true, fired: 1 }, [{ name: 'Coffee' }]])
})

test('whoever adds to a table that another till holds joins its bill', async () => {
  const [bar, terrace] = [await start({ name: 'Bar' }), await start({ name: 'Terrace' })]
  seat(bar, 'order-1')
  seat(terrace, 'elsewhere')
  // seat puts its order on table 5, so the terrace's own is moved to table 6 to leave table 5 to
  // the bar.
  terrace.till.db.write((tx) => {
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('table-6', 'room', '6')").run()
    tx.prepare("UPDATE orders SET table_id = 'table-6'").run()
  })
  meet([bar, terrace])
  const { discovery, door } = terrace.lan
  // A single poll, taken in by hand: from now on the terrace knows that table 5 is occupied,
  // without having a copy of its order.
  takePeerNews(terrace.till, await createPeerPoll({ ...terrace.till, discovery, ask: door.ask })())

  expect(phoneTables(terrace.till)).toMatchObject([
    { id: 'table-5', occupied: true, order_id: 'order-1' },
    { id: 'table-6', occupied: true, order_id: 'elsewhere' },
  ])
  const moved = await transferTable(terrace.till, 'table-6', 'table-5')
  expect(moved).toEqual({ ok: true, mode: 'merged', targetOrderId: 'order-1' })
  // The terrace now has order-1 itself, with the bar's soup and its own: 10 and 10.
  expect(orderById(terrace.till.db, 'order-1')).toMatchObject({ total: 20 })
})

test('a till that hangs holds up one payment for two seconds, and the next ones for half a second', async () => {
  const bar = await start()
  const sockets = new Set<Socket>()
  // Accepts connections and says nothing, unlike a till that is switched off, which would fail at
  // once.
  const silent = createServer((socket) => void sockets.add(socket))
  await new Promise<void>((listening) => silent.listen(0, '127.0.0.1', listening))
  const { port } = silent.address() as AddressInfo
  bar.lan.discovery.live = () => [{ id: 'x', urls: [`http://127.0.0.1:${port}`], answeredAt: 0 }]
  const patience: number[] = []
  const timeout = AbortSignal.timeout.bind(AbortSignal)
  const spy = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    patience.push(ms)
    // Notes the time that was asked for but waits a twentieth of it: 100 ms instead of 2000.
    return timeout(ms / 20)
  })
  onTestFinished(() => spy.mockRestore())
  // Silence doesn't forbid a payment: both claims succeed, the second after a shorter wait, since
  // the till is known to hang.
  for (const _ of [1, 2]) expect(await bar.lan.door.claim('order-1')).toMatchObject({ ok: true })
  expect(patience).toEqual([2000, 500])
  // Closing a server leaves its open connections alone, so they are ended here.
  for (const socket of sockets) socket.destroy()
  silent.close()
})

test("a kitchen sees another till's dishes and says when they are done", async () => {
  const bar = await start({ name: 'Bar' })
  const kitchen = await start()
  seat(bar, 'order-1')
  bar.till.db.write((tx) => tx.prepare("UPDATE orders SET notes = 'No nuts!'").run())
  const tickets = async () => (await kitchen.lan.door.ask(`${bar.url}/peer/kds`))?.tickets
  expect(await tickets()).toMatchObject([
    {
      id: 'peer:order-1:kitchen',
      table_name: '5',
      note: 'No nuts!',
      status: 'new',
      items: [{ name: 'Soup', qty: 1 }],
    },
  ])
  // Sends back the dishes as the kitchen saw them. The bar compares them with its own, so a dish
  // that has been altered since isn't marked as done by mistake.
  const bump = (company_id: string, name = 'Soup') => {
    const items = [{ name, qty: 1, notes: null }]
    const body = JSON.stringify({ company_id, item_ids: ['order-1-1'], items, status: 'served' })
    return kitchen.fetch(`${bar.url}/peer/kds/bump`, { method: 'POST', body })
  }
  expect((await bump('company-1', 'Soup with nuts')).text).toContain('"changed"')
  expect(await bump('company-2')).toMatchObject({ status: 403, verified: true })
  expect(await bump('company-1')).toMatchObject({ ok: true, verified: true })
  expect(await tickets()).toEqual([])
  // The kitchen said "served", but for the bar's order line that means ready.
  expect(bar.till.db.prepare('SELECT status FROM order_items').get()).toEqual({ status: 'ready' })

  // That kitchen may not reach the back office: displays hear of it from here.
  bar.cloud.reply = () =>
    accepted({ tickets: [{ id: 'k', local_ref: 'order-1:kitchen', status: 'preparing' }] })
  // The report to the back office isn't part of the kitchen's answer; it follows once the clock
  // has moved on.
  await bar.till.clock.advance(900)
  expect(bar.cloud.asked.at(-1)).toMatchObject({
    path: '/api/pos/kds/k/status',
    body: { status: 'ready' },
  })
})

test('without the back office, a kitchen also sees what was paid at the counter before it is cooked', async () => {
  const bar = await start({ name: 'Bar' })
  bar.cloud.online = () => false
  const kitchen = await start()
  seat(bar, 'order-1')
  seat(bar, 'order-2')
  // Closes both orders and dates them now. Only order-2 loses its table below, so it alone looks
  // like a sale at the counter, and order-1 must not show up in the kitchen.
  bar.till.db.write((tx) =>
    tx.prepare("UPDATE orders SET status = 'closed', created_at = ?").run(utcStamp(bar.till.clock.now())),
  )
  bar.till.db.write((tx) => tx.prepare("UPDATE orders SET table_id = NULL WHERE id = 'order-2'").run())
  expect(await kitchen.lan.door.ask(`${bar.url}/peer/kds`)).toMatchObject({
    tickets: [{ id: 'peer:order-2:kitchen', items: [{ name: 'Soup' }] }],
  })
})
