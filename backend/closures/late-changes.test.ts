/*
 * Checks what the next Z tells when a bill of an already closed day is reopened, voided or moved
 * to another payment medium. The tests start from one helper that sells and closes on one evening
 * and then moves the clock past midnight, so that a change falls between two Zs. They act through
 * the channels and read the totals of the following X or Z, and in places the printed paper, the
 * tables or the day that is due. Within a test the order of calls matters, because it decides
 * which Z a change lands in.
 */
import { dueAutoDay } from '@zoltpos/closure/auto-day'
import type { Media } from '@zoltpos/pos-core/payments'
import { onPaper } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { closedPrinter } from '@zoltpos/till/printer'
import { expect, test } from 'vitest'
import { orderChannels } from '../orders/channels'
import { openCounter, written } from '../receipts/testing'
import { closureChannels } from './channels'
import { autoZ } from './close'

const HOUR = 3_600_000

/** A bill of 50.00 in cash, closed with its day at ten in the evening; now it is one in the morning. */
async function openNextDay() {
  const papers: string[][] = []
  const printer = {
    ...closedPrinter,
    // Each print job becomes one entry, so papers.at(-1) is the report that was printed last.
    print: async (lines: Parameters<typeof onPaper>[0]) => {
      papers.push(onPaper(lines))
      return { ok: true } as const
    },
  }
  const clock = handClock(new Date(2027, 0, 4, 22).getTime())
  const shop = openCounter({ clock, printer })
  const { till, receipts, order, pay } = shop
  const close = async (type: 'x' | 'z') => (await closureChannels(till)['closure:do']({ type })).totals
  // The price includes VAT: 50 / 1.12 = 44.64, and 5.36 is the rest. Together they are the 50.00
  // that the paper takes back under TVA 12%.
  const vat_breakdown = { 12: { base: 44.64, vat: 5.36 } }
  const sale = written(await pay(order('o1', [{ unit_price: 50 }]), 50, { vat_breakdown }))
  // This Z has to come before the clock moves: it takes the sale into the first day, and that
  // makes later changes late ones.
  await close('z')
  await clock.advance(3 * HOUR)
  return {
    ...shop,
    papers,
    close,
    reopen: () => orderChannels(till)['db:orders:reopen']('o1', 'ada'),
    correct: (media: Media) =>
      receipts['db:receipts:correct-payment']({
        receiptId: sale.id,
        payments: [{ media, amount: 50, qty: 1, label: 'x' }],
      }),
  }
}

test('yesterday’s bill that is reopened and paid as less is told by the next Z as a difference, once', async () => {
  const { reopen, close, run, pay, papers, receipts } = await openNextDay()
  expect(await reopen()).toMatchObject({ ok: true, paid: [{ media: 'cash', amount: 50 }] })
  run('UPDATE order_items SET unit_price = 40')
  written(await pay('o1', 40))
  // The next report holds the old bill as -50 and the new one as 40, which gives -10. Only the new
  // sale counts as a ticket.
  const today = { revenue: -10, tickets: 1, cash: -10, unexplained: 0, expected_drawer: -10 }
  expect(await close('x')).toMatchObject(today)
  expect(receipts['db:cash:summary']()).toMatchObject({
    cash_sales: -10,
    expected: -10,
    media: [{ media: 'cash', funds: -10, qty: 0 }],
  })
  // The X above must not use up the late change, so the Z still finds the same totals.
  expect(await close('z')).toMatchObject(today)
  const paper = papers.at(-1)!
  // Starts at the total and leaves out the last three lines, so only the totals and the late
  // changes are compared.
  expect(paper.slice(paper.indexOf('TOTAL | -10,00 EUR'), -3)).toEqual([
    'TOTAL | -10,00 EUR',
    '---',
    'Annulés après Z (1) | -50,00 EUR',
    '  TVA 12% | -50,00 EUR',
    '  Espèces | -50,00 EUR',
  ])
  expect(await close('z')).toMatchObject({ revenue: 0, expected_drawer: 0 })
})

// The numbers are what the acts alone bring about, before the new sale of 10. A correction moves
// 50 from one medium to another but takes nothing out of the drawer, so it stays at 0. Voiding the
// bill while it still counts as cash takes 50 out.
test.each<[acts: ('void' | Media)[], cash: number, card: number, other: number, drawer: number]>([
  [['card'], -50, 50, 0, 0],
  [['card', 'check'], -50, 0, 50, 0],
  [['card', 'cash'], 0, 0, 0, 0],
  // It was missing in yesterday's drawer; what goes back goes to the card.
  [['card', 'void'], -50, 0, 0, 0],
  [['void'], -50, 0, 0, -50],
])('after its Z a sale in cash becomes %j', async (acts, cash, card, other, drawer) => {
  const { reopen, correct, close, order, pay } = await openNextDay()
  // One after the other, because each act changes the payment that the one before it left.
  for (const act of acts) expect(await (act === 'void' ? reopen() : correct(act))).toMatchObject({ ok: true })
  written(await pay(order('o2'), 10))
  // Corrections leave revenue alone, so it is just the new 10; with a void it is -50 + 10 = -40.
  expect(await close('z')).toMatchObject({
    revenue: acts.includes('void') ? -40 : 10,
    cash: cash + 10,
    card,
    other,
    unexplained: 0,
    expected_drawer: drawer + 10,
  })
})

test('what waits for its first Z is counted as it stands then, with nothing left for the next', async () => {
  const { correct, close, order, pay, receipts } = await openNextDay()
  const { id } = written(await pay(order('o2'), 10))
  const card = { receiptId: id, payments: [{ media: 'card', amount: 10 }] }
  expect(await receipts['db:receipts:correct-payment'](card)).toMatchObject({ ok: true })
  // This bill had not been in a Z when it was corrected, so it simply counts as card.
  expect(await close('z')).toMatchObject({ cash: 0, card: 10 })
  expect(await correct('card')).toMatchObject({ ok: true })
  // Only the bill of the evening before shows up here, moved from cash to card. A count of 1
  // proves that the correction of o2 was not kept as a late one.
  expect(await close('z')).toMatchObject({
    tickets: 0,
    cash: -50,
    card: 50,
    late: { corrections: { count: 1 } },
  })
})

test('a bill that is reopened after midnight is no reason to close yesterday again, but today', async () => {
  const { till, reopen } = await openNextDay()
  // Reads the clock at each call, so the same question can be asked again after time has passed.
  const due = () => dueAutoDay(till.db, till.clock.now(), { enabled: true, time: '23:59' }, 0)
  await reopen()
  expect(due()).toBeNull()
  // From one in the morning on the 5th, 23 hours lead to midnight, when the 5th is over and due.
  await till.clock.advance(23 * HOUR)
  expect(due()).toBe('2027-01-05')
})

test('how a bill was paid is put right after the Z: the float for the next morning stays in its drawer', async () => {
  const { till, correct, close, receipts } = await openNextDay()
  await receipts['db:cash:add']({ type: 'opening', amount: 100 })
  expect(await correct('card')).toMatchObject({ ok: true })
  await till.clock.advance(23 * HOUR)
  // The correction goes into the Z of the 5th, but the float of 100 does not, although it was
  // entered on that date. The X below still finds it.
  expect(await autoZ(till, '2027-01-05')).toMatchObject({
    totals: { card: 50, opening: 0, expected_drawer: 0 },
  })
  expect(await close('x')).toMatchObject({ card: 0, opening: 100, expected_drawer: 100 })
})

test('a till that died during its Z names in the next one what that would have named', async () => {
  const { till, run, reopen, close } = await openNextDay()
  await reopen()
  // Makes the Z fail at the moment it is marked as done, after the work that comes before that
  // step.
  run(
    "CREATE TRIGGER cut BEFORE UPDATE OF status ON z_closures WHEN NEW.status = 'done' BEGIN SELECT RAISE(ABORT, 'cut'); END",
  )
  await expect(close('z')).rejects.toThrow('cut')
  run('DROP TRIGGER cut')
  // The late change must still belong to no Z, or the next one would not pick it up.
  expect(till.db.prepare('SELECT 1 FROM late_changes WHERE closed_z_id IS NULL').all()).toHaveLength(1)
  expect(await close('z')).toMatchObject({ revenue: -50 })
})

test('a Z that comes the morning after says how its day ended; what was voided since is in the next', async () => {
  const { till, close, order, pay, run, reopen, correct, papers } = await openNextDay()
  // Makes the sale look as if no Z had taken it yet, so that the Z of the 4th can still come late.
  run('UPDATE receipts SET closed_z_at = NULL, closed_z_id = NULL')
  expect(await correct('check')).toMatchObject({ ok: true })
  expect(await reopen()).toMatchObject({ ok: true })
  written(await pay(order('o2'), 10))
  // The correction, the void and the sale of 10 came after midnight, so this Z shows the bill as
  // it stood on the 4th: 50 in cash and nothing voided.
  expect(await autoZ(till, '2027-01-04')).toMatchObject({
    totals: { revenue: 50, tickets: 1, cash: 50, other: 0, voided_count: 0, expected_drawer: 0 },
  })
  expect(papers.at(-1)).not.toContain('Annulés')
  // Here the void and the new sale meet: -50 + 10 = -40. The drawer gains only the 10.
  expect(await close('z')).toMatchObject({
    ...{ revenue: -40, tickets: 1, cash: -40, other: 0, unexplained: 0, expected_drawer: 10 },
    late: { voids: { count: 1, total: -50 }, corrections: { count: 1 } },
  })
  expect(await close('z')).toMatchObject({ revenue: 0, tickets: 0 })
})
