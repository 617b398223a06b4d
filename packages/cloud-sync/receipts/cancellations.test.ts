/*
 * Checks the outbox of cancellations and cash movements: which path each event takes, and what
 * becomes of it when the back office refuses or can't be reached. The column sent tells the
 * outcome, with 1 for accepted, 0 for still waiting and -1 for dropped.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import {
  flushCancellations,
  queueCashMovement,
  recordCancellation,
  recordCancelledTicket,
} from './cancellations'

/** A till whose back office gives these answers, in turn, and then accepts. */
function openTill(answers: CloudAnswer[] = []) {
  // Each request uses up one answer, so the order of the list is the order of the requests.
  const cloud = testCloud(() => answers.shift() ?? accepted())
  const till = testTill(openTestStore(), { cloud })
  const sent = () =>
    till.db
      .prepare<{ sent: number }>('SELECT sent FROM cancellation_outbox ORDER BY rowid')
      .all()
      .map((row) => row.sent)
  return { till, cloud, sent }
}

test('each kind of event goes its own way, under an id of its own', async () => {
  const { till, cloud, sent } = openTill()
  // No member of staff has this id, so the name in the body below is null.
  till.db.write((tx) =>
    queueCashMovement(tx, { id: 'move', type: 'in', amount: 20, staffId: 'gone' }, till.clock.now()),
  )
  await flushCancellations(till)
  recordCancelledTicket(till, { total: 9, items: [{ product_name: 'Soup' }] })
  await flushCancellations(till)
  recordCancellation(till, { product_name: 'Beer', created_at: '2027-01-04T08:00:00Z' })
  await flushCancellations(till)
  // A ticket without items queues nothing, which is why only three rows are found at the end. The
  // hour in the expected time is left open because it depends on the time zone.
  recordCancelledTicket(till, { total: 9, items: [] })
  expect(cloud.asked.map((ask) => [ask.path, ask.body])).toEqual([
    [
      '/api/pos/cash-movement',
      {
        id: 'move',
        type: 'in',
        amount: 20,
        reason: null,
        staff_name: null,
        created_at: expect.stringMatching(/^2027-01-04 \d\d:00:00$/),
      },
    ],
    ['/api/pos/cancelled-ticket', expect.objectContaining({ total: 9, items: [{ product_name: 'Soup' }] })],
    [
      '/api/pos/item-cancellation',
      { id: expect.any(String), product_name: 'Beer', created_at: '2027-01-04T08:00:00Z' },
    ],
  ])
  expect(sent()).toEqual([1, 1, 1])
})

test('what waits is sent in order until the network is gone; only a final refusal drops it', async () => {
  // Row 1 is accepted. The same 404 keeps the cash movement of row 2 but drops row 3. Row 4 is
  // dropped without a request, row 5 waits after the 503, and row 6 finds no network, so row 7
  // isn't tried.
  const { till, cloud, sent } = openTill([
    accepted(),
    refused(404, 'route_not_found'),
    refused(404, 'route_not_found'),
    refused(503),
    unreachable,
  ])
  const rows: [string, string][] = [
    ['1', '{}'],
    ['2', '{"kind":"cash"}'],
    ['3', '{"product_name":"Soup"}'],
    ['4', 'no json'],
    ['5', '{}'],
    ['6', '{}'],
    ['7', '{}'],
  ]
  till.db.write((tx) => {
    for (const row of rows)
      tx.prepare('INSERT INTO cancellation_outbox (id, payload) VALUES (?, ?)').run(...row)
  })
  // Two flushes at once must not send anything twice: five requests are made in all.
  await Promise.all([flushCancellations(till), flushCancellations(till)])
  expect(sent()).toEqual([1, 0, -1, -1, 0, 0, 0])
  expect(cloud.asked.length).toBe(5)
})

test('a till that was never connected keeps its events', async () => {
  const { till, cloud, sent } = openTill()
  // Without a token no request is made, and the event stays at 0 for later.
  cloud.token = () => null
  recordCancellation(till, null)
  await flushCancellations(till)
  expect([cloud.asked, sent()]).toEqual([[], [0]])
})
