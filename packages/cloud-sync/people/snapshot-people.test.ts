/*
 * Checks how a pulled customer is merged with what the till hasn't delivered yet: points first,
 * then edits. Both tests pull the same customer again and again while plain SQL changes the tables
 * in between, so each expectation builds on the rows left by the steps before.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { upsertCloudCustomers } from './snapshot-people'

function open() {
  const db = openTestStore()
  const run = (sql: string) => db.write((tx) => void tx.prepare(sql).run())
  const pull = (loyalty_points: number, more = {}) => {
    db.write((tx) => upsertCloudCustomers(tx, [{ id: 'anna', full_name: 'Anna', loyalty_points, ...more }]))
    return db.prepare<{ points: number }>('SELECT loyalty_points AS points FROM customers').get()?.points
  }
  return { db, run, pull }
}

test('the balance of the back office lacks what it will hear with receipts and adjustments, each once', () => {
  const { run, pull } = open()
  expect(pull(100)).toBe(100)
  run("INSERT INTO orders (id, customer_id, status, loyalty_redeemed) VALUES ('o1', 'anna', 'open', 40)")
  run(
    "INSERT INTO order_credits (order_id, kind, owner, points, euros) VALUES ('o1', 'points', 'anna', 40, 2)",
  )
  // The open order holds 40 points that nobody has told of: 100 - 40 = 60.
  expect(pull(100)).toBe(60)
  run("INSERT INTO points_unsent VALUES ('r1'), ('a')")
  run(`INSERT INTO receipts (id, order_id, receipt_number, receipt_year, total, payment_method, cloud_status, loyalty_customer_id, loyalty_earned)
       VALUES ('r1', 'o1', 1, 2027, 17, 'cash', 'pending', 'anna', 17)`)
  run("UPDATE orders SET status = 'closed'")
  // The pending receipt adds the 17 earned and keeps the closed order's 40 counted: 100 + 17 - 40
  // = 77.
  expect(pull(100)).toBe(77)
  // The record of the receipt is made, and hasn't arrived.
  run("INSERT INTO loyalty_redeem_map VALUES ('r1', 'o1', 40)")
  // The 40 now count through the receipt, 17 - 40 = -23, and no longer through the order's
  // credits.
  expect(pull(100)).toBe(77)
  run("UPDATE receipts SET cloud_status = 'uploaded'")
  expect(pull(77)).toBe(77)
  run("INSERT INTO loyalty_outbox (id, customer_id, delta) VALUES ('a', 'anna', -7)")
  expect(pull(77)).toBe(70)
  // On its way: this balance may lack it or not.
  run('DELETE FROM points_unsent')
  // The adjustment is now unsure, so the till's own 70 stands; taking off 7 again would give 63.
  expect(pull(70)).toBe(70)
})

test('an edit that waits here outlives a pull, unless its customer was erased elsewhere', () => {
  const { db, run, pull } = open()
  pull(5, { phone: '1' })
  run("UPDATE customers SET phone = '2', pending_push = 1")
  const customer = () => db.prepare('SELECT name, phone, pending_push FROM customers').get()
  // The whole pulled row is passed over, the new email included.
  pull(5, { phone: '1', email: 'a@b.c' })
  expect(customer()).toEqual({ name: 'Anna', phone: '2', pending_push: 1 })
  // Inactive and without any contact data counts as erased, which beats the waiting edit and
  // clears its mark.
  pull(5, { full_name: '-', active: 0 })
  expect(customer()).toEqual({ name: '-', phone: null, pending_push: 0 })
})
