import type { OrderOrigin } from '@zoltpos/pos-services/orders/bill/answers'
import { clockIn } from '@zoltpos/pos-services/timeclock/clock'
import { addCashMovement } from '@zoltpos/sale-flow/cash'
import { expect, test } from 'vitest'
import { closureChannels } from '../closures/channels'
import { autoZ } from '../closures/close'
import { customerChannels } from '../customers/channels'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const by = { staff_id: CASHIER.id }

/** One order begun for real, one in training, and a paid receipt. */
async function openSchool() {
  const shop = await openBelgianShop()
  const { till, orders, pay, order, receipts } = shop
  const begin = (table: string) => {
    const { id } = orders['db:orders:create']({ type: 'dine-in', table_id: table })
    const pizza = { product_id: 'pizza', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 }
    orders['db:order-items:add']({ order_id: id, ...pizza })
    return id
  }
  const { id: receiptId } = written(await pay(order('o1'), 10, by))
  const real = begin('t4')
  expect(await orders['db:orders:fire-all'](real, CASHIER.id)).toMatchObject({ ok: true })
  till.settings.set('fdm.training', '1')
  const practice = begin('t5')
  return { ...shop, receiptId, real, practice, receipts, customers: customerChannels(till) }
}

test('real receipts, points, vouchers and tables are out of reach in training', async () => {
  const { receiptId, real, receipts, customers, orders, pay, signed, row } = await openSchool()
  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  const training = { ok: false, code: 'FDM_TRAINING' }
  expect(await receipts['db:receipts:refund']({ number: 1, method: 'cash', items })).toMatchObject(training)
  const card = [{ media: 'card', amount: 10 }] as const
  expect(
    await receipts['db:receipts:correct-payment']({ receiptId, payments: [...card], staffId: CASHIER.id }),
  ).toMatchObject(training)
  const refused = { ok: false, reason: 'training' }
  expect(await customers['db:loyalty:redeem']({ order_id: real, points: 5 })).toEqual(refused)
  expect(await customers['avoir:issue'](5)).toEqual(refused)
  expect(await customers['vidange:redeem']('VD1')).toEqual(refused)
  expect(await customers['gift_cards:cloud-redeem']({ code: 'GC1', amount: 5 })).toEqual(refused)

  const isReal = { ok: false, code: 'FDM_ORDER_IS_REAL' }
  expect(await pay(real, 10, by)).toMatchObject(isReal)
  expect(await orders['db:orders:delete'](real, CASHIER.id)).toMatchObject(isReal)
  expect(signed()).toEqual(['1 SALE 10', '2 ORDER 10'])
  expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 1 })
})

test('practice ends as practice, and what was begun so is never paid for real', async () => {
  const { till, practice, real, pay, orders, fdm, row } = await openSchool()
  expect(await orders['db:orders:fire-all'](practice, CASHIER.id)).toMatchObject({ ok: true })
  await addCashMovement(till, { type: 'in', amount: 5, staffId: CASHIER.id })
  await clockIn(till, CASHIER.id)
  till.settings.set('fdm.training', '0')
  expect(await pay(practice, 10, by)).toMatchObject({ ok: false, code: 'FDM_ORDER_IS_TRAINING' })
  written(await pay(real, 10, by))
  till.settings.set('fdm.training', '1')
  expect(written(await pay(practice, 10, by))).toMatchObject({ receipt_number: 0 })
  expect(fdm.log.map(({ operation, isTraining }) => [operation, isTraining])).toEqual([
    ['SALE', false],
    ['ORDER', false],
    ['ORDER', true],
    ['MONEY_IN_OUT', true],
    ['WORK_IN', false],
    ['SALE', false],
    ['SALE', true],
  ])
  expect(row('SELECT SUM(training) AS practised FROM receipts')).toEqual({ practised: 1 })
})

test('the ticket that waits on the screen is begun by its first dish, not by its page', async () => {
  const { till, orders, pay, order } = await openBelgianShop()
  const { id } = orders['db:orders:create']({ type: 'counter' })
  const online = orders['db:orders:create']({ type: 'takeaway', origin: { source: 'online' } })
  till.settings.set('fdm.training', '1')
  const add = (order_id: string, origin?: OrderOrigin) =>
    orders['db:order-items:add']({
      order_id,
      origin,
      product_id: 'pizza',
      product_name: 'Pizza',
      unit_price: 10,
      vat_rate: 12,
    })
  await add(id)
  expect(written(await pay(id, 10, by))).toMatchObject({ receipt_number: 0 })
  // A guest who orders from outside doesn't practise.
  await add(online.id, { source: 'online' })
  expect(await pay(online.id, 10, by)).toMatchObject({ code: 'FDM_ORDER_IS_REAL' })
  till.settings.set('fdm.training', '0')
  written(await pay(online.id, 10, by))
  written(await pay(order('o1'), 10, by))
})

test('a practised Z closes nothing, and nobody has to close what was practised', async () => {
  const { till, pay, order, fdm, receipts } = await openBelgianShop()
  const { 'closure:do': close } = closureChannels(till)
  const z = () => close({ type: 'z', staffId: CASHIER.id, manual: true })
  const practise = async (id: string) => {
    till.settings.set('fdm.training', '1')
    written(await pay(order(id), 10, by))
  }
  const days = () => fdm.log.map(({ operation, input }) => `${operation} ${input.bookingDate}`)
  written(await pay(order('lunch'), 10, by))

  await practise('before')
  expect(await z()).toMatchObject({ ok: false, code: 'FDM_TRAINING', totals: { revenue: 10 } })
  expect(await autoZ(till, '2027-01-04')).toEqual({ ok: true, skipped: 'training' })
  expect(await close({ type: 'x', staffId: CASHIER.id })).toMatchObject({ ok: true, totals: { revenue: 10 } })
  expect(receipts['db:cash:summary']()).toMatchObject({ expected: 10 })
  expect(receipts['db:receipts:history']()).toMatchObject([{ training: 1 }, { training: 0 }])
  till.settings.set('fdm.training', '0')
  expect(await z()).toMatchObject({ ok: true, fdm: { reportNo: 1 } })

  await practise('after')
  expect(await z()).toMatchObject({ ok: false, code: 'FDM_TRAINING' })
  till.settings.set('fdm.training', '0')
  expect(await z()).toMatchObject({ ok: false, code: 'FDM_DAY_CLOSED' })
  await till.clock.advance(24 * 3_600_000)
  written(await pay(order('tomorrow'), 10, by))
  expect(days().at(-1)).toBe('SALE 2027-01-05')
})

test('in training no line of a real order changes', async () => {
  const { real, practice, orders, till } = await openSchool()
  const soup = { product_id: 'pizza', product_name: 'Pizza', unit_price: 10, vat_rate: 12 }
  const isReal = { ok: false, reason: 'order_is_real' }
  const [line] = orders['db:orders:get'](real).items
  expect(await orders['db:order-items:add']({ order_id: real, ...soup })).toEqual(isReal)
  expect(await orders['db:order-items:update'](line!.id, { qty: 2 })).toEqual(isReal)
  expect(await orders['db:order-items:remove'](line!.id)).toEqual(isReal)
  // The kitchen goes on cooking, and guests go on ordering from outside.
  expect(await orders['db:order-items:update'](line!.id, { status: 'ready' })).toEqual({ ok: true })
  expect(
    await orders['db:order-items:add']({ order_id: real, ...soup, origin: { source: 'self' } }),
  ).toMatchObject({
    vat_rate: 12,
  })
  expect(await orders['db:order-items:add']({ order_id: practice, ...soup })).toMatchObject({ vat_rate: 12 })
  expect(orders['db:orders:get'](real).items).toHaveLength(2)
  till.settings.set('fdm.training', '0')
  expect(await orders['db:order-items:update'](line!.id, { unit_price: 12 })).toEqual({ ok: true })
})
