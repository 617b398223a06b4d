/*
 * Checks how text is reduced to letters a printer can write, and stripped of controls.
 */
import { expect, test } from 'vitest'
import { spell, withoutControls } from './spelling'

test.each([
  ['Caffè 2 €', 'Caffe 2 EUR'],
  ['Cafe\u0301 «Œuvre» – Łódź…', 'Cafe "OEuvre" - Lodz...'],
  ['½ Weißwein\u00a012°', '1/2 Weisswein 12o'],
  ['👨‍👩‍👧 Μenu 北京', '? ?enu ??'],
])('"%s" is written as "%s" with plain letters', (text, plain) => {
  expect(spell(text)).toBe(plain)
})

// NFC joins e and its accent before the callback is asked, so the single é matches; the refused ó
// is spelt plainly.
test('letters that are at hand stay, each as one sign', () => {
  expect(spell('Cafe\u0301 à Łódź', (letter) => letter === 'à' || letter === 'é')).toBe('Café à Lodz')
})

test('signs that XML and printers can not bear are left out', () => {
  expect(withoutControls('a\u000b\u001b@\ud83cb\tc\n😀')).toBe('a@b\tc\n😀')
})
