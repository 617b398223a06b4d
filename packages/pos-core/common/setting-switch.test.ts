/*
 * Holds settingOn to its rule, blanks, words and null included.
 */
import { expect, test } from 'vitest'
import { settingOn } from './setting-switch'

test('only "0" turns such a switch off', () => {
  expect(['0', ' 0 ', 'no', '', null].map(settingOn)).toEqual([false, false, true, true, true])
})
