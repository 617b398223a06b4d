/*
 * Runs each validator over numbers it must accept and numbers it must refuse.
 */
import { expect, test } from 'vitest'
import { isValidBeVat, isValidEstNo, isValidInsz, isValidPosId } from './identifiers'

// For nine zeros the check is 97 - 0 = 97; with the 2 in front, 2000000000 % 97 = 68 gives 29, so
// both endings are right.
test.each([
  [
    isValidInsz,
    ['00000000097', '00000000029', '85.07.30-033.28', '85073003357'],
    ['85073003329', '8507300332', ''],
  ],
  [isValidBeVat, ['BE0123456749', 'be 0123.456.749'], ['BE0123456748', '0123456749', 'BE2123456749']],
  [isValidEstNo, ['2.123.456.791'], ['2123456792', '1123456791']],
  [isValidPosId, ['CZLT001ABCDEFG'], ['czlt001abcdefg', ' CZLT001ABCDEFG', 'CZLT001ABCDEF']],
])('%o knows its numbers by their check digits', (isValid, right, wrong) => {
  // Comparing the leftovers makes a failure show the offending text.
  expect(right.filter((text) => !isValid(text))).toEqual([])
  expect(wrong.filter(isValid)).toEqual([])
})
