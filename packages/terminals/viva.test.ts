/*
 * Runs the terminal against a scripted line and checks that no card is charged twice, whatever
 * gets lost on the way. Each test builds a desk whose function answers every call, then compares
 * the outcome with the calls made, the pending session and the open charge. A restart makes a
 * second terminal on a copy of the database object: stored errands and settings stay, while what
 * was only in memory is gone. Time moves only when a test advances the clock, so a payment can be
 * left hanging between two polls.
 */
import { dropGivenUp, runErrand } from '@zoltpos/local-db/errands'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { CARD, declineCharges, moveCharges, openCharge, settleCharges } from './card-charges'
import { type VivaLine, vivaTerminal } from './viva'

/** A terminal as the till sees it: what it answers to each call, in order. */
function desk(answer: (call: string, body?: { sessionId?: string }) => [number, unknown] | null) {
  const till = testTill(openTestStore())
  const calls: string[] = []
  const line: VivaLine = async (method, path, body) => {
    // The session id is random, so it is cut from the path to let calls be compared with LOOK.
    const call = `${method} ${path.replace(/sessions\/.*/, 'sessions')}`
    calls.push(call)
    // A null answer becomes a thrown timeout, which the terminal treats as no reply at all.
    const reply = answer(call, body as { sessionId?: string })
    if (!reply) throw new Error('timeout')
    return { status: reply[0], body: reply[1] }
  }
  // Without the flag, a private IPv4 host and a valid port, pay would stop at NOT_CONFIGURED
  // before any call.
  till.settings.set('viva.enabled', '1')
  till.settings.set('viva.host', '192.168.1.5')
  till.settings.set('viva.port', '8443')
  // What a till remembers while it runs hangs on its database.
  const restart = () => vivaTerminal({ ...till, db: { ...till.db } }, () => line)
  const pending = () => till.settings.json('viva.pending')
  const open = (order = 'o1') => openCharge(till.db, order)
  // No id is given, so settleCharges falls back to the amount: 12.5 euros matches a charge of 1250
  // cents.
  const paid = (order: string, amount: number) =>
    till.db.write((tx) => settleCharges(tx, order, [{ media: 'card', amount }]))
  /** The card holder takes a moment. */
  async function after<T>(work: Promise<T>): Promise<T> {
    // Wrapped in an object, so that work ending in null, as resume can, still counts as finished.
    let result: { value: T } | undefined
    void work.then((value) => {
      result = { value }
    })
    // As long as the terminal's pause between polls, so each round lets it look once more.
    while (!result) await till.clock.advance(1500)
    return result.value
  }
  return { till, calls, terminal: restart(), restart, pending, open, paid, after }
}

const sale = (saleResponse: object, state = 'SUCCESS') => ({ state, payloadData: { saleResponse } })
const SALE = 'POST /pos/v1/sale'
const LOOK = 'GET /pos/v1/sessions'

// Every sale asks for 1250 cents. The last two rows fail for different reasons: too little was
// taken, or the terminal denies success although the amount is right.
test.each([
  [
    { amount: 1250, bankId: 'NET_VISA', applicationLabel: 'VISA DEBIT', transactionId: 7 },
    { ok: true, transactionId: '7', cardLabel: 'Visa Debit', cardType: 'debit' },
  ],
  [
    { amount: 1250, bankId: 'NET_SODX' },
    { ok: true, cardLabel: 'Sodexo', cardType: 'meal' },
  ],
  [
    { amount: 1250, applicationLabel: ' Girocard ' },
    { ok: true, cardLabel: 'Girocard' },
  ],
  [{ amount: 1000 }, { ok: false, code: 'AMOUNT_MISMATCH' }],
  [
    { isSuccess: false, amount: 1250 },
    { ok: false, code: 'AMOUNT_MISMATCH' },
  ],
])('a sale that ended as %j', async (response, outcome) => {
  const { terminal, pending, after } = desk((call) => [
    200,
    call === SALE ? { state: 'PROCESSING' } : sale(response),
  ])
  expect(await after(terminal.pay(1250, 'o1'))).toEqual(outcome)
  // The session is over after a mismatch too, so the pending setting is cleared in either case.
  expect(pending()).toBeNull()
})

// One event from the cancel list, one from the busy list, and one in neither, which falls through
// to DECLINED.
test.each([
  [1016, 'CANCELLED'],
  [1100, 'BUSY'],
  [1003, 'DECLINED'],
])('the failure %i is told as %s, and nothing stays open', async (eventId, code) => {
  const { terminal, open, after } = desk((call) => [
    200,
    call === SALE ? { state: 'PROCESSING' } : sale({ eventId }, 'FAILURE'),
  ])
  expect(await after(terminal.pay(1250, 'o1'))).toEqual({ ok: false, code, eventId })
  // A failure sets the errand's trail to null, and unsettledCharge passes over such a charge.
  expect(open()).toBeNull()
})

test('a till that stopped while the card was charged asks for the same session again', async () => {
  const ids = new Set<string>()
  let paid = false
  const { terminal, restart, calls, pending, after, till } = desk((call, body) => {
    if (call === SALE) ids.add(body!.sessionId!)
    return [200, paid ? sale({ amount: 1250 }) : { state: 'PROCESSING' }]
  })
  void terminal.pay(1250, 'o1')
  // Lets the sale be sent and acknowledged, but stops short of the first poll.
  await till.clock.advance(0)
  expect(pending()).toMatchObject({ ref: 'o1', cents: 1250, acked: true })
  paid = true
  // Emptied so that a SALE found below can only have been sent after the restart.
  calls.length = 0
  expect(await after(restart().pay(1250, 'o1'))).toMatchObject({ ok: true })
  // The stored session is already acked, so the second terminal goes straight to polling.
  expect([ids.size, calls.includes(SALE)]).toEqual([1, false])
})

const TAKEN = [200, { state: 'PROCESSING' }] as const

// Each row gives the reply to the sale, the reply to the later look, and what resume answers. A
// 404 means CANCELLED only if the sale was never acknowledged; once taken, the card may have paid,
// so resume answers null.
test.each([
  ['was paid meanwhile', TAKEN, [200, sale({ amount: 1250 })], { ok: true }],
  ['never heard of it', null, [404, null], { ok: false, code: 'CANCELLED' }],
  ['has forgotten what it took', TAKEN, [404, null], null],
  ['can’t be asked', TAKEN, null, null],
] as const)('after a stop, a terminal that %s', async (_name, taken, reply, outcome) => {
  const { till, terminal, restart, pending, open, after } = desk((call) => {
    const answer = call === SALE ? taken : reply
    return answer && [...answer]
  })
  void terminal.pay(1250, 'o1')
  await till.clock.advance(0)
  // The pending session belongs to o1, so another order has nothing to take up.
  expect(await restart().resume('o2')).toBeNull()
  const answer = await after(restart().resume('o1'))
  // Where resume can't tell, the session and the charge must both still be there for a later try.
  expect(outcome ? answer : [answer, pending() !== null, open() !== null]).toEqual(
    outcome ?? [null, true, true],
  )
})

test.each([
  ['knows the session already', [409, null]],
  ['has finished before it answers', [200, sale({ amount: 1250 })]],
] as const)('a terminal that %s isn’t charged again', async (_name, first) => {
  const { terminal, calls, after } = desk((call) =>
    call === SALE ? [...first] : [200, sale({ amount: 1250 })],
  )
  expect(await after(terminal.pay(1250, 'o1'))).toMatchObject({ ok: true })
  // Either first reply acknowledges the session. The outcome is still read from the look, even
  // when the sale's own reply already says SUCCESS.
  expect(calls).toEqual([SALE, LOOK])
})

test('a session that nobody heard of is kept, until the order holds the payment', async () => {
  const { terminal, pending, open, paid, restart, calls } = desk(() => null)
  expect(await terminal.pay(1250, 'o1')).toEqual({ ok: false, code: 'UNREACHABLE' })
  const { sessionId } = pending() as { sessionId: string }
  await restart().pay(1250, 'o1')
  // The session was never acknowledged, so the retry looks first. That look fails as well, and the
  // sale is sent again under the same session id.
  expect(calls).toEqual([SALE, LOOK, SALE])
  expect(pending()).toMatchObject({ sessionId })
  expect(open()).toMatchObject({ orderId: 'o1', cents: 1250, approved: false })

  // The same amount on another order must not touch this session.
  paid('o2', 12.5)
  expect(pending()).not.toBeNull()
  paid('o1', 12.5)
  expect([pending(), open()]).toEqual([null, null])
})

test.each<[string, [number, unknown]]>([
  ['an error of its own', [500, { message: 'internal error' }]],
  ['the page of something in between', [502, null]],
  ['nothing that can be read', [200, null]],
  ['a state that nobody knows', [200, { state: 'STARTING' }]],
])('a terminal that has begun a sale and answers %s is asked first, and charges once', async (_, unclear) => {
  // Remembers each session id that was posted; until there is one, a look finds nothing.
  const begun = new Set<string>()
  const { terminal, restart, open, calls, after } = desk((call, body) => {
    if (call !== SALE) return begun.size ? [200, sale({ amount: 1250 })] : [404, null]
    begun.add(body!.sessionId!)
    return unclear
  })
  // None of these replies is a known state or a 4xx refusal, so the sale may have begun and the
  // session is kept.
  expect(await terminal.pay(1250, 'o1')).toEqual({ ok: false, code: 'OUTCOME_UNKNOWN' })
  expect(open()).toMatchObject({ cents: 1250, approved: false })
  expect(await after(restart().pay(1250, 'o1'))).toMatchObject({ ok: true })
  // The first look acknowledges the kept session and the second, from polling, reads its end; no
  // second sale is sent.
  expect([begun.size, calls]).toEqual([1, [SALE, LOOK, LOOK]])
})

test('a refusal ends the session, unless an earlier request may have begun the sale', async () => {
  // A 400 on a brand-new session is a plain refusal: no earlier request can have begun it, so the
  // trail is cleared.
  let answers: Record<string, [number, unknown] | null> = { [SALE]: [400, null] }
  const { terminal, open } = desk((call) => answers[call] ?? null)
  expect(await terminal.pay(1250, 'o1')).toEqual({ ok: false, code: 'TERMINAL_ERROR' })
  expect(open()).toBeNull()
  // No replies at all now, which leaves a session behind whose sale may have arrived.
  answers = {}
  expect(await terminal.pay(1250, 'o1')).toEqual({ ok: false, code: 'UNREACHABLE' })
  // The look gives no clear answer, so the 429 refuses only this request and says nothing about
  // the earlier one.
  answers = { [SALE]: [429, null], [LOOK]: [503, null] }
  expect(await terminal.pay(1250, 'o1')).toEqual({ ok: false, code: 'OUTCOME_UNKNOWN' })
  // The 404 shows that the earlier request never began a sale, so the same 429 may now end the
  // session.
  answers = { [SALE]: [429, null], [LOOK]: [404, null] }
  expect(await terminal.pay(1250, 'o1')).toEqual({ ok: false, code: 'TERMINAL_ERROR' })
  expect(open()).toBeNull()
})

test('what the cashier has settled by hand isn’t paid once more when the terminal answers late', async () => {
  const { till, terminal, open, paid, after } = desk((call) => [
    200,
    call === SALE ? { state: 'PROCESSING' } : sale({ amount: 500 }),
  ])
  const payment = terminal.pay(500, 'o1')
  await till.clock.advance(0)
  // Settled while the terminal is still busy: the errand is closed before the SUCCESS comes in,
  // and that answer must not open it again.
  paid('o1', 5)
  expect(await after(payment)).toMatchObject({ ok: true })
  expect(open()).toBeNull()
})

test('a card that paid while nobody was there isn’t charged again after the next guest’s', async () => {
  const { terminal, restart, calls, open, paid, after } = desk((call) => [
    200,
    call === SALE ? { state: 'PROCESSING' } : sale({ amount: 1250 }),
  ])
  await after(terminal.pay(1250, 'o1'))
  // Replaces the pending setting with o2's session; o1's payment survives only in its own errand.
  await after(terminal.pay(1250, 'o2'))
  paid('o2', 12.5)
  expect([open('o1')?.approved, open('o2')]).toEqual([true, null])
  calls.length = 0
  expect(await restart().pay(1250, 'o1')).toMatchObject({ ok: true })
  // The stored approval answers the repeated request, so the terminal isn't asked anything.
  expect(calls).toEqual([])
  // The next share of the same bill costs as much, and is another guest's.
  paid('o1', 12.5)
  await after(restart().pay(1250, 'o1'))
  expect(calls).toContain(SALE)
})

test('the page that was loaded again waits for the same card', async () => {
  const { terminal, calls, after } = desk((call) => [
    200,
    call === SALE ? { state: 'PROCESSING' } : sale({ amount: 1250 }),
  ])
  // The first two share one promise, as order and amount are equal. The third differs in amount
  // and is turned away while they run.
  const both = Promise.all([terminal.pay(1250, 'o1'), terminal.pay(1250, 'o1'), terminal.pay(800, 'o1')])
  expect(await after(both)).toMatchObject([{ ok: true }, { ok: true }, { code: 'BUSY' }])
  expect(calls.filter((call) => call === SALE)).toHaveLength(1)
})

test('what the cashier calls declined is looked up if it is charged again, and forgotten after days', async () => {
  let reached = false
  const { till, terminal, restart, open, calls, after } = desk(() =>
    reached ? [200, sale({ amount: 1250 })] : null,
  )
  await terminal.pay(1250, 'o1')
  // The trail holds a session id, so the charge is only marked as told and not closed. It no
  // longer counts as open, yet a new pay can still find its session.
  till.db.write((tx) => declineCharges(tx, 'o1'))
  expect(open()).toBeNull()
  reached = true
  calls.length = 0
  expect(await after(restart().pay(1250, 'o1'))).toMatchObject({ ok: true })
  expect(calls).not.toContain(SALE)

  // The approved charge was never settled with the order, so it would still be open here without
  // dropGivenUp, which also leaves the one log line.
  await till.clock.advance(4 * 24 * 3600_000)
  dropGivenUp(till, [CARD])
  expect([open(), till.log.lines.length]).toEqual([null, 1])
})

test('what became of a card is known before anybody opens its bill again', async () => {
  let end: object = { state: 'PROCESSING' }
  const { till, terminal, restart, open } = desk(() => [200, end])
  void terminal.pay(1250, 'o1')
  await till.clock.advance(0)
  // The clock stands still from here, so the first terminal never polls and only settle can record
  // the end. Its copied database object has no running charge, which settle would otherwise skip.
  await restart().settle()
  expect(open()?.approved).toBe(false)
  end = sale({ amount: 1250, bankId: 'NET_VISA' })
  await restart().settle()
  expect(open()).toMatchObject({ approved: true, cents: 1250, cardLabel: 'Visa' })

  end = { state: 'PROCESSING' }
  void restart().pay(700, 'o2')
  await till.clock.advance(0)
  end = sale({ eventId: 1003 }, 'FAILURE')
  await restart().settle()
  // A declined charge is forgotten altogether, unlike the paid one above, which waits for its
  // order.
  expect(open('o2')).toBeNull()
})

test('a card goes with its order when that joins another table’s', async () => {
  let end: object = { state: 'PROCESSING' }
  const { till, terminal, restart, open, calls, after } = desk(() => [200, end])
  void terminal.pay(1250, 'o1')
  await till.clock.advance(0)
  // Only the errand's subject changes; the session in its trail stays as it was, so resume finds
  // it under o2 and polls it without a new sale.
  till.db.write((tx) => moveCharges(tx, 'o1', 'o2'))
  end = sale({ amount: 1250 })
  calls.length = 0
  expect(await after(restart().resume('o2'))).toMatchObject({ ok: true })
  expect([open('o1'), open('o2')?.approved, calls.includes(SALE)]).toEqual([null, true, false])
})

test('a sale of the same order doesn’t wait for a card that is being looked for', async () => {
  const { till, terminal } = desk(() => [200, { state: 'PROCESSING' }])
  void terminal.pay(1250, 'o1')
  const sale = { kind: 'sale', subject: 'o1', asked: {} }
  // The card never finishes here, so this would hang if a sale took the same turn as the card of
  // its order.
  expect((await runErrand(till, sale, async () => ({ ok: true }))).answer).toEqual({ ok: true })
})

test('one card at a time', async () => {
  const { terminal, after } = desk((call) => [
    200,
    call === SALE ? { state: 'PROCESSING' } : sale({ amount: 500 }),
  ])
  const first = terminal.pay(500, 'o1')
  // Charges are tracked per order, so o2 gets past that check; the terminal's own paying flag
  // refuses it.
  expect(await terminal.pay(800, 'o2')).toEqual({ ok: false, code: 'BUSY' })
  expect(await after(first)).toMatchObject({ ok: true })
})

// A public address, a host name, a part above 255, and a second part just past the 16 to 31 that
// counts as private.
test.each(['8.8.8.8', 'terminal.local', '192.168.1.999', '172.32.0.1'])(
  'no card goes to %s',
  async (host) => {
    const { till, terminal, calls } = desk(() => null)
    expect(terminal.configure({ host, port: '' })).toEqual({ ok: false })
    // Written past configure, to show that pay checks the host again itself. The local host takes
    // precedence over the valid one set by desk.
    till.settings.set('viva.local_host', host)
    expect(await terminal.pay(100, 'o1')).toEqual({ ok: false, code: 'NOT_CONFIGURED' })
    expect(calls).toEqual([])
  },
)
