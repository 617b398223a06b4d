/*
 * Checks how gift-card holds are gathered from payments, kept on an order and sent from the
 * outbox. The first tests call holdCommitsFromPayments alone; the others use a test store with one
 * order and a cloud that records requests and answers by hold id.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { type CloudAnswer, type CloudRequest, noCloud } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused } from '../line/testing'
import {
  addOrderGiftHold,
  flushGiftHoldOutbox,
  holdCommitsFromPayments,
  orderGiftHolds,
  queueGiftHoldCommits,
  queueGiftHoldReleases,
  takeOrderGiftHolds,
} from './gift-holds'

/**
 * A line that passes all checks; the fields given replace its own, and an undefined `code` does so
 * too.
 */
const card = (line: object) => ({ media: 'gift_card', hold_id: 'hold-0001', code: 'gc1', amount: 5, ...line })

test('lines paid from one hold are committed as one amount', () => {
  // The first and third line share a hold: 10.25 + 5.1 = 15.35. The second has no code, so its
  // label is trimmed and put in capitals, and the amount stays 5.
  const lines = [
    card({ amount: 10.25 }),
    card({ hold_id: 'hold-0002', code: undefined, label: ' gc2 ' }),
    card({ amount: 5.1 }),
  ]
  expect(holdCommitsFromPayments(lines)).toEqual([
    { hold_id: 'hold-0001', code: 'GC1', amount: 15.35 },
    { hold_id: 'hold-0002', code: 'GC2', amount: 5 },
  ])
})

// Each case breaks one condition. "hold-01" has seven characters where an id needs eight, and a
// blank code is empty once trimmed.
test.each([{ is_change: true }, { media: 'avoir' }, { hold_id: 'hold-01' }, { code: ' ' }, { amount: 0 }])(
  'nothing is committed for a line with %j',
  (line) => {
    expect(holdCommitsFromPayments([card(line)])).toEqual([])
  },
)

function till(answers: Record<string, CloudAnswer['status']> = {}) {
  const sent: CloudRequest[] = []
  const db = openTestStore()
  db.write((tx) => tx.prepare("INSERT INTO orders (id, type) VALUES ('o1', 'counter')").run())
  const cloud = {
    ...noCloud,
    // Without a token the flush would return before sending anything.
    token: () => 'token',
    request: async (ask: CloudRequest): Promise<CloudAnswer> => {
      sent.push(ask)
      const status = answers[(ask.body as { hold_id: string }).hold_id] ?? 200
      return status === 200 ? accepted({ ok: true }) : refused(status)
    },
  }
  return { ...testTill(db, { cloud }), sent }
}

test('an order keeps one hold per id, the newest last, until they are taken off', () => {
  const { db } = till()
  const [first, second] = [
    { hold_id: 'hold-0001', code: 'A', amount: 5 },
    { hold_id: 'hold-0002', code: 'B', amount: 3 },
  ]
  db.write((tx) => {
    expect(addOrderGiftHold(tx, 'o1', first)).toBe(true)
    expect(addOrderGiftHold(tx, 'o1', second)).toBe(true)
    // The same id replaces the earlier hold and moves to the end, which is why `second` comes
    // first below.
    expect(addOrderGiftHold(tx, 'o1', { ...first, amount: 4 })).toBe(true)
    expect(addOrderGiftHold(tx, 'unknown', first)).toBe(false)
    expect(takeOrderGiftHolds(tx, 'o1')).toEqual([second, { ...first, amount: 4 }])
    // It was paid while the back office reserved the money.
    tx.prepare("UPDATE orders SET status = 'closed' WHERE id = 'o1'").run()
    expect(addOrderGiftHold(tx, 'o1', first)).toBe(false)
  })
  expect(orderGiftHolds(db, 'o1')).toEqual([])
})

test('the outbox keeps what may still succeed and drops what never will', async () => {
  // Status 0 stands for no connection. It comes last so that the run reaches all the refusals
  // before it.
  const refusals = {
    'hold-token': 401,
    'hold-right': 403,
    'hold-taken': 409,
    'hold-early': 425,
    'hold-busy': 429,
    'hold-gone': 404,
    'hold-late': 0,
  }
  const shop = till(refusals)
  shop.db.write((tx) => {
    for (const id of ['hold-good', ...Object.keys(refusals), 'hold-next']) {
      queueGiftHoldCommits(tx, [{ hold_id: id, code: 'A', amount: 5 }])
    }
  })
  // Eight are tried: the good one and the seven listed. The lost connection ends the run, so
  // "hold-next" is never sent.
  expect(await flushGiftHoldOutbox(shop)).toEqual({ tried: 8, ok: 1 })
  const left = shop.db
    .prepare('SELECT hold_id, attempts, last_error FROM giftcard_hold_outbox ORDER BY rowid')
    .all()
  // "hold-late" keeps zero attempts, because being out of reach isn't counted against a hold. The
  // 409 stays, since another sale may yet let go of the balance.
  expect(left).toEqual([
    { hold_id: 'hold-token', attempts: 1, last_error: 'http_401' },
    { hold_id: 'hold-right', attempts: 1, last_error: 'http_403' },
    { hold_id: 'hold-taken', attempts: 1, last_error: 'http_409' },
    { hold_id: 'hold-early', attempts: 1, last_error: 'http_425' },
    { hold_id: 'hold-busy', attempts: 1, last_error: 'http_429' },
    { hold_id: 'hold-late', attempts: 0, last_error: null },
    { hold_id: 'hold-next', attempts: 0, last_error: null },
  ])
  // Just the 404 is final: its row is deleted and the refusal goes to the activity log.
  expect(shop.db.prepare('SELECT action, entity_id FROM activity_log').all()).toEqual([
    { action: 'giftcard.commit_refused', entity_id: 'hold-gone' },
  ])
})

test('a hold is released once, however often it is asked', async () => {
  const shop = till()
  shop.db.write((tx) => {
    // The repeated id counts once; "short" is too short and 7 is no string.
    expect(queueGiftHoldReleases(tx, ['hold-0001', 'hold-0001', 'short', 7])).toBe(1)
    // Still 1, as valid ids are counted and not new rows. The request id made from the hold id
    // keeps a second row out.
    expect(queueGiftHoldReleases(tx, ['hold-0001'])).toBe(1)
  })
  await flushGiftHoldOutbox(shop)
  expect(shop.sent.map(({ path, body }) => ({ path, body }))).toEqual([
    { path: '/api/pos/gift-cards/release', body: { hold_id: 'hold-0001' } },
  ])
})
