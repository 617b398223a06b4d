/*
 * Drives the boards for kiosk, web and table orders against a counter opened for the test. Answers
 * put into `shell.answers` stand for the order sources, the board functions carry an order into
 * the counter's database, and the tests then read back the rows, the channels called, the dialog
 * message and the board's state. `beforeEach` builds a new counter and fills in its channels
 * first, so a test replaces single answers after that. The tables of cases check the pure
 * functions for pick-up times, remaining minutes and delivery actions without any order being
 * stored.
 */
import { kioskOrder, onlineOrder, selfOrder } from '@zoltpos/cloud-sync/orders/incoming'
import type { Outcome } from '@zoltpos/pos-core/intake'
import { noPeers } from '@zoltpos/till/peers'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { catalogueChannels } from '../../backend/catalogue/channels'
import { cloudChannels } from '../../backend/cloud/channels'
import { openCounter, written } from '../../backend/receipts/testing'
import { tableChannels } from '../../backend/tables/channels'
import { terminalChannels } from '../../backend/terminals/channels'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useDialogStore } from '../state/dialogs'
import { useInjectedOrdersStore } from '../state/intake'
import { actionsOf, minutesLeft } from './delivery-board'
import { buildKioskLines, kioskBoard, ringUpKioskOrder, setAutoTake, takeKioskOrder, toRingUp } from './kiosk'
import { answerOnlineOrder, confirmOnlineOrder, deferOnlineOrder, laterPickup, onlineBoard } from './online'
import { selfBoard, validateSelfOrder } from './self-orders'

/**
 * Tests with their own peers assign this again and must then put the new counter's channels into
 * `shell.answers`, because the functions copied there earlier still belong to the counter before
 * it.
 */
let shop: ReturnType<typeof openCounter>

beforeEach(async () => {
  await translator.changeLanguage('en')
  shell.reset()
  localStorage.clear()
  shop = openCounter()
  Object.assign(shell.answers, shop.orders, tableChannels(shop.till), catalogueChannels(shop.till))
  // The store belongs to its module and outlives a test; entries left in it would turn up in
  // `waiting()` and make an order look already taken.
  useInjectedOrdersStore.setState({ entries: {} })
})

const pizza = { product_id: 'pizza', name: 'Pizza', qty: 2, unit_price: 10, vat_rate: 12 }
/**
 * Two pizzas at 10 and one portion of olives at 1 on each make 2 × 10 + 2 × 1 = 22, which is the
 * amount paid.
 */
const kiosk = kioskOrder({
  id: 'kiosk-0001',
  order_number: 7,
  service: 'takeaway' as const,
  paid_amount: 22,
  payment: { card_label: 'Debit', card_type: 'debit' },
  items: [{ ...pizza, removed: ['onion'], addons: [{ ...pizza, name: 'Olives', qty: 1, unit_price: 1 }] }],
})

/**
 * Reads the store at each call, so a call after an await sees the entries as they are by then.
 */
const waiting = () => toRingUp(useInjectedOrdersStore.getState().entries)

test('what is added to a dish stands under it, as often as the dish; a menu is one line', () => {
  const menu = kioskOrder({
    ...kiosk,
    items: [{ ...pizza, combo_id: 'lunch', components: ['Pizza', 'Beer'] }],
  })
  // The olives have quantity 1 on a dish of quantity 2, so their line gets 1 × 2 = 2, and `parent:
  // 0` is the index of the pizza's line. The menu keeps its `combo_id`, has an empty `product_id`
  // and lists its components in the note. The match also fixes the number of lines at three.
  expect(buildKioskLines([...kiosk.items, ...menu.items])).toMatchObject([
    { name: 'Pizza', qty: 2, note: 'No onion' },
    { name: 'Olives', qty: 2, parent: 0 },
    { product_id: '', combo_id: 'lunch', note: 'Pizza, Beer' },
  ])
})

test('what a kiosk has charged pays its order once, however often the back office has to be told', async () => {
  // Only `Date` is faked, set to the counter's clock; timers stay real, so awaited work still goes
  // on.
  vi.useFakeTimers({ toFake: ['Date'], now: shop.till.clock.now() })
  onTestFinished(() => void vi.useRealTimers())
  let acks = 0
  // The first acknowledgement makes `acks` 1 and is answered with `ok: false`, the second makes it
  // 2 and succeeds. From then on the source no longer lists the order as pending.
  const isAcked = () => acks > 1
  shell.answers['kiosk:pending'] = () => ({ ok: true, orders: isAcked() ? [] : [kiosk], count: 1 })
  shell.answers['kiosk:ack'] = () => ({ ok: ++acks > 1 })
  await takeKioskOrder(kiosk)
  await kioskBoard.load()
  const record = waiting()[0]!
  const visited: string[] = []
  ringUpKioskOrder((path) => visited.push(path), record)
  expect(visited).toEqual(['/pos?pay=1'])
  const id = record.localOrderId
  // The 22 paid at the kiosk comes back as 2200 cents, and the card type from the order decides
  // the medium used in the payment below.
  const { cents, at, cardType } = terminalChannels(shop.till)['payterm:open'](id)!
  expect([cents, cardType]).toEqual([2200, 'debit'])
  const payments = [{ id: `${id}:${at}`, media: 'card_debit', amount: 22 } as const]
  written(await shop.pay(id, 22, { payments }))

  // The same order is offered once more after it was paid. The count stays at two
  // acknowledgements, and neither the board nor the list to ring up gets the order back.
  await takeKioskOrder(kiosk)
  await kioskBoard.load()
  expect([acks, kioskBoard.store.getState().orders, waiting()]).toEqual([2, [], []])
  expect(shop.orders['db:orders:money-taken'](id)).toMatchObject({ receipts: 22, payments: [] })
  // Its guest fetches it when his number is called: nobody hands it over.
  expect(shop.row('SELECT status FROM orders')).toEqual({ status: 'in-progress' })
  await shop.orders['db:orders:update'](id, { status: 'ready' })
  expect(shop.row('SELECT status FROM orders')).toEqual({ status: 'closed' })
})

// The second case crosses midnight: 23:50 plus 15 minutes is 00:05 on the next day. It also shows
// that seconds are accepted in the input and left out of the result.
test.each([
  ['2027-01-04 12:45', 30, '2027-01-04 13:15'],
  ['2027-01-04 23:50:00', 15, '2027-01-05 00:05'],
])('a pick-up at %s, %d minutes later, is at %s', (pickup, minutes, later) => {
  expect(laterPickup(pickup, minutes)).toBe(later)
})

test("a web order is cooked at the till's prices, its source is asked until it has heard, and it is ready everywhere", async () => {
  // The page's price of 1 differs from the till's 10 on purpose, so the stored `unit_price` tells
  // which of them was used.
  const order = onlineOrder({
    id: 'w1',
    status: 'pending' as const,
    pickup_at: '2027-01-04 12:45',
    items: [{ ...pizza, unit_price: 1 }],
    total: 2,
    coupon_code: 'TEN',
    discount: 3.456,
  })
  shell.answers['online:pending'] = () => ({ ok: true, orders: [order], count: 1 })
  await onlineBoard.load()
  await deferOnlineOrder(order, 30)
  // The pick-up moves from 12:45 to 13:15, and the discount of 3.456 is stored in `prepaid_total`
  // rounded to 3.46.
  expect(shop.row('SELECT type, price_list, pickup_time, prepaid_total FROM orders')).toEqual({
    type: 'takeaway',
    price_list: 2,
    pickup_time: '2027-01-04 13:15',
    prepaid_total: 3.46,
  })
  expect(shop.row('SELECT unit_price, status FROM order_items')).toEqual({ unit_price: 10, status: 'sent' })
  // The source still answers with the pending order of 12:45, yet the board shows it as confirmed
  // for 13:15, so what the till knows goes before what the source lists.
  await onlineBoard.load()
  expect(onlineBoard.store.getState().orders).toMatchObject([
    { status: 'confirmed', pickup_at: '2027-01-04 13:15:00' },
  ])
  // No successful answer to `online:resolve` has been set up so far, so the deferral is sent again
  // with the same arguments. The wait is needed because the load doesn't hold on until that second
  // message is out.
  await vi.waitFor(() =>
    expect(shell.called('online:resolve')).toEqual([
      ['w1', 'defer', '2027-01-04 13:15'],
      ['w1', 'defer', '2027-01-04 13:15'],
    ]),
  )
  expect(useInjectedOrdersStore.getState().entries['online:w1']).toMatchObject({ fired: true })

  shell.answers['online:resolve'] = () => ({ ok: true })
  await answerOnlineOrder(order, 'ready')
  expect(shop.row('SELECT status FROM orders')).toEqual({ status: 'ready' })
})

test('what another till cooks is neither put off nor refused from here', async () => {
  // The refused claim plays a second till that already has the order.
  shop = openCounter({ peers: { ...noPeers, claim: async () => ({ ok: false, reason: 'paid_elsewhere' }) } })
  Object.assign(shell.answers, cloudChannels(shop.till))
  const order = onlineOrder({
    id: 'w9',
    status: 'confirmed',
    pickup_at: '2027-01-04 12:45',
    items: [],
    total: 2,
  })
  const read = () => useDialogStore.getState().dialog?.message
  // The dialog is cancelled before each act, so the second one can't pass on the message that the
  // first one left.
  for (const act of [() => deferOnlineOrder(order, 15), () => answerOnlineOrder(order, 'reject')]) {
    useDialogStore.getState().cancel()
    await act()
    expect(read()).toBe(translator.t('tables.taken_elsewhere'))
  }
})

test('a till that takes kiosk orders by itself leaves those of another one alone, and tells nobody', async () => {
  shop = openCounter({ peers: { ...noPeers, claim: async () => ({ ok: false, reason: 'paid_elsewhere' }) } })
  Object.assign(shell.answers, shop.orders)
  shell.answers['kiosk:pending'] = () => ({ ok: true, orders: [kiosk], count: 1 })
  useDialogStore.getState().cancel()
  // Switching it on is enough to start the first take-in; the test calls no load before it.
  setAutoTake(true)
  await vi.waitFor(() => expect(shell.called('db:orders:take-in')).toHaveLength(1))
  // Two more loads give the board the chance to try again. Each waits until the board is idle, and
  // the zero-length timer lets work that was started without an await run before the calls are
  // counted.
  for (const _ of [1, 2]) {
    await vi.waitFor(() => expect(kioskBoard.store.getState().busyId).toBeNull())
    await kioskBoard.load()
    await new Promise((done) => setTimeout(done))
  }
  expect([shell.called('db:orders:take-in').length, useDialogStore.getState().dialog]).toEqual([1, null])
})

test("an article that the till doesn't sell stops a web order before anything is written", async () => {
  // The id `x` isn't in the till's catalogue, so the message has to fall back on the name that the
  // page sent.
  const order = onlineOrder({
    id: 'w2',
    status: 'pending' as const,
    pickup_at: '',
    items: [{ ...pizza, product_id: 'x', name: 'Sushi' }],
    total: 2,
  })
  await confirmOnlineOrder(order)
  expect(useDialogStore.getState().dialog?.message).toContain('Sushi')
  expect(shop.row('SELECT COUNT(*) AS n FROM orders')).toEqual({ n: 0 })
})

test("a guest's order joins the table's bill, as the staff changed it", async () => {
  // The table has an open order beforehand; the added line must carry this id rather than that of
  // a new order.
  const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
  const order = selfOrder({ id: 's1', table_id: 't4', items: [pizza], note: 'hot', total: 20 })
  selfBoard.store.setState({ orders: [order] })
  // The edit replaces the guest's quantity of 2 with 3 and clears the note `hot`; the empty note
  // ends up as null in the row.
  expect(await validateSelfOrder(order, { items: [{ ...pizza, qty: 3 }], note: '' })).toBe(true)
  expect(shop.row('SELECT order_id, qty, notes FROM order_items')).toEqual({
    order_id: id,
    qty: 3,
    notes: null,
  })
  expect(selfBoard.store.getState().orders).toEqual([])
})

const at = Date.parse('2027-01-04T12:00:00Z')

// Without a limit, 10 minutes count. An order of 11:50:50 is 9:10 old at noon, and the 50 seconds
// left are rounded up to 1; at exactly 10 minutes nothing is left. With a limit of 15, an age of
// 14:59 still gives 1. An order without a time has no countdown.
test.each([
  ['2027-01-04T11:50:50Z', undefined, 1],
  ['2027-01-04 11:50:00', undefined, 0],
  ['2027-01-04T11:45:01Z', 15, 1],
  [null, undefined, null],
])('an order placed at %s with %s minutes leaves %s', (created, limit, left) => {
  expect(minutesLeft(created, at, limit)).toBe(left)
})

// The optional fourth value is the outcome of the order at the till. The same confirmed order
// offers `resume` before it is in the kitchen and `collect` afterwards, while without
// `handled_here` it offers nothing. A moved order is hidden, except for the platform in the last
// case, where it is still reported.
test.each([
  [{ status: 'placed', tabletless: true }, false, 'answer'],
  [{ status: 'placed' }, false, 'hide'],
  [{ status: 'accepted', tabletless: true, handled_here: true }, false, 'confirm'],
  [{ status: 'accepted', handled_here: true }, false, null],
  [{ status: 'confirmed', asap: true, handled_here: true }, false, 'resume'],
  [{ status: 'confirmed', asap: true, handled_here: true }, true, 'collect'],
  [{ status: 'confirmed', asap: true }, false, null],
  [{ status: 'confirmed', asap: true, handled_here: true }, true, 'report', 'sold'],
  [{ status: 'confirmed', asap: true, handled_here: true }, true, 'hide', 'cancelled'],
  [{ status: 'confirmed', asap: true, handled_here: true }, true, 'hide', 'moved'],
  [{ status: 'confirmed', asap: true, handled_here: true, platform: 'deliveroo' }, true, 'report', 'moved'],
] as const)('a delivery %o (in the kitchen: %s) offers %s', (order, injected, action, outcome?: Outcome) => {
  // The cases hold just the fields that matter to them; the cast lets these partial orders through
  // the type check.
  expect(actionsOf(order as never, injected, outcome)).toBe(action)
})
