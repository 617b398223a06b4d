/*
 * Plays scripted evenings around one bill and compares the books they leave. `evening` opens one
 * or two tills at a shared demo office, lets them do the acts in turn, waits after each act until
 * their copies of the bill agree, and returns drawer, credit note, points, coupons and bills as
 * one JSON string. The large table takes the books of a single till as the measure for its
 * two-till shifts. Further tests check fixed sums, or set the tills up by hand where it matters
 * who hears what and when. Time is a hand clock, which the tests move on themselves.
 */
import { billOf } from '@zoltpos/bill/totals'
import { accepted, refused } from '@zoltpos/cloud-sync/line/testing'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { addOrderGiftHold, orderGiftHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { giftCardHoldCloud } from '@zoltpos/cloud-sync/tenders/tenders'
import { perPersonShare, splitByAmount } from '@zoltpos/pos-core/bill-split'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { sumPayments } from '@zoltpos/pos-core/payments'
import { openLines } from '@zoltpos/pos-core/settled'
import { redeemPoints } from '@zoltpos/pos-services/customers/redeem'
import { type Order, type OrderLine, orderById } from '@zoltpos/pos-services/orders/bill/order'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { setCoupon } from '@zoltpos/pos-services/orders/coupon'
import { addOrderItem, removeOrderItem, updateOrderItem } from '@zoltpos/pos-services/orders/lines'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import { addPayment, moneyTaken } from '@zoltpos/pos-services/orders/money/money-taken'
import { splitState } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import { couponOn } from '@zoltpos/pos-services/orders/money/points-and-coupons'
import { adoptPeerOrder } from '@zoltpos/pos-services/orders/peers/adoption'
import { paidThere } from '@zoltpos/pos-services/orders/peers/paid-there'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { updateOrder } from '@zoltpos/pos-services/orders/update'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { type HandClock, handClock } from '@zoltpos/runtime/clock'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import { giveBackSurplus } from '@zoltpos/sale-flow/give-back'
import { lookUpRefund, refundReceipt } from '@zoltpos/sale-flow/refund'
import { reopenOrder } from '@zoltpos/sale-flow/reopen-order'
import { voidReceipt } from '@zoltpos/sale-flow/void-receipt'
import { expect, test, vi } from 'vitest'
import { PATHS } from '../../tools/back-office/routes'
import { demoShop } from '../../tools/back-office/shop'
import { takePeerNews } from './peers/news'
import { startLanPeer } from './peers/poll'
import { meet, type ShopTill, seat, shopTill, toldOffice } from './testing'

// The same bills at one till and at two: both together have to give what one till gives.

const BILL = 'order-1'
/**
 * Serves the acts `note` and `giftCard` alike, so both draw on the one balance of 100 that
 * `evening` puts into the office.
 */
const NOTE = '291111111111'

type Office = ReturnType<typeof demoShop>

/**
 * Lets a till's test cloud answer from the demo office, so that two tills with the same office
 * share its cards, receipts and points. Paths about anything else, and those the office has no
 * handler for, are simply accepted.
 */
function answerAt(office: Office): ShopTill['cloud']['reply'] {
  return ({ method = 'GET', path, body, headers }) => {
    const { pathname, searchParams } = new URL(path, 'https://cloud.test')
    const query = Object.fromEntries(searchParams)
    const asked = { shop: office, body: body ?? {}, query, headers, base: 'https://cloud.test' }
    const answer =
      /gift-cards|receipts|loyalty/.test(pathname) && PATHS[`${method} ${pathname}`]?.(asked as never)
    if (!answer) return accepted()
    // An answer without a status counts as 200. From 300 on it becomes a refusal that keeps the
    // office's JSON, so the till can read the reason.
    return (answer.status ?? 200) < 300
      ? accepted(answer.json)
      : refused(answer.status!, undefined, answer.json)
  }
}

/**
 * Gives the till its own copy of the bill over 29 and a customer who has 1000 points. With
 * `isLate` the order is deleted again, so this till has to fetch it from the other one; the
 * customer stays, and the last update then finds no row.
 */
async function open(clock: HandClock, office: Office, name: string, isLate = false) {
  const shop = await shopTill({ clock, name })
  shop.cloud.reply = answerAt(office)
  seat(shop, BILL, 29)
  if (isLate) shop.till.db.write((tx) => tx.prepare('DELETE FROM orders').run())
  shop.till.db.write((tx) => {
    tx.prepare("INSERT INTO customers (id, name, loyalty_points) VALUES ('cem', 'Cem', 1000)").run()
    tx.prepare("UPDATE orders SET customer_id = 'cem'").run()
  })
  return shop
}

/**
 * Read from this till's own copy, so two tills may differ until they have heard each other.
 */
const due = ({ till }: ShopTill) => leftOfOrder(till.db, BILL, till.clock.now()).due

/**
 * Money that already waits on the order goes onto the receipt first, and cash fills up the rest:
 * with a gift card of 20 waiting and a total of 29, the cash is 9. If what waits covers the total,
 * there is no cash line. `more` carries the fields of a split.
 */
async function pay(at: ShopTill, total: number, more = {}) {
  const waiting = moneyTaken(at.till.db, BILL)?.payments ?? []
  const cash = r2(total - sumPayments(waiting))
  const payments = [...waiting, ...(cash > 0 ? [{ media: 'cash' as const, amount: cash }] : [])]
  return createReceipt(at.till, { order_id: BILL, total, payments, ...more })
}

type Act = (at: ShopTill) => unknown

const payAll: Act = (at) => pay(at, due(at))

/** As the split screen asks for it. */
const share =
  (people?: number): Act =>
  (at) => {
    const { split_people, split_paid_slices, paid_amount, total } = orderById(at.till.db, BILL)!
    // The first guest names the number of people. Later ones leave it out and take what the bill
    // carries, or two if it carries none.
    const of = people ?? split_people ?? 2
    // Capped by what is due, in case the share worked out from the total and the paid slices comes
    // to more than is left.
    const amount = Math.min(perPersonShare(total, of, paid_amount, split_paid_slices), due(at))
    const bill = billOf(at.till.db, BILL, at.till.clock.now())
    // The receipt gets its lines from those that earlier receipts left open, and the slice count
    // includes the one being paid now.
    return pay(at, amount, {
      split_mode: 'equal',
      split_people: of,
      split_paid_slices: split_paid_slices + 1,
      split_lines: splitByAmount(openLines(bill.lines, bill.settled), amount, due(at)),
    })
  }

const order =
  (unit_price: number, qty = 1): Act =>
  ({ till }) =>
    addOrderItem(till, { order_id: BILL, product_name: 'Soup', unit_price, qty })

/** Of what was ordered last only so many are wanted after all. */
const keep =
  (qty: number): Act =>
  ({ till }) => {
    // Picked by the lowest unit price. The line of a credit note has a negative one and so comes
    // before any dish: after notes of 5 and 20, `keep(0)` takes off the line at -20.
    const { id } = till.db.prepare<OrderLine>('SELECT * FROM order_items ORDER BY unit_price').get()!
    return qty ? updateOrderItem(till, id, { qty }) : removeOrderItem(till, id)
  }

const discount =
  (discount_value: number): Act =>
  ({ till }) =>
    updateOrder(till, BILL, { discount_type: 'fixed', discount_value })

const points =
  (points: number): Act =>
  ({ till }) =>
    redeemPoints(till, { order_id: BILL, points })

/**
 * TEN is just the code; what it is worth comes from `euros`.
 */
const coupon =
  (euros: number): Act =>
  ({ till }) =>
    setCoupon(till, BILL, { code: 'TEN', euros })

/**
 * Pays by a line with a negative price. The office holds the amount first, so a refused hold
 * throws before the bill has changed. Then come the line and, with the same amount, the hold on
 * the order. The line shows the last six digits only; the full code is kept with the hold.
 */
const note =
  (amount: number): Act =>
  async ({ till }) => {
    const hold = await giftCardHoldCloud(till, NOTE, amount)
    if (!hold.ok) throw new Error(hold.reason)
    const line = { product_name: `CREDIT VOUCHER ${NOTE.slice(-6)}`, credit_note: NOTE.slice(-6) }
    await addOrderItem(till, { order_id: BILL, ...line, unit_price: -amount, vat_rate: 0 })
    till.db.write((tx) => addOrderGiftHold(tx, BILL, { hold_id: hold.hold_id, code: NOTE, amount }))
  }

/** It waits on the order for the receipt. */
const giftCard =
  (amount: number): Act =>
  async ({ till }) => {
    // Unlike `note`, this leaves the lines of the bill alone. The held amount becomes a waiting
    // payment, which `pay` later finds through `moneyTaken`, and the hold's id serves as the
    // payment's id too.
    const hold = await giftCardHoldCloud(till, NOTE, amount)
    if (!hold.ok) throw new Error(hold.reason)
    const { hold_id } = hold
    const line = { id: hold_id, media: 'gift_card' as const, amount, hold_id, code: NOTE, label: NOTE }
    return addPayment(till, BILL, line)
  }

const reopen: Act = ({ till }) => reopenOrder(till, BILL)
const cancel: Act = ({ till }) => cancelOrder(till, BILL)
/**
 * Takes the first receipt that the query returns. The scripts that use it have written just one by
 * then.
 */
const voidOne: Act = ({ till }) =>
  voidReceipt(till, till.db.prepare<{ id: string }>('SELECT id FROM receipts').get()!.id)

/** Everything that this till's receipts sold, or only the first of them. */
const refundOf =
  (most: number): Act =>
  async ({ till }) => {
    // Becomes true once one refund has gone through. It stays false at a till with nothing to give
    // back, and `evening` then sends the act to the other till.
    let ok = false
    // Oldest first, at most `most` of them. The condition on the total leaves out receipts over
    // nothing and those that give money back.
    for (const { number } of till.db
      .prepare<{ number: number }>(
        'SELECT receipt_number AS number FROM receipts WHERE total > 0 AND voided = 0 ORDER BY rowid LIMIT ?',
      )
      .all(most)) {
      const found = lookUpRefund(till, { number })
      // A receipt that can't be looked up for a refund is passed over, so that the later ones
      // still get their turn.
      if (!found.ok) continue
      const items = found.items.map(({ id, qty }) => ({ order_item_id: id, qty }))
      ok = (await refundReceipt(till, { number, items, method: 'cash' })).ok || ok
    }
    return { ok }
  }
/**
 * Ten is more than the receipts any script here writes, so it stands for all of them.
 */
const refund = refundOf(10)

/** Who does which of the acts: one letter for each. `parted`: the one that only its own till hears of at first. */
interface Shift {
  /**
   * Starts over when it is used up: with `ab` the tills alternate, and with `abba` the fifth act
   * is the first till's again.
   */
  tills: string
  /**
   * Counted from 0, as the acts are.
   */
  parted?: number
  /** The second till opens the table when it has something to do there. */
  isLate?: boolean
}

/**
 * `expected` gives the last wait something to aim at. Books that differ from it raise no error
 * here; they are returned, and the caller compares them.
 */
async function evening(acts: readonly Act[], { tills: who, parted, isLate }: Shift, expected?: string) {
  const clock = handClock()
  const office = demoShop()
  office.giftCards = [{ code: NOTE, kind: 'credit', balance: 100, held: {}, debits: {} }]
  const tills = await Promise.all(
    (who.includes('b') ? ['Bar', 'Terrace'] : ['Bar']).map((name, at) =>
      open(clock, office, name, at > 0 && isLate),
    ),
  )
  for (const { till, lan } of tills) startLanPeer(till, lan)
  // Moves the clock on by 4000 before each try, so that whatever the tills do at intervals gets
  // its turn. Running out of time is swallowed on purpose: the script goes on, and a lasting
  // difference shows in the books.
  const until = (isSo: () => unknown) =>
    vi
      .waitFor(
        async () => {
          await clock.advance(4000)
          expect(await isSo()).toBe(true)
        },
        { interval: 10 },
      )
      .catch(() => {})
  // One string for each till that has the bill; a till without it is left out, so a late one holds
  // nobody up. An ended bill is compared by its status alone. The holds are sorted, because the
  // tills may have stored them in a different order.
  const copies = () =>
    tills.flatMap(({ till }) => {
      const order = orderById(till.db, BILL)
      if (!order) return []
      const { status, total, paid_amount } = order
      const holds = orderGiftHolds(till.db, BILL).map(({ hold_id, amount }) => `${hold_id} ${amount}`)
      return hasEnded(status) ? status : JSON.stringify([total, paid_amount, holds.sort()])
    })

  const answers: string[] = []
  for (const [step, act] of acts.entries()) {
    // Each till now meets nobody but itself. The `meet(tills)` after the act joins them again.
    if (step === parted) for (const till of tills) meet([till])
    // Whoever is refused goes to the other till.
    const [first, other] = who[step % who.length] === 'b' ? [tills[1]!, tills[0]!] : tills
    for (const shop of [first!, other ?? []].flat()) {
      // A till that lacks the bill gets it by opening the table, as a waiter would. It is tried
      // again while the clock moves on, since the other till may not have been heard yet.
      const isOpen = async () => orderById(shop.till.db, BILL) ?? (await takeOverTable(shop.till, 'table-5'))
      await until(async () => Boolean(await isOpen()))
      const answer = fieldsOf(await act(shop))
      answers.push(textOf(answer.reason) || 'ok')
      // An explicit `ok: false` sends the act on to the other till. A result without `ok`, or none
      // at all, counts as done.
      if (answer.ok !== false) break
    }
    meet(tills)
    // The next act starts from copies that agree, or from whatever is there when the time is up.
    await until(() => new Set(copies()).size === 1)
  }

  // Flushes what the tills have yet to send before it reads, so asking for the books again also
  // moves them forward.
  const books = async () => {
    // A debit goes out before it is taken back.
    for (const { till } of [...tills, ...tills]) await flushOutbound(till, true)
    const taken = tills.flatMap(({ till }) =>
      till.db.prepare<{ total: number }>('SELECT total FROM receipts WHERE voided = 0').all(),
    )
    const receipts = Object.values(office.receipts).map(fieldsOf)
    const told = receipts.map(({ loyalty_redeem }) => numberOf(loyalty_redeem))
    const adjusted = tills
      .flatMap(({ cloud }) => cloud.asked)
      .flatMap(({ path, body }) => (path.endsWith('/loyalty/adjust') ? [fieldsOf(body)] : []))
      .filter(({ reason }) => reason === 'redemption returned')
    // Keyed by `op_id`, so a return that was sent twice counts once. The sign is turned: 100
    // points redeemed and a delta of 100 afterwards add up to 0.
    const back = new Map(adjusted.map(({ op_id, delta }) => [op_id, -numberOf(delta)]))
    // Both tills' copies are read. The `Set` below merges those that agree in status and total, so
    // two tills can give the same list as one.
    const bills = tills.flatMap(({ till }) => till.db.prepare<Order>('SELECT * FROM orders').all())
    // What is still held follows the balance, so a forgotten hold shows as an extra number:
    // `[100]` means a full note with nothing held.
    const { balance, held } = office.giftCards[0]!
    return JSON.stringify({
      drawer: sum(taken.map(({ total }) => total)),
      note: [balance, ...Object.values(held)],
      points: sum([...told, ...back.values()]),
      coupons: receipts.flatMap(({ coupon_code }) => coupon_code ?? []),
      bills: [...new Set(bills.map(({ id, status, total }) => `${id} ${status} ${total}`))],
    })
  }
  // With nothing expected, one step of the clock is enough. Otherwise the books are read again and
  // again until they match or the time is up.
  await until(async () => expected === undefined || (await books()) === expected)
  const found = await books()
  await Promise.all(tills.map(({ lan }) => lan.stopServer()))
  return { found, answers: answers.join(', ') }
}

/**
 * Rounded once at the end, so that equal sums also read the same in the JSON string.
 */
const sum = (amounts: readonly number[]) => r2(amounts.reduce((total, amount) => total + amount, 0))

// Each row holds a name, the acts, and perhaps a mark that leaves out the shifts in which the
// tills are parted. The bill starts at 29, so a note or gift card of 29 pays for all of it.
test.each<[string, Act[], whole?: 'while they hear each other']>([
  ['three friends share it', [share(3), share(), share()]],
  ['one of three friends gets it back', [share(3), refund, share(), share(), share()]],
  ['a dish comes off after one of two has paid', [order(7), share(2), keep(0), payAll]],
  ['four beers become one after one of three has paid', [order(3, 4), share(3), keep(1), payAll]],
  ['a dish comes off that receipts have paid for', [order(20), share(3), share(), keep(0), payAll]],
  ['shared after it was taken up again', [share(2), share(), reopen, reopen, share(3), share(), share()]],
  ['points, and two halves', [points(100), share(2), share()]],
  ['points, then nothing is sold', [points(100), payAll, reopen, cancel]],
  ['points, and all comes back', [points(100), share(2), share(), refund, refund]],
  ['all of a guest’s points, and then some more', [order(71), points(1000), points(100), payAll]],
  ['a coupon, entered twice', [coupon(5), coupon(5), payAll]],
  ['a coupon, and two halves', [coupon(5), share(2), share()]],
  ['a coupon is taken back with its bill', [coupon(5), payAll, reopen, cancel]],
  ['points, halves, more', [points(100), share(2), share(), reopen, reopen, order(7), payAll]],
  ['a note for all of it, then nothing is sold', [note(29), payAll, reopen, cancel]],
  ['a note larger than the bill', [note(50), payAll]],
  ['a note, and all comes back', [share(2), note(10), payAll, refund, refund]],
  ['a note, scanned twice, that pays more than the bill', [note(20), note(17), payAll]],
  [
    'a note, scanned again for the next dish, and all comes back',
    [note(10), order(7), note(5), share(2), payAll, refund, refund],
    'while they hear each other',
  ],
  ['a gift card waits for the bill', [giftCard(29), payAll], 'while they hear each other'],
  ['a gift card waits, and nothing is sold', [giftCard(29), cancel], 'while they hear each other'],
  ['taken up again', [payAll, reopen, order(7), payAll]],
  [
    'reopened after one of two had it back',
    [share(2), share(), refundOf(1), reopen],
    'while they hear each other',
  ],
  ['given back after reopening', [share(2), share(), reopen, refund, cancel]],
])('a bill gives at two tills what it gives at one: %s', async (_, acts, whole) => {
  const alone = await evening(acts, { tills: 'a' })
  // Three ways to divide the acts, each played once undisturbed and once for every act with the
  // tills parted during it. Four acts give 3 × 5 = 15 evenings, or 3 if the row is marked.
  const shifts: Shift[] = ['ab', 'abba', 'aabb'].flatMap((tills) =>
    [undefined, ...(whole ? [] : acts.keys())].map((parted) => ({ tills, parted })),
  )
  // Collected instead of failing at the first, so that one run names each differing shift with its
  // books and the answers its acts got.
  const differing: string[] = []
  for (const shift of shifts) {
    const { found, answers } = await evening(acts, shift, alone.found)
    if (found !== alone.found) differing.push(`${JSON.stringify(shift)}: ${found} (${answers})`)
  }
  expect([alone.found, ...differing]).toEqual([alone.found])
})

test.each([false, true])(
  'a credit note that two tills shared gets back what it paid (opened late: %s)',
  async (isLate) => {
    // The first till scans the note and takes half, the second takes the other half, then each
    // gives back its own receipt. When late, the second till has no bill before the third act.
    const shift = { tills: 'aabab', isLate }
    const { found } = await evening([note(10), share(2), share(), refund, refund], shift)
    expect(JSON.parse(found)).toMatchObject({ drawer: 0, note: [100] })
  },
)

test('of gift cards that were entered at two tills, that of the till that takes the money pays', async () => {
  // A card that waits at the other till is no payment yet, hence 0. The act returns nothing and so
  // counts as done.
  const ask: Act = async ({ till }) => {
    expect(await paidThere(till, BILL)).toBe(0)
  }
  const { found } = await evening([giftCard(20), giftCard(5), ask, payAll], { tills: 'abaa' })
  // The first till's card of 20 is debited and the 5 entered at the other till isn't: 100 - 20 =
  // 80. `drawer` adds up receipt totals however they were paid, so it shows 29 though only 9 came
  // in cash.
  expect(JSON.parse(found)).toMatchObject({ drawer: 29, note: [80], bills: ['order-1 closed 29'] })
})

test('a gift card gets back what a dish less leaves of it, though the other guest has paid at another till', async () => {
  // What the card paid too much goes back to the card, so no cash is handed out.
  const giveBack: Act = async ({ till }) => {
    expect(await giveBackSurplus(till, BILL)).toMatchObject({ ok: true, cash: 0 })
  }
  // 29 and 6 make 35, so each half is 17.50. Without the dish the bill is 29 again, of which the
  // other till has 17.50. That leaves 11.50 for the card: 100 - 11.50 = 88.50.
  const acts = [order(6), share(2), giftCard(17.5), payAll, reopen, keep(0), giveBack, payAll]
  const { found } = await evening(acts, { tills: 'abaaaaaa' })
  expect(JSON.parse(found)).toMatchObject({ drawer: 29, note: [88.5] })
})

test('a credit note that was scanned again for more pays for one line when the other is taken off', async () => {
  // `keep(0)` removes the line at -20, the lowest price. The note of 5 stays: 29 - 5 = 24 for the
  // drawer, and 100 - 5 = 95 on the note.
  const { found } = await evening([note(5), note(20), keep(0), payAll], { tills: 'a' })
  expect(JSON.parse(found)).toMatchObject({ drawer: 24, note: [95] })
})

test('beside a till of 1.2.1, the first receipt debits all of a credit note, as that one believes', async () => {
  const office = demoShop()
  office.giftCards = [{ code: NOTE, kind: 'credit', balance: 100, held: {}, debits: {} }]
  const bar = await open(handClock(), office, 'Bar')
  const { till, lan } = bar
  await note(10)(bar)
  // Every claim is granted and brings one copy of the bill, a snapshot of this till's own order
  // taken when the claim is made, so before the receipt exists.
  till.peers.claim = async () => ({ ok: true, copies: [peerOrderSnapshot(till.db, BILL)!], end() {} })
  expect(await share(2)(bar)).toMatchObject({ receipt_number: 1 })
  await flushOutbound(till, true)
  // A single debit over the whole 10, although the receipt covers just half of the bill.
  expect(Object.values(office.giftCards[0]!.debits)).toEqual([10])
  await lan.stopServer()
})

// In the first row the bill is still running when its receipt is voided, so the note goes on
// paying: 29 - 20 = 9, and 80 stay on it. In the second it was paid and then reopened; the note
// has its 20 back, and the drawer takes all 29.
test.each<[string, Act[], object]>([
  ['while its guests sit there', [note(20), share(2), voidOne, payAll], { drawer: 9, note: [80] }],
  ['after they have gone', [note(20), payAll, voidOne, reopen, payAll], { drawer: 29, note: [100] }],
])('a credit note pays what its bill says, though a receipt was voided %s', async (_, acts, books) => {
  const { found } = await evening(acts, { tills: 'a' })
  expect(JSON.parse(found)).toMatchObject(books)
})

test('who pays the rest of a shared bill gets back no more of its credit note than he had', async () => {
  // The note leaves 19, paid in two halves, and `refund` gives back both receipts. Together they
  // return 10 to the note; if each returned the full 10, it would stand at 110.
  const { found } = await evening([note(10), share(2), payAll, refund], { tills: 'a' })
  expect(JSON.parse(found)).toMatchObject({ drawer: 0, note: [100] })
})

test('a credit note pays less when a discount follows at the other till', async () => {
  // The note leaves 4, of which the first till takes 2. The discount brings the bill down to 21,
  // so the note has to pay 21 - 2 = 19, and 81 stay on it.
  const { found } = await evening([note(25), share(2), discount(8), payAll], { tills: 'aabb' })
  expect(JSON.parse(found)).toMatchObject({ drawer: 2, note: [81] })
})

test('a till that came from a release without them hears which coupon is on a bill', async () => {
  const clock = handClock()
  const office = demoShop()
  const both = [await open(clock, office, 'Bar'), await open(clock, office, 'Terrace')] as const
  meet([...both])
  for (const { till, lan } of both) startLanPeer(till, lan)
  const coupons = () => both.map(({ till }) => couponOn(till.db, BILL))
  // Unlike the wait in `evening`, this one fails the test when the time runs out.
  const hear = () =>
    vi.waitFor(async () => {
      await clock.advance(4000)
      expect(coupons()).toEqual(['TEN', 'TEN'])
    })
  await coupon(5)(both[0])
  await hear()
  // Takes from the second till what it had stored about the coupon, but leaves it the order.
  both[1].till.db.write((tx) => tx.prepare('DELETE FROM order_credits').run())
  // Started again, each tells the other what it has.
  for (const { till, lan } of both) startLanPeer(till, lan)
  // The bill changes at the till that has lost the coupon. Both must show it afterwards, so this
  // change must not wipe it at the first till.
  await order(7)(both[1])
  await hear()
  await Promise.all(both.map(({ lan }) => lan.stopServer()))
})

test('an old word of a payment ends no bill that was taken up again since', async () => {
  const clock = handClock()
  const office = demoShop()
  const [bar, terrace] = [await open(clock, office, 'Bar'), await open(clock, office, 'Terrace')]
  meet([bar, terrace])
  for (const { till, lan } of [bar, terrace]) startLanPeer(till, lan)
  await payAll(bar)
  // Taken before the bill is reopened, so it still speaks of a paid one.
  const late = toldOffice(bar)
  await reopen(bar)
  // The second till must have heard of the voided receipt first; otherwise the kept news wouldn't
  // be old to it.
  await vi.waitFor(async () => {
    await clock.advance(4000)
    expect(peerOrderSnapshot(terrace.till.db, BILL)?.receipts).toMatchObject([{ voided: 1 }])
  })
  await order(7)(terrace)
  // Handed over by hand, after the reopening and the new dish. The bill has to stay in progress at
  // 29 + 7 = 36.
  takePeerNews(terrace.till, { events: late, states: [], complete: true })
  expect(terrace.till.db.prepare('SELECT status, total FROM orders').all()).toEqual([
    { status: 'in-progress', total: 36 },
  ])
  await Promise.all([bar, terrace].map(({ lan }) => lan.stopServer()))
})

test('a bill that is taken up again is still shared with who has paid at the other till', async () => {
  const clock = handClock()
  const office = demoShop()
  const both = [await open(clock, office, 'Bar'), await open(clock, office, 'Terrace')] as const
  const [bar, terrace] = both
  meet([...both])
  await share(3)(bar)
  await share(3)(terrace)
  await share(3)(terrace)
  expect(await reopen(terrace)).toMatchObject({ ok: true })
  // Reopening takes back the two shares paid at this till. The one paid at the other till still
  // counts, so one slice of three is left.
  expect(splitState(terrace.till.db, BILL)).toMatchObject({ split_people: 3, split_paid_slices: 1 })
  await Promise.all(both.map(({ lan }) => lan.stopServer()))
})

test('before the first guest has paid, the other till knows how many share the bill', async () => {
  const clock = handClock()
  // Each till has an office of its own and the two never meet, so the number of people can only
  // arrive with the snapshot that is handed over below.
  const both = [await open(clock, demoShop(), 'Bar'), await open(clock, demoShop(), 'Terrace')] as const
  const [bar, terrace] = both
  await updateOrder(bar.till, BILL, { split_people: 4 })
  await adoptPeerOrder(terrace.till, { order_id: BILL, ...peerOrderSnapshot(bar.till.db, BILL) })
  expect(splitState(terrace.till.db, BILL)).toMatchObject({ split_people: 4, split_paid_slices: 0 })
  await Promise.all(both.map(({ lan }) => lan.stopServer()))
})

test('a customer whose bill two tills have cashed was there once', async () => {
  const clock = handClock()
  const office = demoShop()
  const both = [await open(clock, office, 'Bar'), await open(clock, office, 'Terrace')] as const
  meet([...both])
  // Each till numbers its own receipts, so both write number 1. They pay one after the other,
  // which settles who counts the visit.
  for (const at of both) expect(await share(2)(at)).toMatchObject({ receipt_number: 1 })
  const visits = both.map(({ till }) => till.db.prepare('SELECT visits FROM customers').get())
  // The till that cashed first counts the visit and the second adds none, so the sum over both is
  // one.
  expect(visits).toEqual([{ visits: 1 }, { visits: 0 }])
  await Promise.all(both.map(({ lan }) => lan.stopServer()))
})
