import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { upsertCloudCustomers } from './snapshot-people'

test('points that a customer paid with are taken once: the balance of the back office knows of them', () => {
  const db = openTestStore()
  const run = (sql: string) => db.write((tx) => void tx.prepare(sql).run())
  const pull = (loyalty_points: number) => {
    db.write((tx) => upsertCloudCustomers(tx, [{ id: 'anna', full_name: 'Anna', loyalty_points }]))
    return db.prepare<{ points: number }>('SELECT loyalty_points AS points FROM customers').get()?.points
  }
  expect(pull(100)).toBe(100)
  run("INSERT INTO orders (id, customer_id, status, loyalty_redeemed) VALUES ('o1', 'anna', 'open', 40)")
  run('UPDATE customers SET loyalty_points = 60, pending_push = 1')
  expect(pull(100)).toBe(60)
  run('UPDATE customers SET pending_push = 0')
  expect(pull(60)).toBe(60)
})
