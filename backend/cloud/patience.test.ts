/*
 * Tests how long somebody at the till waits when the back office is slow or out of reach, and what
 * happens to gift card money when an answer comes after the till has given up. `asked` lists the
 * actions, and `timeOf` measures each by moving the till's test clock, so a wait of 20 s costs no
 * real time. `open` gives a connected pair with one hired waiter. `late` adds a gift card and lets
 * a test give up on a request and release its answer later.
 */
import { sendOrQueueReceiptEmail } from '@zoltpos/cloud-sync/receipts/emails'
import { fetchEstablishmentReport } from '@zoltpos/cloud-sync/receipts/establishment-report'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { noteReceived } from '@zoltpos/cloud-sync/shop/snapshot-settings'
import type { TestTill } from '@zoltpos/till/testing'
import bcrypt from 'bcrypt'
import { expect, test, vi } from 'vitest'
import { startConnected } from '../../tools/back-office/testing'
import { customerChannels } from '../customers/channels'
import { timeclockChannels } from '../timeclock/channels'
import { cloudChannels } from './channels'

const PIN = '1234'
/**
 * 4 is the lowest cost that bcrypt allows, which keeps the hashing quick.
 */
const HASH = bcrypt.hashSync(PIN, 4)

/**
 * Prepares what the timeclock actions need: a waiter with a known PIN, her link to the timeclock
 * service, and the setting that requires clocking.
 */
function hire(till: TestTill) {
  const { db, settings } = till
  db.write((tx) =>
    tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('ada', 'Ada', ?, 'waiter')").run(HASH),
  )
  settings.set('cloud.zolttydle.linked_staff', ['ada'])
  settings.set('cloud.zolttydle.require_clock', true)
  db.write((tx) => noteReceived(till, tx, { company: { id: 'company' } }, false))
}

/** What somebody waits for at the till, in the order in which it would happen. */
const asked: [string, (till: TestTill) => Promise<unknown>][] = [
  ['clock-in', (till) => timeclockChannels(till)['timeclock:clock-in']('ada', null, PIN)],
  ['break', (till) => timeclockChannels(till)['timeclock:break']('ada', 'start', PIN)],
  ['clock-out', (till) => timeclockChannels(till)['timeclock:clock-out']('ada', PIN)],
  ['own hours', (till) => timeclockChannels(till)['timeclock:state']('ada')],
  ['preferences', async (till) => timeclockChannels(till)['emp-prefs:pull']('ada')],
  ['gift card', (till) => customerChannels(till)['gift_cards:cloud-lookup']('G')],
  ['hold', (till) => customerChannels(till)['gift_cards:cloud-hold']({ code: 'G', amount: 5 })],
  ['debit', (till) => customerChannels(till)['gift_cards:cloud-redeem']({ code: 'G', amount: 5 })],
  ['release', (till) => customerChannels(till)['gift_cards:release-queue'](['hold-0001'])],
  ['refund', (till) => customerChannels(till)['gift_cards:refund-queue'](['debit-0001'])],
  ['credit note', (till) => customerChannels(till)['avoir:issue'](5, 'o1')],
  ['deposit voucher', (till) => customerChannels(till)['vidange:redeem']('V1')],
  [
    'coupon',
    (till) => customerChannels(till)['coupons:validate-cloud']({ code: 'TEN', cart_total: 5, items: [] }),
  ],
  ['customers', async (till) => customerChannels(till)['db:customers:refresh']({ search: 'a' })],
  ['e-mail', (till) => sendOrQueueReceiptEmail(till, 'r1', { to: 'ana@shop.example' })],
  ['establishment report', (till) => fetchEstablishmentReport(till, '2027-01-04')],
  ['reservations', (till) => cloudChannels(till)['zoltbook:sync']()],
  ['delivery platforms', (till) => cloudChannels(till)['delivery:stores']()],
]

/** How long it takes by the till's clock. */
async function timeOf({ clock }: TestTill, work: Promise<unknown>): Promise<number> {
  // The time is read from the till's clock, which moves only when it is advanced, so the result
  // doesn't depend on how fast the test runs.
  const begun = clock.now()
  let isOver = false
  void work.finally(() => {
    isOver = true
  })
  // Moves in steps of 100 ms, so a result is exact only to the next step. 400 steps make 40 s:
  // work that never ends is reported as 40,000 ms instead of hanging the test.
  for (let n = 0; n < 400 && !isOver; n++) await clock.advance(100)
  return clock.now() - begun
}

async function open() {
  const { office, till } = await startConnected()
  hire(till)
  return { office, till }
}

async function slowest(till: TestTill) {
  const times: [string, number][] = []
  // The actions run one after another on the same till, because some build on earlier ones: a
  // break and a clock-out need the clock-in.
  for (const [name, ask] of asked) times.push([name, await timeOf(till, ask(till))])
  return times
}

test('nobody waits more than 3 s for a back office that doesn’t answer', async () => {
  const { office, till } = await open()
  office.fault({ delayMs: 20_000 })
  // Keeps the names and times of those that are too slow, so a failure shows which they are.
  expect((await slowest(till)).filter(([, ms]) => ms > 3_000)).toEqual([])
  // What the till has kept itself must not be done there too.
  const told = office.requests.filter(({ method, path }) => method === 'POST' && path.endsWith('tydle/clock'))
  expect(told).toEqual([])
})

test('a till that is offline says so at once', async () => {
  const { office, till } = await open()
  // The line is cut just long enough for `checkNetwork` to notice. After that it works again, but
  // with answers that take 20 s, so only a till that goes by what it already knows, and doesn't
  // ask, stays within 300 ms.
  const gone = office.fault({ line: 'drop' })
  await till.cloud.checkNetwork()
  gone()
  office.fault({ delayMs: 20_000 })
  expect((await slowest(till)).filter(([, ms]) => ms > 300)).toEqual([])
})

/** A back office that does what it is asked; the cashier has given up before it can say so. */
async function late() {
  const { office, till } = await open()
  const card = office.shop.giftCards[0]!
  const call = customerChannels(till)
  // The channel name is put together from the act, so both acts run with the same card and the
  // same 5 euros.
  const ask = (act: 'hold' | 'redeem') => call[`gift_cards:cloud-${act}`]({ code: card.code, amount: 5 })
  /** Answers what lets the back office speak. */
  const giveUp = async (act: 'hold' | 'redeem') => {
    let speak = () => {}
    const until = new Promise<void>((done) => {
      speak = done
    })
    office.fault({ path: `/api/pos/gift-cards/${act}`, times: 1, until })
    const asked = ask(act)
    // Moves the clock until the till stops waiting. The office has the request by then, and
    // `speak` will let out its answer.
    await timeOf(till, asked)
    expect(await asked).toEqual({ ok: false, reason: 'net' })
    return speak
  }
  return { till, card, ask, giveUp, balance: card.balance }
}

test('a hold that is placed late for nobody is let go of, a late debit is taken back', async () => {
  const { till, card, giveUp, balance } = await late()
  const heldLate = await giveUp('hold')
  // The office has placed the hold although the till was told 'net'. The late answer must then
  // make the till release it.
  await vi.waitFor(() => expect(Object.keys(card.held)).toHaveLength(1))
  heldLate()
  await vi.waitFor(() => expect(card.held).toEqual({}))
  const paidLate = await giveUp('redeem')
  // A pass must not overtake the debit.
  await flushOutbound(till, true)
  paidLate()
  // Retried as a whole, since the refund is only due once the late answer has been handled; each
  // try makes another pass of the outbox.
  await vi.waitFor(async () => {
    await flushOutbound(till, true)
    expect(card.balance).toBe(balance)
    expect(till.db.prepare('SELECT * FROM giftcard_refund_outbox').all()).toEqual([])
  })
})

test('asked again while it is under way, a hold or a debit is the same one, and stays', async () => {
  const { till, card, ask, giveUp, balance } = await late()
  const askAgain = async (act: 'hold' | 'redeem') => {
    const speak = await giveUp(act)
    // Asked before `speak` is called, so the first request is still open and the second has to
    // join it.
    const again = ask(act)
    speak()
    return again
  }
  const held = await askAgain('hold')
  expect(await askAgain('redeem')).toMatchObject({ ok: true })
  await flushOutbound(till, true)
  expect(held).toMatchObject({ ok: true, hold_id: Object.keys(card.held)[0] })
  // Only 5 is gone. 10 would mean two debits, and the full balance would mean that the flush had
  // refunded a debit that the cashier wanted after all.
  expect(card.balance).toBe(balance - 5)
})

test('a till that stops while a card is debited takes the money back at its next start', async () => {
  const { till, card, giveUp, balance } = await late()
  await giveUp('redeem')
  await vi.waitFor(() => expect(card.balance).toBe(balance - 5))
  // Fresh copies of the till and its database object stand for a new start: whatever is remembered
  // in memory for the old objects isn't found, while the stored rows are still there. The refund
  // must follow from those rows alone.
  await flushOutbound({ ...till, db: { ...till.db } }, true)
  expect(card.balance).toBe(balance)
})
