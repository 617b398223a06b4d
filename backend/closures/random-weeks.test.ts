/*
 * Runs a till through three weeks of random sales, corrections, voids, cash movements and Zs, with
 * power cuts in between, and then compares the sum of all Zs with the receipts and the drawer.
 * Every act goes through ask, which may arm a cut, and after one restarts the till on the same
 * store and clock and repeats the act. The test itself keeps only one running figure, for
 * corrections that came after a receipt's Z. A last Z must close the run, so that nothing is left
 * uncounted.
 */
import { dueAutoDay } from '@zoltpos/closure/auto-day'
import { recoverInterruptedZ } from '@zoltpos/closure/run'
import type { ClosureTotals } from '@zoltpos/closure/totals'
import type { Store } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { randomNumbers } from '../fiscal/testing'
import { orderChannels } from '../orders/channels'
import { receiptChannels } from '../receipts/channels'
import { openCounter } from '../receipts/testing'
import { closureChannels } from './channels'
import { autoZ } from './close'

const HOUR = 3_600_000

/** A till that may lose its power before any write. */
function openMortalTill(roll: (sides: number) => number) {
  const { till: first, order, rows } = openCounter()
  const { db: store, clock } = first
  let writesLeft = Number.POSITIVE_INFINITY
  const write: Store['write'] = (work, options) => {
    // With 3 left, three writes pass and the fourth throws. Later ones throw as well, until the
    // till is started again.
    if (writesLeft-- <= 0) throw new Error('power cut')
    return store.write(work, options)
  }
  const start = () => {
    // Must come before the recovery below, which may need to write.
    writesLeft = Number.POSITIVE_INFINITY
    const till = testTill({ ...store, write }, { clock })
    recoverInterruptedZ(till)
    return { till, ...orderChannels(till), ...receiptChannels(till), ...closureChannels(till) }
  }
  type Running = ReturnType<typeof start>
  let running = start()
  return {
    ...{ clock, order, rows },
    /** Whoever finds the till dead asks again. */
    async ask(act: (till: Running) => unknown) {
      // Arms a cut for some of the acts only; with 0 the very first write fails.
      if (roll(5) === 0) writesLeft = roll(8)
      try {
        await act(running)
      } catch (error) {
        // Any other error is a real failure and must reach the test.
        if (!String(error).includes('power cut')) throw error
        running = start()
        await act(running)
      }
      // An act with few writes may not reach its cut, which must not strike in a later one.
      writesLeft = Number.POSITIVE_INFINITY
    },
  }
}

interface Sold {
  id: string
  order_id: string
  total: number
  closed_z_id: string | null
}

test.each([1, 2, 3, 4])(
  'whatever becomes of receipts in three weeks (%i), all Zs together say what is valid and what is in the drawer',
  async (seed) => {
    const roll = randomNumbers(seed * 7919)
    const { clock, order, rows, ask } = openMortalTill(roll)
    // The caller's text begins inside TOTAL( and closes the bracket itself. TOTAL gives 0 when no
    // row matches, where SUM would give NULL.
    const sum = (sql: string) => r2((rows(`SELECT TOTAL(${sql}`)[0] as { n: number }).n)
    const valid = () => ({
      revenue: sum('total) AS n FROM receipts WHERE voided = 0'),
      cash: sum('amount_cash - amount_change) AS n FROM receipts WHERE voided = 0'),
      card: sum('amount_card) AS n FROM receipts WHERE voided = 0'),
    })
    const payments = (amount: number) => [
      { media: (['cash', 'card', 'check'] as const)[roll(3)]!, amount, qty: 1, label: 'x' },
    ]
    const pay = (order_id: string, total: number) => {
      // Built before ask, so a second attempt after a cut sends the same payment and does not roll
      // a new one.
      const sale = { order_id, total, payments: payments(total) }
      return ask((till) => till['db:receipts:create'](sale))
    }
    let guests = 0
    const sell = () => {
      // Prices go in steps of 0.25, which binary floating point holds exactly.
      const unit_price = 5 + roll(40) / 4
      return pay(order(`o${++guests}`, [{ unit_price }]), unit_price)
    }
    const recent = () => {
      // Picks among the last eight valid receipts, some of which may already be in a Z.
      const sold = rows('SELECT * FROM receipts WHERE voided = 0 ORDER BY rowid DESC LIMIT 8') as unknown[]
      return sold[roll(sold.length)] as Sold
    }
    /** Was missing, or too much, when the drawer was counted with its day's Z. */
    let countedWrong = 0
    const acts = [
      async () => {
        const { id, closed_z_id, total } = recent()
        const before = valid().cash
        const correction = { receiptId: id, payments: payments(total) }
        await ask((till) => till['db:receipts:correct-payment'](correction))
        // If 12.00 in cash becomes card after its Z, valid cash falls by 12 but the drawer does
        // not change, so 12 is added here. Before its Z there is no such gap.
        if (closed_z_id) countedWrong = r2(countedWrong + before - valid().cash)
      },
      async () => {
        const { order_id, total } = recent()
        await ask((till) => till['db:orders:reopen'](order_id, 'ada'))
        // Pays the same total again, but perhaps with another medium.
        await pay(order_id, total)
      },
      () => {
        const { id } = recent()
        return ask((till) => till['db:receipts:void'](id))
      },
      () => {
        const amount = 1 + roll(50)
        return ask((till) => till['db:cash:add']({ type: 'in', amount }))
      },
      () => ask((till) => till['closure:do']({ type: 'z' })),
    ]
    const config = { enabled: true, time: '23:59' }
    // The end is fixed once, 21 days from the start, while the clock moves on in each round.
    for (const end = clock.now() + 21 * 24 * HOUR; clock.now() < end; ) {
      await clock.advance(Math.round(HOUR * (0.5 + roll(8))))
      // Some nights the till is off, and yesterday's Z comes during the day.
      if (roll(3))
        await ask(({ till }) => {
          const day = dueAutoDay(till.db, clock.now(), config, 0)
          return day && autoZ(till, day)
        })
      // Comes before the act, so that there is a valid receipt to pick.
      await sell()
      await acts[roll(acts.length)]!()
    }
    // Takes in whatever happened since the last Z; without it the sums below could fall short.
    await ask((till) => till['closure:do']({ type: 'z' }))

    const zs = rows("SELECT totals_json FROM z_closures WHERE status = 'done'").map(
      ({ totals_json }) => JSON.parse(String(totals_json)) as ClosureTotals,
    )
    const all = (field: 'revenue' | 'cash' | 'card' | 'expected_drawer') =>
      zs.reduce((total, z) => r2(total + z[field]), 0)
    expect({ revenue: all('revenue'), cash: all('cash'), card: all('card') }).toEqual(valid())
    const moved = sum('amount) AS n FROM cash_movements')
    // With 20 moved in, 100 of valid cash and 12 corrected from cash to card after their Z, the Zs
    // must expect 132 in total.
    expect(all('expected_drawer')).toBe(r2(moved + valid().cash + countedWrong))
  },
)
