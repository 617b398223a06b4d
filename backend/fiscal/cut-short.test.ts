/*
 * Checks what becomes of a sale or order event that was sent to the module before the till stopped
 * or lost the answer. Shops are opened alone or as a pair that ask each other for an order before
 * acting on it; tell() carries an order from one to the other, and dieDuring() cuts a payment
 * short. A later round, such as finishWhatWasSigned or finishLateAnswers, then has to write the
 * receipt or take the sale back. The tests compare receipts with the module's log, which must end
 * at the same turnover.
 */
import { createOrderClaims, type OrderClaims } from '@zoltpos/lan/peers/claims'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { finishLateAnswers, finishWhatWasSigned, recordWhatIsKnown } from '@zoltpos/sale-flow/cut-short'
import { chargeFor } from '@zoltpos/terminals/card-charges'
import { noPeers } from '@zoltpos/till/peers'
import { expect, test, vi } from 'vitest'
import type { FdmFault } from '../../tools/fdm/module'
import { printPreconto } from '../printing/preconto'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

type Shop = Awaited<ReturnType<typeof openBelgianShop>>
const by = { staff_id: CASHIER.id }

/** Two tills with modules of their own, which ask each other before they act on an order. */
async function openTwoTills() {
  // Filled while the tills open. A shop needs its peers before its claims can be made from its
  // till, so claim looks up its entry when it is called, not when the shop is created.
  const claims: OrderClaims[] = []
  const open = async (at: 0 | 1) => {
    const shop = await openBelgianShop({ peers: { ...noPeers, claim: (id) => claims[at]!.claim(id) } })
    claims[at] = createOrderClaims(shop.till, {
      id: String(at),
      ready: Promise.resolve(),
      peers: () => [{ url: '' }],
      async ask(_, { body } = {}) {
        // On a network, both may ask before one of them has answered.
        await new Promise(setImmediate)
        // Asks the other till's claims directly: with two tills, 1 - at is the other one. Both
        // have to be open before either claims an order.
        const answer = claims[1 - at]!.answer(textOf(fieldsOf(body).order_id), String(at))
        // The trip through JSON leaves the tills with no shared object, as on a network.
        return storedRecord(JSON.stringify(answer))
      },
    })
    return shop
  }
  // The first is unpacked as there and the second as here in the tests.
  return [await open(0), await open(1)] as const
}

/**
 * Nothing passes between the tills by itself, so a test decides with this when the other one
 * learns of an order.
 */
const tell = async (from: Shop, to: Shop, order_id: string) => {
  const told = JSON.parse(JSON.stringify(peerOrderSnapshot(from.till.db, order_id)))
  await to.orders['db:orders:adopt-peer']({ order_id, table_id: 't4', ...told })
}

/** One of two guests pays his share of pizzas. */
const half = (slice: number, qty: number): Partial<SaleRequest> => ({
  ...by,
  split_mode: 'equal',
  split_people: 2,
  split_paid_slices: slice,
  split_lines: [{ order_item_id: 'o1-1', qty, unit_price: 5, vat_rate: 12 }],
})

/**
 * Reversals are sales with a negative total, so a sale that was taken back adds nothing.
 */
const turnover = ({ fdm }: Shop) =>
  fdm.log.reduce(
    (sum, { operation, input }) => sum + (operation === 'SALE' ? input.transaction!.transactionTotal : 0),
    0,
  )
/**
 * SUM over no receipts is null, which counts as 0.
 */
const sold = ({ row }: Shop) =>
  row<{ sum: number | null }>('SELECT SUM(total) AS sum FROM receipts')!.sum ?? 0

// Each act ends or changes the bill of 60 after the sale was cut short. Half of it is 6 pizzas at
// 5, or 30, which is enough to make the sale of 60 wrong.
test.each<[string, (there: Shop, here: Shop) => Promise<unknown>]>([
  ['was paid at another till', async ({ pay }) => written(await pay('o1', 60, by))],
  ['was half paid at another till', async ({ pay }) => written(await pay('o1', 30, half(1, 6)))],
  [
    'joined another table there',
    async ({ till, order }) => {
      order('o5', [{}], { table_id: 't5' })
      expect(await transferTable(till, 't4', 't5', CASHIER.id)).toMatchObject({ mode: 'merged' })
    },
  ],
  ['was cancelled there', ({ orders }) => orders['db:orders:delete']('o1', CASHIER.id)],
  ['was cancelled here', (_, { orders }) => orders['db:orders:delete']('o1', CASHIER.id)],
])('a sale that was cut short is taken back when its bill %s meanwhile', async (_, act) => {
  const [there, here] = await openTwoTills()
  here.order('o1', [{ qty: 6 }], { table_id: 't4' })
  // The other till must know the bill before this one stops, or it couldn't pay, move or cancel
  // it.
  await tell(here, there, 'o1')
  await here.dieDuring(() => here.pay('o1', 60, { ...by, payments: [{ media: 'card', amount: 60 }] }))
  await act(there, here)
  await finishWhatWasSigned(here.till)
  expect(sold(here)).toBe(0)
  written(await here.pay(here.order('o2'), 10, by))
  // 10 is left only if the 60 was reversed: 60 - 60 + 10.
  expect(turnover(here)).toBe(10)
  // The card may have been charged although the sale is gone, so the 60 must leave a trace in the
  // log.
  expect(here.row("SELECT details FROM activity_log WHERE action = 'order.money_left'")).toEqual({
    details: '{"amount":60}',
  })
})

test('a dish that another till cashes at this moment isn’t given up with the bill', async () => {
  const [there, here] = await openTwoTills()
  here.order('o1', [{}, { product_name: 'Steak', unit_price: 30 }], { table_id: 't4' })
  const alone = (line: string, unit_price: number): Partial<SaleRequest> => ({
    ...by,
    split_mode: 'items',
    split_lines: [{ order_item_id: line, qty: 1, unit_price, vat_rate: 12 }],
  })
  written(await here.pay('o1', 10, alone('o1-1', 10)))
  await tell(here, there, 'o1')
  // Not awaited, so that the other till is still cashing the steak when this one tries to close
  // the bill.
  const paid = there.pay('o1', 30, alone('o1-2', 30))
  const closed = here.orders['db:orders:update']('o1', { status: 'closed', give_up_rest: true })
  let over = false
  closed.finally(() => (over = true))
  written(await paid)
  // Closing waits on the till's clock while the other till is busy, so the clock has to move until
  // it has settled.
  while (!over) await here.till.clock.advance(250)
  expect(await closed).toEqual({ ok: false, reason: 'paid_elsewhere' })
  expect([turnover(here), turnover(there)]).toEqual([10, 30])
  // Giving up the steak here would take 30 off a dish that the other till has sold.
  expect(here.signed().filter((event) => event.endsWith('-30'))).toEqual([])
})

test('paying again after a restart gives the receipt that the till wrote by itself, and only to whoever had paid', async () => {
  const shop = await openBelgianShop()
  shop.order('o1', [{ qty: 2 }])
  await shop.dieDuring(() => shop.pay('o1', 10, { ...half(1, 2), payment_id: 'before' }))
  // Not awaited either: the second attempt has to cope with the till finishing the sale at the
  // same time.
  const finished = finishWhatWasSigned(shop.till)
  // A new payment_id doesn't make it another payment, as the share and the way of paying are the
  // same.
  const again = written(await shop.pay('o1', 10, { ...half(1, 2), payment_id: 'after' }))
  await finished
  // Whoever says it in other words has to look at the bill again: it isn't the second guest who pays.
  const otherWords = { ...half(1, 2), payments: [{ media: 'card', amount: 10 }] }
  expect(await shop.pay('o1', 10, otherWords)).toEqual({ ok: false, reason: 'order_changed' })
  expect(shop.rows('SELECT id FROM receipts')).toEqual([{ id: again.id }])
  // The other slice is a payment of its own, so it gets a second receipt and number.
  const second = written(await shop.pay('o1', 10, { ...half(2, 2), payment_id: 'second' }))
  expect(second.id).not.toBe(again.id)
  expect(shop.signed()).toEqual(['1 SALE 10', '2 SALE 10'])
})

test('a sale that was cut short is taken back once a card pays for its bill instead', async () => {
  const shop = await openBelgianShop()
  const { till, orders } = shop
  shop.order('o1', [{ qty: 2 }])
  await shop.dieDuring(() => shop.pay('o1', 20, by))
  let accept = (_: { ok: true }) => {}
  const charged = chargeFor(till, 'o1', 500, () => new Promise<{ ok: true }>((done) => (accept = done)))
  // A round while the card is still being charged, before it is known whether the card pays.
  await finishLateAnswers(till)
  await vi.waitFor(() => accept({ ok: true }))
  await charged
  const card = { id: 'card', media: 'card', amount: 5 } as const
  expect(await orders['db:orders:add-payment']('o1', card)).toMatchObject({ ok: true })
  // The card's 5 is now on the bill, so the cash sale of 20 can't stand. With 15 in cash the bill
  // is paid once, and both sums end at 20.
  await finishLateAnswers(till)
  const cash = { id: 'cash', media: 'cash', amount: 15 } as const
  written(await shop.pay('o1', 20, { ...by, payments: [card, cash] }))
  expect([sold(shop), turnover(shop)]).toEqual([20, 20])
})

test('while another till is busy with the bill, its sale waits for another round, also in a closure', async () => {
  const shop = await openBelgianShop()
  const { till, order, pay, signed, dieDuring } = shop
  await dieDuring(() => pay(order('o1'), 10, by))
  // Busy is no final answer: the sale may neither be written nor taken back on the strength of it.
  till.peers = { ...noPeers, claim: async () => ({ ok: false, reason: 'busy' }) }
  let over = false
  const round = finishLateAnswers(till).then(() => {
    over = true
  })
  while (!over) await till.clock.advance(250)
  await round
  // A closure's own pass must hold back too while the bill isn't free.
  recordWhatIsKnown(till)
  expect(sold(shop)).toBe(0)
  till.peers = noPeers
  await finishLateAnswers(till)
  // The receipt belongs to the event signed before the cut, so there is neither a reversal nor a
  // second number.
  expect([sold(shop), signed()]).toEqual([10, ['1 SALE 10']])
})

// The first fault hits the dish's event and the second its next sending; an empty one changes
// nothing. The last two columns are what each module must have signed in the end.
test.each<[string, FdmFault, FdmFault, here: string[], there: string[]]>([
  ['is sent again', { reply: 'hang up' }, {}, ['1 ORDER 10', '2 DRAWER_OPEN'], []],
  [
    'is known to the module already',
    { reply: 'hang up' },
    { refuse: { code: 'DUPLICATE_REQUEST' } },
    ['1 ORDER 10', '2 DRAWER_OPEN'],
    [],
  ],
  [
    'is refused in the end',
    { httpStatus: 503 },
    { refuse: { code: 'INVALID_REQUEST' } },
    ['1 DRAWER_OPEN'],
    ['1 ORDER 10'],
  ],
])(
  'of two tills at a table one signs the dish, when its event got no answer and %s',
  async (_, lost, then, ...signed) => {
    const [there, here] = await openTwoTills()
    const fire = ({ orders }: Shop) => orders['db:orders:fire-all']('o1', CASHIER.id)
    here.order('o1', [{}], { table_id: 't4' })
    here.fdm.fault({ ...lost, times: 1 })
    expect(await fire(here)).toMatchObject({ ok: false })
    await tell(here, there, 'o1')
    // The dish is fired, but the other till must not sign it while the first one's event is still
    // undecided.
    expect(await fire(there)).toMatchObject({ ok: true, fired: 1 })
    expect(there.signed()).toEqual([])

    here.fdm.fault({ times: 1, ...then })
    // Another event forces the decision, as the undecided one goes first. If it is refused its
    // number is free again, and the drawer gets number 1.
    await here.till.fiscal.belgian.signDrawerOpen(CASHIER.id)
    // Word goes both ways and both tills fire again, which gives each a chance to sign the dish
    // twice.
    await tell(here, there, 'o1')
    await fire(there)
    await tell(there, here, 'o1')
    await fire(here)
    expect([here.signed(), there.signed()]).toEqual(signed)
  },
)

test.each(['here', 'there'])(
  'a window that still shows a table which is being paid %s gets no bill of it, and nothing is signed for it',
  async (where) => {
    const [there, here] = await openTwoTills()
    here.order('o1', [{}], { table_id: 't4' })
    await tell(here, there, 'o1')
    const paying = (where === 'here' ? here : there).pay('o1', 10, by)
    // Paid there in full, while this till hasn't been told and still shows the table. In the other
    // case the payment is still running when the bill is asked for.
    if (where === 'there') await paying
    expect(await printPreconto(here.till, 'o1', CASHIER.id)).toMatchObject({
      ok: false,
      reason: 'order_ended',
    })
    written(await paying)
    // The dish hadn't been signed yet, so the payment signs it before the sale. A bill would have
    // added an event of its own.
    expect(here.signed()).toEqual(where === 'here' ? ['1 ORDER 10', '2 SALE 10'] : [])
  },
)
