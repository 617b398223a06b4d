/*
 * Plays out whole shop evenings, one test for each seed, and checks the books they leave behind.
 * openBooks reads the receipts once and shares one list of flaws; the audits compare receipts with
 * orders, the back office, stock and closures, and push onto that list whatever disagrees. A test
 * passes when that list and the returns at the end are empty. auditReturns has to run after the
 * other audits, because it writes refunds that the receipts read before don't have.
 */
import type { ClosureTotals } from '@zoltpos/closure/totals'
import { storedList } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { linesTotal } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import {
  keptPayments,
  legacyTotalsFromLines,
  type PaymentLine,
  sumPayments,
} from '@zoltpos/pos-core/payments'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import type { SplitLine } from '@zoltpos/pos-core/sale'
import { type VatBreakdown, vatBreakdown } from '@zoltpos/pos-core/vat'
import type { Order } from '@zoltpos/pos-services/orders/bill/order'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import { expect, test } from 'vitest'
import { look } from './bills'
import { type Evening, NOTE, openEvening, PLENTY, spend } from './testing'

/** `EVENING=301 EVENINGS=500` tries others. */
const FIRST = Number(process.env.EVENING ?? 1)
/**
 * By default seeds 1 to 10 run; with the values above it is 301 to 800, since each seed is FIRST
 * plus an index below EVENINGS.
 */
const EVENINGS = Number(process.env.EVENINGS ?? 10)

interface Receipt {
  id: string
  order_id: string
  total: number
  voided: number
  refund_of: string | null
  split_lines: string | null
  split_mode: string | null
  vat_breakdown: string
  loyalty_earned: number | null
  loyalty_customer_id: string | null
  closed_z_id: string | null
  /**
   * On a refund, null means that goods came back after the bill was paid. Other refunds count
   * towards the bill in auditBills.
   */
  settled: string | null
  amount_cash: number
  amount_card: number
  amount_change: number
}

/** Money that misses a total by a cent was taken, and is recorded as it is. */
const CENT = 0.011

const taxesOf = (text: string): VatBreakdown => JSON.parse(text)
const grossOf = ({ base, vat }: VatBreakdown[string]) => base + vat
const sumOf = <T>(rows: readonly T[], of: (row: T) => number) =>
  r2(rows.reduce((sum, row) => sum + of(row), 0))

/** The till's books after an evening, and everything in them that doesn't agree. */
function openBooks(evening: Evening) {
  const flaws: unknown[] = []
  const receipts = evening.all<Receipt>('SELECT * FROM receipts')
  return {
    flaws,
    receipts,
    valid: receipts.filter(({ voided }) => !voided),
    paymentsOf: (id: string) =>
      evening.all<PaymentLine>(
        `SELECT media, amount, is_change FROM receipt_payments WHERE receipt_id = '${id}'`,
      ),
    // It closes over flaws and needs no receiver, so the audits can destructure it. Only a gap
    // above the tolerance counts: with CENT, 10.00 against 10.01 passes and 10.02 is a flaw.
    same(what: string, a: number, b: number, tolerance = 0.001) {
      if (Math.abs(a - b) > tolerance) flaws.push([what, a, b])
    },
  }
}

type Books = ReturnType<typeof openBooks>

function auditReceipts({ rounding }: Evening, { valid, same, paymentsOf }: Books) {
  for (const { id, total, split_lines, vat_breakdown } of valid) {
    // Cash rounding can move a total by half a coin: with 0.05 the tolerance is 0.011 + 0.025 =
    // 0.036.
    same(`payments of ${id}`, sumPayments(keptPayments(paymentsOf(id))), total, CENT + rounding / 2)
    // Refunds have negative quantities, so both sides are compared without their sign. A receipt
    // with no split lines has nothing to compare and is passed over.
    const lines = storedList<SplitLine>(split_lines).map((line) => ({ ...line, qty: Math.abs(line.qty) }))
    if (lines.length) same(`lines of ${id}`, linesTotal(lines), Math.abs(total))
    same(`VAT of ${id}`, sumOf(Object.values(taxesOf(vat_breakdown)), grossOf), total, CENT + rounding / 2)
  }
}

/** Whatever became of its order, a receipt says what it said when it was written. */
function auditPaper(evening: Evening, { valid, flaws }: Books) {
  for (const { id } of valid) {
    const before = evening.receipts.get(id)
    // saidBy builds its text from the database again, so equal strings mean that goods and amounts
    // still read the same. Receipts that the evening never recorded are passed over.
    if (before !== undefined && before !== evening.saidBy(id))
      flaws.push(['changed', id, before, evening.saidBy(id)])
  }
}

/** Nobody has given up what was left of them. */
const PAID_ORDERS = `SELECT id FROM orders WHERE status = 'closed'
  AND id NOT IN (SELECT entity_id FROM activity_log WHERE action = 'order.rest_given_up')`

/** Parts of weighed goods are rounded. */
const GRAMS = 0.005

/** What a guest eats is on a receipt, whatever paid for it, and once. */
function auditGoods(evening: Evening, { valid, flaws }: Books) {
  // With coins of 0.05 a line must be worth more than 0.025 to need a receipt; without rounding,
  // more than 0. Credits and free dishes therefore need none.
  const { all, till, changed, rounding } = evening
  // No coin pays for a gram of nuts.
  const isSellable = (line: Parameters<typeof lineNet>[0]) => lineNet(line) > rounding / 2
  for (const { id } of all<{ id: string }>(PAID_ORDERS)) {
    const sold = valid
      .filter(({ order_id, refund_of }) => order_id === id && !refund_of)
      .flatMap((receipt) => linesSold<{ id: string }>(till.db, receipt.id, id))
    const isSold = (line: { id: string }) => sold.some((one) => one.id === line.id)
    const { order, meta } = look(evening, id)
    for (const line of order.items) {
      if (isSellable(line) && !isSold(line)) flaws.push(['on no receipt', id, line.product_name])
      // Positive when receipts took more of the line than the order has. Three shares of 0.333 for
      // one piece give -0.001, which is within GRAMS.
      const more = (meta.settled.qty[line.id] ?? 0) - line.qty
      // In a changed order, a part may have been paid before the quantity was altered, so the two
      // needn't agree.
      if (Math.abs(more) > GRAMS && isSellable(line) && !changed.has(id))
        flaws.push(['sold', more, id, line.product_name])
    }
  }
}

function auditBills(evening: Evening, { valid, flaws, same }: Books) {
  for (const { id } of evening.call['db:orders:list']({ active: true })) flaws.push(['nobody could end', id])
  const closed = evening.all<Pick<Order, 'id' | 'prepaid_lines' | 'gift_holds'>>(
    "SELECT * FROM orders WHERE status = 'closed'",
  )
  for (const { id, prepaid_lines, gift_holds } of closed)
    if (prepaid_lines || gift_holds) flaws.push(['money left on', id, prepaid_lines, gift_holds])
  for (const { id } of evening.all<{ id: string }>(PAID_ORDERS)) {
    const { bill, order, cost } = look(evening, id)
    const isChanged = evening.changed.has(id) || evening.repriced.has(id)
    // What went back while guests sat there was paid anew.
    const own = valid.filter(
      ({ order_id, refund_of, settled }) => order_id === id && (!refund_of || settled !== null),
    )
    // Whoever brought goods back after it was paid has the points that lowered them.
    const [pointsBack] = evening.all<{ euros: number }>(
      `SELECT TOTAL(credit.value ->> 'euros') AS euros
       FROM receipts r JOIN receipt_taken t ON t.receipt_id = r.id, json_each(t.points) AS credit
       WHERE r.order_id = '${id}' AND r.refund_of IS NOT NULL AND r.settled IS NULL AND r.voided = 0`,
    )
    // TOTAL without GROUP BY gives exactly one row, and 0 when nothing matches, so pointsBack
    // exists for each order.
    const worth = r2(cost - pointsBack!.euros)
    // A changed order may cost less than its guests have already paid: if it is worth 20 now and
    // 26 was paid, receipts must come to 26. Each of its receipts may then miss by a cent,
    // otherwise all together by one.
    same(
      `bill ${id}`,
      sumOf(own, ({ total }) => total),
      isChanged ? Math.max(worth, bill.paid) : worth,
      // What receipts have rounded is nobody's money.
      CENT * (isChanged ? own.length : 1) + evening.rounding / 2,
    )
    // Parts paid under earlier lines or reductions add up in total, but not for each VAT rate.
    if (isChanged) continue
    for (const [rate, tax] of Object.entries(vatBreakdown(order.items, bill.total))) {
      // A receipt without this rate adds an empty array, which flatMap drops. Two receipts with
      // coins of 0.05 may differ by 3 * 0.011 * 2 + 0.05 = 0.116.
      const charged = own.flatMap(({ vat_breakdown }) => taxesOf(vat_breakdown)[rate] ?? [])
      // Every part rounds once for each line.
      same(
        `${rate} % of ${id}`,
        sumOf(charged, grossOf),
        grossOf(tax),
        3 * CENT * own.length + evening.rounding,
      )
    }
  }
}

function auditMoney({ all, office, taken }: Evening, { valid, same, paymentsOf }: Books) {
  // What a sold card gave back with its receipt has paid for nothing.
  const paidOut = all<{ debits: string }>(
    'SELECT t.debits FROM receipt_taken t JOIN receipts r ON r.id = t.receipt_id WHERE r.refund_of IS NOT NULL',
  ).flatMap(({ debits }): string[] => JSON.parse(debits))
  const byCard = office.giftCards
    .filter(({ kind }) => kind === 'gift')
    .flatMap(({ debits }) => Object.entries(debits))
    .filter(([id]) => !paidOut.includes(id))
  const out = all<{ amount: number; reason: string }>("SELECT * FROM cash_movements WHERE type = 'out'")
  // Money for bottles left the till as a cash movement and not on a receipt, so it is added back:
  // 30 received and 2 paid out leave 28 in taken, while receipts say 30.
  const bottles = out.filter(({ reason }) => reason === 'Bottle deposits paid out')
  // The two calls below ask opposite questions of the medium, so a payment line counts in exactly
  // one of them.
  const paidBy = (isCounted: (media: string) => boolean) =>
    sumOf(valid, ({ id }) => sumPayments(paymentsOf(id).filter(({ media }) => isCounted(media))))
  same(
    'money',
    r2(taken + sumOf(bottles, ({ amount }) => amount)),
    paidBy((media) => media !== 'gift_card'),
    // What is handed out is rounded to coins, too.
    CENT * (valid.length + out.length),
  )
  same(
    'gift cards',
    sumOf(byCard, ([, amount]) => amount),
    paidBy((media) => media === 'gift_card'),
  )
}

/** Everybody has what they earned and didn't use, and the back office has taken what they used. */
function auditPoints({ all }: Evening, { valid, same }: Books) {
  const redeemed = all<{ points: number; customer_id: string }>(
    "SELECT c.points, o.customer_id FROM order_credits c JOIN orders o ON o.id = c.order_id WHERE o.status = 'closed'",
  )
  for (const { id, points } of all<{ id: string; points: number }>(
    'SELECT id, loyalty_points AS points FROM customers',
  )) {
    const earned = valid.filter(({ loyalty_customer_id }) => loyalty_customer_id === id)
    const used = redeemed.filter(({ customer_id }) => customer_id === id)
    // Customers began with PLENTY: 12 earned and 100 used leave 100000 + 12 - 100 = 99912.
    same(
      `points of ${id}`,
      points,
      PLENTY +
        sumOf(earned, ({ loyalty_earned }) => loyalty_earned ?? 0) -
        sumOf(used, ({ points }) => points),
    )
  }
  // One order may have several rows in the map, which must add up to what the order itself says.
  // The join leaves out orders without a row.
  const told = all<{ id: string; used: number; told: number }>(
    `SELECT o.id, o.loyalty_redeemed AS used, SUM(m.points) AS told
     FROM orders o JOIN loyalty_redeem_map m ON m.order_id = o.id WHERE o.id IN (${PAID_ORDERS}) GROUP BY o.id`,
  )
  for (const order of told) same(`points told of ${order.id}`, order.told, order.used)
}

/** A credit note paid what its line says; a deposit voucher was worth its money once. */
function auditCredits({ all, office, notes, deposits }: Evening, { valid, flaws, same }: Books) {
  const sold = all<{ id: string; product_name: string; unit_price: number }>(
    `SELECT i.* FROM orders o JOIN order_items i ON i.order_id = o.id
     WHERE o.status = 'closed' AND i.unit_price < 0`,
  )
  // While guests sat there, the note paid for the next dish with it.
  const creditedAgain = valid
    .filter(({ refund_of, settled }) => refund_of && settled === null)
    .flatMap(({ split_lines }) => storedList<SplitLine>(split_lines))
  for (const { code, balance, held } of office.giftCards) {
    if (Object.keys(held).length) flaws.push(['still held', code, held])
    if (!notes.has(code)) continue
    // A line knows its note only by the last six characters of the code, at the end of the name.
    const lines = sold.filter(({ product_name }) => product_name.endsWith(code.slice(-6)))
    const back = creditedAgain.filter(({ order_item_id }) => lines.some(({ id }) => id === order_item_id))
    const paid = -sumOf(lines, ({ unit_price }) => unit_price)
    // With 20 left, 30 of its 50 are gone, so lines with a price of -30 match when no refund
    // touched them.
    same(`note ${code}`, NOTE - balance, paid - (back.length ? linesTotal(back) : 0))
  }
  const codes = deposits.filter(([, id]) => sold.some((line) => line.id === id)).map(([code]) => code)
  // A set drops repeats: VD1 on two closed lines gives one code for two entries, and so a flaw.
  if (new Set(codes).size < codes.length) flaws.push(['deposit vouchers', codes])
}

/** Of each line, the goods that guests brought back after they had paid. */
function goodsBack({ till }: Evening, { valid }: Books) {
  // Both maps count by order line: alone for receipts split by items, shared for the rest.
  const [alone, shared] = [new Map<string, number>(), new Map<string, number>()]
  for (const refund of valid.filter(({ refund_of, settled }) => refund_of && settled === null)) {
    const isAlone = valid.find(({ id }) => id === refund.refund_of)?.split_mode === 'items'
    const sold = linesSold<{ id: string; qty: number }>(till.db, refund.id, refund.order_id)
    const back = isAlone ? alone : shared
    for (const { order_item_id, qty } of storedList<SplitLine>(refund.split_lines)) {
      const id = order_item_id ?? ''
      const before = back.get(id) ?? 0
      // Each share of a bill may give back all that was on it: the goods come back once.
      const most = isAlone ? Infinity : (sold.find((line) => line.id === id)?.qty ?? 0)
      // Refund quantities are negative, so subtracting adds. For a shared pizza two refunds of -1
      // with most 1 give 1, then min(2, 1) = 1; alone they give 2. Taking the maximum keeps a
      // smaller later refund from lowering the count.
      back.set(id, Math.max(before, Math.min(before - qty, most)))
    }
  }
  return (id: string) => (alone.get(id) ?? 0) + (shared.get(id) ?? 0)
}

function auditStock(evening: Evening, books: Books) {
  const { all } = evening
  const { flaws, same } = books
  const back = goodsBack(evening, books)
  const left = (goods: string) => {
    const sold = all<{ id: string; qty: number }>(
      `SELECT i.id, i.qty FROM orders o JOIN order_items i ON i.order_id = o.id WHERE o.status = 'closed' AND ${goods}`,
    )
    // A line never puts back more than it took. With 3 sold and 1 back, the stock is 100000 - 2 =
    // 99998.
    return PLENTY - sumOf(sold, ({ id, qty }) => Math.max(0, qty - back(id)))
  }
  const [pizzas] = all<{ qty: number }>('SELECT qty FROM inventory')
  const [shirts] = all<{ qty: number }>('SELECT stock_qty AS qty FROM product_variants')
  same('pizzas', pizzas!.qty, left("i.product_id = 'pizza'"))
  same('shirts', shirts!.qty, left("i.variant_id = 'shirt-l'"))
  const pool = all('SELECT * FROM variant_stock_holds')
  if (pool.length) flaws.push(['shirts that no cart has', pool])
}

const cashOf = (payments: string) =>
  sumPayments((JSON.parse(payments) as PaymentLine[]).filter(({ media }) => media === 'cash'))

/** Whatever was voided or corrected after its closure, all closures together say what the receipts say. */
function auditClosures({ all, drawer }: Evening, { receipts, valid, flaws, same, paymentsOf }: Books) {
  const closures = all<{ id: string; totals_json: string; receipt_count: number }>(
    "SELECT * FROM z_closures WHERE status = 'done'",
  ).map(({ totals_json, ...closure }) => ({ ...closure, totals: JSON.parse(totals_json) as ClosureTotals }))
  // Cards stand there as their terminals have them, also where a guest got a part back in cash.
  const inCash = all<{ amount: number; paid_with: string }>(
    'SELECT * FROM cash_movements WHERE paid_with IS NOT NULL',
  ).flatMap(({ amount, paid_with }): Pick<PaymentLine, 'media' | 'amount'>[] => [
    ...JSON.parse(paid_with),
    { media: 'cash', amount: -amount },
  ])
  for (const { id, receipt_count, totals } of closures) {
    const { voids, corrections } = totals.late ?? { voids: { count: 0 }, corrections: { count: 0 } }
    const documents = receipt_count + voids.count + corrections.count
    // Voided receipts stay in their closure's count, so this looks through receipts and not valid.
    same(`count of ${id}`, receipt_count, receipts.filter(({ closed_z_id }) => closed_z_id === id).length)
    // What is handed out is rounded to coins, too.
    same(`unexplained of ${id}`, totals.unexplained, 0, CENT * (documents + inCash.length))
  }
  const closed = (of: (totals: ClosureTotals) => number) => sumOf(closures, ({ totals }) => of(totals))
  // If 10 was paid by card and handed back in cash, inCash has card 10 and cash -10: the card
  // total rises, the cash total falls, and the sum stays.
  const moved = legacyTotalsFromLines(inCash)
  const cash =
    sumOf(valid, ({ amount_cash, amount_change }) => amount_cash - amount_change) + moved.amount_cash
  const card = sumOf(valid, ({ amount_card }) => amount_card) + moved.amount_card
  const paid = sumOf(valid, ({ id }) => sumPayments(paymentsOf(id))) + sumPayments(inCash)
  same(
    'revenue',
    closed(({ revenue }) => revenue),
    sumOf(valid, ({ total }) => total),
  )
  same(
    'cash',
    closed((totals) => totals.cash),
    cash,
  )
  same(
    'cards',
    closed((totals) => totals.card),
    card,
  )
  same(
    'other media',
    closed(({ other }) => other),
    r2(paid - cash - card),
  )
  // What was corrected after its closure had been in the drawer, or missing, before.
  const corrected = all<{ before_json: string; after_json: string }>(
    'SELECT * FROM receipt_payment_corrections',
  )
  // A correction of 10 from card to cash makes now 10. If it came after the closure, late is 10 as
  // well and they cancel out; if before, the drawer is expected to hold 10 more.
  const now = sumOf(corrected, ({ after_json, before_json }) => cashOf(after_json) - cashOf(before_json))
  const late = closed((totals) => totals.late?.corrections.media.cash ?? 0)
  same(
    'drawer',
    closed(({ expected_drawer }) => expected_drawer),
    r2(drawer + now - late),
  )
  const voided = all<Pick<Receipt, 'vat_breakdown'>>(
    "SELECT * FROM receipts WHERE id IN (SELECT receipt_id FROM late_changes WHERE kind = 'void')",
  )
  for (const rate of ['0', '6', '12', '21']) {
    // A rate that a breakdown lacks counts as 0, so each rate can be compared over all closures
    // and receipts.
    const of = ({ [rate]: tax }: VatBreakdown) => (tax ? grossOf(tax) : 0)
    // Closures book late voids as negative amounts, hence the minus sign in the comparison.
    const takenBack = closed((totals) => of(totals.late?.voids.vat ?? {}))
    same(
      `${rate} % taken back`,
      -takenBack,
      sumOf(voided, ({ vat_breakdown }) => of(taxesOf(vat_breakdown))),
    )
  }
  // spend ends with a closure, so each receipt, voided or not, must belong to one.
  if (receipts.some(({ closed_z_id }) => !closed_z_id)) flaws.push(['in no closure'])
}

/** Of an order without credit notes, bottles and gift cards: what remains of them may be worth all the rest. */
const WITHOUT_CREDITS = `order_id NOT IN (
  SELECT order_id FROM order_items WHERE vat_rate = 0
  UNION SELECT order_id FROM receipts, json_each(vat_breakdown) WHERE key = '0')`

/** Everybody brings back all he has: no VAT rate has anything left. */
async function auditReturns({ call, all }: Evening) {
  const sales = all<{ receipt_number: number }>(
    `SELECT receipt_number FROM receipts
     WHERE voided = 0 AND refund_of IS NULL AND total > 0 AND ${WITHOUT_CREDITS}`,
  )
  for (const { receipt_number: number } of sales) {
    // The lookup is done once for both refunds, because the two slices share no line and the first
    // can't change what is left for the second.
    const found = call['db:receipts:refund-lookup']({ number })
    const sold = found.ok ? found.items : []
    // A dish alone, then the others.
    for (const items of [sold.slice(0, 1), sold.slice(1)])
      await call['db:receipts:refund']({
        number,
        method: 'cash',
        items: items.map(({ id, qty }) => {
          // Takes off what came back during the evening: 3 sold and 1 refunded leave 2.
          const back = (found.ok && found.refunded_qty[id]) || 0
          return { order_item_id: id, qty: toThousandths(qty - back) }
        }),
      })
  }
  const left = all<{ order_id: string; rate: string; gross: number; count: number }>(
    `SELECT order_id, key AS rate, SUM(value ->> 'base' + value ->> 'vat') AS gross, COUNT(*) AS count
     FROM receipts, json_each(vat_breakdown) WHERE voided = 0 AND ${WITHOUT_CREDITS} GROUP BY order_id, key`,
  )
  // The number of breakdowns sets the tolerance: a sale and two refunds allow 0.011 * 3 * 3 =
  // 0.099 for a rate.
  return left.filter(({ gross, count }) => Math.abs(gross) > CENT * 3 * count)
}

function audit(evening: Evening) {
  const books = openBooks(evening)
  auditReceipts(evening, books)
  auditPaper(evening, books)
  auditGoods(evening, books)
  auditBills(evening, books)
  auditMoney(evening, books)
  auditPoints(evening, books)
  auditCredits(evening, books)
  auditStock(evening, books)
  auditClosures(evening, books)
  return [...evening.unseen, ...books.flaws]
}

test.each(Array.from({ length: EVENINGS }, (_, at) => FIRST + at))(
  'on evening %i each open bill is on a screen, and in the end receipts, money, cards, points and stock agree',
  async (seed) => {
    const evening = openEvening(seed)
    await spend(evening)
    // Passed to expect as its message, so a failure prints each step of the evening.
    const story = evening.log.join('\n')
    expect(audit(evening), story).toEqual([])
    expect(await auditReturns(evening), story).toEqual([])
  },
)
