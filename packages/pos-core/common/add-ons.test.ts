/*
 * Checks the order in which `underTheirDish` returns lines, by comparing only their ids, joined
 * with spaces.
 */
import { expect, test } from 'vitest'
import { underTheirDish } from './add-ons'

const line = (id: string, parent_item_id?: string) => ({ id, parent_item_id })

// In the last case `a` and `b` each name the other, so neither starts a group; both follow soup,
// in the order they were set aside.
test.each([
  ['in the order they came', [line('soup'), line('pizza')], 'soup pizza'],
  ['a late add-on', [line('pizza'), line('soup'), line('egg', 'pizza')], 'pizza egg soup'],
  [
    'an add-on of an add-on, before its dish',
    [line('ham', 'egg'), line('egg', 'pizza'), line('pizza')],
    'pizza egg ham',
  ],
  ['an add-on whose dish is on another receipt', [line('egg', 'pizza'), line('soup')], 'egg soup'],
  ['lines that name each other', [line('a', 'b'), line('soup'), line('b', 'a')], 'soup a b'],
])('%s', (_, lines, order) => {
  expect(
    underTheirDish(lines)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(order)
})
