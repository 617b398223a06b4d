/*
 * Pins down what becomes of a row after a failed answer, and which bodies turn a status 200 into a
 * success.
 */
import { expect, test } from 'vitest'
import { answerOf, isClusterRetry, isPermanentRejection } from './refusals'
import { refused } from './testing'

// A reason such as `home_fenced` counts only with 503 or 409, up to its colon: with 500 the row is
// kept.
test.each([
  [400, 'bad_request', 'drop'],
  [404, 'http_404', 'drop'],
  [401, 'http_401', 'keep'],
  [429, 'overloaded', 'keep'],
  [422, 'payload_corrupt: 9 of 10 bytes', 'keep'],
  [500, 'home_fenced', 'keep'],
  [503, 'maintenance', 'keep'],
  [0, 'network_error', 'keep'],
  [421, 'anything', 'elsewhere'],
  [503, 'home_fenced: node 3', 'elsewhere'],
  [409, 'company_moving', 'elsewhere'],
  [409, 'duplicate', 'drop'],
])('an answer %i "%s" means: %s', (status, reason, fate) => {
  // The record matters: without one no status is a permanent refusal.
  const answer = { ok: false, status, reason, json: { ok: false } } as const
  const found = isClusterRetry(answer) ? 'elsewhere' : isPermanentRejection(answer) ? 'drop' : 'keep'
  expect(found).toBe(fate)
})

test('a page without a record refuses nothing: it comes from another device', () => {
  expect(isPermanentRejection(refused(404, 'http_404', '<html>'))).toBe(false)
})

// Without a record the status falls to 0, which `isOutOfReach` takes for nobody answering; a
// refusal in a record keeps its 200.
test.each([
  ['a record', { events: [] }, [true, 200]],
  ['a refusal', { ok: false, reason: 'closed' }, [false, 200]],
  ['a page', undefined, [false, 0]],
  ['a list', [], [false, 0]],
  ['nothing', null, [false, 0]],
])('what %s with the status 200 is worth', (_, json, expected) => {
  const { ok, status } = answerOf({ ok: true, status: 200 }, json)
  expect([ok, status]).toEqual(expected)
})
