/*
 * Sells a day's goods in each trade and checks that three sums agree to the cent: what the test
 * took, the revenue of the Z closure and what the module signed. Each article is sold by itself,
 * then all together with a discount, and those full baskets are refunded at once.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { leftOfOrder } from '@zoltpos/pos-services/orders/money/due'
import { expect, test } from 'vitest'
import { rungUp, stockTrades, TRADES } from '../../tools/back-office/trades'
import { closureChannels } from '../closures/channels'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const by = { staff_id: CASHIER.id, clock_staff_id: CASHIER.id }

test.each(Object.entries(TRADES))('a day in another trade: %s', async (_, articles) => {
  const { till, run, orders, pay, receipts, rows, fdm } = await openBelgianShop()
  stockTrades(run)
  const close = closureChannels(till)['closure:do']
  const lines = articles.map((article) => rungUp(article, 10, 150))
  const first = lines[0]!
  // Each by itself, then all of them for less, at the table and to take away.
  const baskets = [
    ...lines.map((line) => (line.unit_price > 0 ? [line] : [first, line])),
    lines,
    lines,
    lines,
  ]
  const sold: number[] = []
  for (const [at, basket] of baskets.entries()) {
    // Compared by identity: in a trade with one article, the single basket has the same content
    // but is another array.
    const isWhole = basket === lines
    // Odd positions are taken away. The three full baskets stand in a row, so both ways of serving
    // occur among them.
    const { id } = orders['db:orders:create'](at % 2 ? { type: 'takeaway' } : { table_id: 't4' })
    for (const line of basket) {
      const added = await orders['db:order-items:add']({ order_id: id, ...line })
      expect(added).toMatchObject({ id: expect.any(String) })
    }
    if (isWhole) await orders['db:orders:update'](id, { discount_type: 'percent', discount_value: 15 })
    expect(await orders['db:orders:fire-all'](id, CASHIER.id)).toMatchObject({ ok: true })
    const { due } = leftOfOrder(till.db, id, till.clock.now())
    const receipt = written(await pay(id, due, by))
    sold.push(due)
    // Where nothing was due there is nothing to refund.
    if (!isWhole || due === 0) continue
    const { paper_number: number } = receipt
    const found = receipts['db:receipts:refund-lookup']({ number })
    const items = found.ok ? found.items.map(({ id, qty }) => ({ order_item_id: id, qty })) : []
    const back = await receipts['db:receipts:refund']({ number, method: 'cash', staffId: CASHIER.id, items })
    // Handing back every line must undo the discounted sum exactly, without a cent lost in
    // rounding per line.
    expect(back).toMatchObject({ ok: true, total: -due })
    sold.push(-due)
  }
  expect(await close({ type: 'z' })).toMatchObject({ ok: true })
  // Rounded because adding cents as floats drifts: 0.1 + 0.2 isn't 0.3.
  const total = r2(sold.reduce((sum, euros) => sum + euros, 0))
  const [{ totals_json } = {}] = rows("SELECT totals_json FROM z_closures WHERE status = 'done'") as {
    totals_json: string
  }[]
  // Refunds are signed as SALE too, with a negative total, so this sum is net like the other two.
  const signed = fdm.log.filter(({ operation }) => operation === 'SALE')
  const signedTotal = r2(signed.reduce((sum, { input }) => sum + input.transaction!.transactionTotal, 0))
  expect([JSON.parse(totals_json!).revenue, signedTotal]).toEqual([total, total])
})
