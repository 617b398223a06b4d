import { accepted, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { expect, test } from 'vitest'
import { openCounter, written } from '../receipts/testing'
import { customerChannels } from './channels'

interface Office {
  /** Whether it keeps the balance that a till sends. */
  takes: boolean
  /** Points that it counts for each euro of a receipt; null: none. */
  rate: number | null
}

/** Anna has 100 points; each euro earns `rate`. */
function open({ takes, rate: counted }: Office, rate: number) {
  const anna = { id: 'anna', full_name: 'Anna', phone: '1', email: 'a@b.c', active: 1, loyalty_points: 100 }
  const cloud = testCloud(({ method, path, body }) => {
    const told = fieldsOf(body)
    if (path.endsWith('/receipts/upload')) {
      const earned = told.is_refund ? 0 : Math.floor(numberOf(told.total) * (counted ?? 0))
      anna.loyalty_points += earned - numberOf(told.loyalty_redeem)
      return accepted({ ok: true, token: 't', url: 'https://cloud.test/t' })
    }
    if (path.endsWith('/loyalty/adjust')) anna.loyalty_points += numberOf(told.delta)
    if (path === '/api/pos/customers' && method === 'POST')
      Object.assign(anna, told, { loyalty_points: takes ? told.loyalty_points : anna.loyalty_points })
    const search = new URL(path, 'https://cloud.test').searchParams.get('search') ?? ''
    const isFound = [anna.full_name, anna.phone, anna.email].some((text) => text?.includes(search))
    return accepted({ ok: true, customers: isFound ? [{ ...anna }] : [] })
  })
  const shop = openCounter({ cloud })
  const customers = customerChannels(shop.till)
  shop.run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  shop.till.settings.set('loyalty_points_per_euro', String(rate))
  const points = () => [anna.loyalty_points, customers['db:customers:get']('anna')?.loyalty_points]
  return { ...shop, anna, cloud, customers, points, pull: () => customers['db:customers:refresh']() }
}

test.each<[string, Office, number]>([
  ['takes the balance that it is sent', { takes: true, rate: null }, 2],
  ['counts for itself', { takes: false, rate: 1 }, 1],
  ['counts at another rate, and takes the balance', { takes: true, rate: 1 }, 2],
])('a back office that %s has what the till says, whenever that asks', async (_, office, rate) => {
  const { till, anna, cloud, customers, points, pull, order, pay, receipts } = open(office, rate)
  await pull()
  const settle = async () => {
    await flushOutbound(till, true)
    await till.clock.advance(2000)
    await pull()
    return points()
  }
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  expect(await customers['db:loyalty:redeem']({ order_id: 'o1', points: 40 })).toMatchObject({ ok: true })
  await pull()
  const reply = cloud.reply
  cloud.reply = () => unreachable
  written(await pay('o1', 18))
  await pull()
  expect(points()[1]).toBe(60 + 18 * rate)

  // Meanwhile others have sold to her, and written down her new number.
  cloud.reply = reply
  Object.assign(anna, { phone: '2', loyalty_points: 105 })
  expect(await settle()).toEqual([65 + 18 * rate, 65 + 18 * rate])
  expect(anna).toMatchObject({ phone: '2', email: 'a@b.c' })

  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  expect(await receipts['db:receipts:refund']({ number: 1, items, method: 'cash' })).toMatchObject({
    ok: true,
  })
  expect(await settle()).toEqual([105, 105])
})

test('who was erased elsewhere since a purchase stays erased', async () => {
  const { till, anna, pull, order, pay } = open({ takes: true, rate: null }, 1)
  await pull()
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  written(await pay('o1', 20))
  Object.assign(anna, { full_name: '-', phone: null, email: null, active: 0 })
  await till.clock.advance(2000)
  await flushOutbound(till, true)
  expect(anna).toMatchObject({ full_name: '-', phone: null, active: 0 })
})
