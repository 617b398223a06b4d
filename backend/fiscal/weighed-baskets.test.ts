/*
 * Sells random baskets of weighed goods in three units and on four kinds of fiscal equipment, and
 * compares what the books, the ticket, the paper and the module say. Each order is paid at once,
 * in halves or by dishes, and check() looks at each receipt right after it is written. Where the
 * device can refund, the goods then go back in pieces until money and grams are back at zero.
 * Sales and refunds pass the same check, with the sign dropped for paper.
 */
import { billOf } from '@zoltpos/bill/totals'
import { linesTotal, splitByAmount, splitByItems, splitRatioOf } from '@zoltpos/pos-core/bill-split'
import { r2, toCents } from '@zoltpos/pos-core/money'
import type { WeightUnit } from '@zoltpos/pos-core/ordered-as'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { openLines } from '@zoltpos/pos-core/settled'
import { type VatBreakdown, vatBreakdown } from '@zoltpos/pos-core/vat'
import { ofKilograms, perKilogram } from '@zoltpos/pos-core/weight'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import { buildReceiptTicketContext } from '@zoltpos/receipt/context'
import { expect, test } from 'vitest'
import type { Paper } from '../../tools/devices/fiscal/paper'
import type { Input } from '../../tools/fdm/checks'
import { openCounter, written } from '../receipts/testing'
import { CASHIER, openBar, openBelgianShop, randomNumbers } from './testing'

const ITALY = [4, 10, 22]

/** And the VAT rates that each knows. */
const DEVICES = {
  none: { rates: ITALY, open: async () => ({ counter: openCounter(), papers: null, fdm: null }) },
  'Belgian module': {
    rates: [6, 12],
    async open() {
      const shop = await openBelgianShop()
      return { counter: shop, papers: null, fdm: shop.fdm }
    },
  },
  K3F: { rates: ITALY, open: async () => ({ ...(await openBar('custom_k3f')), fdm: null }) },
  // It takes nothing back.
  Epson: { rates: ITALY, noRefunds: true, open: async () => ({ ...(await openBar('epson_fp')), fdm: null }) },
}

/** Grams by article, as the Belgian module has signed them: what came back is taken off. */
function gramsSigned(events: readonly { input: Input }[]) {
  const grams: Record<string, number> = {}
  for (const { mainProduct } of events.flatMap(({ input }) => input.transaction?.transactionLines ?? [])) {
    const { productName, quantity, quantityType } = mainProduct
    // Another quantity type becomes NaN, which stays in the sum and makes the later comparison
    // fail instead of passing unseen.
    const signed = quantityType === 'KILOGRAM' ? quantity * 1000 : Number.NaN
    grams[productName] = (grams[productName] ?? 0) + signed
  }
  // Math.round(-0.2) gives -0, which toEqual tells apart from 0. Adding 0 makes it a plain 0.
  return Object.fromEntries(Object.entries(grams).map(([name, sum]) => [name, Math.round(sum) + 0]))
}

const WAYS = ['at once', 'in halves', 'by dishes'] as const

/** Cents by VAT rate. A discount stands below its goods. */
function ratesOn({ lines }: Paper) {
  const rates: Record<string, number> = {}
  let rate = 0
  // A line without a rate takes that of the line before it: goods of 1000 cents at 10, then a
  // discount of -100 without a rate, give 900 cents at 10.
  for (const { cents = 0, vatRate = rate } of lines) {
    rate = vatRate
    rates[rate] = (rates[rate] ?? 0) + cents
  }
  return rates
}

/**
 * The sign is dropped because a refund is negative in the books but positive on paper: base -9.09
 * and VAT -0.91 become 1000 cents.
 */
const ratesIn = (breakdown: string) =>
  Object.fromEntries(
    Object.entries(JSON.parse(breakdown) as VatBreakdown).map(([rate, { base, vat }]) => [
      rate,
      Math.abs(toCents(base + vat)),
    ]),
  )

function basket(below: (limit: number) => number, count: number, unit: WeightUnit, rates: number[]) {
  // Drawn once for the basket: in about a third of them each line has an even chance of 5 to 24
  // percent off, in the others no line has an offer.
  const isOffered = below(3) === 0
  return Array.from({ length: count }, (_, at) => {
    // From 0.050 to 1.549 kg, expressed in the unit under test.
    const qty = ofKilograms((50 + below(1500)) / 1000, unit)
    return {
      product_id: 'bag',
      product_name: `Cheese ${at} (${qty.toFixed(3)} ${unit})`,
      qty,
      unit_price: Math.round(((500 + below(3000)) / 100 / perKilogram(unit)) * 1e4) / 1e4,
      vat_rate: rates[below(rates.length)]!,
      ...(isOffered && below(2) && { discount_type: 'percent', discount_value: 5 + below(20) }),
    }
  })
}

test.each(
  (['kg', 'hg', 'g'] as const).flatMap((unit) =>
    Object.entries(DEVICES).map(([name, device]) => [unit, name, device] as const),
  ),
)(
  'goods weighed in %s, fiscal device %s: books and paper agree to the cent and the gram',
  async (unit, _, device) => {
    const { counter, papers, fdm } = await device.open()
    const { till, run, order, pay, receipts, row } = counter
    // The unit must be set on the product before the first order, as the loop below sells that one
    // article throughout.
    run("UPDATE products SET sold_by_weight = 1, weight_unit = ? WHERE id = 'bag'", unit)

    /** What the receipt says must be what every paper says. */
    function check(at: string, id: string) {
      const { total, vat_breakdown } = row<{ total: number; vat_breakdown: string }>(
        'SELECT total, vat_breakdown FROM receipts WHERE id = ?',
        id,
      )!
      // The lines on the ticket are added up in cents and must reach the gross amount, before
      // deductions. The label stands on both sides, so that a failure names its case.
      const { basket = [], deductions } = buildReceiptTicketContext(till, id)!
      const listed = basket.reduce((sum, { line_total }) => sum + toCents(line_total), 0)
      expect({ at, listed }).toEqual({ at, listed: toCents(deductions!.gross) })
      // The last paper and the last signed event belong to this receipt only if the check comes
      // before the next sale or refund.
      const paper = papers?.at(-1)
      if (paper)
        expect({ at, cents: paper.totalCents, vat: ratesOn(paper) }).toEqual({
          at,
          cents: Math.abs(toCents(total)),
          vat: ratesIn(vat_breakdown),
        })
      const signed = fdm?.log.at(-1)?.input.transaction?.transactionTotal
      if (fdm) expect({ at, signed }).toEqual({ at, signed: total })
      return total
    }

    for (let seed = 1; seed <= 24; seed++) {
      const below = randomNumbers(seed * 7919)
      const way = WAYS[below(3)]!
      // One to twelve lines, and in about one order of four 10 percent off the whole.
      const id = order(
        `o${seed}`,
        basket(below, 1 + (seed % 12), unit, device.rates),
        below(4) ? {} : { discount_type: 'percent', discount_value: 10 },
      )
      const bill = billOf(till.db, id, till.clock.now())
      const signedBefore = fdm?.log.length
      // Counts from where the log stood before this order. Called after the sale it gives the
      // grams sold, after the refunds what is left of them.
      const signed = () => fdm && gramsSigned(fdm.log.slice(signedBefore))
      const numbers: number[] = []
      const take = async (total: number, part: Partial<SaleRequest> = {}) => {
        const vat_breakdown = vatBreakdown(part.split_lines ?? bill.lines, total)
        const sold = written(await pay(id, total, { staff_id: CASHIER.id, vat_breakdown, ...part }))
        check(`${id}, ${way}`, sold.id)
        numbers.push(sold.paper_number)
      }
      if (way === 'at once') await take(bill.total)
      else {
        const half = r2(bill.total / 2)
        // slice() cuts the fraction off: seed 5 gives 2.67 and so two lines. With few lines this
        // may choose the whole basket.
        const chosen = Object.fromEntries(
          bill.lines.slice(0, 1 + seed / 3).map((line) => [line.id, line.qty]),
        )
        const split_lines =
          way === 'in halves'
            ? splitByAmount(bill.lines, half, bill.total)
            : splitByItems(bill.lines, chosen, splitRatioOf(bill.lines, bill.total))
        await take(linesTotal(split_lines), {
          split_mode: way === 'in halves' ? 'equal' : 'items',
          split_lines,
        })
        const { due } = leftOfOrder(till.db, id, till.clock.now())
        // The bill is read again because the first part has settled some of it. If that part took
        // everything, due is 0 and there is no second receipt.
        const { lines, settled } = billOf(till.db, id, till.clock.now())
        const rest = splitByAmount(openLines(lines, settled), due, due)
        if (due) await take(due, { split_lines: rest, split_reason: 'balance' })
      }
      const gramsOf = (qty: number) => Math.round((qty / perKilogram(unit)) * 1000)
      const sold = bill.lines.map(({ product_name, qty }) => [product_name, gramsOf(qty)])
      if (fdm) expect({ id, way, grams: signed() }).toEqual({ id, way, grams: Object.fromEntries(sold) })
      if ('noRefunds' in device) continue
      let back = 0
      for (const number of numbers) {
        // A part of the first piece, the rest of it, and then everything.
        for (const [pieces, part] of [
          [1, 0.4],
          [1, 1],
          [99, 1],
        ] as const) {
          // Looked up anew in each pass, since the quantity already refunded has grown with the
          // pass before.
          const found = receipts['db:receipts:refund-lookup']({ number })
          if (!found.ok) throw new Error(found.reason)
          const items = found.items
            .map(({ id, qty }) => ({
              order_item_id: id,
              qty: Math.round((qty - (found.refunded_qty[id] ?? 0)) * part * 1000) / 1000,
            }))
            .filter(({ qty }) => qty > 0)
            .slice(0, pieces)
          // A receipt with a single line has nothing left for the last pass.
          if (!items.length) continue
          const refund = { number, method: 'cash', staffId: CASHIER.id, items, rtZ: 12 }
          back += check(`${id}, back`, written(await receipts['db:receipts:refund'](refund)).id)
        }
      }
      // Refund totals are negative, so their sum is turned round before it is compared with the
      // bill.
      expect({ id, back: r2(-back) }).toEqual({ id, back: bill.total })
      if (fdm)
        expect({ id, way, left: Object.values(signed()!).filter((grams) => grams !== 0) }).toEqual({
          id,
          way,
          left: [],
        })
    }
  },
)
