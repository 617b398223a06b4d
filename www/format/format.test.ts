/*
 * Pins how money, quantities, times, colours and stock levels are read and shown. The expected
 * texts are French and the local zone is Brussels, both set before the first test. Language and
 * currency are shared by the tests, so one that changes them has to put them back for those after
 * it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { contrastHsl, contrastTextColor, dominantPixel, hexToHsl, hexWithAlpha } from './colour'
import { currencySymbol, formatMoney, formatWhole, setCurrency, typedMoney } from './money'
import { quantityText } from './quantity'
import { stockLevel } from './stock'
import {
  formatElapsed,
  formatUiDate,
  formatWait,
  parseServerTimestamp,
  pickupBrief,
  pickupParts,
} from './time'

/**
 * Read while the module loads, before `beforeAll` overwrites it.
 */
const zone = process.env.TZ
beforeAll(async () => {
  process.env.TZ = 'Europe/Brussels'
  await translator.changeLanguage('fr')
})
afterAll(() => {
  // Assigning undefined to an environment variable would store the text "undefined", hence the
  // delete.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

// One dot or comma before three digits groups thousands in "1.250" and "1,250", while "0.125" is a
// fraction, rounded to cents. Text without a number counts as 0.
test.each([
  ['12,5', 12.5],
  ['1.250', 1250],
  ['1,250', 1250],
  ['1.250,50', 1250.5],
  ['1 250,50 €', 1250.5],
  ['1250.00', 1250],
  ['0.125', 0.13],
  ['x', 0],
])('who types %s means %d', (typed, amount) => expect(typedMoney(typed)).toBe(amount))

test('amounts and quantities follow the language and the currency of the shop', async () => {
  // Formatted amounts may hold non-breaking spaces, which look the same but would not equal the
  // plain ones typed here.
  const plain = (text: string) => text.replace(/\s/g, ' ')
  expect(plain(formatMoney(3.5))).toBe('3,50 €')
  expect([2, 0.125, 1200, 1.5].map(quantityText)).toEqual(['2', '0,125', '1200', '1,5'])
  setCurrency('EURO')
  // The sign is expected to hold whether "EURO" or "€" was given, and " chf " to work despite its
  // spaces and small letters.
  setCurrency('€')
  expect(currencySymbol()).toBe('€')
  setCurrency(' chf ')
  expect(plain(formatMoney(1234.5))).toBe('1 234,50 CHF')
  setCurrency('EUR')
  await translator.changeLanguage('en')
  expect(formatMoney(3.5)).toBe('€3.50')
  expect(formatWhole(5)).toBe('€5')
  // Later tests expect French words, so the language goes back here.
  await translator.changeLanguage('fr')
  expect(formatMoney(2, 'E')).toBe('2.00 E')
})

test('stamps: a bare date is local, a time without zone is UTC, a zone is kept', () => {
  expect(parseServerTimestamp('2024-03-01')).toEqual(new Date(2024, 2, 1))
  expect(parseServerTimestamp('2024-03-01 12:30:00').toISOString()).toBe('2024-03-01T12:30:00.000Z')
  expect(parseServerTimestamp('2024-03-01T12:30').toISOString()).toBe('2024-03-01T12:30:00.000Z')
  expect(parseServerTimestamp('2024-03-01T12:30:00+01:00').toISOString()).toBe('2024-03-01T11:30:00.000Z')
  expect(formatUiDate('2024-03-01')).toBe('01/03/2024')
  expect(formatUiDate('soon')).toBe('soon')
  expect(formatUiDate(null)).toBe('')
})

// Brussels is two hours ahead of UTC in July, so a conversion would show 12:15; the digits must
// come through unchanged.
test('a pick-up time is the one that the guest chose, in any zone', () => {
  expect(pickupParts('2024-07-01 10:15:00')).toEqual({ day: '01/07/2024', time: '10:15' })
  expect(pickupParts('13:30')).toEqual({ day: '', time: '13:30' })
  expect([pickupBrief('2024-07-01 10:15:00'), pickupBrief('13:30')]).toEqual(['lun. 1 10:15', '13:30'])
})

// Seconds round up: 59.2 becomes 60 and so one minute, and 61 already counts as two.
test.each([
  [0, '1 s'],
  [45, '45 s'],
  [59.2, '1 min'],
  [61, '2 min'],
])('a wait of %f s', (seconds, text) => expect(formatWait(seconds)).toBe(text))

test.each([
  [0.5, "à l'instant"],
  [-3, "à l'instant"],
  [59, '59m'],
  [125, '2h 5m'],
])('an order of %f minutes', (minutes, text) => {
  // A fixed clock is passed in, so the result does not hang on when the test runs. Minus three
  // minutes puts the order in the future, which still reads as just now.
  const now = Date.UTC(2024, 2, 1, 12)
  expect(formatElapsed(new Date(now - minutes * 60_000).toISOString(), now)).toBe(text)
})

test('colours', () => {
  expect(hexToHsl('#2563EB')).toBe('221 83% 53%')
  expect(hexToHsl('fff')).toBe('0 0% 100%')
  // Blue above green makes the sector negative, and the added 6 brings it round to 345 degrees.
  expect(hexToHsl('#FF0040')).toBe('345 100% 50%')
  expect(hexToHsl('#12345')).toBe('0 0% 0%')
  // "red" is no hex colour, so it gets the default white.
  expect([contrastHsl('#EAB308'), contrastHsl('#2563EB'), contrastHsl('red')]).toEqual([
    '0 0% 10%',
    '0 0% 100%',
    '0 0% 100%',
  ])
  // Orange with white on it can't be read, though both are light.
  expect(['FFD700', '#2563EB', '#F97316', '#DF4A4A'].map(contrastTextColor)).toEqual([
    '#111827',
    '#fff',
    '#111827',
    '#000',
  ])
  // 0.14 * 255 is 35.7, rounded to 36, or hex 24. An alpha of 2 is held at 1, and three digits are
  // not accepted here.
  expect([hexWithAlpha('2563eb', 0.14), hexWithAlpha('2563eb', 2), hexWithAlpha('#abc', 1)]).toEqual([
    '#2563eb24',
    '#2563ebff',
    undefined,
  ])
})

test("a logo's colour is its vivid one, else a grey that shows, else nothing", () => {
  const pixels = (...colours: [number, number, number, number, count: number][]) =>
    colours.flatMap(([r, g, b, a, count]) => Array.from({ length: count }, () => [r, g, b, a]).flat())
  // Three vivid pixels beat fifty white ones. Channels are rounded to steps of 24, so 230 becomes
  // 240 (F0) and 20 becomes 24 (18).
  expect(dominantPixel(pixels([255, 255, 255, 255, 50], [230, 20, 20, 255, 3]))).toBe('#F01818')
  expect(dominantPixel(pixels([255, 255, 255, 255, 50], [120, 120, 120, 255, 3]))).toBe('#787878')
  // Pixels with an alpha below 128 are not counted, so nothing is left to choose from.
  expect(dominantPixel(pixels([230, 20, 20, 0, 50]))).toBeNull()
})

// The minimum itself already counts as low, and an unknown quantity gives no level.
test.each([
  [0, 5, 'sold_out'],
  [5, 5, 'low'],
  [6, 5, null],
  [3, 0, null],
  [null, 5, null],
])('stock %s of at least %s', (quantity, minimum, level) => expect(stockLevel(quantity, minimum)).toBe(level))
