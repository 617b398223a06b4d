import { expect, test } from 'vitest'
import { isClusterRetry, isPermanentRejection } from './refusals'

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
  const answer = { ok: false, status, reason } as const
  const found = isClusterRetry(answer) ? 'elsewhere' : isPermanentRejection(answer) ? 'drop' : 'keep'
  expect(found).toBe(fate)
})
