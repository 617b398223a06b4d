/*
 * Checks what a till shows of other tills' tables when those tills fall silent on the local
 * network. `shop` sets up three tills and lets the first one hear what the back office knows; the
 * tests then watch the news sent to the pages and count the questions put to the cloud. All tills
 * share one hand clock, and those in `open` are stopped after each test.
 */
import { pollChanges } from '@zoltpos/cloud-sync/line/changes'
import { accepted, type TestCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import type { PeerNews } from '@zoltpos/pos-core/events'
import { peerOrderSnapshot } from '@zoltpos/pos-services/orders/peers/snapshot'
import { handClock } from '@zoltpos/runtime/clock'
import { afterEach, expect, test, vi } from 'vitest'
import { pollPeerEvents } from './peers/cloud-events'
import { tablesForPage } from './peers/office-tables'
import { startLanPeer } from './peers/poll'
import { meet, type ShopTill, seat, shopTill } from './testing'

const clock = handClock()
const open: ShopTill[] = []
// `splice(0)` empties the list while handing it over, so the next test starts with none.
afterEach(() => Promise.all(open.splice(0).map(({ lan }) => lan.stopServer())))

const questions = ({ asked }: TestCloud) => asked.filter(({ path }) => path.startsWith('/api/pos/peers?'))

/** The terrace hears two more tills, which serve table 5. */
async function shop(isKnown: boolean) {
  const tills = await Promise.all(['Terrace', 'Bar', 'Kitchen'].map((name) => shopTill({ clock, name })))
  open.push(...tills)
  const [terrace, ...others] = tills as [ShopTill, ShopTill, ShopTill]
  for (const till of others) seat(till, 'order-1')
  meet(tills)
  const payload = { occupied: true, order_id: 'order-1', ...peerOrderSnapshot(others[0]!.till.db, 'order-1') }
  // Without a state the office answers all the same, but says nothing about the table.
  const states = isKnown ? [{ entity_type: 'table', entity_id: 'table-5', payload }] : []
  terrace.cloud.reply = () => accepted({ ok: true, versions: {}, states, events: [], max_event_id: 0 })
  await pollChanges(terrace.till)
  await pollPeerEvents(terrace.till)
  return terrace
}

test.each<[string, boolean, boolean]>([
  ['taken, as the back office says', true, true],
  ['taken, as the back office said before it was out of reach', true, false],
  ['free when it doesn’t know them', false, true],
])('tables of tills that fall silent are %s', async (_, isKnown, isOnline) => {
  const terrace = await shop(isKnown)
  const shown: boolean[] = []
  // Records the news instead of passing it on. A payload of `null` shows the table as free.
  vi.spyOn(terrace.till.events, 'emit').mockImplementation((_, news) => {
    for (const { payload } of (news as PeerNews).states) shown.push(payload !== null)
  })
  const look = async () => {
    const before = shown.length
    await clock.advance(4000)
    await vi.waitFor(() => expect(shown.length).toBeGreaterThan(before))
  }
  startLanPeer(terrace.till, terrace.lan)
  await look()
  expect(questions(terrace.cloud)).toHaveLength(1)
  if (!isOnline) terrace.cloud.reply = () => unreachable
  meet([terrace])
  await look()
  // One question comes from `shop`, and the silence leads to exactly one more, even if the office
  // is out of reach.
  expect(questions(terrace.cloud)).toHaveLength(2)
  // For tables the office doesn't know, at least one piece of news must have shown the table as
  // free.
  expect(shown.every(Boolean)).toBe(isKnown)
})

test('pages that open show what is known, and the back office is asked once for all of them', async () => {
  const { till, cloud } = await shop(true)
  const tables = [tablesForPage(till), tablesForPage(till)].map((news) => news.map(({ states }) => states))
  expect(tables[1]).toMatchObject([[{ entity_id: 'table-5', payload: { order_id: 'order-1' } }], []])
  // `shop` has asked once already, so the two pages together add a single question.
  expect(questions(cloud)).toHaveLength(2)
})
