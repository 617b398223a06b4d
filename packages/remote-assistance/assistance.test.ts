/*
 * Runs createAssistance against a clock turned by hand, a cloud that answers from a script and a
 * host that notes its starts and stops. A test sets office.pending or office.down, advances the
 * clock until a poll fetches it, then compares did, the state or the requests sent. While nothing
 * fails, polls are 5 seconds apart, so advancing by 5 * SECOND brings the next one. The last two
 * tests need no till and call the parser and planHostAction directly.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { CloudAnswer, CloudRequest } from '@zoltpos/till/cloud'
import { noCloud } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { createAssistance, type ScreenHost } from './assistance'
import { parsePendingResponse, planHostAction } from './pending'

const SECOND = 1000
/**
 * Holds the four texts without which the parser yields no session: request_id, room, password and
 * signaling_url.
 */
const session = (change = {}) => ({
  request_id: 'r1',
  room: 'room',
  password: 'sesame',
  signaling_url: 'https://relay.example/room',
  technician_name: 'Marc',
  ...change,
})
const request = { id: 'r1', technician_name: 'Marc', expires_in: 60 }

/** A till that agreed to be helped, and a back office that answers what a test wants. */
async function agreed(platform: NodeJS.Platform = 'linux') {
  const asked: CloudRequest[] = []
  const office = {
    pending: { ok: true } as Record<string, unknown>,
    down: false,
    /** Runs while an answer is on its way. */
    meanwhile: async () => {},
  }
  const cloud = {
    ...noCloud,
    async request(ask: CloudRequest): Promise<CloudAnswer> {
      // Noted before office.down is looked at, so failed polls count in polls() too.
      asked.push(ask)
      if (office.down) return { ok: false, status: 0, reason: 'network_error' }
      if (ask.method === 'POST') return { ok: true, status: 200, json: { ok: true } }
      // Read before meanwhile runs: the answer keeps what was true when the question came, even if
      // meanwhile changes office.pending.
      const json = office.pending
      await office.meanwhile()
      return { ok: true, status: 200, json }
    },
  }
  const till = testTill(openTestStore(), { cloud })
  // Has to precede start(): without consent the first poll asks nothing and no timer is set.
  till.settings.set('rdp.enabled', true)
  const did: string[] = []
  const host: ScreenHost = {
    start: ({ room, password }) => void did.push(`start ${room} ${password}`),
    stop: () => void did.push('stop'),
    takesInput: () => true,
    missingPermissions: () => [],
  }
  // Builds a second assistance on the same till, so settings and clock carry over while held,
  // failures and the other variables begin afresh.
  const restart = (platform: NodeJS.Platform) => {
    const assistance = createAssistance(till, { platform, host })
    assistance.start()
    return assistance
  }
  const assistance = restart(platform)
  // Lets the first poll finish and set its timer, so the next poll falls exactly 5 seconds from
  // here.
  await till.clock.advance(0)
  const polls = () => asked.filter(({ method }) => method !== 'POST').length
  const posts = () => asked.filter(({ method }) => method === 'POST').map(({ path, body }) => [path, body])
  return { ...till, assistance, restart, office, did, polls, posts }
}

test('a technician asks, is accepted, sees the screen, and is cut off for good', async () => {
  const { assistance, office, did, clock, posts, events } = await agreed()
  office.pending = { ok: true, requests: [request] }
  await clock.advance(5 * SECOND)
  expect(assistance.state().requests).toMatchObject([{ id: 'r1', technician_role: 'technician' }])

  // decide() polls again after its POST, so this session starts without the clock moving.
  office.pending = { ok: true, session: session() }
  await assistance.decide({ id: 'r1', decision: 'approve_once', staffName: 'Ada' })
  expect(did).toEqual(['start room sesame'])
  expect(assistance.state()).toMatchObject({ requests: [], session: { technician_name: 'Marc' } })

  // The back office hasn't heard of the end yet, and still lists the session.
  await assistance.endSession({ staffName: 'Ada' })
  // Three reports of the same end: one from endSession, one from the poll it makes at once, one
  // from the poll 5 seconds later. The repeats take the staff name from the stored
  // rdp.ended_session.
  await clock.advance(5 * SECOND)
  expect(did).toEqual(['start room sesame', 'stop'])
  const ends = posts().filter(([path]) => path === '/api/pos/rdp/session/end')
  expect(ends).toHaveLength(3)
  expect(new Set(ends.map(([, body]) => JSON.stringify(body)))).toEqual(
    new Set(['{"request_id":"r1","staff_name":"Ada"}']),
  )

  // Another request_id and room no longer match the stored end, so this session may start.
  office.pending = { ok: true, session: session({ request_id: 'r2', room: 'other' }) }
  await clock.advance(5 * SECOND)
  expect(did.at(-1)).toBe('start other sesame')
  // The password is for the host alone.
  expect(JSON.stringify(events.sent)).not.toContain('sesame')
})

test('what somebody ended stays ended when the till starts again before the back office has heard of it', async () => {
  const { assistance, restart, office, did, clock } = await agreed()
  office.pending = { ok: true, session: session() }
  await clock.advance(5 * SECOND)
  // The report of the end fails, so only the record in the settings can tell the next start about
  // it.
  office.down = true
  await assistance.endSession()
  // Clears the first assistance's timer; its session is already gone, so the host gets no second
  // stop.
  assistance.stop()
  office.down = false
  restart('linux')
  await clock.advance(5 * SECOND)
  expect(did).toEqual(['start room sesame', 'stop'])
})

test("a tablet's interface that wasn't there yet is told again to share the screen", async () => {
  const { assistance, office, did, clock } = await agreed('android')
  office.pending = { ok: true, session: session() }
  // The poll at 5 seconds starts the session; the one at 10 finds the host still silent and starts
  // it again.
  await clock.advance(10 * SECOND)
  expect(did).toHaveLength(2)
  // Repeats the status already held, so no event goes out, yet it marks the host as heard and ends
  // the repeated starts.
  assistance.nativeStatus({ status: 'starting' })
  await clock.advance(10 * SECOND)
  expect(did).toHaveLength(2)
})

test('without the back office a session ends with the third failure, and questions become rarer', async () => {
  const { assistance, office, did, clock, polls } = await agreed()
  office.pending = { ok: true, session: session() }
  await clock.advance(5 * SECOND)
  office.down = true
  // The first failure comes after 5 seconds and doubles the wait to 10, so this ends on the second
  // failure, one short of the limit.
  await clock.advance((5 + 10) * SECOND)
  expect([did.length, assistance.state().online]).toEqual([1, false])
  // After two failures the wait is 20 seconds, which brings the third failure and the stop.
  await clock.advance(20 * SECOND)
  expect(did).toEqual(['start room sesame', 'stop'])
  const before = polls()
  // The wait is now 40 seconds, then 60 at most: polls fall 40, 100, 160, 220 and 280 seconds from
  // here, which makes five.
  await clock.advance(5 * 60 * SECOND)
  expect(polls() - before).toBe(5)
  office.down = false
  // A stop after failures leaves no rdp.ended_session, so the same session starts again once the
  // back office answers.
  await clock.advance(60 * SECOND)
  expect(did.at(-1)).toBe('start room sesame')
})

test('whoever withdraws the consent is not asked again, and an answer on its way starts nothing', async () => {
  const { assistance, office, did, clock, polls, settings } = await agreed()
  office.pending = { ok: true, requests: [request], session: session() }
  office.meanwhile = async () => {
    // Replaces itself first, because the outdated answer makes fetchPending ask a second time and
    // this must not run again.
    office.meanwhile = async () => {}
    await assistance.setEnabled(false)
  }
  await clock.advance(5 * SECOND)
  expect([did, assistance.state().requests, settings.get('rdp.enabled')]).toEqual([[], [], '0'])
  // Taken after that second question; with consent gone, schedule() sets no timer and the count
  // stands still.
  const before = polls()
  await clock.advance(10 * 60 * SECOND)
  expect(polls()).toBe(before)
})

test('a decision is not forgotten because an older answer arrives after it', async () => {
  const { assistance, office, clock } = await agreed()
  office.pending = { ok: true, requests: [request] }
  office.meanwhile = async () => {
    office.meanwhile = async () => {}
    // The answer on its way still lists r1; only a question asked after the decision gets the
    // empty list. Taking the older answer would bring r1 back.
    office.pending = { ok: true, requests: [] }
    await assistance.decide({ id: 'r1', decision: 'deny' })
  }
  await clock.advance(5 * SECOND)
  expect(assistance.state().requests).toEqual([])
})

test('one timer, however many ask at once', async () => {
  const { assistance, clock, polls } = await agreed()
  await Promise.all([assistance.revokeGrant(), assistance.endSession(), assistance.setEnabled(true)])
  // setEnabled doesn't wait for its own poll, so this lets that one finish before counting.
  await clock.advance(0)
  const before = polls()
  // Each pollNow ends in schedule(), which cancels the timer before it; otherwise several polls
  // would fall due here.
  await clock.advance(5 * SECOND)
  expect(polls() - before).toBe(1)
})

test('the same news is told once; a status that no host has is none', async () => {
  const { assistance, events } = await agreed()
  const before = events.sent.length
  // The first 'waiting' replaces 'idle' and is sent, the second changes nothing, and 'connecting'
  // is ignored.
  for (const status of ['waiting', 'waiting', 'connecting']) assistance.nativeStatus({ status })
  expect(events.sent.length - before).toBe(1)
  expect(assistance.state().host).toMatchObject({ status: 'waiting', detail: null })
})

test('what the back office says is taken as far as it makes sense', () => {
  // The middle entry has no urls and is dropped; a single text and a list of texts both pass.
  const ice = [{ urls: 'stun:a' }, { username: 'x' }, { urls: ['turn:b'], credential: 'c' }]
  // An id that isn't text drops the request, an unknown role falls back to 'technician', and -5
  // and 'soon' both become 0 seconds.
  const told = parsePendingResponse({
    requests: [
      { id: 7 },
      { id: 'a', technician_role: 'admin', expires_in: -5 },
      { id: 'b', expires_in: 'soon' },
    ],
    session: session({ ice }),
  })
  expect(
    told?.requests.map(({ id, technician_role, expires_in }) => [id, technician_role, expires_in]),
  ).toEqual([
    ['a', 'technician', 0],
    ['b', 'technician', 0],
  ])
  expect(told?.session?.ice).toEqual([ice[0], ice[2]])
  expect(told?.grant).toEqual({ active: false, until: null, granted_by: null })
  expect(parsePendingResponse({ session: session({ password: '' }) })?.session).toBeNull()
  // An explicit ok: false voids the whole answer, while the bodies above pass without any ok.
  expect(parsePendingResponse({ ok: false })).toBeNull()
})

test('a new password alone opens the room anew', () => {
  // Only the password differs; request_id and room are the same in both.
  const held = parsePendingResponse({ session: session() })!.session
  const renewed = parsePendingResponse({ session: session({ password: 'new' }) })!.session
  expect([planHostAction(held, renewed, true), planHostAction(held, held, true)]).toEqual(['restart', 'none'])
})
