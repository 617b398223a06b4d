/*
 * Runs the polling of phone orders against a scripted back office and a test store, and shows that
 * an order delivered three times is written once although the first acknowledgement gets lost.
 */
import { accepted, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { pollPhoneOrders } from './phone-queue'

test('an order that the back office repeats is written once, whole, with its total', async () => {
  const orders = [
    {
      id: 'phone-1',
      table_id: 'gone',
      device_id: 'p1',
      items: [
        { product_id: 'unknown', product_name: 'x'.repeat(250), qty: 2, unit_price: '3.5', vat_rate: 10 },
        { product_name: 'Tip', qty: 'abc', unit_price: 1 },
      ],
    },
  ]
  let acks = 0
  const cloud = testCloud(({ path }) => {
    if (path === '/api/pos/phone/pending') return accepted({ ok: true, orders })
    // The first word that it has arrived gets lost.
    return ++acks === 1 ? unreachable : accepted({ ok: true })
  })
  const till = testTill(openTestStore(), { cloud })
  await Promise.all([pollPhoneOrders(till), pollPhoneOrders(till)])
  await pollPhoneOrders(till)

  // The two polls that find the order already written acknowledge it as well, hence three.
  expect(acks).toBe(3)
  // Price '3.5' is read as a number and qty 'abc' as 0, so 2 × 3.5 + 0 × 1 = 7. The unknown table
  // makes it a counter order.
  expect(till.db.prepare('SELECT type, total FROM orders').all()).toEqual([{ type: 'counter', total: 7 }])
  expect(
    till.db
      .prepare('SELECT product_id, length(product_name) AS name, qty, origin_device FROM order_items')
      .all(),
  ).toEqual([
    { product_id: null, name: 200, qty: 2, origin_device: 'PHONE-p1' },
    { product_id: null, name: 3, qty: 0, origin_device: 'PHONE-p1' },
  ])
})
