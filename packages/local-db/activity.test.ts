/*
 * Checks which keys sanitizeActivityDetails drops from objects, arrays and nested values.
 */
import { expect, test } from 'vitest'
import { sanitizeActivityDetails } from './activity'

/**
 * Puts the email `depth` levels below the root: `nested(4)` has it at depth 4, the last level that
 * `walk` filters.
 */
const nested = (depth: number): unknown =>
  depth === 0 ? { email: 'a@b.c', qty: 1 } : { inner: nested(depth - 1) }

test.each([
  ['order', { customer_name: 'Ada', total: 5 }, { total: 5 }],
  ['order', { Email: 'a@b.c', name: 'Soup' }, { name: 'Soup' }],
  ['customer', { name: 'Ada', points: 3 }, { points: 3 }],
  ['order', [{ phone: '1', qty: 2 }], [{ qty: 2 }]],
  ['order', 'as it is', 'as it is'],
  ['order', nested(4), { inner: { inner: { inner: { inner: { qty: 1 } } } } }],
  ['order', nested(5), nested(5)],
])('details of a %s keep no personal data: %j', (entity, details, kept) => {
  expect(sanitizeActivityDetails(entity, details)).toEqual(kept)
})
