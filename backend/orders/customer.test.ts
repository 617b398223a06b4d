/*
 * Checks what becomes of loyalty points that pay part of a sale when that sale changes hands, is
 * paid, reopened or shared with another till. Every test starts from open(): a bill of 50.00 with
 * 100 points redeemed for 5.00, so 45.00 is due and the redeemer has 40 of 140 points left. The
 * tests then change something through the channels or straight in the database, and read back the
 * bill, the balances, the queued point adjustments and the upload record.
 */
import { receiptUploadRecord } from '@zoltpos/cloud-sync/receipts/receipt-record'
import { returnToRedeemer } from '@zoltpos/local-db/schema/until-1.3/bring-over'
import { writePhoneOrder } from '@zoltpos/pos-services/orders/outside/phone-order'
import type { PeerOrder } from '@zoltpos/pos-services/orders/peers/peer-order'
import { expect, test } from 'vitest'
import { customerChannels } from '../customers/channels'
import { openCounter, written } from '../receipts/testing'

/** A soup of 50.00 on table 4, of which Cem's points have paid 5.00. */
async function open() {
  const shop = openCounter()
  const { run, till, rows, order, orders } = shop
  run("UPDATE customers SET loyalty_points = 140 WHERE id = 'cem'")
  run("INSERT INTO customers (id, name, loyalty_points) VALUES ('dan', 'Dan', 40)")
  run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  order('o1', [{ unit_price: 50 }], { table_id: 't4', customer_id: 'cem' })
  const redeem = (points: number) => customerChannels(till)['db:loyalty:redeem']({ order_id: 'o1', points })
  // 100 points are worth 5.00, so 20 points take off 1.00; the totals further down rest on this
  // rate.
  expect(await redeem(100)).toMatchObject({ ok: true, euros: 5 })
  return {
    ...shop,
    redeem,
    giveTo: (customer_id: string | null) => orders['db:orders:update']('o1', { customer_id }),
    // Sorted by id, so the redeemer's balance comes first and the other customer's second.
    points: () => rows('SELECT loyalty_points AS n FROM customers ORDER BY id').map(({ n }) => n),
    bill: () =>
      shop.row(
        'SELECT customer_id AS of, total, prepaid_total AS off, loyalty_redeemed AS points FROM orders',
      ),
    adjusted: () => rows('SELECT customer_id AS of, delta FROM loyalty_outbox ORDER BY rowid'),
    upload: (receiptId: string) => {
      const { customer_id, loyalty_redeem } = receiptUploadRecord(till, receiptId, null)
      return [customer_id, loyalty_redeem]
    },
  }
}
type Shop = Awaited<ReturnType<typeof open>>

const phone = { table_id: 't4', customer_name: null, origin_device: null, lines: [], adds_to_ready: false }

// The third case goes around the update channel: a phone order that names a customer must give the
// points back just the same.
test.each<[string, string | null, (shop: Shop) => Promise<unknown>]>([
  ['another customer', 'dan', ({ giveTo }) => giveTo('dan')],
  ['nobody', null, ({ giveTo }) => giveTo(null)],
  [
    'a customer whom a waiter names',
    'dan',
    ({ till }) => writePhoneOrder(till, { ...phone, customer_id: 'dan' }),
  ],
])('with %s on the sale, points are back with their owner, and the bill is whole', async (_, of, change) => {
  const shop = await open()
  await change(shop)
  expect([shop.bill(), shop.points()]).toEqual([{ of, total: 50, off: 0, points: 0 }, [140, 40]])
  // The points had not gone up with a receipt yet, so there is nothing to set right at the back
  // office.
  expect(shop.adjusted()).toEqual([])
})

test('each customer’s receipt speaks of their own points', async () => {
  const { giveTo, pay, row, upload, bill } = await open()
  await giveTo('dan')
  const { id } = written(await pay('o1', Number(bill()?.total)))
  // The new customer pays the whole 50.00 and earns 50 points on top of 40; the redeemer's points
  // play no part.
  expect(row('SELECT loyalty_before AS was, loyalty_after AS now FROM receipts')).toEqual({
    was: 40,
    now: 90,
  })
  expect(upload(id)).toEqual(['dan', undefined])
  // Others may have changed them: a purchase must not send what this till knows of them.
  expect(row('SELECT 1 FROM customers WHERE pending_push = 1')).toBeUndefined()
})

test('the same customer once more changes nothing', async () => {
  const { giveTo, bill, points } = await open()
  expect(await giveTo('cem')).toEqual({ ok: true })
  expect([bill(), points()]).toEqual([{ of: 'cem', total: 45, off: 5, points: 100 }, [40, 40]])
})

test('points of an erased customer don’t bring them back to the back office', async () => {
  const { giveTo, points, run, row } = await open()
  run("UPDATE customers SET active = 0, pending_push = 0 WHERE id = 'cem'")
  await giveTo(null)
  // The balance is restored in the row, but it must not be marked for sending, or the erased
  // customer would go up again.
  expect([points(), row("SELECT pending_push FROM customers WHERE id = 'cem'")]).toEqual([
    [140, 40],
    { pending_push: 0 },
  ])
})

test('a part is paid: the sale stays with the customer whose points are on it', async () => {
  const { giveTo, bill, pay, till, rows } = await open()
  await pay('o1', 20)
  expect(await giveTo('dan')).toEqual({ ok: false, reason: 'has_payments', amount: 20 })
  const dish = { product_id: null, product_name: 'Tea', qty: 1, unit_price: 3, vat_rate: 12, notes: null }
  await writePhoneOrder(till, { ...phone, customer_id: 'dan', lines: [dish] })
  // The tea is added although the customer is not changed: 50 + 3 - 5 makes 48, on two lines.
  expect([bill(), rows('SELECT 1 FROM order_items').length]).toEqual([
    { of: 'cem', total: 48, off: 5, points: 100 },
    2,
  ])
  // 20 and 28 make up the 48, so the order has ended, and that is now the reason for refusing.
  await pay('o1', 28)
  expect(await giveTo('dan')).toEqual({ ok: false, reason: 'order_ended' })
})

test('points that the back office took with a voided receipt are given back there, too', async () => {
  const { giveTo, pay, orders, redeem, upload, adjusted, points } = await open()
  const first = written(await pay('o1', 45))
  expect(upload(first.id)).toEqual(['cem', 100])
  expect(await orders['db:orders:reopen']('o1')).toMatchObject({ ok: true })
  await giveTo('dan')
  // Reopening takes back the 45 points earned, then the change of customer returns the 100: 40 +
  // 45 - 45 + 100 = 140.
  expect([adjusted(), points()]).toEqual([
    [
      { of: 'cem', delta: -45 },
      { of: 'cem', delta: 100 },
    ],
    [140, 40],
  ])
  await redeem(20)
  const second = written(await pay('o1', 49))
  // The voided receipt still reports its own customer and points after the sale has moved on.
  expect([upload(first.id), upload(second.id)]).toEqual([
    ['cem', 100],
    ['dan', 20],
  ])
})

test('points that are redeemed at one till and given back at another one count once at both', async () => {
  const [here, there] = [await open(), openCounter()]
  there.run("INSERT INTO customers (id, name) VALUES ('dan', 'Dan')")
  there.run("UPDATE customers SET loyalty_points = 140 WHERE id = 'cem'")
  // The round trip through JSON leaves the other till only what would survive being sent, without
  // undefined fields or shared objects.
  const tell = async (from: Pick<Shop, 'told'>, to: Pick<Shop, 'orders'>) =>
    to.orders['db:orders:adopt-peer']({
      ...(JSON.parse(JSON.stringify(from.told.at(-1)?.state?.payload)) as PeerOrder),
      table_id: 't4',
    })
  const pointsThere = () => there.row("SELECT loyalty_points AS n FROM customers WHERE id = 'cem'")?.n
  await tell(here, there)
  expect(pointsThere()).toBe(40)
  await there.orders['db:orders:update']('o1', { customer_id: 'dan' })
  expect(pointsThere()).toBe(140)
  await tell(there, here)
  expect(here.bill()).toEqual({ of: 'dan', total: 50, off: 0, points: 0 })
  // The points were already returned at the other till, so cancelling must not add them a second
  // time.
  await here.orders['db:orders:delete']('o1')
  expect(here.points()).toEqual([140, 40])
})

test('a sale that 1.1 gave to somebody else with its points is for who redeemed them', async () => {
  const { run, till, bill } = await open()
  // Written straight to the table, because the update channel would give the points back.
  run("UPDATE orders SET customer_id = 'dan'")
  till.db.write(returnToRedeemer)
  expect(bill()).toEqual({ of: 'cem', total: 45, off: 5, points: 100 })
})

test('of two customers who redeemed points with 1.1, the sale stays with whose it is', async () => {
  const { run, till, redeem, bill } = await open()
  run("UPDATE orders SET customer_id = 'dan'")
  await redeem(20)
  till.db.write(returnToRedeemer)
  // 100 and 20 points are on the sale; as its present customer redeemed too, it stays where it is.
  expect(bill()).toMatchObject({ of: 'dan', points: 120 })
})
