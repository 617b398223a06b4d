/*
 * Plays random evenings on two tills that share a clock, a network and two tables, while payments
 * break off and modules hang up. Each step picks a till, takes over or opens the order of a table
 * and lets one act loose on it. When the steps are over, whatever was signed without a receipt is
 * finished first, since the comparison only makes sense after that. Then each module's signed
 * sales are held against its till's receipts, and what both tills received for an order against
 * its bill.
 */
import { billOf } from '@zoltpos/bill/totals'
import { startLanPeer } from '@zoltpos/lan/peers/poll'
import { meet, shopTill } from '@zoltpos/lan/testing'
import { splitByAmount } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import { openLines } from '@zoltpos/pos-core/settled'
import { fireAll } from '@zoltpos/pos-services/kitchen/fire'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { createOrder } from '@zoltpos/pos-services/orders/create'
import { addOrderItem } from '@zoltpos/pos-services/orders/lines'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { type HandClock, handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { finishWhatWasSigned } from '@zoltpos/sale-flow/cut-short'
import { expect, test } from 'vitest'
import { startFdm } from '../../tools/fdm/module'
import { belgianSide, connectToFdm, randomNumbers } from './testing'

const TABLES = ['table-5', 'table-6']
const STEPS = 50

/** A till of the shop, with a module of its own. */
async function openTill(clock: HandClock, name: string) {
  const shop = await shopTill({ clock, name })
  const { till } = shop
  const fdm = await startFdm()
  const { module, channels } = belgianSide(till)
  // The spread keeps the other settings of the till's fiscal side, and only the Belgian module is
  // put in place.
  till.fiscal = { ...till.fiscal, belgian: module }
  connectToFdm(channels, fdm)
  // Both tills get the same room and table ids, so that an order taken over or moved finds its
  // table on either side.
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
    for (const id of TABLES)
      tx.prepare("INSERT INTO tables (id, room_id, name) VALUES (?, 'room', ?)").run(id, id)
  })
  return { ...shop, fdm }
}

type Till = Awaited<ReturnType<typeof openTill>>

async function pay({ till }: Till, order_id: string, parts: number) {
  const { db, clock } = till
  const bill = billOf(db, order_id, clock.now())
  // A share of what is due now, not of the whole bill: 11 in two parts gives 5.5, and a later half
  // would be 2.75. Once nothing is due, no receipt is made.
  const total = r2(stillDue(db, order_id, clock.now()) / parts)
  if (total === 0) return
  // With one part this is false, and spreading false into the request adds no split fields.
  const part = parts > 1 && {
    split_mode: 'equal',
    split_people: parts,
    split_paid_slices: orderById(db, order_id)!.split_paid_slices + 1,
    split_lines: splitByAmount(openLines(bill.lines, bill.settled), total, bill.due),
  }
  await createReceipt(till, { order_id, total, payments: [{ media: 'cash', amount: total }], ...part })
}

/** Its module has signed, and the till stops before it has written the receipt. */
async function payAndDie(at: Till, order_id: string, parts: number) {
  const run = (sql: string) => at.till.db.write((tx) => void tx.prepare(sql).run())
  // The trigger refuses the row only when the receipt is inserted, so what createReceipt does
  // before that point has already happened.
  run("CREATE TRIGGER dead BEFORE INSERT ON receipts BEGIN SELECT RAISE(ABORT, 'no power'); END")
  // The failure is expected here. Were it to escape, the trigger would stay and block later
  // receipts of this till too.
  await pay(at, order_id, parts).catch(() => {})
  run('DROP TRIGGER dead')
}

async function evening(seed: number): Promise<string[]> {
  // Till, table, act, price and fault are drawn from this one generator, so a seed named in a
  // fault gives the same draws again.
  const below = randomNumbers(seed * 7919)
  const clock = handClock()
  const tills = [await openTill(clock, 'Bar'), await openTill(clock, 'Terrace')]
  meet(tills)
  for (const { till, lan } of tills) startLanPeer(till, lan)
  const order = ({ till }: Till, order_id: string) =>
    addOrderItem(till, { order_id, product_name: 'Soup', unit_price: [3, 5.5, 10][below(3)]!, vat_rate: 12 })
  // Ordering stands here three times to get three chances in nine. A transfer may draw the same
  // table as source and target.
  const acts: ((at: Till, orderId: string) => unknown)[] = [
    order,
    order,
    order,
    ({ till }, id) => fireAll(till, id),
    (at, id) => pay(at, id, 1 + below(2)),
    (at, id) => payAndDie(at, id, 1 + below(2)),
    ({ till }) => finishWhatWasSigned(till),
    ({ till }, id) => cancelOrder(till, id),
    ({ till }) => transferTable(till, TABLES[below(2)]!, TABLES[below(2)]!),
  ]
  for (let step = 0; step < STEPS; step++) {
    const at = tills[below(2)]!
    const table = TABLES[below(2)]!
    // When there is no order to take over, the second till gets null and its step passes without
    // an act.
    const id =
      (await takeOverTable(at.till, table)) ??
      // Guests are seated by one of the two.
      (at === tills[0] ? createOrder(at.till, { table_id: table }).id : null)
    // About one step in six runs with a module that hangs up. The fault is lifted after the act,
    // before the next step starts.
    const restore = below(6) === 0 ? at.fdm.fault({ reply: 'hang up' }) : () => {}
    if (id) await acts[below(acts.length)]!(at, id)
    restore()
    // In about a third of the steps time moves on, by 0 to 4900 in hundreds.
    if (below(3) === 0) await clock.advance(100 * below(50))
  }
  for (const { till } of tills) {
    await finishWhatWasSigned(till)
    // What was signed for nobody is taken back before the next event.
    await till.fiscal.belgian.signDrawerOpen(null)
  }

  const receipts = tills.map(({ till }) =>
    till.db.prepare<{ order_id: string; total: number }>('SELECT order_id, total FROM receipts').all(),
  )
  const sum = (amounts: readonly number[]) => r2(amounts.reduce((total, amount) => total + amount, 0))
  const faults = tills.flatMap(({ till, fdm }, at) => {
    const sales = fdm.log.filter(({ operation }) => operation === 'SALE')
    const [signed, sold] = [
      sum(sales.map(({ input }) => input.transaction!.transactionTotal)),
      sum(receipts[at]!.map(({ total }) => total)),
    ]
    const paidTwice = till.db
      .prepare<Order>('SELECT * FROM orders')
      .all()
      .flatMap(({ id }) => {
        // Receipts of both tills count together, because the parts of one bill may have been paid
        // at different tills.
        const paid = sum(receipts.flat().flatMap(({ order_id, total }) => (order_id === id ? total : [])))
        // The tills may differ about an order, so the larger bill counts: with 16 here and 10
        // there, 16 paid is no fault, but 19 is. A bill paid short is not reported.
        const bill = Math.max(...tills.map((each) => billOf(each.till.db, id, clock.now()).total))
        return paid > bill ? [`${seed}: a bill of ${bill} is paid with ${paid}`] : []
      })
    return [
      ...(signed === sold ? [] : [`${seed}: the module has ${signed}, the books ${sold}`]),
      ...paidTwice,
    ]
  })
  await Promise.all(tills.map(({ lan, fdm }) => Promise.all([lan.stopServer(), fdm.close()])))
  return faults
}

test('wherever one of two tills dies while a table pays, it is paid once, and each module knows what its till sold', async () => {
  const faults: string[] = []
  // Faults are gathered over the twelve seeds, so that one failure shows them together.
  for (let seed = 1; seed <= 12; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
})
