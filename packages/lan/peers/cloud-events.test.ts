import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { PeerState } from '@zoltpos/pos-core/events'
import { bcastTable } from '@zoltpos/pos-services/orders/peers/announce'
import { listTables } from '@zoltpos/pos-services/tables/tables'
import { noPeers } from '@zoltpos/till/peers'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { pollPeerEvents } from './cloud-events'

test('what other tills told the back office closes orders here, once and not again after a restart', async () => {
  const table = { entity_type: 'table', entity_id: 't1', payload: null }
  const ended = {
    event_type: 'table.changed',
    payload: { ended_order_id: 'order-1', ended_status: 'closed' },
  }
  // Marked as mine, it is filtered out before the news is taken in, so only the ended event shows
  // up in what was sent.
  const own = { event_type: 'table.changed', payload: { table_id: 't2', occupied: true }, mine: true }
  // The till stores 7 as its last event once the news is taken in, so the next question starts
  // there and not at 0.
  const cloud = testCloud(() =>
    accepted({ ok: true, states: [table], events: [own, ended], max_event_id: 7 }),
  )
  const till = testTill(openTestStore(), { cloud })
  till.db.write((tx) => tx.prepare("INSERT INTO orders (id, status) VALUES ('order-1', 'open')").run())

  await pollPeerEvents(till)
  expect(till.db.prepare('SELECT status FROM orders').get()).toEqual({ status: 'closed' })
  expect(till.events.sent).toEqual([
    { name: 'peer:events', args: [{ events: [ended], states: [table], complete: true }] },
  ])
  await pollPeerEvents(till)
  expect(cloud.asked.map(({ path }) => path)).toEqual([
    '/api/pos/peers?since_event_id=0',
    '/api/pos/peers?since_event_id=7',
  ])
})

test('a table that was paid while the line was down is free here, and for the others once they can be told', async () => {
  const state = (payload: PeerState['payload']) => ({ entity_type: 'table', entity_id: 't1', payload })
  const known = state({ occupied: true, order_id: 'order-1' })
  const cloud = testCloud(() => accepted({ ok: true, states: [known], events: [], max_event_id: 0 }))
  const told: PeerState[] = []
  // While this is false, broadcast answers that it failed and records nothing, so the till keeps
  // owing the word about the table.
  let lineIsUp = false
  const broadcast = async (_: unknown, states: PeerState[]) => {
    if (lineIsUp) told.push(...states)
    return { ok: lineIsUp }
  }
  const till = testTill(openTestStore(), { cloud, peers: { ...noPeers, broadcast } })
  till.db.write((tx) => tx.prepare("INSERT INTO orders (id, status) VALUES ('order-1', 'closed')").run())
  const seen = () => till.events.sent.map(({ args }) => (args[0] as { states: unknown }).states)

  // The till itself hears at once that the table is free, whether or not the others can be told.
  bcastTable(till, 't1')
  expect(seen()).toEqual([[state(null)]])
  // Gives waiting promise callbacks a turn while the line is still down: broadcast reads the flag
  // at the moment it runs.
  await Promise.resolve()
  lineIsUp = true
  await pollPeerEvents(till)
  // The back office still shows t1 as taken by order-1, but that is outdated by the word the till
  // owes, so nothing of it is passed on.
  expect(seen().at(-1)).toEqual([])
  expect(told).toEqual([state(null)])
  // Started anew, the till only has its receipt to know by.
  const later = testTill(openTestStore(), { cloud, peers: { ...noPeers, broadcast } })
  // A new store remembers no owed word. For a closed order the poll wants a valid receipt, and no
  // sign that another till closed it, before it declares the table free.
  later.db.write((tx) => {
    tx.prepare("INSERT INTO orders (id, status) VALUES ('order-1', 'closed')").run()
    tx.prepare(
      "INSERT INTO receipts (id, order_id, receipt_number, total, payment_method) VALUES ('r', 'order-1', 1, 5, 'cash')",
    ).run()
  })
  await pollPeerEvents(later)
  // The back office kept showing the table as taken, so the second null comes from the new till,
  // which answered that state with its own.
  expect(told).toEqual([state(null), state(null)])
})

test('a table that nobody sat at is free again for everybody, also when its till could not say so', async () => {
  const state = (payload: PeerState['payload']) => ({ entity_type: 'table', entity_id: 't1', payload })
  // With no items there is no line unknown here, so nothing suggests that somebody ordered on this
  // bill at another till.
  const known = state({ occupied: true, order_id: 'empty', items: [] })
  const cloud = testCloud(() => accepted({ ok: true, states: [known], events: [], max_event_id: 0 }))
  const told: PeerState[] = []
  // push returns the new length, so the broadcast counts as successful as soon as anything has
  // been told.
  const broadcast = async (_: unknown, states: PeerState[]) => ({ ok: told.push(...states) > 0 })
  const till = testTill(openTestStore(), { cloud, peers: { ...noPeers, broadcast } })
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t1', 'room', '1')").run()
    tx.prepare(
      "INSERT INTO orders (id, status, table_id, created_at) VALUES ('empty', 'open', 't1', '2027-01-04 08:49:00')",
    ).run()
  })
  // Listing the tables is enough to give up the old empty order and to tell the others that t1 is
  // free.
  listTables(till)
  expect(told).toEqual([state(null)])
  await till.clock.advance(0)

  await pollPeerEvents(till)
  // The stale state is withheld from the till's own news and answered with a second broadcast,
  // since the back office evidently missed the first.
  expect(till.events.sent.at(-1)?.args).toEqual([{ events: [], states: [], complete: true }])
  expect(told).toEqual([state(null), state(null)])
})

// The second column is pasted into the INSERT as status and table, the third is merged into what
// the back office still believes. A cancelled order frees t1 if its told lines are all known here.
// A moved one does so because it sits at t2 and its revision 2 is above the told 1.
test.each<[string, string, object]>([
  ['cancelled', "'cancelled', 't1'", { items: [{ id: 'soup' }], waits: 0 }],
  ['moved to another one', "'in-progress', 't2'", { items: [{ id: 'soup' }], terms_revision: 1 }],
])(
  'a table whose guests were %s is free for everybody, though its till was started again before it could say so',
  async (_, now, order) => {
    const known = { entity_type: 'table', entity_id: 't1', payload: { order_id: 'order-1', ...order } }
    const cloud = testCloud(() => accepted({ ok: true, states: [known], events: [], max_event_id: 0 }))
    const told: PeerState[] = []
    const broadcast = async (_: unknown, states: PeerState[]) => ({ ok: told.push(...states) > 0 })
    const till = testTill(openTestStore(), { cloud, peers: { ...noPeers, broadcast } })
    till.db.write((tx) => {
      tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
      for (const id of ['t1', 't2'])
        tx.prepare("INSERT INTO tables (id, room_id, name) VALUES (?, 'room', '1')").run(id)
      tx.prepare(
        `INSERT INTO orders (id, status, table_id, terms_revision) VALUES ('order-1', ${now}, 2)`,
      ).run()
      // The told item must exist here under the same id: an unknown line on a cancelled order
      // would mean it was ordered on elsewhere, and the table would stay taken.
      tx.prepare(
        "INSERT INTO order_items (id, order_id, product_name, unit_price) VALUES ('soup', 'order-1', 'Soup', 5)",
      ).run()
    })
    await pollPeerEvents(till)
    // Looks for one entry among others, as the moved order may also make the till tell that t2 is
    // taken.
    expect(told).toContainEqual({ entity_type: 'table', entity_id: 't1', payload: null })
  },
)

test('a table with two bills stays taken for everybody when one of them is closed', async () => {
  // The back office shows no taken table at all, although this till still has an open order at t1.
  const cloud = testCloud(() => accepted({ ok: true, states: [], events: [], max_event_id: 0 }))
  const told: PeerState[] = []
  const broadcast = async (_: unknown, states: PeerState[]) => ({ ok: told.push(...states) > 0 })
  const till = testTill(openTestStore(), { cloud, peers: { ...noPeers, broadcast } })
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t1', 'room', '1')").run()
    tx.prepare("INSERT INTO orders (id, status, table_id) VALUES ('other', 'in-progress', 't1')").run()
  })
  // The first poll reminds the back office of t1 and notes the order as reminded; the second finds
  // the note and keeps silent. The list below must therefore hold exactly one entry.
  for (const _ of [1, 2]) await pollPeerEvents(till)
  expect(told).toMatchObject([{ entity_id: 't1', payload: { order_id: 'other' } }])
})

test('a till that went back to a backup says of no bill that it had closed that it is open', async () => {
  const payload = { table_id: 't1', occupied: false, ended_order_id: 'order-1', ended_status: 'closed' }
  // Own events are kept out of the news, but they still count when the poll gathers which orders
  // have ended.
  const own = { event_type: 'table.changed', payload, mine: true }
  const cloud = testCloud(() => accepted({ ok: true, states: [], events: [own], max_event_id: 7 }))
  const told: PeerState[] = []
  const broadcast = async (_: unknown, states: PeerState[]) => ({ ok: told.push(...states) > 0 })
  const till = testTill(openTestStore(), { cloud, peers: { ...noPeers, broadcast } })
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t1', 'room', '1')").run()
    // The restored store believes the order is in progress. Without the ended event, the poll
    // would announce t1 as taken, as in the test before.
    tx.prepare("INSERT INTO orders (id, status, table_id) VALUES ('order-1', 'in-progress', 't1')").run()
  })
  await pollPeerEvents(till)
  expect(told).toEqual([])
})
