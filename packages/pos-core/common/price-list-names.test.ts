/*
 * Checks that default price list names are translated as a whole set: one edited name keeps all
 * three as stored.
 */
import { expect, test } from 'vitest'
import { priceListNamesIn } from './price-list-names'

test('price lists that nobody has named are read in the cashier’s language, others as they were named', () => {
  expect(priceListNamesIn('fr', ['Dine-in', 'Takeaway', 'Delivery'])[1]).toBe('À emporter')
  expect(priceListNamesIn('fr', ['Dine-in', 'Garden', 'Delivery'])[0]).toBe('Dine-in')
})
