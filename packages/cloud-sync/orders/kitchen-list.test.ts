/*
 * Checks the kitchen list against a scripted cloud: the history path that is asked, failures that
 * end as an empty list, and the answer without a connection.
 */
import { noCloud } from '@zoltpos/till/cloud'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud } from '../line/testing'
import { kdsHistory, kdsList, kdsSetStatus } from './kitchen-list'

// 0 and 'soon' fall back to 24, -5 is raised to 1, 100 is cut to 72 and 12.6 rounds to 13.
test.each([
  [0, 24],
  [-5, 1],
  [100, 72],
  [12.6, 13],
  ['soon', 24],
])('a history of %s hours asks for %i', async (hours, asked) => {
  const cloud = testCloud()
  await kdsHistory({ cloud }, 'bar', hours)
  expect(cloud.asked[0]?.path).toBe(`/api/pos/kds/history?station=bar&hours=${asked}&limit=200`)
})

test.each([
  ['no list', accepted({ tickets: 'none' })],
  ['no body', accepted(null)],
  ['a refusal', refused(500)],
])('%s is an empty kitchen list', async (_case, answer) => {
  expect(await kdsList({ cloud: testCloud(() => answer) })).toEqual([])
})

test('a till that was never connected says so', async () => {
  expect(await kdsSetStatus({ cloud: noCloud }, 'k', 'ready')).toEqual({
    ok: false,
    status: 0,
    reason: 'not_activated',
  })
})
