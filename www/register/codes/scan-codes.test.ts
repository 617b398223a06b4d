/*
 * Pins down how codes are recognised and what they are worth, with literal codes whose digits can
 * be counted off by hand. The functions under test need no store or server; the gift card
 * generator takes its lookup and its digits as arguments, which makes its draws predictable.
 */
import { expect, test } from 'vitest'
import {
  classifyScanCode,
  generateGiftCardCode,
  isValidEan13,
  markdownLinePrice,
  parseMarkdownBarcode,
  parseScaleBarcode,
  scaleBarcodeApplies,
} from './scan-codes'

test('a scale label needs its check digit, a value and a mode', () => {
  // The first twelve digits, weighted 1 and 3 in turn, add up to 89, so the check digit has to be
  // 1.
  expect([isValidEan13('4006381333931'), isValidEan13('4006381333932')]).toEqual([true, false])
  // After the first two digits come five for the article, 01234, and five for the value, 00150;
  // the last is the check digit.
  expect(parseScaleBarcode('2101234001509', 'price')).toEqual({ plu: '01234', value: 150 })
  expect(parseScaleBarcode('2101234001509', 'off')).toBeNull()
  expect(parseScaleBarcode('2101234001500', 'price')).toBeNull()
  // The same label with nothing on the scale.
  expect(parseScaleBarcode('2101234000007', 'price')).toBeNull()
})

test('weight labels are for goods sold by weight, price labels for all', () => {
  const applies = (sold_by_weight: number, mode: 'price' | 'weight') =>
    scaleBarcodeApplies({ sold_by_weight }, mode)
  expect([applies(0, 'weight'), applies(1, 'weight'), applies(0, 'price')]).toEqual([false, true, true])
})

test('a markdown sticker lowers a price and never raises it', () => {
  // Behind 98 stand six digits of cents, 000250, and then the article's barcode. The spaces around
  // it are trimmed before the length is checked.
  expect(parseMarkdownBarcode(' 980002505412345 ')).toEqual({ barcode: '5412345', price: 2.5 })
  expect(parseMarkdownBarcode('98000250541234')).toBeNull()
  expect(parseMarkdownBarcode('980000005412345')).toBeNull()
  expect(markdownLinePrice(4, 2.5, 3)).toEqual({
    unit_price: 4,
    discount_value: 4.5,
    discount_type: 'sticker',
  })
  expect(markdownLinePrice(2, 2.5, 3)).toEqual({ unit_price: 2, discount_value: null, discount_type: null })
})

test.each([
  ['29123456789012', 'gift_card'],
  ['28123456789012', 'coupon'],
  ['2912345678901', null],
  ['vd-17', 'vidange'],
  ['HOLDAB12', 'hold'],
  ['HOLD12', null],
])('%s is %s', (code, kind) => expect(classifyScanCode(code)).toBe(kind))

test('a new gift card takes a free code, and gives up after twenty', () => {
  // Twelve zeros make the first code, which is taken; from the thirteenth draw on each digit is 1,
  // so the second attempt succeeds.
  let drawn = 0
  expect(
    generateGiftCardCode(
      'gift_card',
      (code) => code === '29000000000000',
      () => (drawn++ < 12 ? 0 : 1),
    ),
  ).toBe('29111111111111')
  let tried = 0
  expect(() => generateGiftCardCode('gift_card', () => ++tried > 0)).toThrow('reserved_code_exhausted')
  expect(tried).toBe(20)
})
