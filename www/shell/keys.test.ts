/*
 * Feeds keys with invented times to a new scan recognizer and looks at its answer to the last key.
 * One table holds readers whose code has to be recognised, the other holds people whose typing
 * must not pass for one.
 */
import { expect, test } from 'vitest'
import { createScanRecognizer } from './keys'

/** Types one key after the other, `after` ms each; `pauses` are longer, by place. */
function ends(keys: string[], after: number, pauses: Record<number, number> = {}) {
  const isCodeEnd = createScanRecognizer()
  let at = 1000
  let isCode = false
  for (const [place, key] of keys.entries()) {
    at += pauses[place] ?? after
    isCode = isCodeEnd(key, at)
  }
  return isCode
}

const bottle = [...'5410041001204', 'Enter']
const can = [...'54490109', 'Enter']

// The can only just passes: three fast keys, one falter back to 2, then four more fast ones with
// Enter make the 6 that are needed. The slow bottle passes by its 13 digits.
test.each([
  ['a bottle', bottle, 8, {}],
  ['a bottle whose reader falters', bottle, 8, { 7: 90 }],
  ['a can whose reader falters', can, 8, { 4: 90 }],
  ['a bottle whose reader is slow', bottle, 90, {}],
  ['a reader that ends with two Enters', [...bottle, 'Enter'], 8, {}],
  [
    'a reader that holds Shift for its digits',
    [...'541004'].flatMap((key) => ['Shift', key]).concat('Enter'),
    4,
    {},
  ],
])('%s is a code', (_, keys, after, pauses) => expect(ends(keys, after, pauses)).toBe(true))

// The quick hand reaches 5 at Enter, one too few. The pause of 500 ms starts the count anew, which
// leaves 7 digits.
test.each([
  ['the largest amount', [...'99999999', 'Enter'], 70, {}],
  ['an amount right after another one', [...'12000', 'Enter', ...'12000', 'Enter'], 90, {}],
  ['a quick hand that pays twice', [...'1001000', 'Enter'], 40, { 3: 90 }],
  ['an amount that is corrected', [...'123456', 'Backspace', ...'2345', 'Enter'], 90, {}],
  ['an amount after a code', [...bottle, ...'2000', 'Enter'], 90, {}],
  ['a button that is reached with held keys', [...Array(12).fill('Tab'), 'Enter'], 30, {}],
  ['a number that is looked up and typed in parts', bottle, 90, { 6: 500 }],
])('%s is none', (_, keys, after, pauses) => expect(ends(keys, after, pauses)).toBe(false))
