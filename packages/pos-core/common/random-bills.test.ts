/*
 * Builds bills from seeds and checks on each that VAT, discounts per line, split parts and refunds
 * come out at the exact amount charged. The tests hand their check to one runner, which rebuilds
 * the bill from its seed, passes over those that come to nothing or less, and attaches the bill to
 * a failure. Checks that make random choices of their own go on drawing from the bill's generator,
 * so the same seed repeats those too.
 */
import { expect, test } from 'vitest'
import { computeBill, lineNet } from './bill'
import { linesTotal, perPersonShare, type SplittableLine, splitByAmount, splitByItems } from './bill-split'
import { lineDiscountCents } from './line-discounts'
import { r2, toCents } from './money'
import { buildRefund } from './refund-quantities'
import { vatBreakdown } from './vat'

// What must hold for every bill, tried on thousands of them. The seed makes a failure come back.
const BILLS = 4000

function randomNumbers(seed: number) {
  let state = seed
  return () => {
    // Math.imul keeps the low 32 bits, which a plain product above 2 ** 53 would lose to rounding;
    // >>> 0 makes the sum unsigned, so the result runs from 0 to just below 1.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}

type Line = SplittableLine & { id: string; qty: number; unit_price: number }

function randomBill(seed: number) {
  const random = randomNumbers(seed * 7919 + 1)
  const upTo = (max: number) => Math.floor(random() * max)
  // A value listed twice comes up twice as often. The arguments are worked out before one is
  // chosen, so the number of draws doesn't depend on the choice.
  const pick = <T>(...values: T[]) => values[upTo(values.length)]!
  const lines: Line[] = Array.from({ length: 1 + upTo(6) }, (_, at) => ({
    id: `line ${at}`,
    product_name: `Article ${at}`,
    qty: pick(1, 1, 2, 3, 7, 60, (1 + upTo(4000)) / 1000),
    unit_price: pick(1 + upTo(9), 50 + upTo(2000), 100 * upTo(50)) / 100,
    vat_rate: pick(4, 5.5, 10, 21, 22, 0),
    discount_type: pick('percent', 'percent', 'fixed'),
    discount_value: pick(0, 0, 10, 33, 0.5),
  }))
  const goods = lines.reduce((sum, line) => sum + lineNet(line), 0)
  if (random() < 0.3) {
    // About 40% of the goods at most. The tests below tell a credit by its negative price.
    const unit_price = -r2(goods * 0.4 * random())
    lines.push({ id: 'credit', product_name: 'Deposit', qty: 1, unit_price, vat_rate: pick(0, 22) })
  }
  const order = { discount_type: pick('percent', 'fixed', null), discount_value: pick(0, 5, 10, 12.5) }
  return { seed, lines, random, bill: computeBill(lines, order, pick(0, 0, 0.5, 1.37)) }
}

function forEveryBill(check: (sale: ReturnType<typeof randomBill>) => void) {
  for (let seed = 1; seed <= BILLS; seed++) {
    const sale = randomBill(seed)
    try {
      if (sale.bill.total > 0) check(sale)
    } catch (error) {
      // The printed bill holds its seed but not its generator, as JSON leaves functions out.
      throw new Error(`${JSON.stringify(sale, null, 1)}`, { cause: error })
    }
  }
}

const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0)

test('bases and VAT add up to what was charged', () => {
  forEveryBill(({ lines, bill }) => {
    for (const charged of [bill.total, -bill.total]) {
      const amounts = Object.values(vatBreakdown(lines, charged)).flatMap(({ base, vat }) => [base, vat])
      // Added up in whole cents, because sums of fractions such as 0.1 + 0.2 miss the exact value
      // that toBe wants.
      expect(sum(amounts.map(toCents))).toBe(toCents(charged))
    }
  })
})

test('discounts per line add up to what was charged, and no line goes below zero', () => {
  forEveryBill(({ lines, bill }) => {
    const { gross, discounts, complete } = lineDiscountCents(lines, toCents(bill.total))
    const left = gross.map((cents, at) => cents - discounts[at]!)
    expect(complete).toBe(true)
    expect(sum(left)).toBe(toCents(bill.total))
    expect(Math.min(...discounts)).toBeGreaterThanOrEqual(0)
    expect(lines.every((line, at) => line.unit_price < 0 || left[at]! >= 0)).toBe(true)
  })
})

test('equal parts pay the bill, and each part has lines for exactly its amount', () => {
  forEveryBill(({ lines, bill, random }) => {
    const persons = 2 + Math.floor(random() * 6)
    let paid = 0
    for (let part = 0; part < persons; part++) {
      const share = perPersonShare(bill.total, persons, paid, part)
      expect(linesTotal(splitByAmount(lines, share, bill.total))).toBe(share)
      // The next share is worked out from this sum, so the parts run in order, and rounding keeps
      // float drift out.
      paid = r2(paid + share)
    }
    expect(paid).toBe(bill.total)
  })
})

test('all items together, the last ones at what is left, pay the bill', () => {
  forEveryBill(({ lines, bill, random }) => {
    const goods = lines.filter((line) => line.unit_price > 0)
    const credits = sum(lines.filter((line) => line.unit_price < 0).map((line) => line.unit_price))
    // Credits keep their face value and the goods bear the rest: goods of 20 and a credit of -2 on
    // a bill of 16 give (16 + 2) / 20 = 0.9.
    const ratio = (bill.total - credits) / sum(goods.map(lineNet))
    const quantities = (of: Line[]) => Object.fromEntries(of.map((line) => [line.id, line.qty]))
    const first = goods.filter(() => random() < 0.5)
    const paid = linesTotal(splitByItems(lines, quantities(first), ratio))
    // Holds the credits too, as first is drawn from goods; if that took all goods, left is the
    // credit, below zero.
    const rest = lines.filter((line) => !first.includes(line))
    const left = r2(bill.total - paid)
    expect(linesTotal(splitByItems(lines, quantities(rest), ratio, left))).toBe(left)
  })
})

test('bringing everything back gives back what was paid, at once or in two steps', () => {
  forEveryBill(({ lines, bill, random }) => {
    const all = lines.map((line) => ({ order_item_id: line.id, qty: line.qty }))
    const whole = buildRefund(lines, all, bill.total)
    expect(whole).toMatchObject({ ok: true, total: bill.total })
    if (whole.ok) expect(whole.lines.every((line) => line.src.unit_price < 0 || line.unitEff >= 0)).toBe(true)

    const some = all.filter(() => random() < 0.5)
    const first = buildRefund(lines, some, bill.total)
    // Nothing may have been chosen, or goods without their credit may be worth more than the whole
    // bill; then there is no second step to check.
    if (!first.ok || first.total >= bill.total) return
    const refunded = Object.fromEntries(some.map((item) => [item.order_item_id, item.qty]))
    const rest = all.filter((item) => !some.includes(item))
    const second = buildRefund(lines, rest, bill.total, null, refunded, first.total)
    expect(second).toMatchObject({ ok: true, total: r2(bill.total - first.total) })
  })
})
