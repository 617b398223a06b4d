/*
 * Builds 400 random bills and checks for each that the lines made for the module add up to the
 * bill's total. A seed decides the goods, discounts and prepayment. The whole bill is turned into
 * a transaction first, then refunds are derived from that transaction, and last the bill is split
 * by amount and by items. The bills share one till and differ by order id.
 */
import { billOf } from '@zoltpos/bill/totals'
import type { Transaction } from '@zoltpos/fdm/event'
import { balancePayments, financialLine } from '@zoltpos/fdm/lines/financials'
import { baseLine, orderItems } from '@zoltpos/fdm/lines/order-lines'
import { type LineBack, refundLinesFrom } from '@zoltpos/fdm/lines/refund-lines'
import { fdmSaleLines } from '@zoltpos/fdm/lines/sale-lines'
import { buildTransaction } from '@zoltpos/fdm/lines/transaction'
import { lineNet } from '@zoltpos/pos-core/bill'
import { effectiveUnitPrice, splitByAmount, splitByItems, splitRatioOf } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { expect, test } from 'vitest'
import { type Input, transactionFlaw } from '../../tools/fdm/checks'
import { openCounter } from '../receipts/testing'

/** The same numbers at each run. */
function dice(seed: number) {
  let state = seed
  // A linear congruential generator: the new state stays below 2^31, so the result is at least 0
  // and below 1. Seed 1 gives 1103527590 / 2147483648, about 0.514, and `below(6)` makes 3 of it.
  const next = () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return state / 2_147_483_648
  }
  const below = (limit: number) => Math.floor(next() * limit)
  return {
    below,
    pick: <T>(...choices: T[]): T => choices[below(choices.length)]!,
    euros: (most: number) => r2(next() * most),
  }
}

/**
 * The weight stands in the name with three decimals, as in "Nuts (250.000 g)". At 0.0249 per gram
 * that is 6.225, so such lines put the rounding to cents to the test.
 */
const grams = (qty: number) => ({
  ...{ product_id: 'bag', product_name: `Nuts (${qty.toFixed(3)} g)`, vat_rate: 6 },
  ...{ qty, unit_price: 0.0249 },
})

test('whatever is on a bill and however it is split, the module gets lines that add up', () => {
  const { till, order, run } = openCounter()
  run("UPDATE products SET sold_by_weight = 1, weight_unit = 'g' WHERE id = 'bag'")
  run("INSERT INTO products (id, name, price, vat_rate, vat_out_of_scope) VALUES ('cup', 'Cup', 2, 0, 1)")
  run("INSERT INTO products (id, name, price, vat_rate) VALUES ('back', 'Returned cup', -2, 21)")
  run(
    "INSERT INTO promotions (id, name, type, value, applies_to, applies_id) VALUES ('p', 'Beer', 'percent', 30, 'product', 'beer')",
  )
  for (let seed = 1; seed <= 400; seed++) {
    // The dice start afresh with each seed, so one failing bill can be replayed without those
    // before it. Adding or moving a draw changes the bills of all seeds.
    const { below, pick, euros } = dice(seed)
    // The arguments of `pick` are all evaluated before it chooses, so each line uses up the same
    // three draws here. What the choice fixes is spread last below and wins over the drawn
    // quantity and price.
    const lines = Array.from({ length: 1 + below(6) }, () => ({
      ...pick<Record<string, unknown>>(
        { product_id: 'pizza', vat_rate: 12 },
        { product_id: 'beer', vat_rate: 21 },
        grams(50 + below(900)),
        { product_id: 'beer', vat_rate: 21, qty: 10, unit_price: 0.125 },
        { product_id: 'cup', vat_rate: 0, qty: 2, unit_price: 2 },
        { product_id: 'back', vat_rate: 21, qty: 1, unit_price: -2 },
        { product_id: null, combo_id: 'lunch', vat_rate: 12 },
        { product_id: null, product_name: 'Bottle', vat_rate: 0, qty: 1, unit_price: -euros(1) },
      ),
    })).map((line) => ({
      qty: 1 + below(4),
      unit_price: euros(20),
      ...(below(3) === 0 && { discount_type: pick('percent', 'fixed'), discount_value: below(30) }),
      ...line,
    }))
    const id = `o${seed}`
    order(id, lines, {
      ...(below(3) === 0 && { discount_type: pick('percent', 'fixed'), discount_value: below(20) }),
      ...(below(5) === 0 && { prepaid_total: euros(10) }),
    })
    const context = { db: till.db, orderId: id, language: 'FR' as const, now: till.clock.now() }
    const { total } = billOf(till.db, id, context.now)
    // Signs the whole bill, or the part that is passed. The seed stands on both sides of the
    // comparison just to name the bill in a failure. The result of `balancePayments` is not looked
    // at, so that call can only fail the test by throwing.
    const sign = (amount: number, part: Partial<SaleRequest> = {}) => {
      const transaction = buildTransaction(fdmSaleLines(context, part))
      const flaw = transactionFlaw(transaction as NonNullable<Input['transaction']>)
      expect({ seed, flaw, total: transaction.transactionTotal }).toEqual({ seed, flaw: null, total: amount })
      balancePayments([financialLine({ media: 'cash', amount })], transaction.transactionTotal)
      return transaction
    }
    // Works from the signed transaction, not from the order. Amounts are passed as positive and
    // must come out negative.
    const giveBack = (sold: Transaction, asked: LineBack[], amount: number, full = false) => {
      const lines = refundLinesFrom({ transaction: sold }, asked, { full, language: 'FR' })
      const transaction = buildTransaction(lines, { sign: -1, negReason: 'REFUND' })
      const flaw = transactionFlaw(transaction as NonNullable<Input['transaction']>)
      expect({ seed, full, flaw, total: transaction.transactionTotal }).toEqual({
        seed,
        full,
        flaw: null,
        total: -amount,
      })
    }
    // More promotions than goods: such a bill is refused, so that somebody looks at it.
    if (total === 0) continue
    const sold = sign(total)
    // A discount may not push goods that were sold below zero; a negative line must have a
    // negative quantity.
    const worthless = sold.transactionLines.filter(
      ({ mainProduct, lineTotal }) => mainProduct.quantity > 0 && lineTotal < 0,
    )
    expect({ seed, worthless }).toEqual({ seed, worthless: [] })
    giveBack(sold, [], total, true)

    const items = orderItems(till.db, id)
    const back = items.find(({ unit_price }) => unit_price > 0)!
    // What one piece costs after the bill's own discount, in whole cents. `soldAt` below comes
    // from the line alone and isn't rounded. A piece that rounds to nothing isn't given back.
    const unit = r2(effectiveUnitPrice(back, splitRatioOf(items, total)))
    const one = baseLine(till.db, { ...back, qty: 1, unit_price: unit })
    if (unit > 0) giveBack(sold, [{ ...one, worth: unit, soldAt: lineNet(back) / back.qty }], unit)
    const half = r2(total / 2)
    if (half > 0) {
      // The second part is the rest, not another half: of 10.01 one part gets the odd cent, and
      // both still make the total.
      sign(half, { split_lines: splitByAmount(items, half, total) })
      sign(r2(total - half), {
        split_lines: splitByAmount(items, r2(total - half), total),
        split_reason: 'balance',
      })
    }
    const chosen = items.filter(({ unit_price }) => unit_price > 0).slice(0, 2)
    const split_lines = splitByItems(
      items,
      Object.fromEntries(chosen.map((item) => [item.id, item.qty])),
      splitRatioOf(items, total),
    )
    // Each line is rounded to cents before it is added, and the sum once more against binary
    // fractions.
    const part = r2(split_lines.reduce((sum, { qty, unit_price }) => sum + r2(qty * unit_price), 0))
    if (part > 0) sign(part, { split_lines, split_mode: 'items' })
  }
})
