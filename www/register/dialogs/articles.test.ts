/*
 * Covers the choice of a variant and the weighing of an article: grouping by properties, the
 * warning of low stock, typed weights and the answers of the scale. The scale is played by an
 * answer set for its channel, so no device is needed.
 */
import '../../shell/testing'
import { beforeEach, expect, test } from 'vitest'
import { shell } from '../../shell/testing'
import { useDialogStore } from '../../state/dialogs'
import type { Variant } from '../screen'
import { axesOf, fewLeft } from './variants'
import { readScale, typeWeight, weightOf } from './weighing'

const variant = (axis1_value: string, axis2_value: string, price: number, stock_qty: number | null = null) =>
  ({ axis1_name: 'Size', axis1_value, axis2_name: 'Colour', axis2_value, price, stock_qty }) as Variant

beforeEach(() => shell.reset())

test('variants with two properties: the price of a size is that of its cheapest one in stock', () => {
  // The red S at 8 is out of stock, so S starts at 12; a stock of null counts as available. L has
  // only a sold-out variant and gets no price, yet stays in the list, while the variant without
  // values disappears.
  const axes = axesOf(
    [variant('S', 'red', 8, 0), variant('S', 'blue', 12), variant('L', 'red', 9, 0), variant('', '', 1)],
    1,
  )
  expect(axes.values?.map(({ value, from, variants }) => [value, from, variants.length])).toEqual([
    ['S', 12, 2],
    ['L', null, 1],
  ])
  expect([axes.first, axes.second]).toEqual(['Size', 'Colour'])
  // Without a value for the second property there is nothing to group, and values is null.
  expect(axesOf([variant('S', '', 8)], 1)).toMatchObject({ first: 'Size', values: null })
  expect([3, 4, 0, null].map((stock_qty) => fewLeft({ stock_qty }))).toEqual([3, null, null, null])
})

test.each([
  ['350', 0.35],
  ['0.35', 0.35],
  [',5', 0.5],
  ['12,3456', 12.345],
  ['1..5', 1.5],
  ['0042', 0.042],
  ['123456789', 12345.678],
])('a weight typed as "%s"', (keys, kilos) => {
  // The keys go through typeWeight one at a time, as at the keypad. Whatever it refuses, such as a
  // second separator or a fourth decimal, is dropped and the text before it stays.
  expect(weightOf([...keys].reduce(typeWeight, ''), 'kg')).toBe(kilos)
})

test('digits are grams, as on the scale, whatever the price is for; a separator counts in the price’s unit', () => {
  // 150 without a separator is 150 g, which is 1.5 hg; 1.5 with one stays 1.5 in either unit.
  const typed = ['150', '1.5'].flatMap((text) => [weightOf(text, 'hg'), weightOf(text, 'g')])
  expect(typed).toEqual([1.5, 150, 1.5, 1.5])
})

test('the scale answers in thousandths, or says why it does not', async () => {
  shell.answers['opos:exec'] = () => ({ ok: true, data: { weight: 1234.6 } })
  expect(await readScale()).toBe(1235)
  // A weight of zero, a refusal and no answer at all each give null, so a caller has one case to
  // handle.
  for (const answer of [{ ok: true, data: { weight: 0 } }, { ok: false, message: 'no device' }, null]) {
    shell.answers['opos:exec'] = () => answer
    expect(await readScale()).toBeNull()
  }
  shell.answers['opos:exec'] = () => ({ ok: false, message: 'no device' })
  await readScale()
  expect(useDialogStore.getState().dialog?.message).toMatch(/ \(no device\)$/)
})
