/*
 * Checks how sale lines become transaction lines: VAT labels, a menu's price divided over its
 * dishes, the numbers that discounts get, and cash rounding. The transaction cases vary a shared
 * soup or menu line, build it, and read back totals and price changes. Payments take a path of
 * their own, through a small helper with a fixed total of 10.
 */
import { expect, test } from 'vitest'
import type { Financial } from '../event'
import { balancePayments, financialLine } from './financials'
import { buildTransaction, type SaleLine, worthOf } from './transaction'

const soup: SaleLine = { name: 'Soup', qty: 1, unitPrice: 10, vatRate: 12 }
const menu: SaleLine = {
  name: 'Lunch',
  qty: 1,
  unitPrice: 12,
  vatRate: 12,
  components: [
    { name: 'Soup', qty: 1, unitPrice: 5, vatRate: 12 },
    { name: 'Fish', qty: 1, unitPrice: 9, vatRate: 21 },
  ],
}

// 12.004 still counts as 12 %, so a rate needn't match to the last decimal.
test.each([
  [21, 'A'],
  [12.004, 'B'],
  [6, 'C'],
  [0, 'D'],
])('a rate of %s % has the label %s', (vatRate, label) => {
  const [line] = buildTransaction([{ ...soup, vatRate }]).transactionLines
  expect(line?.mainProduct.vats[0]?.label).toBe(label)
})

// Sign -1 makes the quantity negative, and that alone turns the error into label X.
test('a rate that Belgium doesn’t have can come back but not be sold', () => {
  const line = { ...soup, vatRate: 9 }
  expect(() => buildTransaction([line])).toThrow('Taux de TVA inexistant en Belgique : 9 % · Soup')
  const [back] = buildTransaction([line], { sign: -1 }).transactionLines
  expect(back?.mainProduct.vats[0]?.label).toBe('X')
})

test('a menu takes its price off its articles in proportion, and its discount off what is left of them', () => {
  const discount = { id: 'line-discount', name: 'Discount', scope: 'LINE', amount: 1.2 } as const
  const { transactionLines, transactionTotal } = buildTransaction([{ ...menu, changes: [discount] }])
  expect(transactionTotal).toBe(10.8)
  const changes = transactionLines[0]?.subProducts?.map(({ vats }) =>
    vats[0]?.priceChanges?.map(({ groupingId, type, amount }) => [groupingId, type, amount]),
  )
  expect(changes).toEqual([
    [
      [1, 'INTERNAL', -0.71],
      [2, 'PUBLIC', -0.43],
    ],
    [
      [1, 'INTERNAL', -1.29],
      [2, 'PUBLIC', -0.77],
    ],
  ])
})

// In the first case 21.00 is added to dishes of 14.00, as 5 to 9: 7.50 and 13.50. In the last, the
// set parts of 9 and 3 don't add up to 6, so they only serve as weights.
test.each([
  ['more than twice its dishes', 35, [5, 9], undefined, [12.5, 22.5]],
  ['a dish without a price has what the others leave', 20, [0, 2.5], undefined, [17.5, 2.5]],
  ['a free dish takes nothing off the others', 12, [0, 14], undefined, [0, 12]],
  ['by the parts of free dishes', 12, [0, 0], [9, 3], [9, 3]],
  ['by the parts of free dishes, at another price', 6, [0, 0], [9, 3], [4.5, 1.5]],
])('a menu adds up to its price: %s', (_, unitPrice, prices, parts, worths) => {
  const components = menu.components!.map((dish, at) => ({
    ...dish,
    unitPrice: prices[at]!,
    menuPrice: parts?.[at],
  }))
  const { transactionLines, transactionTotal } = buildTransaction([{ ...menu, unitPrice, components }])
  const paidFor = transactionLines[0]!.subProducts!.map(({ vats }) => worthOf(vats[0]!))
  expect([transactionTotal, paidFor]).toEqual([unitPrice, worths])
})

// The second line has no change of its own, yet its ticket discount keeps number 2 instead of
// starting at 1.
test('a discount of the whole ticket keeps one number on every line', () => {
  const ofTicket = { id: 'order-discount', name: 'Bill', scope: 'EVENT', amount: 1 } as const
  const ofLine = { id: 'line-discount', name: 'Line', scope: 'LINE', amount: 1 } as const
  const { transactionLines } = buildTransaction([
    { ...soup, changes: [ofLine, ofTicket] },
    { ...soup, changes: [ofTicket] },
  ])
  const groups = transactionLines.map(({ mainProduct }) =>
    mainProduct.vats[0]?.priceChanges?.map(({ groupingId }) => groupingId),
  )
  expect(groups).toEqual([[1, 2], [2]])
})

const paid = (...lines: [media: string, amount: number][]) =>
  balancePayments(
    lines.map(([media, amount]) => financialLine({ media, amount })),
    10,
  ).map(({ type, amount, amountType }: Financial) => `${type} ${amount} ${amountType}`)

// Two cents either way become a rounding entry and the cash payment is brought to what was due;
// three cents are refused.
test('what rounding gave or took stands beside the cash', () => {
  expect(paid(['cash', 10])).toEqual(['CASH 10 PAYMENT'])
  expect(paid(['card', 5], ['cash', 5.02])).toEqual([
    'CARD_UNKNOWN 5 PAYMENT',
    'CASH 5 PAYMENT',
    'CASH 0.02 ROUNDING',
  ])
  expect(paid(['cash', 9.98])).toEqual(['CASH 10 PAYMENT', 'CASH -0.02 ROUNDING'])
  expect(() => paid(['cash', 10.03])).toThrow('FDM: paiements 10.03 ≠ total 10.00')
})
