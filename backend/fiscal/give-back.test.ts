/*
 * Checks that a surplus goes back to the guest once, even when the module's answer to the cash
 * movement gets lost. `openOverpaid` builds a bill with 20 too much on it; a test then makes the
 * answer fail, lets something happen in between and asks for the money again. Two records are
 * compared throughout: the movements the module has logged, negative when money leaves the drawer,
 * and those in the till's books, positive for the same thing. Once the money is handed over, the
 * module's movements add up to minus what the books hold.
 */
import { runErrand } from '@zoltpos/local-db/errands'
import { carryOverSigned } from '@zoltpos/local-db/schema/until-1.3/signed-tables'
import { CASH_MOVEMENT } from '@zoltpos/sale-flow/cash'
import { finishLateAnswers, finishWhatWasSigned } from '@zoltpos/sale-flow/cut-short'
import { signedBy } from '@zoltpos/till/fiscal'
import { expect, test, vi } from 'vitest'
import { closureChannels } from '../closures/channels'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const by = { staff_id: CASHIER.id }
const card = { id: 'card-1', media: 'card', amount: 30 } as const

/** A guest has paid 30 in advance, and 10 of it is left to pay. */
async function openOverpaid() {
  const shop = await openBelgianShop()
  const { orders, order, fdm, rows } = shop
  order('o1', [{}, { unit_price: 20 }])
  await orders['db:orders:add-payment']('o1', card)
  // The payment has to come before the removal: 30 is paid on a bill of 10 + 20, and taking the
  // second line off leaves 20 too much.
  await orders['db:order-items:remove']('o1-2')
  return {
    ...shop,
    giveBack: (ask = {}) => orders['db:orders:give-back']('o1', { ...by, ...ask }),
    // The module still logs the movement, but the till gets no answer. The fault wears off after
    // one use, so the next request goes through.
    loseAnswer: () => fdm.fault({ operation: 'SignMoneyInOut', reply: 'hang up', times: 1 }),
    waiting: () => orders['db:orders:money-taken']('o1')?.payments.map(({ amount }) => amount),
    /** What the module saw move, and what the till has in its books. */
    cash: () => [
      fdm.log.flatMap(({ operation, input }) =>
        operation === 'MONEY_IN_OUT' ? input.financials!.map(({ amount }) => amount) : [],
      ),
      rows('SELECT amount FROM cash_movements').map((each) => (each as { amount: number }).amount),
    ],
  }
}

const sum = (amounts: readonly number[]) => amounts.reduce((all, each) => all + each, 0)

type Overpaid = Awaited<ReturnType<typeof openOverpaid>>

// The columns are what happens in between, what the till then tells the staff to hand over, the
// movements that the module has logged by the end, and the payments left on the bill. When nothing
// happens, the -20 already signed serves for the second try. Otherwise it is cancelled by +20 and
// a new movement is signed: after a friend's 15 that is 30 + 15 - 10 = 35, after a discount of 4
// it is 30 - 6 = 24.
test.each<[string, (shop: Overpaid) => unknown, told: object, signed: number[], left: number[]]>([
  ['nothing else happens', () => null, { cash: 20 }, [-20], [10]],
  [
    'the next guest pays',
    async ({ pay, order }) => written(await pay(order('o2'), 10, by)),
    { cash: 20 },
    [-20, 20, -20],
    [10],
  ],
  [
    'a friend pays 15 by card',
    ({ orders }) => orders['db:orders:add-payment']('o1', { id: 'card-2', media: 'card', amount: 15 }),
    { cash: 35 },
    [-20, 20, -35],
    [10],
  ],
  [
    'the bill gets cheaper',
    ({ orders }) => orders['db:orders:update']('o1', { discount_type: 'fixed', discount_value: 4 }),
    { cash: 24 },
    [-20, 20, -24],
    [6],
  ],
  [
    'the day is closed',
    async ({ till, cash }) => {
      const closed = await closureChannels(till)['closure:do']({ type: 'z', staffId: CASHIER.id })
      expect(closed).toMatchObject({ ok: true, totals: { cash_out: 0 } })
      // The cancelling +20 is signed by the time the day is closed, so money that nobody handed
      // out does not count as cash out in the Z.
      expect(cash()).toEqual([[-20, 20], []])
    },
    { cash: 20 },
    [-20, 20, -20],
    [10],
  ],
])(
  'money whose way back nobody heard of is still owed, and handed over once, when %s',
  async (_, meanwhile, told, signed, left) => {
    const shop = await openOverpaid()
    const { giveBack, loseAnswer, waiting, cash, till } = shop
    loseAnswer()
    expect(await giveBack()).toMatchObject({ ok: false })
    await finishLateAnswers(till)
    // The module has its -20, the till has booked nothing, and the bill still holds the full 30:
    // until the staff are told to pay, the money is owed.
    expect([waiting(), cash()]).toEqual([[30], [[-20], []]])
    await meanwhile(shop)
    expect(await giveBack()).toMatchObject({ ok: true, ...told })
    await finishLateAnswers(till)
    // Asking again finds no surplus, so nothing is paid out twice.
    expect(await giveBack()).toMatchObject({ ok: true, cash: 0 })
    expect([waiting(), cash()]).toEqual([left, [signed, [-sum(signed)]]])
  },
)

test('money that another till puts on the bill while the module signs stays there', async () => {
  const { giveBack, fdm, run, waiting, cash } = await openOverpaid()
  const { heard } = fdm.state
  fdm.fault({ operation: 'SignMoneyInOut', delayMs: 50, times: 1 })
  const giving = giveBack()
  // The request is left running and the count of requests heard is watched, so that the friend's
  // payment lands while the module is signing. Any earlier, and the give-back would simply have
  // reckoned with it.
  await vi.waitFor(() => expect(fdm.state.heard).toBeGreaterThan(heard), { interval: 1 })
  const friend = { id: 'card-2', media: 'card', amount: 15 }
  run('UPDATE orders SET prepaid_lines = ?', JSON.stringify([card, friend]))
  // The signed 20 no longer fits a bill that holds 45, so it is not paid out. The next try cancels
  // it and gives back 45 - 10 = 35.
  expect(await giving).toMatchObject({ ok: false, reason: 'order_changed' })
  expect(await giveBack()).toMatchObject({ cash: 35 })
  expect([waiting(), cash()]).toEqual([[10], [[-20, 20, -35], [35]]])
})

test('of two windows that close the bill one is told to hand the money over', async () => {
  const { giveBack, loseAnswer, cash } = await openOverpaid()
  loseAnswer()
  // The first request loses its answer and fails; the second uses the movement already signed,
  // which is why the module logs a single -20.
  expect(await Promise.all([giveBack(), giveBack()])).toMatchObject([{ ok: false }, { ok: true, cash: 20 }])
  expect(await giveBack()).toMatchObject({ cash: 0 })
  expect(cash()).toEqual([[-20], [20]])
})

test('a bill that is given up instead gives all back to the card, and the drawer nothing', async () => {
  const { giveBack, loseAnswer, cash, pay, order, orders } = await openOverpaid()
  loseAnswer()
  await giveBack()
  expect(await giveBack({ all: true })).toMatchObject({ cash: 0, cards: 30 })
  expect(await orders['db:orders:delete']('o1', CASHIER.id)).toMatchObject({ ok: true })
  written(await pay(order('o2'), 10, by))
  // The 30 goes back by card, so the -20 signed for the drawer is cancelled by +20 and the books
  // stay empty.
  expect(cash()).toEqual([[-20, 20], []])
})

test('returned bottles stay on the bill until somebody is told to pay them out', async () => {
  const { order, orders, loseAnswer, cash, till } = await openOverpaid()
  const bottles = {
    product_name: 'VIDANGE Cola',
    bottles: 'returned',
    qty: 10,
    unit_price: -0.5,
    vat_rate: 0,
  }
  // One line of 3 and ten bottles at -0.50 make -2: this bill owes the guest money without any
  // payment on it.
  order('o2', [{ unit_price: 3 }, { product_id: null, ...bottles }])
  loseAnswer()
  expect(await orders['db:orders:give-back']('o2', by)).toMatchObject({ ok: false })
  await finishLateAnswers(till)
  expect(await orders['db:orders:give-back']('o2', by)).toMatchObject({ cash: 2 })
  expect(cash()).toEqual([[-2], [2]])
})

test.each([
  ['was not heard of yet', true],
  ['had no record yet', false],
])('what 1.1 was giving back, and %s, is owed after the update', async (_, isLost) => {
  const { till, fdm, giveBack, waiting, cash } = await openOverpaid()
  const movement = {
    type: 'out',
    amount: 20,
    reason: 'Trop-perçu rendu au client',
    staffId: CASHIER.id,
  } as const
  // An errand in the shape that 1.1 left behind: the surplus travels inside the question, with the
  // payments that were to stay on the bill.
  const asked = { ...movement, surplus: { orderId: 'o1', surplus: { payments: [] } } }
  if (isLost) fdm.fault({ reply: 'hang up', times: 1 })
  const given = runErrand(till, { kind: CASH_MOVEMENT.kind, subject: 'drawer', asked }, (errand) =>
    signedBy(till.fiscal.belgian.signCashMovement(movement, errand)),
  )
  expect((await given).answer.ok).toBe(!isLost)

  // The old records have to be carried over first, so that finishing what was signed can find
  // them.
  till.db.write(carryOverSigned)
  await finishWhatWasSigned(till)
  expect(await giveBack()).toMatchObject({ cash: 20 })
  // A movement whose answer was lost is used for the new give-back. One that was answered is
  // cancelled and signed again, and in both cases the books show 20 once.
  expect([waiting(), cash()]).toEqual([[10], [isLost ? [-20] : [-20, 20, -20], [20]]])
})
