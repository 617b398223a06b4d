/*
 * Sells orders paid in many ways, without a fiscal device, with a Belgian module and with an
 * Italian printer, and brings each article back by itself. open() sets up the counter and a back
 * office, sell() answers the receipt numbers and bringBack() refunds them line by line and writes
 * down the ways the money went. Afterwards gift cards, stock, drawer, VAT, signed events and
 * papers must cancel out, but for bottles that the shop keeps. A second test breaks off the refund
 * of a sold gift card and expects the card to be usable again.
 */
import { billOf } from '@zoltpos/bill/totals'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { splitByAmount, splitByItems, splitRatioOf } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import type { RawPaymentLine } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { vatOnReceipt } from '@zoltpos/pos-core/vat'
import { finishLateAnswers } from '@zoltpos/sale-flow/cut-short'
import { expect, onTestFinished, test } from 'vitest'
import { startBackOffice } from '../../tools/back-office/back-office'
import { connect } from '../../tools/back-office/testing'
import { customerChannels } from '../customers/channels'
import { openCounter, written } from '../receipts/testing'
import { CASHIER, openBar, openBelgianShop } from './testing'

/**
 * One way to sell. What is left out falls back to a pizza and two beers, 18 in all, paid in cash
 * on one receipt.
 */
interface Sale {
  /** In place of a pizza for 10 and two beers for 4 each. */
  lines?: { vat_rate: 0 | 12 | 21 }[]
  /**
   * Goes onto the order as a whole and is spread over its articles: 3 prepaid on 18 leaves 15, so
   * the pizza brings back 10 × 15 / 18 = 8.33 and the beer 6.67.
   */
  fields?: Record<string, string | number>
  /** What something else than cash pays. */
  note?: number
  /**
   * With 12 of 18 on the card, cash covers 6. The pizza then brings back cash 6 and gift_card 4,
   * and the beer gift_card 8.
   */
  gift?: number
  /**
   * Laid over the cash line, so a case can change its medium or label while the amount stays.
   */
  payment?: Partial<RawPaymentLine>
  /**
   * Equal shares are 9 and 9, each with half of both articles. By items the first guest pays the
   * pizza and the second the beer.
   */
  split?: 'equal' | 'items'
  /** A quarter off the beer. */
  offer?: true
  /** How it goes back in Belgium, where each article is signed with its own offers. */
  inBelgium?: string
  /** What stays with the customer in the end, for bottles that the shop keeps. */
  bottles?: number
}

const PIZZA = { vat_rate: 12 } as const
const BEER = { product_id: 'beer', product_name: 'Beer', qty: 2, unit_price: 4, vat_rate: 21 } as const
const credit = { product_id: null, vat_rate: 0 } as const
/**
 * 200 g at 0.0189 makes 3.78 and 200 g of rice at 0.0035 makes 0.70: prices per gram finer than a
 * cent.
 */
const NUTS = { product_id: 'bag', product_name: 'Nuts', qty: 200, unit_price: 0.0189, vat_rate: 12 } as const
const RICE = { product_id: 'bag', product_name: 'Rice', qty: 200, unit_price: 0.0035, vat_rate: 12 } as const
/**
 * 350 g at 0.048 makes 16.80, so each of two guests gets 8.40 back for the fish.
 */
const TROUT = { ...NUTS, product_name: 'Trout (350.000 g)', qty: 350, unit_price: 0.048 } as const
const LARGE = { product_name: 'Pizza · Large', unit_price: 14, vat_rate: 12 } as const
const SMALL = { product_name: 'Pizza · Small', unit_price: 9, vat_rate: 12 } as const
const CRATE = { product_name: 'Crate', unit_price: 20, vat_rate: 21 } as const
/**
 * The crate of 20 is sold for 14 with these, and only the crate comes back. The customer ends up
 * with 6 more than before.
 */
const EMPTIES = { ...credit, product_name: 'Empties', unit_price: -6, bottles: 'returned' }

/** Each article comes back by itself; of a bill that two guests paid, first those of one. */
const SALES: [string, Sale, back: string][] = [
  ['cash', {}, 'cash 10 | cash 8'],
  ['a card', { payment: { media: 'card' } }, 'card 10 | card 8'],
  ['a credit note for a part', { note: 12 }, 'cash 6, note 4 | note 8'],
  ['a credit note for everything', { note: 18 }, 'note 10 | note 8'],
  ['a gift card for a part', { gift: 12 }, 'cash 6, gift_card 4 | gift_card 8'],
  ['a gift card', { gift: 18 }, 'gift_card 10 | gift_card 8'],
  ['a platform', { payment: { media: 'other', label: 'Courier' } }, 'other 10 | other 8'],
  ['a coupon', { fields: { prepaid_total: 3 } }, 'cash 8.33 | cash 6.67'],
  ['an offer for beer', { offer: true, inBelgium: 'cash 10 | cash 6' }, 'cash 8.89 | cash 7.11'],
  ['a discount', { fields: { discount_type: 'percent', discount_value: 10 } }, 'cash 9 | cash 7.2'],
  ['empties', { lines: [CRATE, EMPTIES], bottles: 6 }, 'cash 20'],
  ['empties and a credit note', { lines: [CRATE, EMPTIES], bottles: 6, note: 10 }, 'cash 10, note 10'],
  ['cash, by weight', { lines: [NUTS, RICE] }, 'cash 3.78 | cash 0.7'],
  ['cash, for two sizes', { lines: [SMALL, BEER, LARGE] }, 'cash 9 | cash 8 | cash 14'],
  ['two guests in equal shares', { split: 'equal' }, 'cash 5 | cash 4 | cash 5 | cash 4'],
  [
    'two guests who share a trout',
    { lines: [TROUT, BEER], split: 'equal' },
    'cash 8.4 | cash 4 | cash 8.4 | cash 4',
  ],
  ['two guests by their dishes', { split: 'items' }, 'cash 10 | cash 8'],
  ['two guests and a credit note', { split: 'equal', note: 8 }, 'cash 5 | note 4 | cash 5 | note 4'],
]

async function open(country: string) {
  const shop = country === 'Belgium' ? await openBelgianShop() : null
  const bar = country === 'Italy' ? await openBar() : null
  const counter = shop ?? bar?.counter ?? openCounter()
  const office = await startBackOffice()
  // Registered as soon as the office runs, so that it closes even when the test fails later.
  onTestFinished(() => office.close())
  office.fault({ path: '/api/pos/integrity/catalog', status: 404 })
  connect(counter.till, { primaryBase: office.url, backupBase: '', token: office.token })
  counter.run("UPDATE products SET sold_by_weight = 1, weight_unit = 'g' WHERE id = 'bag'")
  return { counter, office, shop, bar }
}

type Open = Awaited<ReturnType<typeof open>>

/** Answers the numbers of the receipts. */
async function sell({ counter, office, bar }: Open, sale: Sale): Promise<number[]> {
  const { lines = [PIZZA, BEER], fields, note = 0, gift = 0, payment, split, offer } = sale
  const { till, order, pay, run } = counter
  // The offer has to exist before the order is made and its bill is read.
  if (offer)
    run(
      "INSERT INTO promotions (id, name, type, value, applies_to, applies_id) VALUES ('p', 'Beer', 'percent', 25, 'product', 'beer')",
    )
  const call = customerChannels(till)
  // The amount is held at the back office first, and the id of that hold goes along with the
  // payment.
  const reserve = async (code: string, amount: number) => {
    const hold = await call['gift_cards:cloud-hold']({ code, amount })
    return { hold_id: written(hold as { ok: true; hold_id: string }).hold_id, code, label: code, amount }
  }
  // A credit note is a line of the order with a negative price, not a payment: a note of 12 brings
  // the bill of 18 down to 6.
  const paidBy = {
    ...credit,
    product_name: 'CREDIT VOUCHER 000001',
    credit_note: '000001',
    unit_price: -note,
  }
  // The printer knows no other rates.
  const rates = bar ? { 0: 0, 12: 10, 21: 22 } : { 0: 0, 12: 12, 21: 21 }
  // With the Italian printer 12 becomes 10 and 21 becomes 22. Prices stay, so the expected refunds
  // hold in each country.
  const rated = lines.map((line) => ({ ...line, vat_rate: rates[line.vat_rate] }))
  order('o1', note ? [...rated, paidBy] : rated, fields)
  if (note) {
    // The office must know the note before an amount of it can be reserved. Its balance of 20 is
    // more than any case uses.
    office.shop.giftCards.push({ code: '29000001', kind: 'credit', balance: 20, held: {}, debits: {} })
    await call['gift_cards:order-hold-add']('o1', await reserve('29000001', note))
  }
  const numbers: number[] = []
  // Reads the bill that is declared further down, so it may be called only once that has been
  // made.
  const take = async (total: number, part: Partial<SaleRequest> = {}) => {
    const cash = { media: 'cash', amount: r2(total - gift), ...payment }
    const payments = [cash, ...(gift ? [{ media: 'gift_card', ...(await reserve('REGALO50', gift)) }] : [])]
    const vat_breakdown = vatOnReceipt(part.split_lines ?? bill.lines, total)
    // A gift card that pays everything leaves a cash line of 0, which is dropped here.
    const by = { staff_id: CASHIER.id, payments: payments.filter(({ amount }) => amount), vat_breakdown }
    numbers.push(written(await pay('o1', total, { ...by, ...part })).paper_number)
  }
  const bill = billOf(till.db, 'o1', till.clock.now())
  const { total } = bill
  if (!split) await take(total)
  else {
    const chosen = splitByItems(bill.lines, { 'o1-1': 1 }, splitRatioOf(bill.lines, total))
    // By items this is no half but the 10 of the pizza; the second receipt then takes the other 8.
    const half = split === 'items' ? 10 : total / 2
    const split_lines = split === 'items' ? chosen : splitByAmount(bill.lines, half, total)
    await take(half, { split_mode: split, split_people: 2, split_paid_slices: 1, split_lines })
    // The second guest gets the lines without the first one by items, but the same lines again in
    // equal shares, with half of their worth.
    const rest = split === 'items' ? bill.lines.slice(1) : bill.lines
    const restLines = splitByAmount(rest, r2(total - half), split === 'items' ? r2(total - half) : total)
    await take(r2(total - half), { split_lines: restLines, split_reason: 'balance' })
  }
  return numbers
}

/** One line after the other, and how its worth went back. */
async function bringBack({ counter: { receipts, till } }: Open, numbers: number[], method: string) {
  const back: string[] = []
  for (const number of numbers) {
    const sold = receipts['db:receipts:refund-lookup']({ number })
    // A failed lookup gives no lines. The text then comes out short and the comparison fails.
    for (const { id, qty, unit_price } of sold.ok ? sold.items : []) {
      // Credit notes and empties are negative lines and are not brought back by themselves.
      if (unit_price < 0) continue
      const refund = { number, method, staffId: CASHIER.id, rtZ: 12, items: [{ order_item_id: id, qty }] }
      // Asked before the refund, while the line is still out; afterwards there would be nothing
      // left to preview.
      const preview = await receipts['db:receipts:refund-preview'](refund)
      written(await receipts['db:receipts:refund'](refund))
      const ways = preview.ok ? preview.ways : []
      back.push(ways.map(({ media, amount }) => `${media === 'avoir' ? 'note' : media} ${amount}`).join(', '))
    }
  }
  // Sends what waits for the back office, so that the test can compare the balances of its cards.
  for (let pass = 0; pass < 4; pass++) await flushOutbound(till, true)
  return back.join(' | ')
}

const add = (sums: Record<string, number>, key: string, euros: number) => {
  sums[key] = r2((sums[key] ?? 0) + euros)
}

test.each(
  ['', 'Belgium', 'Italy'].flatMap((country) =>
    SALES.map(([name, ...sale]) => [name, country, ...sale] as const),
  ),
)('each article goes back the way it was paid: %s %s', async (_, country, sale, expected) => {
  const shop = await open(country)
  const { counter, office } = shop
  const numbers = await sell(shop, sale)
  // Only a card sale asks for a card refund. The others ask for cash, and still a gift card, a
  // note or a platform must get back what it paid. With the beer offer 16 is paid: spread over the
  // order that is 8.89 and 7.11, but in Belgium 10 and 6.
  expect(await bringBack(shop, numbers, sale.payment?.media === 'card' ? 'card' : 'cash')).toBe(
    (country === 'Belgium' && sale.inBelgium) || expected,
  )

  // Everybody has what he had before, but for the bottles, which the shop keeps.
  const { bottles = 0 } = sale
  expect(office.shop.giftCards.map(({ balance }) => balance)).toEqual(sale.note ? [50, 20] : [50])
  expect(counter.row("SELECT qty FROM inventory WHERE product_id = 'pizza'")).toEqual({ qty: 50 })
  // Written as 0 - bottles because -bottles would be -0 without bottles, and toBe tells that from
  // 0.
  expect(counter.receipts['db:cash:summary']().expected).toBe(0 - bottles)
  const vat: Record<string, number> = {}
  for (const { vat_breakdown } of counter.rows('SELECT vat_breakdown FROM receipts') as {
    vat_breakdown: string
  }[])
    for (const [rate, { base, vat: tax }] of Object.entries<{ base: number; vat: number }>(
      JSON.parse(vat_breakdown),
    ))
      add(vat, rate, base + tax)
  // Sales and refunds cancel out at each rate. Only the empties remain, at rate 0, since their
  // line never came back.
  expect(Object.entries(vat).filter(([, euros]) => euros)).toEqual(bottles ? [['0', -bottles]] : [])
  // In the order of writing, because the module's events and the papers are compared one by one.
  const totals = (counter.rows('SELECT total FROM receipts ORDER BY rowid') as { total: number }[]).map(
    ({ total }) => total,
  )
  if (shop.shop) {
    const signed = shop.shop.fdm.log.map(({ input }) => input.transaction!)
    expect(signed.map(({ transactionTotal }) => transactionTotal)).toEqual(totals)
    const goods = new Map<string, number>()
    for (const { mainProduct } of signed.flatMap(({ transactionLines }) => transactionLines)) {
      const { productName, quantityType, quantity, departmentId } = mainProduct
      const key = `${productName}, ${quantityType}`
      // Quantities sold and returned must cancel out for each article and quantity type. Credit
      // lines are left out, as they do not come back.
      if (departmentId !== 'CREDIT') goods.set(key, (goods.get(key) ?? 0) + quantity)
    }
    // Sums of fractions may miss 0 by a hair, hence the small tolerance.
    expect([...goods].filter(([, left]) => Math.abs(left) > 1e-9)).toEqual([])
  }
  if (shop.bar)
    expect(shop.bar.papers.map(({ totalCents }) => totalCents)).toEqual(
      totals.map((total) => Math.abs(Math.round(total * 100))),
    )
})

test.each([
  ['reserve it', 200],
  ['only take its money', 501],
])(
  'a sold gift card is its owner’s again when its refund never came out: the back office can %s',
  async (_, status) => {
    const { counter, office, bar } = await open('Italy')
    const code = '29316766139177'
    const card = { product_name: 'Gift card', unit_price: 20, vat_rate: 0, gift_card_code: code }
    const { paper_number: number } = written(await counter.pay(counter.order('o1', [card]), 20))
    // The sold card has to reach the back office before its refund can reserve anything there.
    await flushOutbound(counter.till, true)
    // With 200 the office answers by itself; the other status makes its hold path fail, so the
    // card cannot be reserved.
    if (status !== 200) office.fault({ path: '/api/pos/gift-cards/hold', status })
    // The printer stays deaf during the refund, which therefore ends with a document left open and
    // no receipt.
    bar!.k3f.fault({ code: '3011', deaf: true, times: 2 })
    const refund = { number, method: 'cash', rtZ: 12, items: [{ order_item_id: 'o1-1', qty: 1 }] }
    expect(await counter.receipts['db:receipts:refund'](refund)).toMatchObject({ code: 'DOCUMENT_LEFT_OPEN' })
    await finishLateAnswers(counter.till)
    // The office may hear of it a little later, so this polls until the full 20 is back and no
    // hold remains.
    await expect
      .poll(() => office.shop.giftCards.at(-1))
      .toEqual(expect.objectContaining({ code, balance: 20, held: {} }))
    // The same request must now succeed, which it could not if the first try had used up the card
    // or the line.
    expect(await counter.receipts['db:receipts:refund'](refund)).toMatchObject({ total: -20 })
  },
)
