/*
 * Works out what an invoice says in money. Receipt lines first become invoice lines with VAT
 * included, in whole cents that add up to the charged total; computeInvoiceTotals then takes the
 * VAT out of each price and sums it up by rate. Split lines stored on the receipt take the place
 * of the ordered ones.
 */
import { storedList } from '@zoltpos/local-db/stored-json'
import { lineNet } from '@zoltpos/pos-core/bill'
import { lineDiscountCents } from '@zoltpos/pos-core/line-discounts'
import { numberOf, r2, toCents } from '@zoltpos/pos-core/money'
import { splitLineOf } from '@zoltpos/pos-core/sale'
import type { VatBreakdown } from '@zoltpos/pos-core/vat'

export interface InvoiceLine {
  product_name: string
  /**
   * May be a fraction for weighed goods, or negative for what came back.
   */
  qty: number
  /** VAT included. */
  unit_price: number
  vat_rate: number
  notes: string | null
}

interface OrderedLine extends InvoiceLine {
  discount_value: number | null
  discount_type: string | null
}

/** What the receipt charged, line by line: the lines add up to its total. */
export function invoiceLinesFromReceipt(
  receipt: { total: number; split_lines: string | null },
  ordered: readonly OrderedLine[],
): InvoiceLine[] {
  const split = storedList<Partial<InvoiceLine>>(receipt.split_lines)
  if (split.length > 0) {
    return split.map(splitLineOf).map(({ order_item_id, product_id, ...line }) => line)
  }
  // The quantity is a divisor below, so zero must not get that far. The cents are matched to these
  // lines by index, which is why both use the filtered list.
  const lines = ordered.filter((line) => numberOf(line.qty) !== 0)
  const cents = chargedCents(lines, toCents(receipt.total))
  return lines.map(({ product_name, qty, vat_rate, notes }, at) => ({
    product_name,
    qty,
    unit_price: cents[at]! / 100 / qty,
    vat_rate,
    notes,
  }))
}

const sum = (cents: readonly number[]) => cents.reduce((total, one) => total + one, 0)

function chargedCents(lines: readonly OrderedLine[], total: number): number[] {
  const { gross, discounts, complete } = lineDiscountCents(lines, total)
  const spread = gross.map((cents, at) => cents - discounts[at]!)
  // The discount split is used only if it is complete and hits the total to the cent. Otherwise
  // the net lines are scaled to fit.
  if (complete && sum(spread) === total) return spread

  const net = lines.map((line) => toCents(lineNet(line)))
  const netSum = sum(net)
  // A sum of zero can't be scaled, as it would be the divisor.
  if (netSum === 0 || netSum === total) return net
  const scaled = net.map((cents) => Math.round((cents * total) / netSum))
  const largest = scaled.indexOf(Math.max(...scaled))
  // Rounding may miss the total by some cents, and the largest line takes the difference, where it
  // shows least. Three lines of 100 scaled to a total of 100 give 33 each; the first becomes 34.
  return scaled.map((cents, at) => (at === largest ? cents + total - sum(scaled) : cents))
}

export interface InvoiceTotals {
  lines: (InvoiceLine & { netUnit: number; netTotal: number })[]
  riepilogo: { rate: number; imponibile: number; imposta: number }[]
  subtotal: number
  vatTotal: number
  total: number
  vatBreakdown: VatBreakdown
}

/** An invoice shows net prices and computes its VAT anew from them. */
export function computeInvoiceTotals(invoiced: readonly InvoiceLine[]): InvoiceTotals {
  const lines = invoiced.map((line) => {
    // 12.20 at 22% gives 10. The net unit price stays unrounded; rounding starts with the line
    // total.
    const netUnit = line.unit_price / (1 + line.vat_rate / 100)
    return { ...line, netUnit, netTotal: r2(line.qty * netUnit) }
  })
  const bases = new Map<number, number>()
  // Rounded after each addition, so that floating-point residue doesn't build up across many
  // lines.
  for (const { vat_rate, netTotal } of lines) bases.set(vat_rate, r2((bases.get(vat_rate) ?? 0) + netTotal))
  const riepilogo = [...bases]
    .sort(([a], [b]) => a - b)
    .map(([rate, imponibile]) => ({ rate, imponibile, imposta: r2((imponibile * rate) / 100) }))
  const subtotal = r2(riepilogo.reduce((total, { imponibile }) => total + imponibile, 0))
  const vatTotal = r2(riepilogo.reduce((total, { imposta }) => total + imposta, 0))
  return {
    lines,
    riepilogo,
    subtotal,
    vatTotal,
    total: r2(subtotal + vatTotal),
    vatBreakdown: Object.fromEntries(
      riepilogo.map(({ rate, imponibile, imposta }) => [rate, { base: imponibile, vat: imposta }]),
    ),
  }
}
