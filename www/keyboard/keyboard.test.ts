/*
 * Checks the parts of the keyboard that need no page: when a capital is due, how much one
 * backspace removes, and what is read back from storage.
 */
import { expect, test } from 'vitest'
import { lastCharacterLength } from './editing'
import { type Capitals, shouldCapitalize } from './fields'
import { loadKeyboardLayout, loadRecentEmoji } from './layouts'

test.each<[string, Capitals, boolean]>([
  ['', 'sentences', true],
  ['', 'none', false],
  ['ab', 'characters', true],
  ['Soup.', 'sentences', false],
  ['Soup. ', 'sentences', true],
  ['«Soup!» ', 'sentences', true],
  ['Soup, ', 'sentences', false],
  ['Soup ', 'words', true],
  ['Soup\n', 'sentences', true],
])('after "%s" in %s mode a capital: %s', (before, mode, capital) =>
  expect(shouldCapitalize(before, mode)).toBe(capital),
)

test('one press takes away what a person sees as one character', () => {
  // Lengths count UTF-16 units: the thumb and its skin tone take 2 each, so do the two halves of
  // the flag, and the accent adds 1 to its letter. This needs Intl.Segmenter; without it each
  // answer is 1.
  expect(['ab', 'a👍🏽', 'a🇮🇹', 'ae\u0301'].map(lastCharacterLength)).toEqual([1, 4, 4, 2])
})

test('the layout is that of the language until somebody chose one; what the browser remembers is checked', () => {
  const kept = { 'vk-layout': 'dvorak', 'vk-emoji-recent': JSON.stringify(Array(40).fill('🍕')) }
  // Reads kept at each call, so the changes further down take effect.
  globalThis.localStorage = { getItem: (key: keyof typeof kept) => kept[key] } as unknown as Storage
  expect(['fr', 'it', 'nl'].map((language) => loadKeyboardLayout(language))).toEqual([
    'azerty',
    'qwerty',
    'qwerty',
  ])
  expect(loadKeyboardLayout('nl', 'BE')).toBe('azerty')
  expect(loadRecentEmoji()).toHaveLength(32)
  kept['vk-layout'] = 'qwertz'
  // Valid JSON, but no list, so nothing is taken from it.
  kept['vk-emoji-recent'] = '{}'
  expect([loadKeyboardLayout('fr'), loadRecentEmoji()]).toEqual(['qwertz', []])
})
