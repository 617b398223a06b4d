import { round2 } from '../amounts'
import type { EventBody, EventInput, FdmRef, Product, Transaction, VatEntry } from '../event'

/** The same sale, or cash movement, with every sign turned round. */
export function reversalOf({ costCenter, transaction, financials }: EventInput, fdmRef: FdmRef): EventBody {
  return {
    ...(costCenter && { costCenter }),
    // The module takes no reference with cash.
    ...(transaction && { fdmRef, transaction: turned(transaction) }),
    financials: (financials ?? []).map((line) => ({ ...line, amount: minus(line.amount) })),
  }
}

/** The guests were never at the other table. */
export const returnOf = ({ from, to }: NonNullable<EventInput['transfer']>): EventBody => ({
  transfer: {
    from: to.map((there) => ({ ...there, transaction: turned(there.transaction, 'COST_CENTER_CHANGE') })),
    to: from.map((here) => ({ ...here, transaction: turned(here.transaction) })),
  },
})

const minus = (amount: number | undefined) => round2(0 - (amount ?? 0))

const turned = ({ transactionLines, transactionTotal }: Transaction, reason = 'CORRECTION'): Transaction => ({
  transactionLines: transactionLines.map((line) => ({
    ...line,
    mainProduct: product(line.mainProduct, reason),
    ...(line.subProducts && { subProducts: line.subProducts.map((part) => product(part, reason)) }),
    lineTotal: minus(line.lineTotal),
  })),
  transactionTotal: minus(transactionTotal),
})

function product({ negQuantityReason: _, ...sold }: Product, reason: string): Product {
  const quantity = 0 - sold.quantity
  return {
    ...sold,
    quantity,
    // A refund that is taken back has positive quantities again.
    ...(quantity < 0 && { negQuantityReason: reason }),
    vats: sold.vats.map(vat),
  }
}

const vat = (entry: VatEntry): VatEntry => ({
  ...entry,
  price: minus(entry.price),
  ...(entry.priceChanges && {
    priceChanges: entry.priceChanges.map((change) => ({ ...change, amount: minus(change.amount) })),
  }),
})
