/*
 * Checks what a cancelled order gives back: loyalty points, reserved stock and holds on gift
 * cards. One helper builds an order that has all three, and its `held` reads them from the
 * database, so each test compares the state before and after. A cancellation that succeeds returns
 * everything once, and a refused one returns nothing.
 */
import { testCloud } from '@zoltpos/cloud-sync/line/testing'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { expect, test } from 'vitest'
import { openShop } from './testing'

/** A table order that holds ten points, two shirts and two gift cards of others. */
async function openHeldOrder(shop = openShop()) {
  const { orders, run } = shop
  const { id } = orders['db:orders:create']({ table_id: 't4' })
  // The two shirts are reserved by hand: 8 in stock plus 2 on hold makes the 10 that a
  // cancellation has to restore.
  run('INSERT INTO variant_stock_holds (variant_id, qty) VALUES (?, ?)', 'shirt-l', 2)
  run('UPDATE product_variants SET stock_qty = 8 WHERE id = ?', 'shirt-l')
  await orders['db:order-items:add']({
    order_id: id,
    product_id: 'shirt',
    product_name: 'Shirt',
    unit_price: 20,
    qty: 2,
    variant_id: 'shirt-l',
  })
  // Holds lie in two columns, `gift_holds` and `prepaid_lines`, and both have to be released. The
  // ten redeemed points are missing from the customer's 20 until they come back as 30.
  run(
    `UPDATE orders SET customer_id = 'cem', loyalty_redeemed = 10, gift_holds = ?, prepaid_lines = ? WHERE id = ?`,
    JSON.stringify([{ hold_id: 'hold-on-order', code: 'CARD1', amount: 5 }]),
    JSON.stringify([{ media: 'gift_card', amount: 5, hold_id: 'hold-prepaid' }]),
    id,
  )
  // Releases are read from the outbox, where they wait to be sent, and sorted so that the
  // comparison does not hang on their order.
  const held = () => ({
    ...shop.row('SELECT loyalty_points, pending_push FROM customers'),
    ...shop.row('SELECT stock_qty FROM product_variants'),
    released: shop.till.db
      .prepare<{ hold_id: string }>('SELECT hold_id FROM giftcard_hold_outbox ORDER BY hold_id')
      .all()
      .map((row) => row.hold_id),
  })
  return { ...shop, id, held }
}

const nothingBack = { loyalty_points: 20, pending_push: 0, stock_qty: 8, released: [] }
const allBack = {
  loyalty_points: 30,
  pending_push: 0,
  stock_qty: 10,
  released: ['hold-on-order', 'hold-prepaid'],
}

test.each(['db:orders:update', 'db:orders:delete'] as const)(
  '%s gives everything back, once',
  async (how) => {
    const { orders, id, held } = await openHeldOrder()
    const cancel = () =>
      how === 'db:orders:update'
        ? orders[how](id, { status: 'cancelled' })
        : orders['db:orders:delete'](id, 'ada')
    expect(held()).toEqual(nothingBack)
    expect(await cancel()).toEqual({ ok: true })
    expect(held()).toEqual(allBack)
    // The second cancellation must add nothing: points given back again would make 40, and shirts
    // 12.
    await cancel()
    expect(held()).toEqual(allBack)
  },
)

// Both ways end in `cancelled`, but a deleted order keeps version 1 and no closing time, while an
// updated one goes to version 2.
test('only an update raises the version and sets the closing time', async () => {
  const shop = openShop()
  const [a, b] = [1, 2].map(() => shop.orders['db:orders:create']({}).id) as [string, string]
  await shop.orders['db:orders:delete'](a)
  await shop.orders['db:orders:update'](b, { status: 'cancelled' })
  const state = (id: string) => shop.row('SELECT status, version, closed_at FROM orders WHERE id = ?', id)
  expect(state(a)).toEqual({ status: 'cancelled', version: 1, closed_at: null })
  expect(state(b)).toEqual({ status: 'cancelled', version: 2, closed_at: '2027-01-04T09:00:00.000Z' })
})

test('a cancellation that is refused for its version releases nothing', async () => {
  const { orders, id, held } = await openHeldOrder()
  // A new order has version 1, and this one has moved on while it was filled, so the caller's 1 is
  // out of date.
  expect(await orders['db:orders:update'](id, { status: 'cancelled', expected_version: 1 })).toMatchObject({
    ok: false,
    reason: 'version conflict',
  })
  expect(held()).toEqual(nothingBack)
})

test('what was sold stays sold: an order with a receipt is not cancelled, nor are its points given back', async () => {
  const { orders, run, id, held } = await openHeldOrder()
  run(
    `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, vat_breakdown)
     VALUES ('r1', ?, 1, 'cash', 15, '{}')`,
    id,
  )
  // The paid amount comes back in the refusal as `amount`, here 15, whichever way the cancellation
  // was asked for.
  run('UPDATE orders SET paid_amount = 15 WHERE id = ?', id)
  const refused = { ok: false, reason: 'has_payments', amount: 15 }
  expect(await orders['db:orders:delete'](id)).toEqual(refused)
  expect(await orders['db:orders:update'](id, { status: 'cancelled' })).toEqual(refused)
  expect([orders['db:orders:get'](id).status, held()]).toEqual(['open', nothingBack])
  // Once the order is closed the reason changes to `order_ended`, although the payment is still
  // there: the status outranks it.
  run("UPDATE orders SET status = 'closed' WHERE id = ?", id)
  expect(await orders['db:orders:delete'](id)).toEqual({ ok: false, reason: 'order_ended' })
})

test('what the fiscal module refuses to take back stays on the table', async () => {
  const refuse = async () => {
    throw new Error('module is away')
  }
  // Only the Belgian module's `cancelOrder` fails; the rest stays as in a shop without fiscal
  // devices.
  const fiscal = { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, cancelOrder: refuse } }
  const cloud = testCloud()
  const { orders, id, held } = await openHeldOrder(openShop({ fiscal, cloud }))
  expect(await orders['db:orders:delete'](id)).toEqual({
    ok: false,
    fiscal_error: true,
    retryable: false,
    message: 'module is away',
  })
  expect(orders['db:orders:get'](id).status).toBe('open')
  expect(held()).toEqual(nothingBack)
  // The refusal comes before anything leaves the till, so the cloud was not asked to release a
  // hold.
  expect(cloud.asked).toEqual([])
})
