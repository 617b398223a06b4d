/*
 * Checks that known rows keep their order, newcomers go to the end and customers no longer found
 * drop out.
 */
import { expect, test } from 'vitest'
import { inPlace } from './customer-list'

test('a customer whom the back office names late moves nobody who is about to be tapped', () => {
  const list = (ids: string) => [...ids].map((id) => ({ id }))
  expect(inPlace(list('bdf'), list('abcdf'))).toEqual(list('bdfac'))
  expect(inPlace(list('bdf'), list('bf'))).toEqual(list('bf'))
  expect(inPlace([], list('ab'))).toEqual(list('ab'))
})
