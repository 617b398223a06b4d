/*
 * Checks the kitchen display's channels and its service together, against a pretend back office, a
 * pretend printer and a clock that the tests move on themselves. A test puts tickets in `list`,
 * lets `step` run one poll with its printing, and then reads `paper`, the snapshot channel or the
 * requests in `cloud.asked`. The `let` variables at the top are shared and are set anew before
 * each test. `start` builds a fresh till; given `db.now`, it acts as a restart on the same stored
 * data.
 */
import { accepted, refused, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import { onPaper } from '@zoltpos/receipt/testing'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { closedPrinter, type PrintAnswer, type PrinterConfig } from '@zoltpos/till/printer'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { kdsChannels } from './channels'
import { kdsService } from './service'

const usb: PrinterConfig = {
  type: 'escpos',
  escpos: { interface: 'usb', address: '/dev/lp0', width: 42, dedicated: true },
}

/**
 * Holds the store in use, so that `start(db.now)` can restart on the data that the test has
 * written so far.
 */
const db = { now: openTestStore() }
let till = testTill(db.now)
let call = kdsChannels(till)
/**
 * One entry for each print, holding its lines as text. It is filled when printing begins, so paper
 * shows up here even if the printer then fails or never answers.
 */
let paper: string[][] = []
let list: object[] = []
let kept: unknown = null
/**
 * What the printer answers. It is read at the moment of each print, so a test can give one ticket
 * a promise that hangs and the next one a plain success.
 */
let printed: PrintAnswer | Promise<PrintAnswer> = { ok: true }

/**
 * One cloud serves all tests and outlives restarts, which is why its requests and its reply are
 * reset before each test.
 */
const cloud = testCloud()
const answers = ({ path, method }: { path: string; method?: string }): CloudAnswer => {
  // Compares the beginning alone, because a display of one station adds a query. Both the station
  // and the cancelled tickets are therefore left to the code under test: the whole `list` comes
  // back whatever was asked.
  if (path.startsWith('/api/pos/kds/list')) return accepted({ tickets: list, server_time: 'T' })
  if (path === '/api/pos/kds/config' && method !== 'POST') return accepted({ config: kept })
  return accepted()
}

function start(store = openTestStore()) {
  // Another object: what the process remembered of this one is gone.
  db.now = { ...store }
  till = testTill(db.now, {
    cloud,
    printer: {
      ...closedPrinter,
      // Looks the till up on each call, so a printer that is set in the middle of a test counts
      // without a restart.
      config: () => (till.settings.json('printer.config') ?? { type: 'none' }) as PrinterConfig,
      async print(lines) {
        paper.push(onPaper(lines))
        return printed
      },
    },
  })
  call = kdsChannels(till)
}
beforeEach(() => {
  paper = []
  list = []
  kept = null
  printed = { ok: true }
  cloud.asked.length = 0
  cloud.reply = answers
  start()
  // Has to follow `start`, which replaces the till and its store. Being in the store, the printer
  // is still there after `start(db.now)`.
  till.settings.set('printer.config', usb)
})

const ticket = (id: string, qty = 1, more: object = {}) => ({
  id,
  table_name: '7',
  station: 'kitchen',
  status: 'new',
  items: [{ name: 'Pizza', qty }],
  ...more,
})
/** With what is printed beside it. */
async function step() {
  await kdsService(till).step()
  // Printing is not awaited by the poll. Moving the clock by nothing lets the prints that can
  // finish do so before a test looks at the paper.
  await till.clock.advance(0)
}
/**
 * Makes one string of each paper, from the dish lines and the heading for additions. Remarks and
 * other headings are dropped.
 */
const pizzas = () => paper.map((lines) => lines.filter((line) => / x |SUITE/.test(line)).join(' '))

test('a display prints what arrives after its first look, once, and added lines once', async () => {
  list = [ticket('old', 5)]
  await step()
  expect(call['kds:snapshot']()).toMatchObject({ tickets: [{ id: 'old' }], serverTime: 'T', arrivalSeq: 0 })
  // Listed as b, then a, but a was created first and is printed first. The arrivals keep the order
  // of the list, and `r`, which is ready already, is neither printed nor counted as an arrival.
  list = [
    ticket('old', 5),
    ticket('b', 2, { created_at: '2' }),
    ticket('a', 1, { created_at: '1' }),
    ticket('r', 1, { status: 'ready' }),
  ]
  await step()
  await step()
  expect(pizzas()).toEqual(['1 x Pizza', '2 x Pizza'])
  expect(call['kds:snapshot']()).toMatchObject({ arrivalSeq: 1, arrivals: ['b', 'a'] })

  // Two of b are on paper. Going to 3 prints the one that is added; going down to 2 and back to 3
  // prints nothing, since the cooks already have paper for three.
  for (const qty of [3, 2, 3]) {
    list = [ticket('b', qty)]
    await step()
  }
  expect(pizzas().slice(2)).toEqual(['>> SUITE << 1 x Pizza'])

  // After a restart nothing is new.
  start(db.now)
  await step()
  expect(paper).toHaveLength(3)
})

test('what is wanted otherwise is printed as a change, and what comes with it as an addition', async () => {
  const [pizza, rare, hot] = [null, 'rare', 'hot'].map((note) => ({ name: 'Pizza', qty: 1, note }))
  // The name itself changes with the quantity, as "2 x Soup" becomes "Soup". Going from two menus
  // to one must not look like a new dish.
  const menu = (qty: number) => ({ name: `Lunch (${qty > 1 ? `${qty} x ` : ''}Soup, Tea)`, qty, note: null })
  const lines = () => paper.splice(0).map((text) => text.filter((line) => /^\d+ x |^ - |>>|!/.test(line)))
  await step()
  list = [ticket('a', 2)]
  await step()
  lines()
  // Polls twice with a restart between and returns the paper of both, so an expected single paper
  // also proves that the second poll printed nothing.
  const told = async (items: object[], more: object = {}) => {
    list = [ticket('a', 1, { items, ...more })]
    await step()
    // After a restart, too, nothing is told twice.
    start(db.now)
    await step()
    return lines()
  }
  // Two plain pizzas become one plain and one rare. The total is still 2, so this is a change; the
  // next call makes it 3, and the extra one is an addition.
  expect(await told([pizza!, rare!])).toEqual([['>> CHANGEMENT <<', '1 x Pizza', ' - rare']])
  expect(await told([pizza!, rare!, pizza!])).toEqual([['>> SUITE <<', '1 x Pizza']])
  expect(await told([pizza!, rare!, hot!, pizza!])).toEqual([['>> SUITE <<', '1 x Pizza', ' - hot']])
  // The rare pizza has become a plain one: 4 before, 4 now. The paper has to say that there is no
  // remark, and it comes even though the ticket is ready.
  expect(await told([pizza!, pizza!, hot!, pizza!], { status: 'ready' })).toEqual([
    ['>> CHANGEMENT <<', '1 x Pizza', ' - Sans remarque'],
  ])
  expect(await told([menu(2)])).toEqual([['>> SUITE <<', '2 x Lunch (2 x Soup, Tea)']])
  expect(await told([menu(1)])).toEqual([])
  expect(await told([menu(1)], { note: 'No nuts!' })).toEqual([['>> CHANGEMENT <<', 'No nuts!']])
  // Taking the note away is news to the cooks as well, so it gives one paper.
  expect(await told([menu(1)])).toHaveLength(1)
})

test('a dish that is ordered while a display is updated is made, also where one like it was cancelled before', async () => {
  // Stored are counts alone: three pizzas. The list now has two plain ones and one without onion,
  // again three, yet the one with the remark has to come out as an addition and not be taken for a
  // change.
  const known = { 'Pizza\u0001': 3 }
  till.settings.set('kds.printed', { init: true, entries: { a: { counts: known, at: till.clock.now() } } })
  start(db.now)
  list = [
    ticket('a', 2, {
      items: [
        { name: 'Pizza', qty: 2 },
        { name: 'Pizza', qty: 1, note: 'no onion' },
      ],
    }),
  ]
  await step()
  expect(pizzas()).toEqual(['>> SUITE << 1 x Pizza'])
})

test('an order without a name is told apart by the time of its first ticket', async () => {
  await step()
  // Builds references such as `a:kitchen` and, for `a#1`, `a:kitchen#1`. The shared beginning ties
  // the second ticket to the order of the first.
  const counter = (id: string, more?: object) =>
    ticket(id, 1, { table_name: null, local_ref: `${id.slice(0, 1)}:kitchen${id.slice(1)}`, ...more })
  const headings = () => paper.splice(0).map((text) => text.find((line) => /\d\d:\d\d$/.test(line)))
  list = [counter('a')]
  await step()
  const [first] = headings()
  await till.clock.advance(5 * 60_000)
  list = [counter('a', { note: 'No nuts!' }), counter('a#1'), counter('b')]
  await step()
  // Five minutes later the changed ticket and the added one still carry the time of the first
  // paper, while b, another order, gets its own.
  const [changed, added, other] = headings()
  expect([changed, added]).toEqual([first, first])
  expect(other).not.toBe(first)
})

test('dishes that come back on another table’s ticket say that the cooks may have them', async () => {
  const again = async (...tickets: object[]) => {
    list = tickets
    await step()
    return paper.splice(0).map((text) => text.includes('>> PEUT-ÊTRE DÉJÀ REÇU <<'))
  }
  expect(await again()).toEqual([])
  expect(await again(ticket('a', 2), ticket('b'))).toEqual([false, false])
  // Ticket a is gone with its 2 pizzas while b grows from 1 to 3. The 2 added ones may be those
  // that the cooks already hold, so the paper warns them.
  expect(await again(ticket('b', 3))).toEqual([true])
  // Served dishes are on nobody's paper any more.
  expect(await again(ticket('b', 3, { status: 'ready' }))).toEqual([])
  expect(await again(ticket('c', 3))).toEqual([false])
  list = []
  await step()
  // Ticket c was not served when it vanished, so its 3 pizzas could be the ones on d. After ten
  // seconds the two are no longer linked.
  await till.clock.advance(10_000)
  expect(await again(ticket('d', 3))).toEqual([false])
})

test('a ticket that was moved on while a poll was on its way does not come back', async () => {
  list = [ticket('a'), ticket('b')]
  await step()
  const old = accepted({ tickets: list })
  let answer = () => {}
  cloud.reply = (ask) =>
    ask.path.includes('/list') ? new Promise((done) => (answer = () => done(old))) : answers(ask)
  const polling = step()
  // Lets the poll reach the cloud first, so that its answer, which still contains a, is older than
  // the tap.
  await till.clock.advance(0)
  expect(await call['kds:set-status']('a', 'served')).toEqual({ ok: true })
  expect(call['kds:snapshot']().tickets.map(({ id }) => id)).toEqual(['b'])
  answer()
  await polling
  expect(call['kds:snapshot']().tickets.map(({ id }) => id)).toEqual(['b'])
})

test.each<[string, object[], string | undefined]>([
  ['nothing has changed', [ticket('a')], undefined],
  ['a dish was added', [ticket('a', 2)], 'changed'],
  ['there is an allergy now', [ticket('a', 1, { note: 'No nuts!' })], 'changed'],
  ['another cook has begun it', [ticket('a', 1, { status: 'preparing' })], 'changed'],
  ['it was cancelled', [], 'changed'],
])('a tap counts for what the card shows: %s', async (_, now, reason) => {
  list = [ticket('a')]
  await step()
  const [seen] = call['kds:snapshot']().tickets
  list = now
  const answer = reason ? { ok: false, reason } : { ok: true }
  expect(await call['kds:set-status']('a', 'ready', seen)).toEqual(answer)
  expect(await call['db:kds:status']('a', 'ready', seen)).toEqual(answer)
  // The card is compared with a newly fetched list before anything is posted, so a refused tap
  // leaves no status request. Otherwise there are two, one for each of the two channels.
  expect(cloud.asked.filter(({ path }) => path.endsWith('/status'))).toHaveLength(reason ? 0 : 2)
})

test('taking a step back concerns the status alone, and never what was cancelled', async () => {
  list = [ticket('a', 2, { status: 'ready' })]
  // What is passed as seen has no dishes, and the ticket holds two pizzas; for a step back that is
  // no obstacle.
  expect(await call['kds:set-status']('a', 'preparing', { status: 'ready' })).toEqual({ ok: true })
  list = []
  // A served ticket may be missing from the list and can still be brought back. One that was being
  // prepared and is missing was cancelled, so the next call fails.
  expect(await call['kds:set-status']('a', 'ready', { status: 'served' })).toEqual({ ok: true })
  expect(await call['kds:set-status']('a', 'new', { status: 'preparing' })).toMatchObject({ ok: false })
})

test('a list that hangs holds no cook up, unless the display was cut off before', async () => {
  list = [ticket('a')]
  await step()
  const [seen] = call['kds:snapshot']().tickets
  const tap = async () => {
    cloud.reply = (ask) => (ask.path.includes('/list') ? new Promise(() => {}) : answers(ask))
    const answer = call['kds:set-status']('a', 'preparing', seen)
    // The list never answers, so the tap must stop waiting for it within this time and go ahead
    // with the card as it was seen.
    await till.clock.advance(1500)
    return answer
  }
  expect(await tap()).toEqual({ ok: true })
  start(db.now)
  cloud.reply = () => unreachable
  await step()
  expect(await tap()).toEqual({ ok: false, reason: 'offline' })
})

test('without the back office the last tickets stay on screen, and the screen says why', async () => {
  list = [ticket('a')]
  await step()
  cloud.reply = () => unreachable
  await step()
  expect(call['kds:snapshot']()).toMatchObject({
    tickets: [{ id: 'a' }],
    online: false,
    error: 'network_error',
  })
  expect(await call['kds:set-status']('a', 'ready')).toEqual({ ok: false, reason: 'offline' })
  cloud.reply = () => refused(403)
  await step()
  // A refusal is still an answer: the display counts as online, and the error tells why there is
  // nothing new.
  expect(call['kds:snapshot']()).toMatchObject({ online: true, error: 'not_approved' })
  expect(till.events.sent.at(-1)).toMatchObject({ name: 'kds:state', args: [{ error: 'not_approved' }] })
})

test.each([
  ['', 'ready'],
  ['a', 'burnt'],
  [7, 'ready'],
])('%j can not become %s', async (id, status) => {
  expect(await call['kds:set-status'](id as string, status as 'ready')).toEqual({
    ok: false,
    reason: 'bad_request',
  })
  // Bad input is turned down before any request is made.
  expect(cloud.asked).toEqual([])
})

test('a ticket that was not printed says so until it is printed again', async () => {
  await step()
  printed = { ok: false, reason: 'paper_end' }
  list = [ticket('a', 1, { note: 'No nuts', customer_name: 'Ada', register: '2' })]
  await step()
  expect(call['kds:snapshot']().printErrors).toEqual({ a: 'paper_end' })
  printed = { ok: true }
  expect(await call['kds:reprint']('a')).toEqual({ ok: true })
  expect(call['kds:snapshot']().printErrors).toEqual({})
  expect(paper.at(-1)?.slice(1, 4)).toEqual([
    '---',
    expect.stringMatching(/^Table 7 - Ada - P-2 - \d\d:\d\d$/),
    '---',
  ])
  expect(paper.at(-1)?.slice(-3)).toEqual(['No nuts', '[feed]', '[cut]'])
  expect(await call['kds:reprint']('b')).toEqual({ ok: false, reason: 'not_found' })
  till.settings.set('printer.config', { type: 'none' })
  expect(await call['kds:reprint']('a')).toEqual({ ok: false, reason: 'no_printer' })
})

test('a printer that does not answer holds up its own paper alone', async () => {
  await step()
  let answer = (_: PrintAnswer) => {}
  printed = new Promise((done) => (answer = done))
  list = [ticket('a', 1)]
  await step()
  // The ticket with 7 pizzas comes and goes while the printer is still busy with a. Its turn comes
  // after it was cancelled, so it is not printed at all.
  list = [ticket('a', 1), ticket('cancelled', 7), ticket('b', 2)]
  await step()
  list = [ticket('a', 1), ticket('b', 2), ticket('c', 3)]
  await step()
  expect(call['kds:snapshot']().tickets.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  expect([pizzas(), call['kds:snapshot']().printErrors]).toEqual([['1 x Pizza'], {}])

  // Has to be set before a is answered, because the waiting tickets print right after that and
  // take their answer from here.
  printed = { ok: true }
  answer({ ok: false, reason: 'offline' })
  await till.clock.advance(0)
  expect(pizzas()).toEqual(['1 x Pizza', '2 x Pizza', '3 x Pizza'])
  expect(call['kds:snapshot']().printErrors).toEqual({ a: 'offline' })

  // Paper of what was added says nothing of the dishes before.
  list = [ticket('a', 3), ticket('b', 2)]
  await step()
  expect([pizzas().at(-1), call['kds:snapshot']().printErrors]).toEqual([
    '>> SUITE << 2 x Pizza',
    { a: 'offline' },
  ])
})

test('a display that was started anew knows which tickets are not on paper', async () => {
  await step()
  printed = { ok: false, reason: 'paper_end' }
  list = [ticket('a')]
  await step()
  printed = new Promise(() => {})
  list = [ticket('a'), ticket('b'), ticket('c')]
  await step()
  start(db.now)
  printed = { ok: true }
  await step()
  const { printErrors } = call['kds:snapshot']()
  // Ticket a keeps the reason it was given. For b and c no answer had come before the restart, so
  // they are reported as failed and left for the cook to reprint, not printed unasked.
  expect(printErrors).toEqual({ a: 'paper_end', b: 'print_failed', c: 'print_failed' })
  for (const id of ['a', 'b', 'c']) await call['kds:reprint'](id)
  start(db.now)
  expect(call['kds:snapshot']().printErrors).toEqual({})
})

test('a display of one station asks for that one', async () => {
  await call['kds:config:save']({ stations: ['bar'] })
  list = [ticket('a'), ticket('b', 1, { station: 'BAR' })]
  await step()
  expect(cloud.asked.at(-1)?.path).toBe('/api/pos/kds/list?station=bar')
  // Both tickets came back from the cloud. The display sorts out the other station itself and
  // takes `BAR` and `bar` for the same.
  expect(call['kds:snapshot']().tickets.map(({ id }) => id)).toEqual(['b'])
})

test('a configuration changed offline is sent later and not overwritten; then the back office may change it', async () => {
  const wire = {
    stations: ['kitchen', 'bar'],
    auto_print: 1,
    sound: 0,
    volume: 5,
    printer: { interface: 'tcp', address: '10.0.0.5', width: 48 },
  }
  kept = wire
  cloud.reply = () => unreachable
  expect(await call['kds:config:save']({ stations: ['bar'], sound: { enabled: true, volume: 30 } })).toEqual({
    ok: true,
    cloud: false,
  })
  cloud.reply = answers
  await step()
  // The back office already offers its own version here, but the one saved offline goes first: it
  // stays in force and is posted, with sound and volume side by side as the back office writes
  // them.
  expect(call['kds:config:get']()).toMatchObject({ stations: ['bar'], printer: { address: '/dev/lp0' } })
  expect(cloud.asked.filter(({ method }) => method === 'POST').at(-1)?.body).toEqual({
    config: {
      stations: ['bar'],
      auto_print: true,
      printer: { interface: 'usb', address: '/dev/lp0', width: 42 },
      sound: true,
      volume: 30,
    },
  })
  await till.clock.advance(5 * 60_000 + 1)
  await step()
  // Once five minutes have passed the back office's version is taken over. Its 1 and 0 become true
  // and false, and the bare address gets a scheme and a port.
  expect(call['kds:config:get']()).toEqual({
    stations: ['kitchen', 'bar'],
    auto_print: true,
    sound: { enabled: false, volume: 5 },
    printer: { interface: 'tcp', address: 'tcp://10.0.0.5:9100', width: 48, dedicated: false },
  })
  expect(till.settings.json('printer.config')).toMatchObject({ type: 'escpos', escpos: { model: 'EPSON' } })
})

const told = () =>
  cloud.asked
    .filter(({ method, path }) => method === 'POST' && path === '/api/pos/kds/config')
    .map(({ body }) => (body as { config: { printer: unknown } }).config.printer)

test('a printer chosen in the printer settings is told to the back office', async () => {
  kept = { stations: ['kitchen'] }
  await step()
  till.settings.set('printer.config', { type: 'none' })
  await step()
  expect(told()).toEqual([expect.objectContaining({ address: '/dev/lp0' }), null])
})

test('the first printer of a new display is told, whether it is chosen before or after the back office was asked', async () => {
  cloud.reply = (ask) => {
    // Keeps what the display posts, as a real back office would, so the next question is answered
    // with the display's own configuration.
    if (ask.method === 'POST') kept = (ask.body as { config: object }).config
    return answers(ask)
  }
  till.settings.set('printer.config', { type: 'none' })
  await step()
  till.settings.set('printer.config', usb)
  await step()
  expect(told()).toEqual([null, expect.objectContaining({ address: '/dev/lp0' })])
})

test('a new display prints by itself as soon as it has a printer', async () => {
  cloud.reply = (ask) => {
    if (ask.method === 'POST') kept = (ask.body as { config: object }).config
    return answers(ask)
  }
  till.settings.set('printer.config', { type: 'none' })
  await step()
  // Long enough for the configuration that was posted without a printer to be read back. That
  // round trip must not leave automatic printing switched off.
  await till.clock.advance(5 * 60_000 + 1)
  await step()
  till.settings.set('printer.config', usb)
  list = [ticket('a')]
  await step()
  expect(pizzas()).toEqual(['1 x Pizza'])
})

test('the history shows what is over, and says when the back office has none', async () => {
  cloud.reply = () => accepted({ tickets: [ticket('a'), ticket('b', 1, { status: 'Served' })] })
  // Ticket a is still new and is left out; `Served` is accepted in spite of its capital. A number
  // of hours that is none falls back to 24.
  expect(await call['kds:history'](Number.NaN)).toMatchObject({
    ok: true,
    tickets: [{ id: 'b', status: 'served' }],
  })
  expect(cloud.asked.at(-1)?.path).toContain('hours=24')
  cloud.reply = () => refused(404)
  expect(await call['kds:history'](2)).toMatchObject({ ok: false, reason: 'unsupported', tickets: [] })
})
