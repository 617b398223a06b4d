/*
 * Runs whole sales with gift cards and credit notes on a till connected to a test back office, and
 * compares the balances there after paying, reopening, refunding, voiding and deleting. A card or
 * note is first held for an amount, and that hold travels with a payment or is attached to the
 * order. Balances are read through a helper that first makes the till send what it has queued, so
 * the place of that call decides what the office knows at each step. Later tests sell a gift card
 * as a line of the bill and then try to take it back.
 */
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { releaseLostHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { expect, test } from 'vitest'
import { startConnected } from '../../tools/back-office/testing'
import { customerChannels } from '../customers/channels'
import { orderChannels } from '../orders/channels'
import { receiptChannels } from './channels'
import { written } from './testing'

/** A bill of 30, and a back office where the gift card has 50 and a credit note 20. */
async function open() {
  const { office, till } = await startConnected()
  // The channels are merged into one object, so a test can call orders, receipts and customers by
  // name as a client of the till would.
  const call = { ...orderChannels(till), ...receiptChannels(till), ...customerChannels(till) }
  // Pushed after the card that the office already has, so balances lists REGALO50 first and this
  // note second. A card sold during a test comes after both.
  office.shop.giftCards.push({ code: '29000001', kind: 'credit', balance: 20, held: {}, debits: {} })
  const { id } = call['db:orders:create']({ type: 'counter' })
  const add = (unit_price: number, fields: object = {}) =>
    call['db:order-items:add']({
      order_id: id,
      product_name: 'Soup',
      qty: 1,
      unit_price,
      vat_rate: 10,
      ...fields,
    })
  // This soup is the first item of the order, which is why the tests find it at items[0].
  await add(30)
  // Reading balances has a side effect: the outbound queue is flushed three times first. A test
  // that must look at a moment before anything was sent has to act before calling this.
  const balances = async () => {
    for (let pass = 0; pass < 3; pass++) await flushOutbound(till, true)
    return office.shop.giftCards.map(({ balance }) => balance)
  }
  // The result fits both uses: spread into a payment line, or given whole to the order as a hold.
  // A refused hold throws at once, so a test doesn't go on without its money.
  const reserve = async (code: string, amount: number) => {
    const hold = await call['gift_cards:cloud-hold']({ code, amount })
    if (!hold.ok) throw new Error(hold.reason)
    return { hold_id: hold.hold_id, code, amount }
  }
  const pay = async (total: number, payments: object[]) =>
    written(await call['db:receipts:create']({ order_id: id, total, payments: payments as PaymentLine[] }))
  // The payments the order still has from before, such as a gift card kept through a reopening. It
  // throws when the order has no such record.
  const waiting = () => call['db:orders:money-taken'](id)!.payments
  return { office, till, call, id, add, balances, reserve, pay, waiting }
}

test('a reopened ticket keeps what its gift card paid, and takes nothing more from it', async () => {
  const { call, id, balances, reserve, pay, waiting } = await open()
  // The card pays 10 and cash 20. After reopening, only the card's 10 is still waiting, so the
  // cash has to be given again in each round.
  const card = { media: 'gift_card', ...(await reserve('REGALO50', 10)) }
  await pay(30, [card, { media: 'cash', amount: 20 }])
  // Before the debit was ever sent, and after it.
  for (const _ of [1, 2]) {
    expect(await call['db:orders:reopen'](id)).toMatchObject({ ok: true })
    expect(waiting()).toMatchObject([{ media: 'gift_card', amount: 10, code: 'REGALO50' }])
    await pay(30, [...waiting(), { media: 'cash', amount: 20 }])
    // 50 less 10 is 40 in both rounds. A second debit would leave 30.
    expect((await balances())[0]).toBe(40)
  }
  // Deleting the order is what frees the card; reopening alone keeps its 10 on the ticket.
  await call['db:orders:reopen'](id)
  expect(await call['db:orders:delete'](id)).toEqual({ ok: true })
  expect(await balances()).toEqual([50, 20])
})

test('a credit note among the lines of a reopened ticket is taken once, and comes back with a cancelled one', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  // The note is a line of -20 on a bill of 30, so 10 is left for cash. The hold is attached to the
  // order itself, not to a payment.
  await add(-20, { product_name: 'Credit note', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  for (const _ of [1, 2]) {
    await pay(10, [{ media: 'cash', amount: 10 }])
    // Empty after each payment, and not overdrawn by the second one: the reopened order still owns
    // the 20 taken before.
    expect(await balances()).toEqual([50, 0])
    expect(await call['db:orders:reopen'](id)).toMatchObject({ ok: true })
  }
  await call['db:orders:delete'](id)
  expect(await balances()).toEqual([50, 20])
})

test('a reopened bill that needs less of its gift card gives the rest back to it', async () => {
  const { call, id, add, balances, reserve, pay, waiting } = await open()
  const { id: extra } = await add(5)
  // The bill is 30 and 5, and the card covers all 35. Here the payment is put on the order first,
  // and the receipt is then paid with what waits there.
  const card = { id: 'gift', media: 'gift_card' as const, ...(await reserve('REGALO50', 35)) }
  await call['db:orders:add-payment'](id, card)
  await pay(35, waiting())
  // Sends the debit of 35, so the office really holds 15 before the bill shrinks.
  await balances()
  await call['db:orders:reopen'](id)
  await call['db:order-items:remove'](extra!)
  // Without the extra dish 30 is due, so the waiting payment drops from 35 to 30. The 5 goes to
  // the card and not into cash, hence cash: 0.
  const back = await call['db:orders:give-back'](id)
  expect(back).toMatchObject({ cash: 0, payments: [{ amount: 30 }] })
  await pay(30, waiting())
  // 50 less the 30 finally used. Had the 5 stayed taken, 15 would be left.
  expect((await balances())[0]).toBe(20)
})

test('a gift card that two guests paid with gives back what only one of them needs less', async () => {
  const { call, id, add, balances, reserve, pay, waiting } = await open()
  const { id: toast } = await add(10, { product_name: 'Toast' })
  const { id: salad } = await add(5, { product_name: 'Salad' })
  // 30 for the soup, 10 for the toast and 5 for the salad, all from one card, which leaves 5 on
  // it.
  await pay(45, [{ media: 'gift_card', ...(await reserve('REGALO50', 45)) }])
  await call['db:orders:reopen'](id)
  const part = { order_item_id: toast!, product_name: 'Toast', qty: 1, unit_price: 10, vat_rate: 10 }
  // The first guest uses 10 of the waiting 45 for the toast. The spread keeps the card's details
  // and only the amount is changed.
  const payments = [{ ...waiting()[0]!, amount: 10 }]
  written(
    await call['db:receipts:create']({
      ...{ order_id: id, total: 10, split_mode: 'items', split_lines: [part], payments },
    }),
  )
  // With the salad gone 30 is still due, while 35 is waiting. Only that difference of 5 may go
  // back, not the 10 already on the first guest's receipt.
  await call['db:order-items:remove'](salad!)
  expect(await call['db:orders:give-back'](id)).toMatchObject({ cash: 0, payments: [{ amount: 30 }] })
  // 5 left after the sale plus 5 given back is 10. Paying the remaining 30 must not change it,
  // because that money was debited already.
  expect((await balances())[0]).toBe(10)
  await pay(30, waiting())
  expect((await balances())[0]).toBe(10)
})

test('of a gift card that two guests paid with, each gets back his own part', async () => {
  const { call, id, add, balances, reserve, pay, waiting } = await open()
  const { id: toast } = await add(10, { product_name: 'Toast' })
  // One debit of 40 for soup and toast leaves 10. After the reopening it is divided over two
  // receipts, 10 and 30.
  await pay(40, [{ media: 'gift_card', ...(await reserve('REGALO50', 40)) }])
  await balances()
  await call['db:orders:reopen'](id)
  const part = { order_item_id: toast!, product_name: 'Toast', qty: 1, unit_price: 10, vat_rate: 10 }
  const first = await call['db:receipts:create']({
    ...{ order_id: id, total: 10, split_mode: 'items', split_lines: [part] },
    payments: [{ ...waiting()[0]!, amount: 10 }],
  })
  const last = await pay(30, waiting())
  const soup = call['db:orders:get'](id).items[0]!.id
  const back = []
  for (const [{ receipt_number: number }, line] of [
    [written(first), toast!] as const,
    [last, soup] as const,
  ]) {
    const items = [{ order_item_id: line, qty: 1 }]
    // The refund asks for cash, yet the money goes back to the card that paid.
    written(await call['db:receipts:refund']({ number, method: 'cash', items }))
    back.push((await balances())[0])
  }
  // 10 and the toast's 10 make 20, then the soup's 30 makes 50. Each receipt returns its own share
  // of the single debit.
  expect(back).toEqual([20, 50])
})

test('a voided receipt gives its gift card the money back at once: its guest pays again', async () => {
  const { office, call, balances, reserve, pay } = await open()
  const { id } = await pay(30, [{ media: 'gift_card', ...(await reserve('REGALO50', 30)) }])
  expect((await balances())[0]).toBe(20)
  // The channel answers without being awaited, so the result is there before the office has heard
  // of it.
  expect(call['db:receipts:void'](id, 'wrong table')).toEqual({ ok: true })
  // The office is polled directly instead of through balances, which would flush the queue and
  // hide a till that doesn't send the money back by itself.
  await expect.poll(() => office.shop.giftCards[0]!.balance).toBe(50)
})

test('so does that of one guest among several', async () => {
  const { call, id, balances, reserve } = await open()
  const [soup] = call['db:orders:get'](id).items
  // Half of the soup: both shares name the same line with a quantity of 1, at 15 instead of 30.
  const part = { order_item_id: soup!.id, product_name: 'Soup', qty: 1, unit_price: 15, vat_rate: 10 }
  const share = async (payment: object) =>
    written(
      await call['db:receipts:create']({
        ...{ order_id: id, total: 15, split_mode: 'equal', split_people: 2, split_lines: [part] },
        payments: [payment as PaymentLine],
      }),
    )
  const { id: first } = await share({ media: 'gift_card', ...(await reserve('REGALO50', 15)) })
  await share({ media: 'cash', amount: 15 })
  expect((await balances())[0]).toBe(35)
  expect(call['db:receipts:void'](first, 'wrong card')).toEqual({ ok: true })
  // 35 and the voided 15 make 50. The other guest's cash share stays as it is.
  expect((await balances())[0]).toBe(50)
})

test('what a gift card was debited for a receipt is not corrected to other money', async () => {
  const { call, id, balances, reserve, pay } = await open()
  const card = { media: 'gift_card', ...(await reserve('REGALO50', 10)) }
  const { id: receiptId, receipt_number: number } = await pay(30, [card, { media: 'cash', amount: 20 }])
  // Moves money between the card and another means while the total stays 30, so a refusal can only
  // come from the change to the gift card's part.
  const correct = (gift_card: number, paid: number) =>
    call['db:receipts:correct-payment']({
      receiptId,
      payments: [
        { media: 'gift_card', amount: gift_card },
        { media: 'card', amount: paid },
      ],
    })
  // Both are below the 10 that was debited. Even one cent less, 9.99 with 20.01 on the other side,
  // is refused.
  for (const left of [0, 9.99])
    expect(await correct(left, 30 - left)).toEqual({ ok: false, reason: 'gift_card_debited' })
  // The same 10 for the gift card passes, since only the 20 changes from cash to card.
  expect(await correct(10, 20)).toMatchObject({ ok: true })
  expect((await balances())[0]).toBe(40)
  // Nor once the card has it back: the refund says so.
  const items = [{ order_item_id: call['db:orders:get'](id).items[0]!.id, qty: 1 }]
  written(await call['db:receipts:refund']({ number, method: 'card', items }))
  // The refund has filled the card up again, but the receipt must go on saying that 10 came from
  // it.
  expect(await correct(0, 30)).toEqual({ ok: false, reason: 'gift_card_debited' })
})

test('a gift card gets back what it paid, though somebody corrects how the other part was paid after its refund', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  const toast = await add(10, { product_name: 'Toast' })
  const card = { media: 'gift_card', ...(await reserve('REGALO50', 10)) }
  // Soup for 30 and toast for 10, of which the gift card paid 10 and cash the rest.
  const sold = await pay(40, [card, { media: 'cash', amount: 30 }])
  const refund = (line?: string) =>
    call['db:receipts:refund']({
      ...{ number: sold.receipt_number, method: 'cash' },
      items: [{ order_item_id: line!, qty: 1 }],
    })
  // The soup comes back first, so a refund already exists when the payments are corrected.
  written(await refund(call['db:orders:get'](id).items[0]!.id))
  // The gift card keeps its 10; only the 30 in cash turns into meal vouchers.
  const payments = [
    { media: 'gift_card', amount: 10 },
    { media: 'meal_voucher', amount: 30 },
  ]
  expect(await call['db:receipts:correct-payment']({ receiptId: sold.id, payments })).toMatchObject({
    ok: true,
  })
  written(await refund(toast.id))
  // Both dishes are refunded, so the card must be whole again. The correction between the two
  // refunds must not make its 10 get lost.
  expect((await balances())[0]).toBe(50)
})

test('a till that stopped before an order had its hold lets go of it at the next start, and of no other', async () => {
  const { office, till, call, id, balances, reserve, pay, waiting } = await open()
  // The same objects that the office works with, so their holds can be read at any time without
  // asking for them again.
  const [gift, note] = office.shop.giftCards.slice(-2)
  const held = () => [gift, note].map((card) => Object.values(card!.held))
  // Two holds belong to the order: 10 as a payment on it and 5 attached to it. The 7 and the 2
  // reserved next belong to nothing and stand for what a stopped till leaves behind.
  const card = { id: 'gift', media: 'gift_card' as const, ...(await reserve('REGALO50', 10)) }
  await call['db:orders:add-payment'](id, card)
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 5))
  await reserve('REGALO50', 7)
  await reserve('29000001', 2)
  // On its way to the fiscal device when the till stopped: the receipt may still come.
  const signing = await reserve('REGALO50', 3)
  // The hold is named only inside the stored request of an unfinished sale, for another order. The
  // release has to look there too, or the receipt could arrive without its money.
  const asked = JSON.stringify({ payments: [signing] })
  till.db.write((tx) =>
    tx.prepare("INSERT INTO errands (kind, subject, asked, at) VALUES ('sale', 'o2', ?, 0)").run(asked),
  )
  releaseLostHolds(till)
  await balances()
  // The gift card loses the hold of 7 and keeps 10 and 3, and the note loses the 2 and keeps 5.
  expect(held()).toEqual([[10, 3], [5]])
  await pay(30, [...waiting(), { media: 'cash', amount: 20 }])
  // The holds that were kept can still be used: 50 less 10 and 20 less 5. The 3 is held but not
  // debited, so it doesn't show in the balance.
  expect(await balances()).toEqual([40, 15])
})

test('a sold gift card is refunded with what is still on it, and is worth nothing afterwards', async () => {
  const { office, call, id: order, add, balances, reserve, pay } = await open()
  await add(25, { product_name: 'Gift card', vat_rate: 0, gift_card_code: '29316766139177' })
  const card = () => office.shop.giftCards.find(({ code }) => code === '29316766139177')?.balance
  // The soup for 30 and the new card for 25 make 55.
  const { receipt_number: number } = await pay(55, [{ media: 'cash', amount: 55 }])
  await balances()
  // Holding 15 of the new card's 25 leaves 10 free. The hold is enough for the card to count as
  // used, so the ticket can't be reopened, while a refund is offered for the free 10.
  await reserve('29316766139177', 15)
  const sold = call['db:receipts:refund-lookup']({ number })
  const item = sold.ok && sold.items.find(({ gift_card_code }) => gift_card_code)
  const refund = { number, method: 'cash', items: [{ order_item_id: (item as { id: string }).id, qty: 1 }] }
  expect(await call['db:orders:reopen'](order)).toEqual({ ok: false, reason: 'gift_card_used' })
  expect(await call['db:receipts:refund-preview'](refund)).toMatchObject({ ok: true, total: 10 })

  // The hold request fails just once. The first refund is refused because the till can't learn
  // what is on the card, and the same request then goes through.
  office.fault({ path: '/api/pos/gift-cards/hold', status: 503, times: 1 })
  expect(await call['db:receipts:refund'](refund)).toEqual({ ok: false, reason: 'gift_card_unknown' })
  const { id } = written(await call['db:receipts:refund'](refund))
  await balances()
  // The refund took the free 10, so the balance is the 15 still held for somebody else.
  expect(card()).toBe(15)
  // Nothing free is left on the card, so the same line can't be refunded a second time.
  expect(await call['db:receipts:refund'](refund)).toMatchObject({ ok: false })
  // The refund was a mistake: the card is its owner's again.
  expect(call['db:receipts:void'](id)).toEqual({ ok: true })
  await balances()
  // Voiding the refund puts its 10 back on top of the 15.
  expect(card()).toBe(25)
})

test.each([
  ['all at once', 0, [['card', 'jacket']], [135]],
  ['the card first', 0, [['card'], ['jacket']], [90, 45]],
  ['the card last', 0, [['jacket'], ['card']], [45, 90]],
  // It had cost 90 cents for each euro.
  ['the card after half of it was spent', 50, [['card'], ['jacket']], [45, 45]],
])(
  'a gift card that was sold at a discount comes back for what it cost, and with all that is on it: %s',
  async (_, spent, refunds, expected) => {
    const { till, office, call, id, add, balances, pay } = await open()
    const [soup] = call['db:orders:get'](id).items
    // The line called jacket in the table is this first item, now at 50. With the card of 100 the
    // bill is 150, and 10 percent off makes it 135: 90 for the card and 45 for the jacket.
    await call['db:order-items:update'](soup!.id, { unit_price: 50 })
    const { id: card } = await add(100, { product_name: 'Gift card', gift_card_code: '29316766139177' })
    await call['db:orders:update'](id, { discount_type: 'percent', discount_value: 10 })
    const { receipt_number: number } = await pay(135, [{ media: 'cash', amount: 135 }])
    await balances()
    const sold = office.shop.giftCards.at(-1)!
    // Spent in the office only, without telling the till, so the refund has to ask for the real
    // balance.
    sold.balance -= spent
    const lines: Record<string, string> = { card: card!, jacket: soup!.id }
    const back = []
    for (const names of refunds) {
      const items = names.map((name) => ({ order_item_id: lines[name]!, qty: 1 }))
      // Refund receipts have negative totals, so the sign is turned to compare with the positive
      // amounts in the table.
      back.push(-written(await call['db:receipts:refund']({ number, method: 'cash', items })).total)
    }
    expect(back).toEqual(expected)
    // Whatever the order of the refunds, the card ends empty: its money has been paid out.
    expect((await balances()).at(-1)).toBe(0)
    // Sale and refunds add up to what was spent at its discounted price: 50 spent of a card bought
    // at 90 for 100 keeps 45, and an unspent card keeps nothing.
    expect(till.db.prepare('SELECT SUM(total) AS kept FROM receipts').get()).toEqual({ kept: spent * 0.9 })
  },
)

// The modes are those of the first and the second sale. With null the second guest pays the rest
// as an ordinary sale, without naming a split.
test.each([
  ['items', 'items'],
  ['equal', 'equal'],
  ['equal', null],
] as const)('so does one whose discounted bill guests have split: %s, then %s', async (...modes) => {
  const { call, id, add, balances } = await open()
  const [soup] = call['db:orders:get'](id).items
  await call['db:order-items:update'](soup!.id, { unit_price: 100 })
  const { id: card } = await add(100, { product_name: 'Gift card', gift_card_code: '29316766139177' })
  await call['db:orders:update'](id, { discount_type: 'percent', discount_value: 10 })
  const lines = [soup!.id, card!].map((order_item_id) => ({ order_item_id, qty: 1 }))
  // Two lines of 100 less 10 percent are 180, so each guest pays 90: either one line at 90, or
  // half of both lines at 45 each.
  const parts =
    modes[0] === 'items'
      ? lines.map((line) => [{ ...line, unit_price: 90 }])
      : [1, 2].map(() => lines.map((line) => ({ ...line, unit_price: 45 })))
  const back = []
  for (const [at, split_mode] of modes.entries()) {
    const payments = [{ media: 'cash', amount: 90 } as const]
    // With a null mode the spread below adds nothing, so neither split_mode nor split_lines is
    // sent. The same entry of parts still tells which lines to refund later.
    const part = split_mode && { split_mode, split_lines: parts[at] }
    const sale = { order_id: id, total: 90, ...part, payments, discount_total: 20 }
    back.push(written(await call['db:receipts:create'](sale)).receipt_number)
    await balances()
  }
  // The card is credited with its full 100 once, not once for each receipt that paid for a share
  // of it.
  expect((await balances()).at(-1)).toBe(100)
  for (const [at, number] of back.entries()) {
    const items = parts[at]!.map(({ order_item_id, qty }) => ({ order_item_id, qty }))
    // Each receipt gives back exactly the 90 it took, also when both receipts contain a share of
    // the same card.
    expect(written(await call['db:receipts:refund']({ number, method: 'cash', items })).total).toBe(-90)
  }
  expect((await balances()).at(-1)).toBe(0)
})

/**
 * These two paths let the tests below break one kind of request and leave the others working, and
 * count the lookups that reach the office.
 */
const LOOKUP = '/api/pos/gift-cards/lookup'
const UPLOAD = '/api/pos/receipts/upload'

/** The bill of 30 with a new gift card of 20 on it. */
async function sellCard() {
  const shop = await open()
  await shop.add(20, { product_name: 'Gift card', vat_rate: 0, gift_card_code: '29316766139177' })
  const sell = () => shop.pay(50, [{ media: 'cash', amount: 50 }])
  // Both ways of undoing a sale take the receipt and return a promise, so one test can run through
  // either. Reopening needs only the order and ignores the receipt.
  const undo = {
    reopen: () => shop.call['db:orders:reopen'](shop.id),
    void: async ({ id }: { id: string }) => shop.call['db:receipts:void'](id),
  }
  const asked = () => shop.office.requests.filter(({ path }) => path === LOOKUP).length
  return { ...shop, sell, undo, asked }
}

test.each(['reopen', 'void'] as const)(
  'while nobody can say whether a sold gift card was used, its ticket stays: %s',
  async (way) => {
    const { office, call, sell, undo, balances } = await sellCard()
    // It has arrived, and the till doesn't know.
    const uploads = office.fault({ path: UPLOAD, line: 'drop' })
    const lookups = office.fault({ path: LOOKUP, line: 'drop' })
    const receipt = await sell()
    const unknown = { ok: false, reason: 'gift_card_unknown' }
    expect(await undo[way](receipt)).toEqual(unknown)
    // Calling what fault returned lifts the fault. The upload can now be confirmed, but the lookup
    // still fails, so the second attempt must be refused as well.
    uploads()
    await balances()
    expect(await undo[way](receipt)).toEqual(unknown)
    // The refused attempts left no trace: the receipt is uploaded and not voided.
    expect(call['db:receipts:get'](receipt.id)).toMatchObject({ cloud_status: 'uploaded', voided: 0 })
    lookups()
    expect(await undo[way](receipt)).toMatchObject({ ok: true })
    // Index 2 is the sold card. Once the lookup works and shows it unused, undoing the sale
    // empties it.
    expect((await balances())[2]).toBe(0)
  },
)

test('a gift card that only this till knows is taken back without the line, and nobody waits for it', async () => {
  const { office, sell, undo, asked } = await sellCard()
  // Closed before the sale, so no upload of this card can have arrived. That is the difference
  // from the lost answers above, where the ticket had to stay.
  await office.close()
  await sell()
  expect(await undo.reopen()).toMatchObject({ ok: true })
  expect(asked()).toBe(0)
})

test('an order whose ticket was voided is taken up again: its gift card isn’t sold any more', async () => {
  const { sell, undo, balances } = await sellCard()
  const receipt = await sell()
  // The sale reaches the office first and its voiding is sent separately afterwards, so the
  // reopening finds a card that was known there and then taken back.
  await balances()
  expect(await undo.void(receipt)).toEqual({ ok: true })
  await balances()
  expect(await undo.reopen()).toMatchObject({ ok: true })
})

test('a gift card that two guests paid for is taken back when nothing of it was spent', async () => {
  const { call, id, balances, reserve } = await sellCard()
  // Each guest takes half of both lines: 15 of the soup and 10 of the gift card make 25.
  const split_lines = call['db:orders:get'](id).items.map((item) => ({
    order_item_id: item.id,
    qty: 1,
    unit_price: item.unit_price / 2,
  }))
  const share = { order_id: id, total: 25, split_mode: 'equal' as const, split_lines }
  for (const _ of [1, 2])
    written(await call['db:receipts:create']({ ...share, payments: [{ media: 'cash', amount: 25 }] }))
  // The new card is worth 20 once, though it stands on two receipts.
  expect(await balances()).toEqual([50, 20, 20])
  // A hold of 5 already counts as use, even with nothing debited. Once the hold is released, the
  // same reopening goes through.
  const { hold_id } = await reserve('29316766139177', 5)
  expect(await call['db:orders:reopen'](id)).toEqual({ ok: false, reason: 'gift_card_used' })
  await call['gift_cards:release-queue']([hold_id])
  expect(await call['db:orders:reopen'](id)).toMatchObject({ ok: true })
})

test('a credit note pays for the goods that are left, its line says so, and the rest stays on it', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  // The note is held for 20 while the soup of 30 is on the bill. Without the soup only the salad's
  // 9 remains, less than the note.
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  await add(9, { product_name: 'Salad' })
  await call['db:order-items:remove'](call['db:orders:get'](id).items[0]!.id)
  // The note covers everything, so the receipt has a total of 0 and no payments.
  await pay(0, [])
  // Only 9 of the 20 is used, which leaves 11.
  expect(await balances()).toEqual([50, 11])
  const { status, items } = call['db:orders:get'](id)
  // The note's line was entered as -20 and is rewritten to -9, so the lines of the closed order
  // add up to 0.
  expect([status, items.map(({ unit_price }) => unit_price)]).toEqual(['closed', [-9, 9]])
})

// The register takes off no more than the note leaves.
test.each([undefined, 10])(
  'a promotion is taken off before the credit note pays: %s',
  async (promo_total) => {
    const { till, call, id, add, balances, reserve } = await open()
    // Half off makes the soup 15, and the note pays that, leaving 5. A client that sends a
    // reduction of 10 has counted 30 less 20 for the note; the result must be the same as when it
    // sends none.
    till.db.write((tx) =>
      tx
        .prepare(
          "INSERT INTO promotions (id, name, type, value, applies_to) VALUES ('p', '', 'percent', 50, 'all')",
        )
        .run(),
    )
    await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
    await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
    written(await call['db:receipts:create']({ order_id: id, total: 0, payments: [], promo_total }))
    expect(call['db:orders:get'](id).status).toBe('closed')
    expect(await balances()).toEqual([50, 5])
  },
)

test('so it is when the ticket was reopened, and its money is taken already', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  const note = await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  // The note pays 20 and cash the other 10. The order is then reopened, and the soup's new price
  // of 15 is less than the note alone has given.
  await pay(10, [{ media: 'cash', amount: 10 }])
  await call['db:orders:reopen'](id)
  await call['db:order-items:update'](call['db:orders:get'](id).items[0]!.id, { unit_price: 15 })
  await pay(0, [])
  // The note now pays 15, so 5 of the 20 comes back to it.
  expect(await balances()).toEqual([50, 5])
  await call['db:orders:reopen'](id)
  // Taking off the note's line releases the rest too, though it had been part of two payments.
  await call['db:order-items:remove'](note.id!)
  expect(await balances()).toEqual([50, 20])
})

test('a credit note whose line is taken off keeps its money, whatever the line is called', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  // The name gives no hint that this is a credit note; credit_note is the field that tells.
  const note = await add(-20, { product_name: 'For the soup', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  await call['db:order-items:remove'](note.id!)
  // With the line gone the guest pays the full 30, so the hold on the note must not turn into a
  // debit.
  await pay(30, [{ media: 'cash', amount: 30 }])
  expect(await balances()).toEqual([50, 20])
})

test('a sale that comes back whole gives its credit note the money back', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  const note = await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await add(10, { product_name: 'Salad' })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  const { receipt_number: number } = await pay(20, [{ media: 'cash', amount: 20 }])
  // The items are in the order they were added. The gap in the pattern skips the note's line,
  // which is used through its own id.
  const [soup, , salad] = call['db:orders:get'](id).items.map((item) => item.id)
  const refund = (...lines: (string | undefined)[]) =>
    call['db:receipts:refund']({
      number,
      method: 'cash',
      items: lines.map((line) => ({ order_item_id: line!, qty: 1 })),
    })
  written(await refund(salad))
  // The salad alone doesn't free the note, because the soup it helps to pay for is still sold.
  expect(await balances()).toEqual([50, 0])
  written(await refund(soup, note.id))
  // With soup and note returned nothing of the sale is left, and the whole 20 is on the note
  // again.
  expect(await balances()).toEqual([50, 20])
})

test('a refund that was a mistake takes the money from the card and the credit note again', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  // Of the soup's 30 the note pays 20 and the gift card 10, so no other money is involved.
  const { receipt_number: number } = await pay(10, [
    { media: 'gift_card', ...(await reserve('REGALO50', 10)) },
  ])
  const soup = call['db:orders:get'](id).items[0]!.id
  const refund = async () =>
    written(
      await call['db:receipts:refund']({ number, method: 'cash', items: [{ order_item_id: soup, qty: 1 }] }),
    )
  // The second round shows that a voided refund leaves the receipt as it was: it can be refunded
  // again with the same result.
  for (const _ of [1, 2]) {
    expect(await balances()).toEqual([40, 0])
    const { id: mistake } = await refund()
    expect(await balances()).toEqual([50, 20])
    expect(call['db:receipts:void'](mistake)).toEqual({ ok: true })
  }
  expect(await balances()).toEqual([40, 0])
})

test('a bill that is given up after its first share was refunded gives its credit note the money back', async () => {
  const { call, id, add, balances, reserve } = await open()
  await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  const [soup] = call['db:orders:get'](id).items
  // 30 less the note's 20 leaves 10, and this guest pays half of it.
  const share = { order_item_id: soup!.id, qty: 1, unit_price: 5 }
  const { receipt_number: number } = written(
    await call['db:receipts:create']({
      order_id: id,
      total: 5,
      payments: [{ media: 'cash', amount: 5 }],
      split_mode: 'equal',
      split_lines: [share],
    }),
  )
  // An order with money taken on it can't be deleted. The answer says how much stands in the way,
  // here the share of 5.
  expect(await call['db:orders:delete'](id)).toMatchObject({ reason: 'has_payments', amount: 5 })
  const found = call['db:receipts:refund-lookup']({ number })
  const items = found.ok ? found.items.map(({ id, qty }) => ({ order_item_id: id, qty })) : []
  written(await call['db:receipts:refund']({ number, method: 'cash', items }))
  // The refund of the share alone doesn't release the note, since the order is still there and may
  // yet be paid.
  expect(await balances()).toEqual([50, 0])
  expect(await call['db:orders:delete'](id)).toEqual({ ok: true })
  // Deleting the order is the step that returns the 20.
  expect(await balances()).toEqual([50, 20])
})

test('a credit note pays the last part of a bill, and no more than that', async () => {
  const { call, id, add, balances, reserve, pay } = await open()
  const [soup] = call['db:orders:get'](id).items
  const split_lines = [{ order_item_id: soup!.id, qty: 1, unit_price: 25 }]
  const part = { order_id: id, total: 25, split_mode: 'equal', split_lines }
  written(await call['db:receipts:create']({ ...part, payments: [{ media: 'cash', amount: 25 }] }))
  // After the first 25 only 5 of the soup's 30 is open, so the note's 8 is more than needed.
  await add(-8, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 8))
  // Merely setting the status doesn't let the note pay. It takes a receipt, even one of 0, to use
  // it.
  expect(await call['db:orders:update'](id, { status: 'closed' })).toMatchObject({ reason: 'still_due' })
  await pay(0, [])
  // 20 less the 5 that was open. The other 3 of the hold is let go.
  expect(await balances()).toEqual([50, 15])
  // The total is what was paid apart from the note: 30 less 5.
  expect(call['db:orders:get'](id)).toMatchObject({ status: 'closed', total: 25 })
  await call['db:orders:reopen'](id)
  await call['db:orders:delete'](id)
  expect(await balances()).toEqual([50, 20])
})

test('a credit note pays neither for a dish that never came nor for what receipts have rounded', async () => {
  const { till, call, id, add, balances, reserve } = await open()
  const [soup] = call['db:orders:get'](id).items
  await call['db:order-items:update'](soup!.id, { unit_price: 3.94 })
  const toast = await add(4.11, { product_name: 'Toast' })
  await add(-3, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 3))
  till.db.write((tx) =>
    tx
      .prepare(
        "INSERT INTO promotions (id, name, type, value, applies_to) VALUES ('p', '', 'percent', 10, 'all')",
      )
      .run(),
  )
  // Ten percent off 3.94 is 3.546, while the guest's receipt says 3.54. Once the toast is removed,
  // rounding is all that is left between bill and receipt.
  const split_lines = [{ order_item_id: soup!.id, qty: 1, unit_price: 3.54 }]
  const part = { order_id: id, total: 3.54, split_mode: 'items', split_lines }
  written(await call['db:receipts:create']({ ...part, payments: [{ media: 'cash', amount: 3.54 }] }))
  expect(await call['db:order-items:remove'](toast.id!)).toEqual({ ok: true })
  // Closing works without another receipt here, because nothing real is due any more.
  expect(await call['db:orders:update'](id, { status: 'closed' })).toEqual({ ok: true })
  // The note keeps all 20: neither the toast nor the fraction of a cent was charged to it.
  expect(await balances()).toEqual([50, 20])
})

test('what a credit note paid on a receipt that coins rounded up is debited to the cent', async () => {
  const { till, call, id, add, balances, reserve, pay } = await open()
  till.settings.set('cash_rounding', '0.05')
  await add(0.04, { product_name: 'Bread' })
  const note = await add(-20, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 20))
  // 30 and 0.04 less 20 is 10.04, which rounds up to 10.05 in coins. Taking the rounded cash from
  // the bill would make the note's part look like 19.99 and leave a cent on it.
  await pay(10.05, [{ media: 'cash', amount: 10.05 }])
  expect(call['db:orders:get'](id).items.find((line) => line.id === note.id)).toMatchObject({
    unit_price: -20,
  })
  expect(await balances()).toEqual([50, 0])
})

test('what a credit note paid for one guest stays paid when the others’ part is free', async () => {
  const { till, call, id, add, balances, reserve, pay } = await open()
  const [soup] = call['db:orders:get'](id).items
  const note = await add(-10, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
  await call['gift_cards:order-hold-add'](id, await reserve('29000001', 10))
  await call['db:orders:set-coupon'](id, { code: 'SUMMER', euros: 8 })
  // The coupon of 8 brings the soup to 22, so each half is 11. Half of the note's 10 pays 5 of it,
  // and the guest adds 6 in cash.
  const split_lines = [
    { order_item_id: soup!.id, qty: 1, unit_price: 11 },
    { order_item_id: note.id, qty: 1, unit_price: -5 },
  ]
  const part = { order_id: id, total: 6, split_mode: 'equal', split_lines }
  written(await call['db:receipts:create']({ ...part, payments: [{ media: 'cash', amount: 6 }] }))
  // From here on the whole bill is free, but the first guest has paid already. The second half
  // needs no money from the note.
  till.db.write((tx) =>
    tx
      .prepare(
        "INSERT INTO promotions (id, name, type, value, applies_to) VALUES ('p', '', 'percent', 100, 'all')",
      )
      .run(),
  )
  await pay(0, [])
  // 20 less the 5 used for the first guest. The other 5 of the hold must not be debited.
  expect(await balances()).toEqual([50, 15])
})

test.each(['by their dishes', 'in equal shares'])(
  'a credit note doesn’t pay for what is given up with the bill: %s',
  async (way) => {
    const { call, id, add, balances, reserve } = await open()
    const [soup] = call['db:orders:get'](id).items
    await add(20, { product_name: 'Steak' })
    await add(-10, { product_name: 'CREDIT VOUCHER 000001', credit_note: '000001', vat_rate: 0 })
    await call['gift_cards:order-hold-add'](id, await reserve('29000001', 10))
    // Soup and steak are 50, less the note's 10 makes 40. One guest pays either his dish in full,
    // 30, or half of the bill, 20.
    const [total, split_mode] =
      way === 'by their dishes' ? ([30, 'items'] as const) : ([20, 'equal'] as const)
    const split_lines = [{ order_item_id: soup!.id, qty: 1, unit_price: total }]
    const part = {
      order_id: id,
      total,
      split_mode,
      split_lines,
      payments: [{ media: 'cash', amount: total }],
    }
    written(await call['db:receipts:create'](part))
    // Gives up what is unpaid instead of being refused as still due.
    expect(await call['db:orders:update'](id, { status: 'closed', give_up_rest: true })).toEqual({ ok: true })
    // By dishes, the soup was paid fully in cash, so the note gave nothing. In equal shares, half
    // of the food is 25 and cash covered 20, so the note paid 5 and keeps 15.
    expect(await balances()).toEqual(way === 'by their dishes' ? [50, 20] : [50, 15])
  },
)

test('what a gift card paid too much is given back once, also when the ticket is given up after all', async () => {
  const { call, id, add, balances, reserve, pay, waiting } = await open()
  const { id: extra } = await add(5)
  // The card pays 30 for the soup and 5 for the extra dish, which leaves 15 on it.
  await pay(35, [{ media: 'gift_card', ...(await reserve('REGALO50', 35)) }])
  await balances()
  await call['db:orders:reopen'](id)
  await call['db:order-items:remove'](extra!)
  expect(await call['db:orders:give-back'](id)).toMatchObject({ cash: 0 })
  expect(waiting()).toMatchObject([{ amount: 30 }])
  // The 5 for the removed dish is back, 15 and 5 being 20, and 30 still waits on the order.
  expect((await balances())[0]).toBe(20)
  // Now the rest goes back as well, so the order can be deleted.
  expect(await call['db:orders:give-back'](id, { all: true })).toMatchObject({ cash: 0 })
  await call['db:orders:delete'](id)
  // Exactly the starting 50: returning the first 5 again together with the 30 would make 55.
  expect((await balances())[0]).toBe(50)
})
