/*
 * Checks where `anchorBeTemplate` puts the blocks: in a template without any, between the shop's
 * own lines, in place of several lines for one block, and in an order of the shop's own.
 */
import { expect, test } from 'vitest'
import { anchorBeTemplate } from './ticket-layout'

/**
 * Shows the invisible mark as '#', so that the expected lines can be read.
 */
const anchored = (...lines: string[]) =>
  anchorBeTemplate(lines.join('\n')).replaceAll('\u0001BE:', '#').split('\n')

test.each([
  [
    'no block of its own',
    ['Hello'],
    ['Hello', '#identity', '#basket', '#total', '#payments', '#vat', '#fdm'],
  ],
  [
    'two blocks',
    ['%basket%', 'Hi', '%total%'],
    ['#identity', '#basket', 'Hi', '#total', '#payments', '#vat', '#fdm'],
  ],
  [
    'the shop on several lines, and codes of its own',
    [
      '%NAME%',
      '%address% %nbr%',
      'VAT %vat%',
      '%if_qr%',
      '<qr data="%qr_url%"/>',
      '%end_qr%',
      'Bye',
      '<CUT />',
    ],
    ['#identity', '#basket', '#total', '#payments', '#vat', '#fdm', 'Bye'],
  ],
  [
    'its own order',
    ['%total%', '%basket%', '%payement_information%'],
    ['#total', '#identity', '#basket', '#payments', '#vat', '#fdm'],
  ],
])('a template with %s gets every prescribed block once', (_, template, lines) => {
  // Comparing the whole list catches a doubled or misplaced block as well as a missing one.
  expect(anchored(...template)).toEqual(lines)
})
