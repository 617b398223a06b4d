/*
 * Puts the voucher and gift card handlers against a back office that keeps its own cards and can
 * be told to fail. The tests set `office.fault` for a path and a number of requests, repeat calls
 * on a till that has been started again, and compare what the office holds with what the till has
 * stored. Money and goods must count once, however often an answer got lost.
 */
import { expect, test } from 'vitest'
import type { Fault } from '../../tools/back-office/back-office'
import { startConnected } from '../../tools/back-office/testing'
import { orderChannels } from '../orders/channels'
import { receiptChannels } from '../receipts/channels'
import { written } from '../receipts/testing'
import { customerChannels } from './channels'

/**
 * `restart` builds the channels on copies of the till and its `db` objects: whatever is remembered
 * for those objects is lost, while the rows in the store stay. `credits` reads the office afresh
 * at every call.
 */
async function open() {
  const { office, till } = await startConnected()
  const credits = () => office.shop.giftCards.filter(({ kind }) => kind === 'credit')
  return { office, till, credits, restart: () => customerChannels({ ...till, db: { ...till.db } }) }
}

const LOST: Fault[] = [{ line: 'drop' }, { line: 'cut' }, { line: 'fail' }, { line: 'page' }]

test.each(LOST)(
  '%j: a deposit voucher is still worth its money, a credit note is issued once',
  async (fault) => {
    const { office, credits, restart } = await open()
    const turnedAway = { status: 401, json: { ok: false, reason: 'bad_token' } }
    for (const trouble of [fault, turnedAway]) {
      office.fault({ ...trouble, path: '/api/pos/', times: 2 })
      expect(await restart()['vidange:redeem']('VD100001')).toMatchObject({ ok: false })
      expect(await restart()['avoir:issue'](8, 'o1')).toMatchObject({ ok: false })
    }
    const shop = restart()
    expect(await shop['vidange:redeem'](' VD100001 ')).toMatchObject({ ok: true, amount: 1.5 })
    // The note asked for three times under `o1` is the only credit the office has, so the till
    // gets that one's code.
    expect(await shop['avoir:issue'](8, 'o1')).toMatchObject({ ok: true, code: credits()[0]!.code })
    expect([await shop['vidange:redeem']('VD100001'), credits().length]).toMatchObject([{ ok: false }, 1])
  },
)

test('what came back for a credit note is on the shelf again, once', async () => {
  const { office, till, restart } = await open()
  till.db.write((tx) => {
    tx.prepare("INSERT INTO products (id, name, price) VALUES ('shirt', 'Shirt', 20)").run()
    tx.prepare("INSERT INTO inventory (id, product_id, qty) VALUES ('s', 'shirt', 0)").run()
    tx.prepare(
      "INSERT INTO product_variants (id, product_id, name, stock_qty) VALUES ('l', 'shirt', 'L', 0)",
    ).run()
  })
  const stock = () =>
    till.db
      .prepare("SELECT i.qty, v.stock_qty AS l FROM inventory i JOIN product_variants v ON v.id = 'l'")
      .get()
  const issue = () => restart()['avoir:issue'](20, 'o1', [{ product_id: 'shirt', variant_id: 'l', qty: 1 }])
  office.fault({ path: '/api/pos/gift-cards/issue', line: 'drop', times: 1 })
  expect([await issue(), stock()]).toMatchObject([{ ok: false }, { qty: 0, l: 0 }])
  // The second call gets the note that was already issued, so the shirt must not be counted twice.
  for (const _ of [1, 2]) expect([await issue(), stock()]).toMatchObject([{ ok: true }, { qty: 1, l: 1 }])
})

test('until a bill has it, a voucher stays the same one; afterwards the next is another', async () => {
  const { credits, restart } = await open()
  const note = await restart()['avoir:issue'](8, 'o1')
  expect(await restart()['avoir:issue'](8, 'o1')).toEqual(note)
  // With `true` the voucher isn't used up by a good answer, so asking again gives `ok` until
  // `vouchers:booked` is called.
  await restart()['vidange:redeem']('VD100001', true)
  expect(await restart()['vidange:redeem']('VD100001', true)).toMatchObject({ ok: true })

  const shop = restart()
  for (const subject of ['o1', 'VD100001']) shop['vouchers:booked'](subject)
  expect(await shop['vidange:redeem']('VD100001', true)).toMatchObject({ ok: false, reason: 'not_found' })
  await shop['avoir:issue'](8, 'o1')
  await shop['avoir:issue'](8)
  await shop['avoir:issue'](8)
  // One for `o1` before booking, another after it, and one for each call without an order, which
  // has nothing to be recognised by: 1 + 1 + 2.
  expect(new Set(credits().map(({ code }) => code)).size).toBe(4)
})

test('a deposit voucher is worth its money until something is sold for it, and once on a bill', async () => {
  const { till, restart } = await open()
  const shop = { ...restart(), ...orderChannels(till), ...receiptChannels(till) }
  const scan = () => shop['vidange:redeem']('VD100001', true)
  async function ring(order_id: string) {
    // The voucher is a line with a negative price: 5 - 1.5 leaves the 3.5 paid below.
    const deposit = { order_id, product_name: 'VIDANGE', bottles: 'voucher', unit_price: -1.5, vat_rate: 0 }
    expect(await scan()).toMatchObject({ ok: true, amount: 1.5 })
    await shop['db:order-items:add']({ order_id, product_name: 'Soup', unit_price: 5 })
    const { id } = await shop['db:order-items:add'](deposit)
    // The line's id ties the voucher to the bill, so removing the line or deleting the order frees
    // it again.
    shop['vouchers:booked']('VD100001', id)
    expect(await scan()).toEqual({ ok: false, reason: 'already_applied' })
    // Somebody at another window had the same answer.
    expect(shop['vouchers:booked']('VD100001', 'other')).toEqual({ ok: false })
    return id!
  }
  const [first, second] = [1, 2].map(() => shop['db:orders:create']({ type: 'counter' }).id)
  await shop['db:order-items:remove'](await ring(first!))
  await ring(first!)
  await shop['db:orders:delete'](first!)
  await ring(second!)
  // Once the receipt is made the voucher is spent, and `already_applied` gives way to `not_found`.
  written(
    await shop['db:receipts:create']({
      order_id: second!,
      total: 3.5,
      payments: [{ media: 'cash', amount: 3.5 }],
    }),
  )
  expect(await scan()).toMatchObject({ ok: false, reason: 'not_found' })
})

test.each(LOST)('%j: what a gift card paid or reserved for nothing comes back', async (fault) => {
  const { office, till, restart } = await open()
  const [card] = office.shop.giftCards
  const ask = { code: card!.code, amount: 5 }
  office.fault({ ...fault, path: '/api/pos/gift-cards/', times: 2 })
  expect(await restart()['gift_cards:cloud-redeem'](ask)).toMatchObject({ ok: false })
  expect(await restart()['gift_cards:cloud-hold'](ask)).toMatchObject({ ok: false })
  // These ids are of no interest; the calls make the till send what it still has waiting, which is
  // the debit and the hold from above.
  await restart()['gift_cards:refund-queue'](['another-0001'])
  await restart()['gift_cards:release-queue'](['another-0002'])
  expect([card!.balance, card!.held]).toEqual([50, {}])
  expect(till.db.prepare('SELECT * FROM giftcard_refund_outbox').all()).toEqual([])
})
