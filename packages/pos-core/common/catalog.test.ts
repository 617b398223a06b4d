/*
 * Checks how a product gets its selling price, how lists of products are ordered, and how a search
 * finds a name. The sorting cases mix accents, capitals and numbers, so that plain string
 * comparison would fail them.
 */
import { expect, test } from 'vitest'
import { byPlace, grossPriceFor, matchesSearch, type SortMode, sortProducts } from './catalog'

test.each([
  ['its own list', { price: 10, price_list2: 8 }, 2, 8],
  ['no price on the list', { price: 10, price_list2: null, price_list3: 0 }, 2, 10],
  ['a zero price on the list', { price: 10, price_list3: 0 }, 3, 10],
  ['net of VAT', { price: 10, price_includes_vat: 0, vat_rate: 22 }, 1, 12.2],
  ['VAT included when nobody says', { price: 10, price_includes_vat: null, vat_rate: 22 }, 1, 10],
])('price: %s', (_, product, list, price) => {
  // The net case is 10 × 1.22 = 12.2. An empty or zero price on a list falls back to the first
  // price.
  expect(grossPriceFor(product, list)).toBe(price)
})

const products = [
  { name: 'Pizza 10', price: 5 },
  { name: 'Éclair', price: 2 },
  { name: 'pizza 9', price: 5 },
  { name: 'eclair', price: 3 },
]

// Éclair and eclair compare as equal, so they keep their given order in both name sorts. Equal
// prices fall back to the name, ascending even in price_desc: pizza 9 stays before Pizza 10.
test.each<[SortMode, string[]]>([
  ['manual', ['Pizza 10', 'Éclair', 'pizza 9', 'eclair']],
  ['name_asc', ['Éclair', 'eclair', 'pizza 9', 'Pizza 10']],
  ['name_desc', ['Pizza 10', 'pizza 9', 'Éclair', 'eclair']],
  ['price_asc', ['Éclair', 'eclair', 'pizza 9', 'Pizza 10']],
  ['price_desc', ['pizza 9', 'Pizza 10', 'eclair', 'Éclair']],
])('sorted by %s', (mode, names) => {
  expect(sortProducts(products, mode).map((product) => product.name)).toEqual(names)
})

test('what the shop has given no place stands as people count', () => {
  // An equal sort_order leaves the decision to the name, while -1 puts Standard ahead of them.
  const sizes = ['Size 42', 'Size 9', 'Size 10'].map((name) => ({ name, sort_order: 0 }))
  const first = { name: 'Standard', sort_order: -1 }
  expect([...sizes, first].sort(byPlace).map(({ name }) => name)).toEqual([
    'Standard',
    'Size 9',
    'Size 10',
    'Size 42',
  ])
})

test('a product is found by its name in any language', () => {
  const soup = { name: 'Zuppa', name_translations: '{"fr":"Soupe","nl":null}' }
  expect(['', ' ZUP', 'oupe', 'soep'].map((text) => matchesSearch(soup, text))).toEqual([
    true,
    true,
    true,
    false,
  ])
  // Translations that can't be parsed must not make the search throw; the product's own name still
  // counts.
  expect(matchesSearch({ name: 'Zuppa', name_translations: '{broken' }, 'soupe')).toBe(false)
  expect(matchesSearch({ name: 'Crème brûlée' }, 'creme')).toBe(true)
  expect(matchesSearch({ name: 'Bœuf à l’ancienne' }, "boeuf a l'a")).toBe(true)
})
