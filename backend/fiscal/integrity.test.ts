/*
 * Follows a signed price list from its arrival to the receipt: which lists the till accepts, which
 * lines it objects to, who may let them pass, and how events are logged and sent. Most tests
 * publish a list, ring up lines and then either ask for the check or pay, which runs into the same
 * objections. Some objections stop a sale and others are just noted on the receipt. The clock
 * matters throughout, because grants run out, a replaced list stays good for a limited time and
 * requests for a missing list are spaced out.
 */
import { accepted, refused, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { syncMasterOnce } from '@zoltpos/cloud-sync/pull/master'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { flushIntegrityEvents } from '@zoltpos/cloud-sync/receipts/integrity-events'
import { authorizeOverride } from '@zoltpos/integrity/gate'
import { integrityLog } from '@zoltpos/integrity/log'
import type { SoldLine } from '@zoltpos/pos-core/refund-quantities'
import { listVariants } from '@zoltpos/pos-services/catalogue/variants'
import { expect, onTestFinished, test } from 'vitest'
import { startBackOffice } from '../../tools/back-office/back-office'
import { connect } from '../../tools/back-office/testing'
import { openCounter, written } from '../receipts/testing'
import { openPricedShop, priceOf } from './signed-prices'

const MINUTE = 60_000

test('a price that the signed list does not know is stopped until a supervisor lets it pass, once', async () => {
  const { publish, order, pay, till, row, kinds, fiscal } = openPricedShop()
  expect(await publish(priceOf(1000))).toBe('updated')
  order('o1', [{ unit_price: 11 }])
  const refused = await pay('o1', 11)
  expect(refused).toMatchObject({
    reason: 'integrity_blocked',
    can_override: true,
    issues: [{ code: 'price_mismatch', actual: 1100, expected: [1000], name: 'Pizza' }],
    catalog_state: 'valid',
  })
  expect(authorizeOverride(till, 'o1', null)).toEqual({ ok: false, reason: 'not_authorized' })
  // An empty string stands for a grant that was not given, so the payment below is refused rather
  // than the test breaking off here.
  const grant = (orderId: string) => {
    const answer = authorizeOverride(till, orderId, { id: 'ada', name: 'Ada' })
    return answer.ok ? answer.grant : ''
  }
  const foreign = grant('o2')
  const late = grant('o1')
  await till.clock.advance(6 * MINUTE)
  // Three grants that must not work: one asked for another bill, one that is six minutes old, and
  // one that nobody gave.
  for (const integrity_grant of [foreign, late, 'made-up']) {
    expect(await pay('o1', 11, { integrity_grant })).toMatchObject({ reason: 'integrity_blocked' })
  }
  written(await pay('o1', 11, { integrity_grant: grant('o1') }))
  expect(JSON.parse(String(row('SELECT doc FROM integrity_receipts')?.doc)).flags).toEqual(['hors_tarif'])
  // Repeated refusals are left out, as their number says nothing here. Grants were asked for three
  // times with a supervisor, but the log has a single `price_override`, for the one sale that went
  // through.
  expect(kinds().filter((kind) => kind !== 'sale_blocked')).toEqual([
    'key_pinned',
    'override_refused',
    'price_override',
    'chain_started',
    'sale_hors_tarif',
  ])
  expect(fiscal['integrity:status']()).toMatchObject({ catalog_state: 'valid', seq: 1, log: { ok: true } })
})

test('what was rung up within one second is objected to and signed in the order of the bill', async () => {
  const { publish, order, pay, till, row } = openPricedShop()
  await publish(priceOf(1000))
  // The ids run against the order of the bill, so sorting by id within the same second would put
  // 12 before 11 and show up in both checks.
  order('o1', [
    { id: 'b', unit_price: 11 },
    { id: 'a', unit_price: 12 },
  ])
  expect(await pay('o1', 23)).toMatchObject({ issues: [{ actual: 1100 }, { actual: 1200 }] })
  const allowed = authorizeOverride(till, 'o1', { id: 'ada', name: 'Ada' })
  written(await pay('o1', 23, { integrity_grant: allowed.ok ? allowed.grant : '' }))
  const { lines } = JSON.parse(String(row('SELECT doc FROM integrity_receipts')?.doc))
  expect(lines).toMatchObject([{ unit_cents: 1100 }, { unit_cents: 1200 }])
})

test('what is kept without VAT sells at every price that the register asks for it', async () => {
  const { publish, order, pay, run, till } = openPricedShop()
  run(
    'UPDATE products SET price = 7.5, price_list2 = 6.5, price_includes_vat = 0, vat_rate = 21, vat_rate_takeaway = 6',
  )
  run("INSERT INTO product_variants (id, product_id, name, price_modifier) VALUES ('xl', 'pizza', 'XL', 1)")
  await publish({ p: { pizza: [750, 650, 750, 0, 1] } })
  const [xl] = listVariants(till, 'pizza')
  // The list has amounts without VAT: 7.50 with 21% is 9.075, which the register asks as 9.07, and
  // 6.50 becomes 7.87. Taken away, the price stays that of 21% while the line carries the rate of
  // 6, so the check may not work it out from the rate on the line.
  const asked = [
    { unit_price: 9.07, vat_rate: 21 },
    { unit_price: 9.07, vat_rate: 6 },
    { unit_price: 7.87, vat_rate: 6 },
    { unit_price: xl!.price, vat_rate: 21, variant_id: 'xl' },
    { unit_price: xl!.price_list2!, vat_rate: 21, variant_id: 'xl' },
  ]
  // (7.50 + 1) with 21% is 10.285, asked as 10.29: the extra for the size is added before VAT.
  expect(xl!.price).toBe(10.29)
  for (const [at, line] of asked.entries()) written(await pay(order(`o${at}`, [line]), line.unit_price))
  // One cent more than the register asks is already too much, so the check has to round the way
  // the register does.
  expect(await pay(order('wrong', [{ unit_price: 9.08, vat_rate: 21 }]), 9.08)).toMatchObject({
    issues: [{ code: 'price_mismatch' }],
  })
})

test('the prices of a replaced list stay good for an hour: the till hears of new ones later', async () => {
  const { publish, order, pay, till } = openPricedShop()
  const lunch = { product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12 }
  await publish({ ...priceOf(1000), c: { lunch: 1200 } })
  // Replaces the first list at once, so 10 + 12 = 22 is now a bill at old prices.
  await publish({ ...priceOf(1100), c: { lunch: 1300 } })
  written(await pay(order('o1', [{}, lunch]), 22))
  await till.clock.advance(61 * MINUTE)
  // This bill is rung up after the hour is over. One from before would still be paid.
  expect(await pay(order('o2'), 10)).toMatchObject({ reason: 'integrity_blocked' })
})

test.each([
  ['a pull', syncOnce],
  ['the whole catalogue', syncMasterOnce],
])(
  'an owner whose prices come twice within a minute, by %s, stops no guest who ordered in between',
  async (_, hear) => {
    const office = await startBackOffice()
    onTestFinished(() => office.close())
    const { till, order, pay } = openCounter()
    connect(till, { primaryBase: office.url, backupBase: '', token: office.token })
    const line = { product_id: 'pizza-margherita', unit_price: 8 }
    // The guest orders between the two prices: the till hears 8, the line is rung up, then it
    // hears 9. The bill at 8 has to be paid with no time passing on the clock in between.
    for (const price of [8, 9]) {
      office.change(({ products }) => {
        products.find(({ id }) => id === line.product_id)!.price = price
      })
      await hear(till)
      if (price === 8) order('o1', [line])
    }
    written(await pay('o1', 8))
  },
)

test('of lists that follow at once, the last one that was replaced counts', async () => {
  const { publish, order, fiscal } = openPricedShop()
  await publish(priceOf(900))
  for (const cents of [1000, 1100, 1200]) {
    await publish(priceOf(cents))
    // One euro below the new list is the price of the list just replaced: 9 after the step to 10,
    // then 10 and 11.
    const id = order(`before ${cents}`, [{ unit_price: cents / 100 - 1 }])
    expect(fiscal['integrity:check'](id).issues).toEqual([])
  }
})

test('after one signed list, no other is accepted than one signed with the same key', async () => {
  const { publish, kinds, row, run, fiscal } = openPricedShop()
  await publish(priceOf(1000))
  // The first list has bound the till to its key, so from here on a list without signature, one
  // under another key id and one whose text does not fit its signature are all turned down.
  expect(await publish(priceOf(1), { signed: false })).toBe('rejected')
  expect(await publish(priceOf(1), { key_id: '0123456789abcdef' })).toBe('rejected')
  expect(await publish(priceOf(1), { payload: '{}' })).toBe('rejected')
  expect(kinds().slice(1)).toEqual([
    'catalog_unsigned_refused',
    'catalog_key_unknown',
    'catalog_signature_invalid',
  ])
  // The refused lists have left the stored one untouched.
  expect(row("SELECT payload FROM integrity_catalog WHERE slot = 'current'")?.payload).toContain('1000')
  // Changes the stored text behind the signature's back. The state turns invalid, so the signature
  // is checked again on what is stored and not just on arrival.
  run("UPDATE integrity_catalog SET payload = replace(payload, '1000', '1')")
  expect(fiscal['integrity:status']().catalog_state).toBe('invalid_signature')
})

interface Case extends Partial<SoldLine> {
  product_id?: string | null
  combo_id?: string
  gift_card_code?: string
  origin_device?: string
}

// These are all the codes found, including those that would not stop a sale. A line from a phone
// gets a code of its own for the wrong price, a menu taken back is compared without its sign, so
// -12 fits 1200, and neither gift cards nor a quantity of next to nothing have their price judged.
test.each<[string, Case, string[]]>([
  ['a known price', {}, []],
  ['a line taken on a waiter phone', { unit_price: 11, origin_device: 'phone' }, ['external_price_differs']],
  ['a product that the list does not know', { product_id: 'beer' }, ['unknown_product']],
  ['a menu at its price, taken back', { product_id: null, combo_id: 'lunch', unit_price: -12 }, []],
  ['a menu at another price', { product_id: null, combo_id: 'lunch', unit_price: 13 }, ['price_mismatch']],
  ['a gift card of any amount', { unit_price: 50, gift_card_code: '291234' }, []],
  ['a quantity that is none', { qty: 0.0004, unit_price: 99 }, []],
  ['a free line', { product_id: null, unit_price: 3 }, ['manual_line']],
])('%s', async (_, line, codes) => {
  const { publish, order, fiscal } = openPricedShop()
  await publish({ ...priceOf(1000), c: { lunch: 1200 } })
  order('o1', [line as object])
  expect(fiscal['integrity:check']('o1').issues.map((issue) => issue.code)).toEqual(codes)
})

test('a bill that charges more than its lines, or was paid otherwise, is noted but sold', async () => {
  const { publish, order, pay, row } = openPricedShop()
  await publish(priceOf(1000))
  // The lines come to 10 and 10.02 is charged, of which 10 is paid. VAT of 2 on 8 is 25% instead
  // of 12, base and VAT add up to 10 instead of 10.02, and there is a promotion total without a
  // promotion. Each of these gives one of the codes below.
  const sale = { vat_breakdown: { 12: { base: 8, vat: 2 } }, promo_total: 1 }
  written(await pay(order('o1'), 10.02, { payments: [{ media: 'cash', amount: 10 }], ...sale }))
  const { issues } = JSON.parse(String(row('SELECT meta FROM integrity_receipts')?.meta))
  expect(issues.map((issue: { code: string }) => issue.code)).toEqual([
    'payments_mismatch',
    'vat_rate_mismatch',
    'vat_total_mismatch',
    'charged_above_lines',
    'promo_without_promotion',
  ])
})

test('without any price list the till sells, and asks for one at most once a minute', async () => {
  const { cloud, order, pay, till, row } = openPricedShop()
  cloud.reply = () => unreachable
  for (const id of ['o1', 'o2', 'o3']) {
    written(await pay(order(id), 10))
    await till.clock.advance(10_000)
  }
  // Three sales within half a minute lead to one request, so a till without a connection does not
  // ask again at every payment.
  expect(cloud.asked.filter(({ path }) => path.startsWith('/api/pos/integrity/catalog'))).toHaveLength(1)
  expect(row('SELECT doc FROM integrity_receipts WHERE seq = 3')?.doc).toContain(
    '"flags":["catalog_missing"]',
  )
})

test('a changed row of the log is found, and only what matters is sent, each row once', async () => {
  const { till, cloud, run, fiscal } = openPricedShop()
  for (let at = 0; at < 150; at++) integrityLog(till, 'catalog_unsigned_refused')
  integrityLog(till, 'pin_rehashed', { staff_id: 'ada' })
  // The first call works through a part of the 151 rows, finds nothing worth sending and returns
  // 0; the second gets to the last row and sends it. A result of 0 therefore does not mean that
  // the end of the log was reached.
  expect([
    await flushIntegrityEvents(till),
    await flushIntegrityEvents(till),
    await flushIntegrityEvents(till),
  ]).toEqual([0, 1, 0])
  expect(cloud.asked).toHaveLength(1)
  expect(cloud.asked[0]!.body).toMatchObject({
    events: [{ kind: 'pin_rehashed', staff_id: 'ada', details: {} }],
  })

  expect(fiscal['integrity:status']().log).toEqual({ ok: true, rows: 151 })
  run(`UPDATE integrity_log SET details = '{"a":1}' WHERE id = 70`)
  // Changing row 70 breaks the log there, and the count stops at that row although 151 are stored.
  expect(fiscal['integrity:status']().log).toEqual({ ok: false, rows: 70, broken_at: 70 })
})

test('an event that the back office always refuses holds up none behind it, and is tried again', async () => {
  const { till, cloud } = openPricedShop()
  const taken: string[] = []
  // Refuses the whole request as soon as one bad event is in it, so good events get through only
  // if they are also sent apart from the bad one.
  cloud.reply = ({ body }) => {
    const { events } = body as { events: { staff_id: string }[] }
    if (events.some(({ staff_id }) => staff_id === 'bad')) return refused(422)
    taken.push(...events.map(({ staff_id }) => staff_id))
    return accepted({})
  }
  for (const staff_id of ['bad', 'ada', 'bob']) integrityLog(till, 'pin_rehashed', { staff_id })
  // Ada and Bob arrive although the bad event comes before them. The next call returns 0: the bad
  // one is refused again, and the other two are not sent twice.
  expect([await flushIntegrityEvents(till), await flushIntegrityEvents(till)]).toEqual([2, 0])
  integrityLog(till, 'pin_rehashed', { staff_id: 'cem' })
  expect([await flushIntegrityEvents(till), taken]).toEqual([1, ['ada', 'bob', 'cem']])

  for (let at = 0; at < 120; at++) integrityLog(till, 'pin_rehashed', { staff_id: 'bad' })
  integrityLog(till, 'pin_rehashed', { staff_id: 'dan' })
  // 120 refused events now stand before Dan's. Getting past them may take several calls, and the
  // limit of eight keeps the test from running on forever if it never happens.
  for (let at = 0; at < 8 && !taken.includes('dan'); at++) await flushIntegrityEvents(till)
  expect(taken).toEqual(['ada', 'bob', 'cem', 'dan'])
  cloud.reply = () => accepted({})
  let sent = 0
  for (let at = 0; at < 5; at++) sent += await flushIntegrityEvents(till)
  // The 120 bad events and the very first one make 121: refused events are kept and sent once the
  // back office takes them, and those already accepted do not count again.
  expect(sent).toBe(121)
})
