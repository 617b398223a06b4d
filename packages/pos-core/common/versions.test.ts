/*
 * Checks the order of versions, which goes by number and not by text, and the two questions built
 * on it.
 */
import { expect, test } from 'vitest'
import { compareVersions, isBehindCritical, isNewer } from './versions'

// Missing parts count as 0, so an empty version is 0 and lies behind 0.1.
test.each([
  ['2.4', '2.4.0', 0],
  ['v2.10.0', '2.9.9', 1],
  ['2.4.1-beta.3', '2.4.1', 0],
  ['2.4.1+7', '2.4.1', 0],
  [' 2.4.1.1', '2.4.1', 1],
  ['', '0.1', -1],
])('version %j against %j gives %i', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order)
})

test('any version is newer than none, and none is newer than nothing', () => {
  expect([isNewer('2.4.1', ''), isNewer('', '2.4.1'), isNewer('', ''), isNewer('2.4.1', '2.4.1')]).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('only versions of three numbers count for the version that the back office asks for', () => {
  const behind = [
    ['2.4.9', '2.5.0'],
    ['2.4.9', ' 2.4.10 '],
    ['2.4', '2.5.0'],
    ['2.4.9', '2.4.10-beta'],
    ['2.4.9.1', '2.5.0'],
    ['2.5.0', '2.5.0'],
  ].map(([current = '', critical = '']) => isBehindCritical(current, critical))
  expect(behind).toEqual([true, true, false, false, false, false])
})
