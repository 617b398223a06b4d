/*
 * Turns the entries of a report period into the figures of its reports: which tills and modules
 * took part, the turnover in several breakdowns, and the totals of each employee. The exported
 * functions work from the same list of entries, keep no state and don't depend on each other, so
 * their order is free. They share one pattern: rows are collected under a key, and each group is
 * then reduced to one row. Practice entries stay out of sales, payments and employee totals, but
 * still count in the device lists and among the event labels.
 */
import { isMedia } from '@zoltpos/pos-core/payments'
import { round2, sumOf } from '../amounts'
import type { EventInput, Financial, Product, TransactionLine, VatCalc } from '../event'
import { payName } from '../lines/financials'
import type { ReportEntry } from './report-entries'

// What the module wants to see summed up in its reports. Amounts are rounded once, after summing.

/** Groups in the order in which their keys first appear. */
function groupBy<T>(items: readonly T[], keyOf: (item: T) => string): [string, T[]][] {
  // A Map keeps keys in the order of insertion. A plain object would move keys that look like
  // whole numbers, such as '10', to the front.
  const groups = new Map<string, T[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  // No group is empty, since a key comes in together with its first item. That is what lets
  // callers read own[0]! and lets leastBy reduce without a start value, which would throw on an
  // empty list.
  return [...groups]
}

/**
 * Unreadable text becomes 0 instead of NaN, with which every comparison would be false. Such an
 * entry counts as the earliest, and as the latest only if no other has a later time.
 */
const timeOf = (text: string) => Date.parse(text) || 0

/** The first that is strictly smallest. */
const leastBy = <T>(items: readonly T[], sizeOf: (item: T) => number): T =>
  items.reduce((least, item) => (sizeOf(item) < sizeOf(least) ? item : least))

const firstByTime = (entries: readonly ReportEntry[]) =>
  leastBy(entries, ({ posDateTime }) => timeOf(posDateTime)).posDateTime
/**
 * Negating the time makes the latest the smallest. The text is returned as it was written, and on
 * equal times the first entry wins.
 */
const lastByTime = (entries: readonly ReportEntry[]) =>
  leastBy(entries, ({ posDateTime }) => -timeOf(posDateTime)).posDateTime

/**
 * The key is a JSON pair because plain joining could merge two tills: 'A1' with '2' and 'A' with
 * '12' would both give 'A12'.
 */
export const posDevicesOf = (entries: readonly ReportEntry[]) =>
  groupBy(entries, ({ posId, terminalId }) => JSON.stringify([posId, terminalId])).map(([, own]) => ({
    posId: own[0]!.posId,
    terminalId: own[0]!.terminalId,
    firstPosDateTime: firstByTime(own),
    lastPosDateTime: lastByTime(own),
  }))

export const fdmDevicesOf = (entries: readonly ReportEntry[]) =>
  groupBy(entries, ({ fdmId }) => fdmId).map(([fdmId, own]) => {
    // First and last go by the counter, not by the clock. Each date is then taken from the same
    // entry as its counter, so the two belong together.
    const first = leastBy(own, ({ totalCounter }) => totalCounter)
    const last = leastBy(own, ({ totalCounter }) => -totalCounter)
    return {
      fdmId,
      firstFdmDateTime: first.fdmDateTime,
      firstTotalCounter: first.totalCounter,
      lastFdmDateTime: last.fdmDateTime,
      lastTotalCounter: last.totalCounter,
    }
  })

/**
 * A payment line with what it needs from its event, which is out of reach once the lines of all
 * events are in one list.
 */
type Paid = Financial & {
  isCorrection: boolean
  language: EventInput['language']
  foreignCurrency?: { iso: string; amount: number } | null
}

function paymentTotalsOf(entries: readonly ReportEntry[]) {
  // Lines without an id or a type are dropped here and so appear in none of the sums.
  const paid = entries
    .filter(({ operation }) => operation === 'SALE' || operation === 'PAYMENT_CORRECTION')
    .flatMap(({ operation, input }) =>
      (input.financials ?? [])
        .filter(({ id, type }) => id && type)
        .map(
          (line): Paid => ({
            ...line,
            isCorrection: operation === 'PAYMENT_CORRECTION',
            language: input.language,
          }),
        ),
    )
  return groupBy(paid, ({ id }) => id).map(([id, lines]) => ({
    id,
    // A sum has the name of its medium; each payment may have one of its own.
    name: isMedia(id) ? payName(id, lines[0]!.language) : lines[0]!.name || id,
    type: lines[0]!.type,
    amount: groupBy(lines, ({ amountType }) => amountType ?? 'PAYMENT').map(([type, own]) =>
      amountsOf(type, own),
    ),
  }))
}

/**
 * Payments of 50 and 20.10 with corrections of -20.10 and 20.10 give normalAmount 70.10,
 * negativeCorrections -20.10, positiveCorrections 20.10, correctionsCount 2 and totalAmount 70.10.
 * A correction of 0 falls under the positive ones.
 */
function amountsOf(type: string, lines: readonly Paid[]) {
  // Hides the module's own total, which adds up lineTotal; payments carry an amount.
  const total = (some: readonly Paid[]) => sumOf(some, ({ amount }) => amount)
  const corrections = lines.filter(({ isCorrection }) => isCorrection)
  const normal = lines.filter(({ isCorrection }) => !isCorrection)
  // With no foreign money the key is missing from the result, not empty, because spreading false
  // adds nothing.
  const normalForeign = foreignOf(normal)
  const correctionsForeign = foreignOf(corrections)
  return {
    type,
    normalAmount: round2(total(normal)),
    negativeCorrections: round2(total(corrections.filter(({ amount }) => amount < 0))),
    positiveCorrections: round2(total(corrections.filter(({ amount }) => amount >= 0))),
    correctionsCount: corrections.length,
    totalAmount: round2(total(lines)),
    ...(normalForeign.length > 0 && { normalForeign }),
    ...(correctionsForeign.length > 0 && { correctionsForeign }),
  }
}

/**
 * One sum per currency, as amounts in different currencies can't be added. Lines without foreign
 * money fall away in the flatMap.
 */
const foreignOf = (lines: readonly Paid[]) =>
  groupBy(
    lines.flatMap(({ foreignCurrency }) => foreignCurrency ?? []),
    ({ iso }) => iso,
  ).map(([iso, own]) => ({ iso, amount: round2(sumOf(own, ({ amount }) => amount)) }))

/**
 * Both the choice and the order of the rows: an event label that isn't here gets no row under
 * transactions.
 */
const LISTED = ['N', 'P', 'F', 'S', 'I', 'T']
const VAT_LABELS = ['A', 'B', 'C', 'D', 'X']

export function turnoverOf(entries: readonly ReportEntry[]) {
  const real = entries.filter(({ training }) => !training)
  const sales = real.filter(({ operation }) => operation === 'SALE')
  // Each line keeps the counter of its sale. A sale with two negative lines of the same reason
  // thus gives negQuantityCount 2 but ticketCount 1.
  const lines = sales.flatMap(({ input, totalCounter }) =>
    (input.transaction?.transactionLines ?? []).map((line) => ({ ...line, ticket: totalCounter })),
  )
  const negative = lines.filter(({ mainProduct }) => mainProduct.quantity < 0)
  // Labels without a row are skipped, and rows whose label isn't in the order are left out.
  const inOrder = <T extends { label: string }>(rows: T[], order: readonly string[]) =>
    order.flatMap((label) => rows.find((row) => row.label === label) ?? [])
  return {
    transactions: LISTED.flatMap((eventLabel) => {
      // Taken from all entries, practice included, unlike the figures below.
      const own = entries.filter((entry) => entry.eventLabel === eventLabel)
      const amount = round2(sumOf(own, (entry) => entry.amount))
      return own.length > 0 ? [{ eventLabel, ticketCount: own.length, amount }] : []
    }),
    departments: groupBy(lines, ({ mainProduct }) => mainProduct.departmentId).map(([departmentId, own]) => ({
      departmentId,
      departmentName: own[0]!.mainProduct.departmentName,
      amount: total(own),
    })),
    vats: inOrder(
      groupBy(
        sales.flatMap(({ vatCalc }) => vatCalc),
        ({ label }) => label,
      ).map(([label, own]) => vatTotal(label, own)),
      VAT_LABELS,
    ),
    payments: paymentTotalsOf(real),
    drawersOpenCount: real.filter(({ operation }) => operation === 'DRAWER_OPEN').length,
    negQuantities: groupBy(negative, ({ mainProduct }) => mainProduct.negQuantityReason ?? 'OTHER').map(
      ([negQuantityReason, own]) => ({
        negQuantityReason,
        negQuantityCount: own.length,
        ticketCount: new Set(own.map(({ ticket }) => ticket)).size,
        amount: total(own),
      }),
    ),
    priceChanges: priceChangesOf(lines.flatMap(partsOf)),
    invoices: [],
  }
}

const total = (lines: readonly TransactionLine[]) => round2(sumOf(lines, ({ lineTotal }) => lineTotal))

/**
 * Where a line has sub products, only their price changes are read and not those of the main
 * product. An empty list counts as none.
 */
const partsOf = ({ mainProduct, subProducts }: TransactionLine): Product[] =>
  subProducts?.length ? subProducts : [mainProduct]

/**
 * If the rate differs between rows of one label, the last row's rate is shown, while the amounts
 * cover all rows.
 */
const vatTotal = (label: string, rows: readonly VatCalc[]) => ({
  label,
  rate: rows.at(-1)!.rate,
  taxableAmount: round2(sumOf(rows, ({ taxableAmount }) => taxableAmount)),
  vatAmount: round2(sumOf(rows, ({ vatAmount }) => vatAmount)),
  totalAmount: round2(sumOf(rows, ({ totalAmount }) => totalAmount)),
})

function priceChangesOf(products: readonly Product[]) {
  // Price changes hang under a VAT entry, so each takes that label along before the lists are
  // flattened. Changes of -2, -0.50 and 1 with one id and label give negative -2.50 and positive
  // 1.
  const changes = products
    .flatMap(({ vats }) => vats)
    .flatMap(({ label, priceChanges = [] }) => priceChanges.map((change) => ({ ...change, label })))
    .filter(({ type }) => type === 'PUBLIC')
  return groupBy(changes, ({ id }) => id).map(([id, own]) => ({
    id,
    name: own[0]!.name,
    type: 'PUBLIC',
    amount: groupBy(own, ({ label }) => label).map(([label, some]) => ({
      label,
      negative: round2(sumOf(some, ({ amount }) => Math.min(0, amount))),
      positive: round2(sumOf(some, ({ amount }) => Math.max(0, amount))),
    })),
  }))
}

/**
 * Somebody who only clocked in or out gets a row too, since the grouping covers all operations.
 * The sort works on the new array that filter made, so the caller's entries keep their order.
 */
export const usersOf = (entries: readonly ReportEntry[]) =>
  groupBy(
    entries.filter(({ training }) => !training),
    ({ employeeId }) => employeeId,
  ).map(([employeeId, own]) => ({
    employeeId,
    totalAmount: round2(
      sumOf(
        own.filter(({ operation }) => operation === 'SALE'),
        ({ amount }) => amount,
      ),
    ),
    firstPosDateTime: firstByTime(own),
    lastPosDateTime: lastByTime(own),
    socialEvents: own
      .filter(({ operation }) => operation === 'WORK_IN' || operation === 'WORK_OUT')
      .sort((a, b) => timeOf(a.posDateTime) - timeOf(b.posDateTime))
      .map(({ operation, posDateTime }) => ({ posDateTime, inOut: operation === 'WORK_IN' ? 'IN' : 'OUT' })),
    payments: paymentTotalsOf(own),
  }))

/**
 * These types follow the functions, so a changed result shows up wherever they are used.
 */
export type Turnover = ReturnType<typeof turnoverOf>
export type UserTotals = ReturnType<typeof usersOf>
export type PosDevice = ReturnType<typeof posDevicesOf>[number]
export type FdmDevice = ReturnType<typeof fdmDevicesOf>[number]
