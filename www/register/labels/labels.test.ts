/*
 * Checks the ranking, the articles left out and the default limit of the label search.
 */
import { expect, test } from 'vitest'
import { searchLabelProducts } from './label-search'

const products = [
  { name: 'Éclair au café', barcode: '5401' },
  { name: 'Café moulu', barcode: '5402', sku: 'CAF' },
  { name: 'Tasse', barcode: '5403', sku: 'cafe' },
  { name: 'Café en grains', barcode: '  ' },
  { name: 'Café glacé', barcode: '5405', active: 0 },
]
const found = (query: string) => searchLabelProducts(products, query).map(({ name }) => name)

test('the best match comes first, whatever its accents', () => {
  // The query equals the sku of Tasse (100), starts the name of Café moulu (60) and stands inside
  // the third (40). The blank barcode and the inactive article drop out.
  expect(found(' CAFÉ')).toEqual(['Tasse', 'Café moulu', 'Éclair au café'])
  expect(found('5403')).toEqual(['Tasse'])
  expect(found('')).toEqual(['Café moulu', 'Éclair au café', 'Tasse'])
})

test('no more than sixty', () => {
  const many = Array.from({ length: 75 }, (_, at) => ({ name: `A${at}`, barcode: `${at}` }))
  expect(searchLabelProducts(many, '')).toHaveLength(60)
})
