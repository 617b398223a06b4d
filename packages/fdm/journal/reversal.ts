import { round2 } from '../amounts'
import type { EventBody, EventInput, FdmRef, Product, Transaction, VatEntry } from '../event'

/** The same sale with every sign turned round. */
export function reversalOf({ costCenter, transaction, financials }: EventInput, fdmRef: FdmRef): EventBody {
  return {
    ...(costCenter && { costCenter }),
    fdmRef,
    ...(transaction && { transaction: turned(transaction) }),
    financials: (financials ?? []).map((line) => ({ ...line, amount: minus(line.amount) })),
  }
}

const minus = (amount: number | undefined) => round2(0 - (amount ?? 0))

const turned = ({ transactionLines, transactionTotal }: Transaction): Transaction => ({
  transactionLines: transactionLines.map((line) => ({
    ...line,
    mainProduct: product(line.mainProduct),
    ...(line.subProducts && { subProducts: line.subProducts.map(product) }),
    lineTotal: minus(line.lineTotal),
  })),
  transactionTotal: minus(transactionTotal),
})

function product({ negQuantityReason: _, ...sold }: Product): Product {
  const quantity = 0 - sold.quantity
  return {
    ...sold,
    quantity,
    // A refund that is taken back has positive quantities again.
    ...(quantity < 0 && { negQuantityReason: 'CORRECTION' }),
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
