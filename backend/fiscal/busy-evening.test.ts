/*
 * Plays a random evening on three tables and then checks that the module's log and the till's
 * database agree. Each step draws one or two acts, such as ordering, moving, paying, refunding or
 * clocking in, and may set a fault and run a round of finishLateAnswers beside them. After the
 * last step the open tables are fired and late events finished without faults, because the sums
 * can be relied on to match once nothing is waiting for an answer. The checks then compare ticket
 * numbers, turnover, event counts and the worth of the open tables.
 */
import { clockIn, clockOut } from '@zoltpos/pos-services/timeclock/clock'
import { paperNumberOf } from '@zoltpos/receipt/paper-number'
import { finishLateAnswers } from '@zoltpos/sale-flow/cut-short'
import { expect, test } from 'vitest'
import type { FdmFault } from '../../tools/fdm/module'
import { tableChannels } from '../tables/channels'
import { CASHIER, openBelgianShop, randomNumbers } from './testing'

const STEPS = 150
/**
 * Lost answers and refusals mixed. The faults that leave a call without any end are kept out,
 * since the steps await their acts without moving the clock.
 */
const FAULTS: FdmFault[] = [
  { reply: 'hang up' },
  { reply: 'half' },
  { httpStatus: 503 },
  { refuse: { code: 'BUFFER_FULL' } },
  { refuse: { code: 'INTERNAL_ERROR', status: 500 } },
]

test.each([4, 9, 64])('after an evening of mishaps (%i) module and till know the same', async (seed) => {
  const { till, fdm, orders, receipts, run, row, numbers } = await openBelgianShop()
  const tables = tableChannels(till)
  run("INSERT INTO tables (id, room_id, name) VALUES ('t6', 'room', '6')")
  // The draws start from the test's seed, so the number in a failing test's name tells which
  // evening to run again.
  const below = randomNumbers(seed * 7919)
  // Gives undefined for an empty list in spite of its type; the acts that pick a receipt check for
  // that, as there may be no sale yet.
  const pick = <T>(choices: readonly T[]): T => choices[below(choices.length)]!
  const TABLES = ['t4', 't5', 't6']
  const seated = (table: string) => orders['db:orders:open-for-table'](table)
  const linesOf = (orderId: string) =>
    till.db
      .prepare<{ id: string; qty: number; unit_price: number }>(
        'SELECT * FROM order_items WHERE order_id = ?',
      )
      .all(orderId)
  // Plain quantity times price is enough because no act gives a discount.
  const worth = (orderId: string) =>
    linesOf(orderId).reduce((sum, line) => sum + line.qty * line.unit_price, 0)

  // Ordering by rowid ties a draw to the order in which receipts were written, not to their ids.
  const receipt = (where: string) =>
    pick(
      till.db
        .prepare<{ id: string; order_id: string; total: number }>(
          `SELECT * FROM receipts WHERE ${where} ORDER BY rowid`,
        )
        .all(),
    )

  // An act may find nothing to do or be refused, and its result isn't looked at. A rejection does
  // fail the evening, which is why signReports has a catch of its own.
  const acts: ((table: string) => Promise<unknown> | unknown)[] = [
    async (table) => {
      const order_id =
        seated(table)?.id ?? orders['db:orders:create']({ type: 'dine-in', table_id: table }).id
      const [product_id, unit_price] = pick([
        ['pizza', 10],
        ['beer', 4],
      ] as const)
      return orders['db:order-items:add']({
        order_id,
        product_id,
        product_name: product_id,
        qty: 1 + below(3),
        unit_price,
        vat_rate: 12,
      })
    },
    (table) => {
      const line = linesOf(seated(table)?.id ?? '')[0]
      // Sets 1 to 4 pieces whatever was there, so the change to be signed can be positive,
      // negative or nothing.
      return line && orders['db:order-items:update'](line.id, { qty: 1 + below(4) })
    },
    (table) => orders['db:orders:fire-all'](seated(table)?.id ?? '', CASHIER.id),
    (table) => tables['tables:transfer'](table, pick(TABLES), CASHIER.id),
    (table) => {
      const order_id = seated(table)?.id
      const total = order_id ? worth(order_id) : 0
      if (!order_id || total === 0) return null
      return receipts['db:receipts:create']({
        order_id,
        total,
        payments: [{ media: 'cash', amount: total }],
        staff_id: CASHIER.id,
      })
    },
    (table) => (below(3) === 0 ? orders['db:orders:delete'](seated(table)?.id ?? '', CASHIER.id) : null),
    () => {
      // Refunds are receipts with a negative total, so this picks among sales.
      const sale = receipt('total > 0')
      const item = sale && linesOf(sale.order_id)[0]
      return (
        item &&
        receipts['db:receipts:refund']({
          number: paperNumberOf(till.db, sale.id),
          method: pick(['cash', 'card']),
          staffId: CASHIER.id,
          items: [{ order_item_id: item.id, qty: 1 }],
        })
      )
    },
    () => {
      const sale = receipt('total > 0')
      const media = pick(['cash', 'card', 'check'])
      return (
        sale &&
        receipts['db:receipts:correct-payment']({
          receiptId: sale.id,
          payments: [{ media, amount: sale.total }],
        })
      )
    },
    () => receipts['db:cash:add']({ type: pick(['in', 'out']), amount: 1 + below(90), staffId: CASHIER.id }),
    () => (below(2) === 0 ? clockIn(till, CASHIER.id) : clockOut(till, CASHIER.id)),
    () => till.fiscal.belgian.signReports(pick(['x', 'z']), { staffId: CASHIER.id }).catch(() => null),
  ]
  for (let step = 0; step < STEPS; step++) {
    // About one step in four gets a fault, which hits one call at most.
    const restore = below(4) === 0 ? fdm.fault({ ...pick(FAULTS), times: 1 }) : () => {}
    // Sometimes two people at once.
    const together = Array.from({ length: 1 + below(2) }, () => pick(acts)(pick(TABLES)))
    // The till looks after what is open, whatever else goes on.
    await Promise.all([...together, below(3) === 0 && finishLateAnswers(till)])
    // If nothing was sent to the module in this step, the fault is still unused and would
    // otherwise hit a later one.
    restore()
    await till.clock.advance(60_000)
  }

  for (const table of TABLES) {
    const order = seated(table)
    // Signs what is still unsigned on the open tables; without it their worth could be ahead of
    // the module.
    if (order) expect(await orders['db:orders:fire-all'](order.id, CASHIER.id)).toMatchObject({ ok: true })
  }
  // A further event makes the till settle an earlier one that got no answer, so the log has no
  // open end.
  await till.fiscal.belgian.signDrawerOpen(CASHIER.id)
  await finishLateAnswers(till)

  // The module must have seen 1, 2, 3 and so on without gap or repeat: a refused event gives its
  // number back, and a lost one is sent again under its own.
  const known = fdm.log.map(({ input }) => input.posFiscalTicketNo)
  expect(known).toEqual(known.map((_, at) => at + 1))
  expect(numbers()).toEqual(known)
  const sold = fdm.log.filter(({ operation }) => operation === 'SALE')
  // Refunds and reversals count as negative here. A sale that was taken back adds up to 0 and has
  // no receipt, so both sums still match.
  const turnover = sold.reduce((sum, { input }) => sum + input.transaction!.transactionTotal, 0)
  expect(row('SELECT SUM(total) AS total FROM receipts')).toEqual({ total: turnover })
  const paidBack = sold.filter(({ input }) => input.transaction!.transactionTotal < 0)
  // Keeps the comparison from passing on an evening in which hardly anything was sold or nothing
  // paid back.
  expect(paidBack.length).toBeGreaterThan(0)
  expect(sold.length).toBeGreaterThan(10)

  const count = (...operations: string[]) =>
    fdm.log.filter(({ operation }) => operations.includes(operation)).length
  expect(
    row(`SELECT (SELECT COUNT(*) FROM cash_movements) AS movements,
           (SELECT COUNT(*) FROM receipt_payment_corrections) AS corrections,
           (SELECT COUNT(*) FROM time_clock) AS starts`),
  ).toEqual({
    movements: count('MONEY_IN_OUT'),
    corrections: count('PAYMENT_CORRECTION'),
    starts: count('WORK_IN'),
  })

  // What the module thinks that each table has ordered.
  const ordered = new Map<string, number>()
  // The reference of a cost center is the order's id, by which the open tables are looked up
  // below.
  const add = (center: unknown, amount: number) => {
    const { reference } = center as { reference: string }
    ordered.set(reference, (ordered.get(reference) ?? 0) + amount)
  }
  for (const { operation, input } of fdm.log) {
    if (operation === 'ORDER') add(input.costCenter, input.transaction!.transactionTotal)
    // Both sides of a transfer are added with the signs they carry, so what has moved counts for
    // the order that holds it now.
    for (const moved of [...(input.transfer?.from ?? []), ...(input.transfer?.to ?? [])]) {
      add((moved as unknown as { costCenter: unknown }).costCenter, moved.transaction.transactionTotal)
    }
  }
  for (const table of TABLES) {
    const order = seated(table)
    // The table is part of both values so that a failure names it. An order for which nothing was
    // signed counts as 0.
    if (order) expect([table, ordered.get(order.id) ?? 0]).toEqual([table, worth(order.id)])
  }
})
