/*
 * Drives the sharing with a fake search that only keeps its callbacks, so the test decides when a
 * name is found.
 */
import type { LookupFunction } from 'node:net'
import { expect, test } from 'vitest'
import { shareLookups } from './lookup'

test('a name that takes long to find is asked for once, however many wait for it', () => {
  const asked: [string, Parameters<LookupFunction>[2]][] = []
  const lookup = shareLookups((name, _options, done) => void asked.push([name, done]))
  const found: unknown[] = []
  for (const name of ['api.test', 'api.test', 'backup.test']) {
    lookup(name, {}, (_error, address) => found.push([name, address]))
  }
  expect(asked.map(([name]) => name)).toEqual(['api.test', 'backup.test'])
  asked[0]![1](null, '192.0.2.1', 4)
  expect(found).toEqual([
    ['api.test', '192.0.2.1'],
    ['api.test', '192.0.2.1'],
  ])
  // The answer has removed the entry, so this searches again: an answer is shared, not kept.
  lookup('api.test', {}, () => {})
  expect(asked).toHaveLength(3)
})
