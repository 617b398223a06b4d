/*
 * Checks that a missing, blank or broken translation falls back to the name, and that a line swaps
 * only the product's name within its own.
 */
import { expect, test } from 'vitest'
import { translatedName, translateLineNames } from './translations'

test.each([
  ['{"nl":"Soep"}', 'nl', 'Soep'],
  ['{"nl":"Soep"}', 'fr', 'Zuppa'],
  ['{"nl":"  "}', 'nl', 'Zuppa'],
  ['{"nl":"Soep"}', null, 'Zuppa'],
  ['{broken', 'nl', 'Zuppa'],
  ['null', 'nl', 'Zuppa'],
  [null, 'nl', 'Zuppa'],
])('with %s the reader of %s sees %s', (translations, language, name) => {
  expect(translatedName('Zuppa', translations, language)).toBe(name)
})

// The $& in the translation would be expanded by a string replace; cut and joined, it stays.
// Zuppa2 is left alone since a digit follows the name.
test('what a line adds to the name of its product stays', () => {
  const products = [{ id: 'p', name: 'Zuppa', name_translations: '{"en":"Soup $& Co"}' }]
  const lines = [
    { product_id: 'p', product_name: 'Zuppa (XL)' },
    { product_id: 'p', product_name: 'Renamed' },
    { product_id: 'p', product_name: 'Zuppa2' },
    { product_id: null, product_name: 'Zuppa' },
  ]
  expect(translateLineNames(lines, products, 'en').map((line) => line.product_name)).toEqual([
    'Soup $& Co (XL)',
    'Renamed',
    'Zuppa2',
    'Zuppa',
  ])
})
