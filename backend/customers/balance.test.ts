/*
 * Tests that a customer's loyalty points agree at the till and at the back office, through lost
 * lines, lost answers and sales elsewhere. `open` joins a till to a made-up office that keeps one
 * customer, Anna, and acts according to `Office`: it may take over a balance that it is sent,
 * count points from receipts, or both. Tests sell, redeem and refund at the till, change `anna`
 * directly for what happens elsewhere, then call `settle` and compare both balances.
 */
import { accepted, type TestCloud, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { ensureTables } from '@zoltpos/local-db/schema/tables'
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
  // The office's own record; tests change it in place to play the other tills.
  const anna = { id: 'anna', full_name: 'Anna', phone: '1', email: 'a@b.c', active: 1, loyalty_points: 100 }
  const heard = new Set<unknown>()
  // True only the first time that an id comes by, as `add` returns the set itself, which is
  // truthy. Something sent again after a lost answer is thus counted once.
  const isNews = (id: unknown) => !heard.has(id) && heard.add(id)
  const cloud = testCloud(({ method, path, body }) => {
    const told = fieldsOf(body)
    if (path.endsWith('/receipts/upload')) {
      // Rounded down to whole points: a total of 18 at a rate of 1 earns 18. A refund earns
      // nothing, and neither does a sale when the rate is null.
      const earned = told.is_refund ? 0 : Math.floor(numberOf(told.total) * (counted ?? 0))
      // Points paid with are taken off by the same receipt, even at an office that doesn't count
      // earnings.
      if (isNews(told.local_receipt_id)) anna.loyalty_points += earned - numberOf(told.loyalty_redeem)
      return accepted({ ok: true, token: 't', url: 'https://cloud.test/t' })
    }
    if (path.endsWith('/loyalty/adjust') && isNews(told.op_id)) anna.loyalty_points += numberOf(told.delta)
    // Everything else that the till sends is taken over as it is, so stale contact details would
    // overwrite newer ones; only the balance depends on `takes`.
    if (path === '/api/pos/customers' && method === 'POST')
      Object.assign(anna, told, { loyalty_points: takes ? told.loyalty_points : anna.loyalty_points })
    const search = new URL(path, 'https://cloud.test').searchParams.get('search') ?? ''
    const isFound = [anna.full_name, anna.phone, anna.email].some((text) => text?.includes(search))
    // Sends a copy, so that later changes to `anna` don't reach the till without a pull. A request
    // without a search text finds her too, because every text includes an empty one.
    return accepted({ ok: true, customers: isFound ? [{ ...anna }] : [] })
  })
  const shop = openCounter({ cloud })
  const customers = customerChannels(shop.till)
  shop.run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  shop.till.settings.set('loyalty_points_per_euro', String(rate))
  // The office's balance comes first, the till's second.
  const points = () => [anna.loyalty_points, customers['db:customers:get']('anna')?.loyalty_points]
  const pull = () => customers['db:customers:refresh']()
  // Sends what waits, lets timers due within two seconds run, then pulls, so that both balances
  // are compared after the till has heard the latest.
  const settle = async () => {
    await flushOutbound(shop.till, true)
    await shop.till.clock.advance(2000)
    await pull()
    return points()
  }
  return { ...shop, anna, cloud, customers, points, pull, settle }
}

test.each<[string, Office, number]>([
  ['takes the balance that it is sent', { takes: true, rate: null }, 2],
  ['counts for itself', { takes: false, rate: 1 }, 1],
  ['counts at another rate, and takes the balance', { takes: true, rate: 1 }, 2],
])('a back office that %s has what the till says, whenever that asks', async (_, office, rate) => {
  const { anna, cloud, customers, points, pull, order, pay, receipts, settle } = open(office, rate)
  await pull()
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  expect(await customers['db:loyalty:redeem']({ order_id: 'o1', points: 40 })).toMatchObject({ ok: true })
  await pull()
  const reply = cloud.reply
  cloud.reply = () => unreachable
  written(await pay('o1', 18))
  await pull()
  // 100 less the 40 redeemed leaves 60, and the 18 paid earns 18 times the rate: 78 at rate 1, 96
  // at rate 2. The pull that failed must not alter this.
  expect(points()[1]).toBe(60 + 18 * rate)

  // Meanwhile others have sold to her, and written down her new number.
  cloud.reply = reply
  Object.assign(anna, { phone: '2', loyalty_points: 105 })
  // The office's 105 doesn't have the till's sale in it yet, so that comes on top: 105 - 40 + 18
  // gives 83 at rate 1, and 101 at rate 2.
  expect(await settle()).toEqual([65 + 18 * rate, 65 + 18 * rate])
  // Telling the balance must not bring back the old phone number that the till still had.
  expect(anna).toMatchObject({ phone: '2', email: 'a@b.c' })

  const items = [{ order_item_id: 'o1-1', qty: 1 }]
  expect(await receipts['db:receipts:refund']({ number: 1, items, method: 'cash' })).toMatchObject({
    ok: true,
  })
  // The refund undoes both sides of the sale: the 40 points come back and the earned ones go,
  // which leaves the 105 from the others.
  expect(await settle()).toEqual([105, 105])
})

/** The back office hears what it is told; its answer gets lost. */
const losingAnswers =
  (reply: TestCloud['reply']): TestCloud['reply'] =>
  (ask) => {
    ask.leaving?.()
    // The real reply runs for its effect on Anna's balance, but its result is thrown away, so the
    // till can't tell this from a dead line.
    void reply(ask)
    return unreachable
  }

test.each<[string, Office]>([
  ['takes the balance that it is sent', { takes: true, rate: null }],
  ['counts for itself', { takes: false, rate: 1 }],
  ['does both', { takes: true, rate: 1 }],
])('with a back office that %s, what it has heard without an answer counts once', async (_, office) => {
  const { cloud, customers, points, pull, order, pay, receipts, settle, row } = open(office, 1)
  await pull()
  const { reply } = cloud
  // `now` is checked twice: at the till right after the lost answer, and on both sides once
  // everything has been sent again. Counting a repeat would show in the second check.
  const unheard = async (act: () => unknown, now: number) => {
    cloud.reply = losingAnswers(reply)
    await act()
    cloud.reply = reply
    await pull()
    expect(points()[1]).toBe(now)
    expect(await settle()).toEqual([now, now])
  }
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  await customers['db:loyalty:redeem']({ order_id: 'o1', points: 40 })
  await unheard(() => pay('o1', 18), 78)
  await unheard(() => customers['db:customers:update']('anna', { loyalty_points: 88 }), 88)
  const { id } = row('SELECT id FROM receipts') as { id: string }
  // Nothing is sold after all, so nothing was paid with points either.
  await unheard(() => receipts['db:receipts:void'](id), 110)
})

test('what others sold to a customer a moment ago isn’t lost with the balance that the till tells', async () => {
  const { anna, pull, order, pay, settle } = open({ takes: true, rate: null }, 1)
  await pull()
  anna.loyalty_points += 50
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  written(await pay('o1', 20))
  // 100 + 50 sold elsewhere + 20 sold here. A till that sent its own sum of 120 to this office
  // would wipe out the 50.
  expect(await settle()).toEqual([170, 170])
})

test('nor is it when the till sold without its line, and got its next release before that was back', async () => {
  const { till, anna, cloud, pull, order, pay, settle, run } = open({ takes: true, rate: null }, 1)
  await pull()
  const { reply } = cloud
  cloud.reply = () => unreachable
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  written(await pay('o1', 20))
  // Dropping the table and creating it anew leaves it empty, as after an update that introduces
  // it. The 20 points still unsent have to be known from somewhere else.
  run('DROP TABLE points_unsent')
  till.db.write(ensureTables)
  cloud.reply = reply
  anna.loyalty_points += 50
  expect(await settle()).toEqual([170, 170])
})

test('points that were spent at another till a moment ago can’t be spent here once more', async () => {
  const { anna, pull, order, customers } = open({ takes: false, rate: 1 }, 1)
  await pull()
  anna.loyalty_points = 30
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  const redeem = (points: number) => customers['db:loyalty:redeem']({ order_id: 'o1', points })
  // The till last heard of 100 points, but the office has 30 by now. Refusing shows that a
  // redemption goes by the office's balance and not by the till's copy.
  expect(await redeem(100)).toEqual({ ok: false, reason: 'insufficient' })
  expect(await redeem(30)).toMatchObject({ ok: true, debited: 30 })
})

test('who was erased elsewhere since a purchase stays erased', async () => {
  const { till, anna, pull, order, pay } = open({ takes: true, rate: null }, 1)
  await pull()
  order('o1', [{ unit_price: 20 }], { customer_id: 'anna' })
  written(await pay('o1', 20))
  Object.assign(anna, { full_name: '-', phone: null, email: null, active: 0 })
  await till.clock.advance(2000)
  await flushOutbound(till, true)
  // This office takes over whatever it is sent, so an upload of the till's old copy along with the
  // earned points would bring her name and phone back.
  expect(anna).toMatchObject({ full_name: '-', phone: null, active: 0 })
})
