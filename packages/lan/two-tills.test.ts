/*
 * Plays random but repeatable evenings on tills that share one hand-moved clock, then looks for
 * dishes that were lost and bills that don't add up. `evening` draws every act from a seeded
 * generator and notes in three sets what was ordered, cancelled and taken off. Afterwards it
 * compares these sets with the databases of all tills and returns the faults as text that starts
 * with the seed, so that a failing evening can be played again. A separate test walks one split
 * sale with a credit through two tills by hand.
 */
import { billOf } from '@zoltpos/bill/totals'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { type Order, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { createOrder } from '@zoltpos/pos-services/orders/create'
import { addOrderItem, removeOrderItem, updateOrderItem } from '@zoltpos/pos-services/orders/lines'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { knownLinesOf } from '@zoltpos/pos-services/orders/peers/known-lines'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { expect, test, vi } from 'vitest'
import { startLanPeer } from './peers/poll'
import { meet, type ShopTill, seat, shopTill } from './testing'

const TABLES = ['table-5', 'table-6']

/** Whole numbers below `most`, always the same ones for a seed. */
function dice(seed: number) {
  // The state must not be 0, or it stays 0. The product stays below 2^53, so no digits are lost.
  // Seed 1 gives the state 48271 first, and `roll(3)` then answers 1.
  let state = seed
  return (most: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % most
  }
}

/** Two tills serve two tables, and hear of each other now and then; `parted`: three, some of them for a while not at all. */
async function evening(seed: number, parted = false) {
  // Each draw shifts all later ones: one more or one less anywhere makes another evening of the
  // same seed.
  const roll = dice(seed)
  const ordered = new Set<string>()
  const cancelled = new Set<string>()
  const takenOff = new Set<string>()
  const clock = handClock()
  const names = parted ? ['Bar', 'Terrace', 'Kitchen'] : ['Bar', 'Terrace']
  const tills = await Promise.all(names.map((name) => shopTill({ clock, name })))
  // Both tables have the same ids on every till, so that a table named by one till is found at the
  // others.
  for (const { till } of tills)
    till.db.write((tx) => {
      tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
      for (const id of TABLES)
        tx.prepare("INSERT INTO tables (id, room_id, name) VALUES (?, 'room', ?)").run(id, id)
    })
  meet(tills)
  for (const { till, lan } of tills) startLanPeer(till, lan)

  const pay = async ({ till }: ShopTill, order_id: string, parts: number) => {
    // Worked out anew for each payment, from what this till knows at that moment: with 5.5 due, a
    // half is 2.75.
    const total = r2(stillDue(till.db, order_id, clock.now()) / parts)
    const { split_paid_slices } = orderById(till.db, order_id)!
    // Counts this payment among the slices already paid. For a whole payment it is `false`, and
    // spreading that adds nothing to the sale.
    const part = parts > 1 && { split_people: parts, split_paid_slices: split_paid_slices + 1 }
    if (total > 0)
      await createReceipt(till, { order_id, total, payments: [{ media: 'cash', amount: total }], ...part })
  }
  const add = async ({ till }: ShopTill, order_id: string) => {
    const unit_price = [3, 5.5, 10][roll(3)]!
    const line = await addOrderItem(till, { order_id, product_name: 'Soup', unit_price, status: 'sent' })
    // A refused line must not count as ordered, or it would later be reported as lost.
    if (line.ok !== false) ordered.add(line.id)
  }
  const cancel = async ({ till }: ShopTill, id: string) => {
    // Only the lines this till knows are noted. A dish it hasn't heard of stays in `ordered`
    // alone, and must then be on a bill somewhere.
    if ((await cancelOrder(till, id)).ok)
      for (const line of knownLinesOf(till.db, id).lines) cancelled.add(line)
  }
  const more = async ({ till }: ShopTill, id: string) => {
    const { items } = knownLinesOf(till.db, id)
    // An order without lines would make `roll` divide by 0 and answer NaN. With 1 it answers 0,
    // the line is undefined, and nothing happens.
    const line = items[roll(items.length || 1)]
    if (line) await updateOrderItem(till, line.id, { qty: line.qty + 1 })
  }
  const less = async ({ till }: ShopTill, id: string) => {
    const { items } = knownLinesOf(till.db, id)
    const line = items[roll(items.length || 1)]
    if (!line) return
    // A line of 3 becomes 2, but a line of 1 is removed altogether. Only a removal that succeeded
    // excuses the dish from being on a bill.
    if (line.qty > 1) await updateOrderItem(till, line.id, { qty: line.qty - 1 })
    else if ((await removeOrderItem(till, line.id)).ok) takenOff.add(line.id)
  }
  const payAll = (at: ShopTill, id: string) => pay(at, id, 1)
  const payHalf = (at: ShopTill, id: string) => pay(at, id, 2)
  // Both draws may name the same table, so moving a table onto itself is tried too.
  const move = ({ till }: ShopTill) => transferTable(till, TABLES[roll(2)]!, TABLES[roll(2)]!)
  const acts = parted
    ? [add, add, more, less, payHalf, cancel, move]
    : [add, add, less, payAll, payHalf, cancel, move]
  /** All of them hear each other, none does, or one is away. */
  const part = () => {
    // With three tills the draw is 0 to 3. At 0 all meet; at 1 the first is away and the other two
    // meet; at 2 or 3 each is alone.
    const away = tills.slice(0, roll(tills.length + 1))
    meet(tills.filter((till) => !away.includes(till)))
    // A till that is away needs an empty list of its own, or it would keep the others from the
    // last time they met.
    for (const till of away) meet([till])
  }
  for (let step = 0; step < 25; step++) {
    if (parted && roll(5) === 0) part()
    const at = tills[roll(tills.length)]!
    const table = TABLES[roll(2)]!
    // Guests are seated by one of the two.
    const id =
      (await takeOverTable(at.till, table)) ??
      (at === tills[0] ? createOrder(at.till, { table_id: table }).id : null)
    // Without an id the table was free and this till isn't the first one, so the step passes
    // without an act.
    if (id) await acts[roll(acts.length)]!(at, id)
    // About one step in three moves the clock, by 0 to 4.9 seconds. Otherwise the next act follows
    // at the same moment.
    if (roll(3) === 0) await clock.advance(100 * roll(50))
  }

  const lost = () => {
    const onBill = tills.flatMap(({ till }) =>
      till.db
        .prepare<{ id: string }>(
          "SELECT i.id FROM order_items i JOIN orders o ON o.id = i.order_id WHERE o.status <> 'cancelled'",
        )
        .all()
        .map(({ id }) => id),
    )
    // One till that still has the dish on a bill that isn't cancelled is enough.
    return [...ordered]
      .filter((id) => !cancelled.has(id) && !takenOff.has(id) && !onBill.includes(id))
      .map((id) => `${seed}: on no bill: ${id}`)
  }
  /** Bills that are open on one till, and something else on another one. */
  const unlike = () => {
    // Ended bills count as 'over' whatever their total, open ones by their total. Open at 10 here
    // and at 15 there gives two entries, and so a fault; a till without the bill adds none.
    const known = new Map<string, Set<string | number>>()
    for (const { till } of tills)
      for (const { id, status, total } of till.db.prepare<Order>('SELECT * FROM orders').all())
        known.set(id, (known.get(id) ?? new Set()).add(hasEnded(status) ? 'over' : total))
    return [...known.values()]
      .filter(({ size }) => size > 1)
      .map((totals) => `${seed}: one bill is ${[...totals].join(' and ')}`)
  }
  /** The copy of a till that didn't take the money may still have what came off in the last moment. */
  const worthAt = ({ till }: ShopTill, id: string) => {
    const { lines } = billOf(till.db, id, clock.now())
    return r2(lines.reduce((sum, line) => sum + (takenOff.has(line.id) ? 0 : line.line_total), 0))
  }
  const unpaid = () => {
    // Each receipt keeps the index of its till, since who took the money decides how a bill is
    // judged below.
    const receipts = tills.flatMap(({ till }, at) =>
      till.db
        .prepare<{ order_id: string; total: number }>('SELECT order_id, total FROM receipts')
        .all()
        .map((receipt) => ({ ...receipt, at })),
    )
    return tills.flatMap(({ till }, at) =>
      till.db
        .prepare<Order>("SELECT * FROM orders WHERE status IN ('closed', 'cancelled')")
        .all()
        .flatMap(({ id, status }) => {
          const sold = receipts.filter(({ order_id }) => order_id === id)
          const isOwn = sold.some((receipt) => receipt.at === at)
          const paid = r2(sold.reduce((sum, { total }) => sum + total, 0))
          const total = worthAt(tills[at]!, id)
          // Whoever took the last part knows the bill; who took another one may not have heard of the last dish.
          const takers = tills.filter((_, at) => sold.some((receipt) => receipt.at === at))
          // A till that took money must find the sum of all receipts equal to the bill of one of
          // the takers. Another till may hold an older copy: 15 paid for a bill it knows as 10 is
          // accepted, 5 isn't.
          const isPaid = isOwn
            ? takers.some((taker) => paid === billOf(taker.till.db, id, clock.now()).total)
            : paid >= total
          // A cancelled bill is wrong only on a till that has a receipt of its own for it.
          const isRight = status === 'cancelled' ? !isOwn : isPaid
          return isRight ? [] : [`${seed}: on till ${at + 1} a bill of ${total} is ${status}, paid ${paid}`]
        }),
    )
  }
  // Bills that both have cashed while they didn't hear of each other are told to their cashiers.
  const faults = () => [...lost(), ...unlike(), ...(parted ? [] : unpaid())]
  // Ends any parting, so that the tills can catch up before they are compared.
  meet(tills)
  await vi
    .waitFor(
      async () => {
        // Each try gives the tills four more seconds of their own time to tell each other what
        // they missed.
        await clock.advance(4000)
        expect(faults()).toEqual([])
      },
      { interval: 20 },
    )
    .catch(() => {})
  // Running out of tries isn't thrown above: the faults are read once more after the servers have
  // stopped, and the caller gets them with their seed.
  await Promise.all(tills.map(({ lan }) => lan.stopServer()))
  return faults()
}

test('whatever two tills do with the same tables, what was ordered is paid once', async () => {
  const faults: string[] = []
  // All seeds are played before anything is expected, so one failure lists the faults of every
  // evening.
  for (let seed = 1; seed <= 25; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
})

test('what a credit pays for is sold at one till after the other took the money for the rest', async () => {
  const tills = [await shopTill({ name: 'Bar' }), await shopTill({ name: 'Terrace' })] as const
  const [bar, terrace] = tills
  meet([...tills])
  // Both tills get the same lines under the same ids: 20 + 15 - 15 leaves a bill of 20.
  for (const each of tills) {
    seat(each, 'order-1', 20)
    const line = { order_id: 'order-1', vat_rate: 0 }
    await addOrderItem(each.till, { ...line, id: 'soup', product_name: 'Soup', unit_price: 15 })
    await addOrderItem(each.till, {
      ...line,
      id: 'bottles',
      product_name: 'VIDANGE',
      bottles: 'voucher',
      unit_price: -15,
    })
  }
  // Only the first line is sold at the bar. What remains is 15 - 15 = 0, which the other till must
  // close without any payment.
  const split_lines = [{ order_item_id: 'order-1-1', qty: 1, unit_price: 20 }]
  const sale = { order_id: 'order-1', split_mode: 'items', split_lines, total: 20 }
  const payments = [{ media: 'cash', amount: 20 }]
  expect(await createReceipt(bar.till, { ...sale, payments })).toMatchObject({ receipt_number: 1 })
  const rest = { order_id: 'order-1', total: 0, payments: [] }
  expect(await createReceipt(terrace.till, rest)).toMatchObject({ receipt_number: 1 })
  expect(orderById(terrace.till.db, 'order-1')?.status).toBe('closed')
  await Promise.all(tills.map(({ lan }) => lan.stopServer()))
})

test('whatever tills do that don’t always reach each other, every dish is on one bill', async () => {
  const faults: string[] = []
  for (let seed = 1; seed <= 25; seed++) faults.push(...(await evening(seed, true)))
  expect(faults).toEqual([])
})
