/*
 * Plays random but repeatable evenings on two orders and checks that goods stay in sight and that
 * the money adds up. Seeded dice pick the acts, sometimes two at once, while `given` and `cash`
 * keep the test's own record of what came in. At the end this record is compared with the database
 * and with what still waits on the orders. Faults are collected as texts that begin with the seed,
 * so a failing evening can be played again.
 */
import { billOf } from '@zoltpos/bill/totals'
import { takePayments } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { expect, test } from 'vitest'
import { openCounter } from '../receipts/testing'
import { outOfSight } from './testing'

/** Whole numbers below `most`, always the same ones for a seed. */
function dice(seed: number) {
  // A state of 0 would stay 0, so a seed must not be 0; the test uses 1 to 150. The product stays
  // below 2^53, which keeps the arithmetic exact. With seed 1 the first state is 48271, and
  // `roll(3)` then gives 1.
  let state = seed
  return (most: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % most
  }
}

/** Two bills that several windows work on at once. Answers what went wrong with their money. */
async function evening(seed: number): Promise<string[]> {
  const roll = dice(seed)
  const { orders, receipts, till, rows, run } = openCounter()
  run(
    `INSERT INTO promotions (id, name, type, value, applies_to) VALUES ('half', 'Happy hour', 'percent', 50, 'all')`,
  )
  const sum = (sql: string) => (rows(sql) as { sum: number | null }[])[0]?.sum ?? 0
  const ids = [{ type: 'counter' as const }, { table_id: 't4' }].map(
    (order) => orders['db:orders:create'](order).id,
  )
  let given = 0
  /** Receipt → cash that was new with it, and leaves with it when it is voided. */
  const cash = new Map<string, number>()

  async function pay(id: string, parts: number) {
    const due = r2(billOf(till.db, id, till.clock.now()).due / parts)
    // Every third window hasn't heard of the payments that wait.
    const waiting = roll(3) ? (orders['db:orders:money-taken'](id)?.payments ?? []) : []
    const { used } = takePayments(waiting, due)
    const rest = r2(due - used.reduce((paid, { amount }) => paid + amount, 0))
    const payments: PaymentLine[] = [...used, ...(rest > 0 ? [{ media: 'cash' as const, amount: rest }] : [])]
    const answer = await receipts['db:receipts:create']({ order_id: id, total: due, payments })
    // The first amount noted for a receipt stands, also when a later call is answered with the
    // same receipt.
    if (answer.ok !== false && !cash.has(answer.id)) cash.set(answer.id, rest)
  }

  async function prepay(id: string, line: PaymentLine) {
    if ((await orders['db:orders:add-payment'](id, line)).ok) given = r2(given + line.amount)
  }

  const acts = [
    (id: string) =>
      orders['db:order-items:add']({
        order_id: id,
        product_name: 'Soup',
        unit_price: [3, 5.5, 10, 0.02][roll(4)]!,
        origin: roll(3) ? null : { source: 'kiosk', kiosk: '1' },
      }),
    (id: string) => pay(id, 1),
    (id: string) => pay(id, 2),
    (id: string) =>
      prepay(id, { id: `${id} ${roll(1e9)}`, media: roll(2) ? 'card' : 'check', amount: 2 + roll(7) }),
    async (id: string) => {
      const line = orders['db:order-items:list'](id)[0]
      if (line) await orders['db:order-items:remove'](line.id)
    },
    (id: string) =>
      orders['db:orders:update'](id, { discount_type: 'percent', discount_value: 10 * roll(6) }),
    (id: string) => orders['db:orders:update'](id, { status: 'closed', give_up_rest: roll(2) === 1 }),
    (id: string) => orders['db:orders:give-back'](id, { all: roll(3) === 0 }),
    (id: string) => orders['db:orders:delete'](id),
    (id: string) => orders['db:orders:reopen'](id),
  ]
  // With ten acts the roll is 0 to 11, and 0, 1 and 2 all end at index 0. So a dish is added in 3
  // of 12 cases, and any other act comes in 1 of 12.
  const act = () => acts[Math.max(0, roll(acts.length + 2) - 2)]!(ids[roll(2)]!)
  const faults: string[] = []
  for (let step = 0; step < 40; step++) {
    // An act draws its dice before its first `await`, so two overlapping acts cannot change the
    // order of the draws, and a seed keeps its meaning.
    await Promise.all(roll(3) ? [act()] : [act(), act()])
    faults.push(...outOfSight(till).map((flaw) => `${seed}: ${flaw}`))
  }

  for (const id of ids) {
    const { status } = orders['db:orders:get'](id)
    const held = orders['db:orders:money-taken'](id)?.payments ?? []
    if (held.length && ['closed', 'cancelled'].includes(status ?? ''))
      faults.push(`${seed}: ${status}, and holds money`)
  }
  const voided = (rows('SELECT id FROM receipts WHERE voided = 1') as { id: string }[]).map(({ id }) => id)
  const taken = [...cash].reduce((all, [id, amount]) => (voided.includes(id) ? all : all + amount), given)
  const back =
    sum("SELECT SUM(amount) AS sum FROM cash_movements WHERE type = 'out'") +
    sum("SELECT SUM(details ->> 'amount') AS sum FROM activity_log WHERE action = 'order.card_refund'")
  const sold = sum('SELECT SUM(total) AS sum FROM receipts WHERE voided = 0')
  const waits = ids.reduce((all, id) => all + (orders['db:orders:money-taken'](id)?.toHandBack ?? 0), 0)
  // Say a card prepays 5 and a bill of 10 is settled with 5 more in cash: 10 taken less 10 sold
  // leaves 0. If that receipt is voided, its cash drops out of `taken`, and the remaining 5 must
  // show up in `waits` or `back`.
  const lost = r2(taken - back - sold - waits)
  return lost === 0 ? faults : [...faults, `${seed}: ${lost} of ${taken} is nowhere`]
}

test('whatever happens to a bill, it is on a screen, and its money on a receipt, back with the guest, or still waiting', async () => {
  const faults: string[] = []
  for (let seed = 1; seed <= 150; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
})
