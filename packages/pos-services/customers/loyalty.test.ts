/*
 * Checks what sales, refunds and voids do to a customer's points, visits and spending, against a
 * real test database. The helpers write the receipt row first and then call the loyalty function,
 * which stores its results on that row. Every test starts with a new store: Ada with 100 points,
 * and one order that redeemed 20.
 */
import type { Tx } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { beforeEach, expect, test } from 'vitest'
import { applyRefundLoyalty, applySaleLoyalty, undoReceiptLoyalty, type VoidedReceipt } from './loyalty'

let db = openTestStore()
beforeEach(() => {
  db = openTestStore()
  write((tx) => {
    tx.prepare("INSERT INTO customers (id, name, loyalty_points) VALUES ('ada', 'Ada', 100)").run()
    tx.prepare("INSERT INTO orders (id, customer_id, loyalty_redeemed) VALUES ('o', 'ada', 20)").run()
  })
})

const write = <T>(work: (tx: Tx) => T) => db.write(work)
/**
 * Runs on through all tests, so no two receipts share a number.
 */
let number = 0
function receipt(id: string, total: number, refundOf: string | null = null) {
  write((tx) =>
    tx
      .prepare(
        "INSERT INTO receipts (id, order_id, receipt_number, total, payment_method, refund_of) VALUES (?, 'o', ?, ?, 'cash', ?)",
      )
      .run(id, ++number, total, refundOf),
  )
}
function sell(receiptId: string, total: number, rate = 1) {
  receipt(receiptId, total)
  return write((tx) => applySaleLoyalty(tx, { orderId: 'o', receiptId, total, loyaltyOn: true, rate }))
}
/**
 * The receipt holds a negative total, while applyRefundLoyalty wants the amount as a positive one.
 */
function refund(refundReceiptId: string, refundTotal: number) {
  receipt(refundReceiptId, -refundTotal, 'r1')
  return write((tx) => applyRefundLoyalty(tx, { origReceiptId: 'r1', refundReceiptId, refundTotal }))
}
const annul = (id: string) =>
  write((tx) => {
    // The row is read back after the mark, with the points and the visit that were stored on it.
    tx.prepare('UPDATE receipts SET voided = 1 WHERE id = ?').run(id)
    return undoReceiptLoyalty(tx, tx.prepare<VoidedReceipt>('SELECT * FROM receipts WHERE id = ?').get(id)!)
  })
const ada = () =>
  db.prepare('SELECT loyalty_points AS points, visits, total_spent AS spent FROM customers').get()

test.each([
  [19.99, 1, 19],
  [20, 1, 20],
  [4.35, 100, 435],
])('a sale of %d at %d points a euro earns %d', (total, rate, earned) => {
  // `before` is 120 because the 20 redeemed points are added to the 100 still held; `after` is the
  // plain balance. 4.35 * 100 gives 434.99999999999994, which must still earn 435.
  expect(sell('r1', total, rate)).toMatchObject({ earned, before: 120, after: 100 + earned })
})

test('a split bill counts one visit, which passes on when its receipt is voided', () => {
  sell('r1', 10)
  sell('r2', 5)
  expect(ada()).toEqual({ points: 115, visits: 1, spent: 15 })
  expect(annul('r1')).toEqual({ customerId: 'ada', delta: -10 })
  // r2 has taken over the visit from r1, so the count stays at 1.
  expect(ada()).toEqual({ points: 105, visits: 1, spent: 5 })
  annul('r2')
  expect(ada()).toEqual({ points: 100, visits: 0, spent: 0 })
})

test('refunds take back their share of the points, together never more than were earned', () => {
  sell('r1', 15)
  // Half of 15 points is 7.5, rounded to 8. The second half would be 8 as well, but only 7 are
  // left.
  expect(refund('half', 7.5)).toBe(8)
  expect(refund('rest', 7.5)).toBe(7)
  expect(ada()).toMatchObject({ points: 100, spent: 0 })
  expect(annul('half')).toEqual({ customerId: 'ada', delta: 8 })
  // Voiding a refund gives back its 8 points and 7.50 of spending.
  expect(ada()).toMatchObject({ points: 108, spent: 7.5 })
})
