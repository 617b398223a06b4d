/*
 * Looks for the first flaw in what a till sends to be signed. `flawOf` tests the single fields,
 * then the lines and total of each transaction through `transactionFlaw`, and last the sums that
 * tie a transfer's two sides, or a sale's payments, together. Amounts become whole cents before
 * they are added, so sums can be compared exactly.
 */
import { OPERATIONS, type Operation } from '@zoltpos/fdm/operations'

// What the module would refuse. Sums are made anew here, in whole cents, not with the till's own functions.

interface Vat {
  label: string
  price: number
  priceChanges?: { amount: number }[]
}
interface Part {
  productName: string
  departmentId: string
  quantity: number
  quantityType: string
  negQuantityReason?: string
  vats: Vat[]
}
interface Line {
  mainProduct: Part
  subProducts?: Part[]
  lineTotal: number
}
interface Transaction {
  transactionLines: Line[]
  transactionTotal: number
}
export interface Input {
  posId: string
  posFiscalTicketNo: number
  posDateTime: string
  terminalId: string
  deviceId: string
  employeeId: string
  bookingDate: string
  bookingPeriodId: string
  costCenter?: unknown
  transaction?: Transaction
  financials?: { amount: number; amountType: string }[]
  transfer?: Record<'from' | 'to', { costCenter: { id: string }; transaction: Transaction }[]>
  fdmRef?: unknown
  reportNo?: number
}

/**
 * Rounds because 19.99 * 100 is a little less than 1999 in floating point.
 */
export const cents = (amount: number) => Math.round(amount * 100)
const sum = <T>(items: readonly T[], of: (item: T) => number) =>
  items.reduce((total, item) => total + of(item), 0)

/**
 * Changes are added, so a discount is negative: a price of 10 with a change of -2.5 is worth 750
 * cents.
 */
export const worthOf = ({ price, priceChanges = [] }: Vat) =>
  cents(price) + sum(priceChanges, ({ amount }) => cents(amount))
/**
 * Sub-products take the place of the main product, whose own VAT then doesn't count; an empty list
 * is the same as none.
 */
export const partsOf = ({ mainProduct, subProducts }: Line) =>
  subProducts?.length ? subProducts : [mainProduct]

/** The first thing that is wrong, as the name of its field, or null. */
export function flawOf(operation: Operation, input: Input): string | null {
  if (!/^C[A-Z]{3}\d{3}[A-Z\d]{7}$/.test(input.posId)) return 'posId'
  if (!/^\d{11}$/.test(input.employeeId)) return 'employeeId'
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}[+-]\d\d:\d\d$/.test(input.posDateTime)) return 'posDateTime'
  if (!/^\d{4}-\d\d-\d\d$/.test(input.bookingDate)) return 'bookingDate'
  if (!Number.isInteger(input.posFiscalTicketNo) || input.posFiscalTicketNo < 1) return 'posFiscalTicketNo'
  const { transaction, financials, transfer } = input
  if (needsTransaction(operation) && !transaction) return 'transaction'
  const transactions = [
    transaction,
    ...[...(transfer?.from ?? []), ...(transfer?.to ?? [])].map((each) => each.transaction),
  ]
  for (const each of transactions) if (each && transactionFlaw(each)) return transactionFlaw(each)
  // The two sides have to cancel out, so one carries negative totals: -1250 and 1250 cents make 0.
  if (transfer && sum(transactions, (each) => cents(each?.transactionTotal ?? 0)) !== 0) return 'transfer'
  if (operation !== 'SALE') return null
  // Amounts of other types are left out. A sale without financials passes if its total is 0.
  const paid = sum(financials ?? [], ({ amount, amountType }) =>
    amountType === 'PAYMENT' ? cents(amount) : 0,
  )
  return paid === cents(transaction?.transactionTotal ?? 0) ? null : 'financials'
}

const needsTransaction = (operation: Operation) =>
  (OPERATIONS[operation] as { amount?: string }).amount === 'transaction'

export function transactionFlaw({ transactionLines, transactionTotal }: Transaction): string | null {
  for (const line of transactionLines) {
    const parts = partsOf(line)
    // `<` binds before `!==`, so two booleans are compared: a reason must be given exactly when
    // the quantity is negative. The main product is tested even where sub-products carry the VAT.
    if ([line.mainProduct, ...parts].some((part) => part.quantity < 0 !== Boolean(part.negQuantityReason))) {
      return 'negQuantityReason'
    }
    const vats = parts.flatMap(({ vats }) => vats)
    if (vats.length === 0 || vats.some(({ label }) => !/^[ABCDX]$/.test(label))) return 'vats'
    if (sum(vats, worthOf) !== cents(line.lineTotal)) return 'lineTotal'
  }
  return sum(transactionLines, ({ lineTotal }) => cents(lineTotal)) === cents(transactionTotal)
    ? null
    : 'transactionTotal'
}
