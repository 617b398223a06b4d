import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { getOutboundPending } from '@zoltpos/cloud-sync/send/pending'
import { expect, test } from 'vitest'
import type { Fault } from '../../tools/back-office/back-office'
import { startConnected } from '../../tools/back-office/testing'
import { catalogueChannels } from '../catalogue/channels'
import { customerChannels } from '../customers/channels'
import { orderChannels } from '../orders/channels'
import { receiptChannels } from '../receipts/channels'
import { timeclockChannels } from '../timeclock/channels'

const TROUBLES: Fault[] = [
  { line: 'drop' },
  { line: 'cut' },
  { line: 'falsify' },
  { status: 503 },
  { status: 421, json: { ok: false, reason: 'not_home' } },
  { status: 429 },
  { status: 401, json: { ok: false, reason: 'bad_token' } },
]

/** The same numbers in every run. */
function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

test.each([1, 2, 3, 4])(
  'whatever the line does (%i), all of a day reaches the back office, and each thing once',
  async (seed) => {
    const { office, till } = await startConnected()
    await syncOnce(till)
    const call = {
      ...orderChannels(till),
      ...receiptChannels(till),
      ...customerChannels(till),
      ...catalogueChannels(till),
      ...timeclockChannels(till),
    }
    const card = office.shop.giftCards.find(({ balance }) => balance >= 10)!
    const balance = card.balance
    const hold = await call['gift_cards:cloud-hold']({ code: card.code, amount: 5.5 })
    if (!hold.ok) throw new Error(hold.reason)

    const roll = dice(seed)
    for (let n = 0; n < 80; n++) if (roll(3)) office.fault({ ...TROUBLES[roll(TROUBLES.length)], times: 1 })

    const price = 5.5
    const sell = async (qty: number, payment: object = { media: 'cash' }) => {
      const { id: order_id } = call['db:orders:create']({ type: 'counter' })
      await call['db:orders:update'](order_id, { customer_id: 'customer-1' })
      const line = { product_id: 'tiramisu', product_name: 'Tiramisù', qty, unit_price: price, vat_rate: 10 }
      await call['db:order-items:add']({ order_id, ...line })
      const amount = qty * price
      const payments = [{ amount, ...payment }] as { media: 'cash'; amount: number }[]
      const sale = await call['db:receipts:create']({ order_id, total: amount, payments })
      return (sale as { id: string }).id
    }
    const first = await sell(1)
    await sell(1, { media: 'gift_card', hold_id: hold.hold_id, code: card.code })
    await sell(2)
    call['db:receipts:void'](first, 'wrong table')
    const line = till.db.prepare('SELECT id FROM order_items WHERE qty = 2').get()!
    const items = [{ order_item_id: String(line.id), qty: 1 }]
    expect(await call['db:receipts:refund']({ number: 3, method: 'cash', items })).toHaveProperty('id')
    call['db:cash:add']({ type: 'in', amount: 20 } as never)
    for (const phone of ['1', '2', '3']) call['db:customers:update']('customer-2', { phone })
    for (const cost of [1, 2, 3]) call['db:products:update']('cannolo', { cost })
    await call['receipt:email']({ receiptId: first, to: 'ana@shop.example' })

    for (let pass = 0; pass < 100 && getOutboundPending(till.db).total > 0; pass++) {
      await till.clock.advance(60_000)
      await flushOutbound(till, true)
    }
    expect(getOutboundPending(till.db)).toMatchObject({ total: 0 })

    const { shop } = office
    const own = (sql: string) => till.db.prepare(sql).get()
    expect(Object.values(shop.receipts).map(({ total, voided }) => [total, voided])).toEqual(
      expect.arrayContaining([
        [5.5, true],
        [5.5, false],
        [11, false],
        [-5.5, false],
      ]),
    )
    expect({
      receipts: Object.keys(shop.receipts).length,
      stock: shop.stock.find(({ product_id }) => product_id === 'tiramisu')?.qty,
      card: card.balance,
      points: shop.customers.find(({ id }) => id === 'customer-1')?.loyalty_points,
      phone: shop.customers.find(({ id }) => id === 'customer-2')?.phone,
      cost: shop.products.find(({ id }) => id === 'cannolo')?.cost,
      emails: Object.keys(shop.received).filter((key) => key.startsWith('email:')).length,
      movements: Object.keys(shop.received).filter((key) => key.startsWith('cash movement:')).length,
    }).toEqual({
      receipts: 4,
      stock: own("SELECT qty FROM inventory WHERE product_id = 'tiramisu'")?.qty,
      card: balance - 5.5,
      points: own("SELECT loyalty_points FROM customers WHERE id = 'customer-1'")?.loyalty_points,
      phone: '3',
      cost: 3,
      emails: 1,
      movements: 1,
    })
  },
)
