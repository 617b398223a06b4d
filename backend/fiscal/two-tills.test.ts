/*
 * Lets two Belgian tills change and fire the same order at random, with news between them
 * sometimes left out and modules that hang up now and then. Afterwards the tills exchange their
 * state, fire what is left and must hold lines of equal worth. The totals signed by the two
 * modules together must come to that worth, so nothing may be signed twice or missed.
 */
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { expect, test } from 'vitest'
import { CASHIER, openBelgianShop, randomNumbers } from './testing'

test.each([1, 2, 3])(
  'whatever two tills do at one table (%i), their modules know together what it ordered',
  async (seed) => {
    const below = randomNumbers(seed * 7919)
    const tills = [await openBelgianShop(), await openBelgianShop()]
    tills[0]!.order('o1', [{}], { table_id: 't4' })
    const linesOf = ({ till }: (typeof tills)[number]) =>
      till.db
        .prepare<{ id: string; qty: number; unit_price: number }>(
          "SELECT * FROM order_items WHERE order_id = 'o1'",
        )
        .all()
    const tell = async (from: number) => {
      // The round trip through JSON gives the other till what a network would: copies without
      // shared objects or undefined fields.
      const told = JSON.parse(JSON.stringify(peerOrderSnapshot(tills[from]!.till.db, 'o1')))
      await tills[1 - from]!.orders['db:orders:adopt-peer']({ order_id: 'o1', table_id: 't4', ...told })
    }
    const fire = ({ orders }: (typeof tills)[number]) => orders['db:orders:fire-all']('o1', CASHIER.id)
    await tell(0)
    for (let step = 0; step < 60; step++) {
      const at = below(2)
      const shop = tills[at]!
      const restore = below(5) === 0 ? shop.fdm.fault({ reply: 'hang up', times: 1 }) : () => {}
      const act = below(5)
      // The draw may point past the last line. Then a dish is added instead, whatever act was
      // drawn.
      const line = linesOf(shop)[below(4)]
      if (act === 0 || !line) {
        const dish = {
          product_id: 'pizza',
          product_name: 'Pizza',
          qty: 1 + below(3),
          unit_price: 10,
          vat_rate: 12,
        }
        await shop.orders['db:order-items:add']({ order_id: 'o1', ...dish })
      } else if (act === 1) await shop.orders['db:order-items:update'](line.id, { qty: 1 + below(4) })
      else if (act === 2) await shop.orders['db:order-items:remove'](line.id)
      else await fire(shop)
      restore()
      // Neither waits for the other before the next guest wants something.
      if (below(2) === 0) await tell(at)
      if (act > 2) await tell(at)
      await shop.till.clock.advance(1000)
    }
    // There, back and there again, so that each till has heard the other's changes before the last
    // firing.
    for (const from of [0, 1, 0]) await tell(from)
    for (const at of [0, 1]) {
      expect(await fire(tills[at]!)).toMatchObject({ ok: true })
      // Told at once, so that the second till knows what the first has fired before it fires
      // itself.
      await tell(at)
    }
    const worth = linesOf(tills[0]!).reduce((sum, line) => sum + line.qty * line.unit_price, 0)
    expect(linesOf(tills[1]!).reduce((sum, line) => sum + line.qty * line.unit_price, 0)).toBe(worth)
    const signed = tills.flatMap(({ fdm }) =>
      fdm.log.map(({ input }) => input.transaction?.transactionTotal ?? 0),
    )
    // Neither module needs to match the order by itself; only their sum counts. Events without a
    // transaction add 0.
    expect(signed.reduce((sum, total) => sum + total, 0)).toBe(worth)
  },
)
