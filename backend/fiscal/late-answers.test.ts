/*
 * Loses an answer of the fiscal module, or cuts the till short after the module has signed, and
 * checks that the books hold each act as often as it was meant. The unlucky shop pays one receipt
 * and then has the module hang up once, so the act that a test calls next is the one hit. What is
 * left open is finished by a repeated request, by the next sale or by an explicit call. The counts
 * in the till's tables are then held against the module's list of signed events.
 */
import { errandsOf } from '@zoltpos/local-db/errands'
import { carryOverSigned } from '@zoltpos/local-db/schema/until-1.3/signed-tables'
import { clockIn } from '@zoltpos/pos-services/timeclock/clock'
import { finishLateAnswers, finishWhatWasSigned } from '@zoltpos/sale-flow/cut-short'
import { expect, test, vi } from 'vitest'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const by = { staff_id: CASHIER.id }

/** A shop with a paid receipt, where the module's next answer gets lost. */
async function openUnluckyShop() {
  const shop = await openBelgianShop()
  const { order, pay, receipts, fdm, till } = shop
  const { id: receiptId } = written(await pay(order('o1'), 10, by))
  // Set after the sale, so that the receipt is written normally and the fault is left for the act
  // that follows.
  fdm.fault({ reply: 'hang up', times: 1 })
  const acts = {
    correction: () =>
      receipts['db:receipts:correct-payment']({
        receiptId,
        payments: [{ media: 'card', amount: 10 }],
        staffId: CASHIER.id,
      }),
    clock: () => clockIn(till, CASHIER.id),
    movement: () => receipts['db:cash:add']({ type: 'in', amount: 50, staffId: CASHIER.id }),
  }
  return { ...shop, acts }
}

const BOOKS = `SELECT (SELECT COUNT(*) FROM receipt_payment_corrections) AS corrections,
  (SELECT COUNT(*) FROM cash_movements) AS movements,
  (SELECT COUNT(*) FROM time_clock) AS periods, (SELECT COUNT(*) FROM receipts) AS receipts`

test.each([
  ['correction', 'PAYMENT_CORRECTION', { corrections: 1, movements: 0, periods: 0 }],
  ['movement', 'MONEY_IN_OUT', { corrections: 0, movements: 1, periods: 0 }],
  ['clock', 'WORK_IN', { corrections: 0, movements: 0, periods: 1 }],
] as const)(
  'a %s whose answer is lost is in the books once, whoever comes in between and whether it is asked again or not',
  async (act, event, once) => {
    // 0 is never asked again, 1 is asked again after the next guest, 2 after the late answers were
    // fetched as well, and 3 while the module is still at work on the next sale.
    for (const again of [0, 1, 2, 3]) {
      const { acts, order, pay, row, signed, till, fdm } = await openUnluckyShop()
      // Clocking in fails too, but its result isn't expected to carry `later`.
      expect(await acts[act]()).toMatchObject({ ok: false, ...(act !== 'clock' && { later: true }) })
      // Read before the sale starts, so that a higher count proves the module has received
      // something since.
      const { heard } = fdm.state
      // Not awaited yet, or case 3 could not ask again in the middle of it.
      const next = pay(order('o2', [{ qty: 2 }]), 20, by)
      // The module is busy with the next guest.
      if (again === 3) await vi.waitFor(() => expect(fdm.state.heard).toBeGreaterThan(heard), { interval: 1 })
      else written(await next)
      if (again === 2) await finishLateAnswers(till)
      if (again > 0) expect(await acts[act]()).toMatchObject({ ok: true })
      else await finishLateAnswers(till)
      written(await next)
      expect(row(BOOKS)).toEqual({ ...once, receipts: 2 })
      // The lost act keeps number 2 and the sale gets 3: repeating the request must not have it
      // signed a second time.
      expect(signed()).toEqual(['1 SALE 10', `2 ${event}`, '3 SALE 20'])
      expect(errandsOf(till.db, act).filter(({ record }) => !record)).toEqual([])
    }
  },
)

test('whoever puts in the same amount again hears that the first is in the books, and then adds the other one', async () => {
  const { acts, till, row } = await openUnluckyShop()
  expect(await acts.movement()).toMatchObject({ ok: false, later: true })
  await finishLateAnswers(till)
  // The same words as before are taken for a repeat of the finished movement, so nothing is added.
  // Once that has been told, the next call counts as new: three calls, two movements.
  expect(await acts.movement()).toEqual({ ok: true, wasRecorded: true })
  expect(await acts.movement()).toEqual({ ok: true })
  expect(row(BOOKS)).toMatchObject({ movements: 2 })
})

test('a movement that the module knows, but won’t answer, is in the books once, and nobody else is refused for it', async () => {
  const { acts, fdm, order, pay, signed, row } = await openUnluckyShop()
  expect(await acts.movement()).toMatchObject({ ok: false })
  // The hang-up is used up by now, so the next request that the module hears is refused as a
  // duplicate. The sale of o2 must succeed all the same.
  fdm.fault({ refuse: { code: 'DUPLICATE_REQUEST' }, times: 1 })
  written(await pay(order('o2'), 10, by))
  expect(await acts.movement()).toMatchObject({ ok: true })
  expect(signed()).toEqual(['1 SALE 10', '2 MONEY_IN_OUT', '3 SALE 10'])
  expect(row(BOOKS)).toMatchObject({ movements: 1, receipts: 2 })
})

test('a payment that is corrected back and once more is what was said last, though the first answer got lost', async () => {
  const { acts, receipts, row, till } = await openUnluckyShop()
  expect(await acts.correction()).toMatchObject({ ok: false })
  await finishLateAnswers(till)
  const { id } = row<{ id: string }>('SELECT id FROM receipts')!
  const back = { receiptId: id, payments: [{ media: 'cash', amount: 10 }], staffId: CASHIER.id }
  expect(await receipts['db:receipts:correct-payment'](back)).toMatchObject({ ok: true })
  // Word for word the request whose answer got lost. Were it answered as a repeat of that one, the
  // payment would stay at cash, as corrected in between.
  expect(await acts.correction()).toMatchObject({ ok: true })
  expect(row('SELECT media FROM receipt_payments')).toEqual({ media: 'card' })
})

test('a refund that was finished for nobody answers whoever asks again soon; later it is another one', async () => {
  const { order, pay, receipts, signed, till, dieDuring } = await openBelgianShop()
  // Three pieces, because three refunds of one piece each follow.
  written(await pay(order('o1', [{ qty: 3 }]), 30, by))
  const refund = () =>
    receipts['db:receipts:refund']({
      number: 1,
      method: 'cash',
      staffId: CASHIER.id,
      items: [{ order_item_id: 'o1-1', qty: 1 }],
    })
  await dieDuring(refund)
  await finishWhatWasSigned(till)
  // This gets the result of the refund that was already finished, so the module's list still ends
  // at number 2.
  expect(await refund()).toMatchObject({ ok: true, total: -10 })
  expect(signed()).toEqual(['1 SALE 30', '2 SALE -10'])

  await dieDuring(refund)
  await finishWhatWasSigned(till)
  // Half an hour on, the same request no longer stands for the finished refund 3 and is signed as
  // number 4.
  await till.clock.advance(30 * 60_000)
  expect(await refund()).toMatchObject({ ok: true, total: -10 })
  expect(signed()).toEqual(['1 SALE 30', '2 SALE -10', '3 SALE -10', '4 SALE -10'])
})

test('a module that once gave no answer signs the next sale, though the clock was put back meanwhile', async () => {
  const { order, pay, fdm, till, waitInVain } = await openBelgianShop()
  fdm.fault({ deaf: true, times: 1 })
  expect(await waitInVain(pay(order('o1'), 10, by))).toMatchObject({ ok: false })
  // A pause counted from the time of the failure would now seem three hours longer, and the next
  // guest would be turned away.
  till.clock.putBack(3 * 3_600_000)
  written(await pay(order('o2'), 10, by))
})

test('what 1.1 was having signed gets its record after the update', async () => {
  const { till, order, pay, run, row } = await openBelgianShop()
  // The trigger lets the module sign and then makes writing the receipt fail, which leaves a
  // signed sale without its record.
  run("CREATE TRIGGER full BEFORE INSERT ON receipts BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  await expect(pay(order('o1'), 10, by)).rejects.toThrow('disk full')
  run('DROP TRIGGER full')
  // The sale and its signature are taken from the real errand before it is deleted, so the old
  // table gets content that fits the event in the journal.
  const { asked, answer } = errandsOf<{ sale: object }, { fdm: object }>(till.db, 'sale')[0]!
  run('DELETE FROM errands')

  run(
    'CREATE TABLE signed_sales (order_id TEXT PRIMARY KEY, sale TEXT, verdict TEXT, signed TEXT, created_at TEXT)',
  )
  run(
    "INSERT INTO signed_sales VALUES ('o1', ?, NULL, ?, '2027-01-04 08:00:00')",
    JSON.stringify(asked.sale),
    JSON.stringify({ fdm: answer?.fdm, rt: null }),
  )
  run(
    'CREATE TABLE signed_changes (kind TEXT, id TEXT, asked TEXT, signed TEXT, written TEXT, at INTEGER, PRIMARY KEY (kind, id))',
  )
  const movement = { id: 'm1', type: 'in', amount: 5, reason: null, staffId: null }
  run(
    "INSERT INTO signed_changes VALUES ('cash movement', 'm1', ?, 'null', NULL, 5)",
    JSON.stringify(movement),
  )

  // The carry-over has to come first: the errands were deleted above, so until then only the old
  // tables know of the sale and the movement.
  till.db.write(carryOverSigned)
  await finishWhatWasSigned(till)
  expect(row(BOOKS)).toEqual({ corrections: 0, movements: 1, periods: 0, receipts: 1 })
  // The signed event must be tied to the new receipt, not merely stand beside it.
  expect(row('SELECT receipt_id IS NOT NULL AS has_receipt FROM fdm_events')).toEqual({ has_receipt: 1 })
  expect(row("SELECT COUNT(*) AS n FROM sqlite_master WHERE name LIKE 'signed_%'")).toEqual({ n: 0 })
})
