/*
 * Checks the text of kitchen tickets: how dishes are ordered by course, and what stands under a
 * dish. Both tests read it through one helper that keeps only text lines, so separators, feeds and
 * the cut go unchecked.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { comandaLabels } from './labels'
import { buildComandaLines, type ComandaItem } from './ticket'

const labels = comandaLabels(openTestStore())

const print = (items: ComandaItem[], suite = false) =>
  buildComandaLines({
    station: 'kitchen',
    header: 'Table 4',
    items,
    suite,
    labels,
    courseName: (course) => `Course ${course}`,
  }).flatMap((line) => (line.kind === 'text' ? [line.text] : []))

test('lines stand by course, each course under one banner, those without one first', () => {
  const items = [
    { name: 'Cake', qty: 1, course: 2 },
    { name: 'Soup', qty: 1, course: 1 },
    { name: 'Bread', qty: 2 },
    { name: 'Tea', qty: 1, course: 2 },
  ]
  // Bread counts as course 0, so it leads without a banner. Cake stays before Tea because the sort
  // is stable.
  expect(print(items, true)).toEqual([
    '  CUISINE  ',
    '>> SUITE <<',
    'Table 4',
    '2 x Bread',
    '-- Course 1 --',
    '1 x Soup',
    '-- Course 2 --',
    '1 x Cake',
    '1 x Tea',
  ])
})

test('wishes and add-ons stand under their line; an add-on without its line on the ticket stands alone', () => {
  const items = [
    { id: 'a', name: 'Pizza', qty: 1, notes: 'thin• well done ;\n' },
    { id: 'b', name: 'Ham', qty: 2, parent_item_id: 'a' },
    { id: 'c', name: 'Basil', qty: 1, parent_item_id: 'a' },
    { id: 'd', name: 'Chilli', qty: 1, parent_item_id: 'fired earlier' },
  ]
  // The slice drops title and header. Ham shows its 2; one Basil on one Pizza needs no count.
  expect(print(items).slice(2)).toEqual([
    '1 x Pizza',
    ' - thin',
    ' - well done',
    ' - 2 x Ham',
    ' - Basil',
    '1 x Chilli',
  ])
})
