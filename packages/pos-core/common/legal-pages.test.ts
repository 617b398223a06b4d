/*
 * Checks that the first two letters of a language code choose the page's language, and that an
 * unsupported or missing one leads to French.
 */
import { expect, test } from 'vitest'
import { legalPageUrl } from './legal-pages'

test.each([
  ['it-CH', 'it'],
  ['de', 'fr'],
  [undefined, 'fr'],
])('who reads %s gets the legal pages in %s', (language, lang) => {
  expect(legalPageUrl('terms', language)).toBe(`https://www.zoltpos.example/legal/terms?lang=${lang}`)
})
