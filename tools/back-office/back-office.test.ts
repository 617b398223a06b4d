/*
 * Tests the demo back office from outside: five tests connect a till to it, and one posts receipts
 * over HTTP by itself. What a till has written is sent by `flushOutbound`, and what the shop has
 * changed is fetched by `syncOnce`, so a test has to move the data before it compares. The results
 * are then read straight from `office.shop`, from the till's database or from the answers to
 * requests.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { loadVerifiedCatalog, refreshIntegrityCatalog } from '@zoltpos/integrity/catalogue'
import { expect, test } from 'vitest'
import { orderChannels } from '../../backend/orders/channels'
import { receiptChannels } from '../../backend/receipts/channels'
import { startBackOffice } from './back-office'
import { connectTill, startConnected } from './testing'
import { troubleMaker } from './troubles'

test('after a sale, a refund and a void the back office counts as the till does', async () => {
  const { office, till } = await startConnected()
  // Has to come before `syncOnce`, which brings the price to the till. At 10 a piece, the three
  // sold below make 30.
  office.change(({ products }) => {
    products.find(({ id }) => id === 'tiramisu')!.price = 10
  })
  await syncOnce(till)
  const [orders, receipts] = [orderChannels(till), receiptChannels(till)]
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  await orders['db:orders:update'](order_id, { customer_id: 'customer-1' })
  const line = { product_id: 'tiramisu', product_name: 'Tiramisù', qty: 3, unit_price: 10, vat_rate: 10 }
  const { id: order_item_id } = (await orders['db:order-items:add']({ order_id, ...line })) as { id: string }

  // Sends what is waiting, then checks that the till's own row and the shop agree, and returns
  // points and stock. Each call below therefore tests the agreement as well as the numbers.
  const counts = async () => {
    await flushOutbound(till, true)
    const own = till.db.prepare(
      `SELECT loyalty_points AS points, (SELECT qty FROM inventory WHERE product_id = 'tiramisu') AS stock
       FROM customers WHERE id = 'customer-1'`,
    )
    const { loyalty_points } = office.shop.customers.find(({ id }) => id === 'customer-1')!
    const { qty } = office.shop.stock.find(({ product_id }) => product_id === 'tiramisu')!
    expect({ points: loyalty_points, stock: qty }).toEqual(own.get())
    return [loyalty_points, qty]
  }
  // Three pieces are on the order already, but an unpaid order moves neither points nor stock.
  expect(await counts()).toEqual([120, 14])
  const sale = await receipts['db:receipts:create']({
    order_id,
    total: 30,
    payments: [{ media: 'cash', amount: 30 }],
  })
  // Paying 30 earns 30 points, 120 + 30 = 150, and takes three pieces, 14 - 3 = 11.
  expect(await counts()).toEqual([150, 11])
  const refund = await receipts['db:receipts:refund']({
    number: 1,
    method: 'cash',
    items: [{ order_item_id, qty: 1 }],
  })
  // One piece of three comes back: 150 - 10 = 140 points and 11 + 1 = 12 in stock.
  expect(await counts()).toEqual([140, 12])
  // Voiding the refund undoes just the refund, so the counts return to those after the sale.
  receipts['db:receipts:void']((refund as { id: string }).id)
  expect(await counts()).toEqual([150, 11])
  // With the refund gone, voiding the sale gives back all three pieces and takes all 30 points,
  // which leads to the numbers at the start.
  receipts['db:receipts:void']((sale as { id: string }).id)
  expect(await counts()).toEqual([120, 14])
})

test('a shop is there again after a restart, and a void that came before its receipt holds', async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'back-office-')), 'shop.db')
  let office = await startBackOffice({ file })
  const post = async (path: string, body: object) => {
    const answer = await fetch(`${office.url}/api/pos/receipts/${path}`, {
      method: 'POST',
      headers: { 'X-POS-Token': office.token },
      body: JSON.stringify(body),
    })
    return answer.json()
  }
  const sold = { local_receipt_id: 'r1', voided: false, items: [{ product_id: 'cannolo', qty: 2 }] }
  // The office doesn't know this receipt yet, hence `found: false`. It has to remember the void
  // all the same, because the upload that follows says `voided: false`.
  expect(await post('void', { local_receipt_id: 'r1' })).toEqual({ ok: true, found: false })
  const { url } = await post('upload', sold)
  // The same receipt a second time, now with its PDF, which is fetched after the restart.
  await post('upload', { ...sold, pdf_base64: 'JVBERi0=' })
  office.change(({ settings }) => {
    settings.greeting = 'Ciao'
  })
  await office.close()

  // A new office on the same file: whatever the checks below find was read back from it.
  office = await startBackOffice({ file })
  expect(office.shop.settings).toMatchObject({ greeting: 'Ciao' })
  expect(office.shop.stock.find(({ product_id }) => product_id === 'cannolo')?.qty).toBe(3)
  // The second office takes any free port, so the published address keeps its path and gets the
  // new host and port.
  const published = await fetch(url.replace(/^http:\/\/[^/]+/, office.url))
  expect([office.shop.receipts.r1?.voided, await published.text()]).toEqual([true, '%PDF-'])
  await office.close()
})

test('the price list has each article at what the till asks for it, here, taken away and delivered', async () => {
  const { till } = await startConnected()
  await syncOnce(till)
  await refreshIntegrityCatalog(till)
  const { state, catalog } = loadVerifiedCatalog(till)
  const sold = till.db
    .prepare<{ id: string; price: number; price_list2: number; price_list3: number }>(
      'SELECT * FROM products',
    )
    .all()
  expect([state, sold.length]).toEqual(['unsigned', 60])
  // The list holds whole cents. Rounding is needed because 4.35 * 100 gives 434.99999999999994 in
  // floating point, not 435.
  const cents = (price: number) => Math.round(price * 100)
  for (const { id, price, price_list2, price_list3 } of sold) {
    // The id stands on both sides so that a failure names the article.
    expect([id, catalog?.p?.[id]?.slice(0, 3)]).toEqual([id, [price, price_list2, price_list3].map(cents)])
  }
})

test('somebody at the terminal can break the line to the back office and mend it', async () => {
  const { office, till } = await startConnected()
  const type = troubleMaker(office)
  const ask = async () => (await till.cloud.request({ path: '/api/pos/employees' })).status
  // Array elements are evaluated from left to right, so each typed word takes effect before the
  // request beside it. An answer that breaks off reaches the caller as status 0, while `down`
  // gives a real 503.
  expect([type('half'), await ask()]).toEqual([expect.stringContaining('breaks off'), 0])
  expect([type('down'), await ask()]).toEqual([expect.stringContaining('is down'), 503])
  expect([type('ok'), await ask(), type('ABCD')]).toEqual([expect.any(String), 200, null])
})

test('a delivery belongs to the till that took it', async () => {
  const { office, till } = await startConnected()
  // The suffix makes this a second till of the same shop, so both tills see one list of orders.
  const other = connectTill(office, { token: `${office.token}-2` })
  office.shop.orders.delivery = [{ id: 'd1', status: 'placed', asap: true }]
  const tell = (from: typeof till, action: string) =>
    from.cloud.request({ method: 'POST', path: '/api/pos/delivery/d1/resolve', body: { action } })
  const seenBy = async ({ cloud }: typeof till) => {
    const answer = await cloud.request({ path: '/api/pos/delivery/orders' })
    return answer.ok && (answer.json.orders as object[])[0]
  }
  expect(await tell(till, 'accept')).toMatchObject({ ok: true })
  // The first till has accepted the order by now, so the second can't claim it.
  expect(await tell(other, 'claim')).toMatchObject({ ok: false, reason: 'order_changed' })
  expect([await seenBy(till), await seenBy(other)]).toMatchObject([
    { handled_here: true, handled_elsewhere: false },
    { handled_here: false, handled_elsewhere: true },
  ])
})

test('a gift card on a split bill is worth what is paid of it, also when a part is voided', async () => {
  const { office, till } = await startConnected()
  const [orders, receipts] = [orderChannels(till), receiptChannels(till)]
  const { id: order_id } = orders['db:orders:create']({ type: 'counter' })
  const line = { product_name: 'Gift card', qty: 1, unit_price: 40, vat_rate: 0 }
  const { id } = (await orders['db:order-items:add']({
    order_id,
    ...line,
    gift_card_code: '29316766139177',
  })) as { id: string }
  // Flushes first, since the shop learns of a payment or a void only when the till has sent it.
  const worth = async () => {
    await flushOutbound(till, true)
    return office.shop.giftCards.find(({ code }) => code === '29316766139177')?.balance
  }
  const share = async (slice: number) => {
    // The order's line costs 40; each share carries it at 20, and `slice` says which of the two
    // halves is being paid.
    const part = { order_item_id: id, ...line, unit_price: 20 }
    const payments = [{ media: 'cash' as const, amount: 20 }]
    const sale = { order_id, total: 20, payments, split_lines: [part], split_paid_slices: slice }
    return (await receipts['db:receipts:create'](sale)) as { id: string }
  }
  const first = await share(1)
  expect(await worth()).toBe(20)
  await share(2)
  expect(await worth()).toBe(40)
  await receipts['db:receipts:void'](first.id, 'not paid')
  // The first share's 20 is taken off again, and the 20 of the second remains.
  expect(await worth()).toBe(20)
})
