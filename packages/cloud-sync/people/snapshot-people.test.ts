import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { upsertCloudCustomers } from './snapshot-people'

test('points that a customer has just paid with are not theirs again after a pull', () => {
  const db = openTestStore()
  const pull = () => {
    db.write((tx) => upsertCloudCustomers(tx, [{ id: 'anna', full_name: 'Anna', loyalty_points: 100 }]))
    return db.prepare<{ loyalty_points: number }>('SELECT loyalty_points FROM customers').get()
      ?.loyalty_points
  }
  const run = (sql: string) => db.write((tx) => void tx.prepare(sql).run())
  expect(pull()).toBe(100)
  run("INSERT INTO orders (id, customer_id, status, loyalty_redeemed) VALUES ('o1', 'anna', 'open', 40)")
  expect(pull()).toBe(60)
  run("UPDATE orders SET status = 'closed'")
  for (const id of ['r1', 'r2'])
    run(`INSERT INTO receipts (id, order_id, receipt_number, total, payment_method, cloud_status)
         VALUES ('${id}', 'o1', ${id.slice(1)}, 1, 'cash', 'pending')`)
  expect(pull()).toBe(60)
  run("UPDATE receipts SET cloud_status = 'uploaded'")
  expect(pull()).toBe(100)
})
