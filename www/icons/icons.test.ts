/*
 * Checks the icon drawings against their groups and names, the reading of icon values, and the
 * order of the category tree.
 */
import { expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { categoryTree } from './category-tree'
import { CATEGORY_ICON_GROUPS, CATEGORY_ICON_SVGS, resolveCategoryIcon } from './resolve-icon'

test('every icon has a group, a name and a drawing of outlines only', () => {
  const keys = CATEGORY_ICON_GROUPS.flatMap((group) => group.icons)
  expect(keys).toHaveLength(116)
  // Equal sorted lists mean that no drawing lacks a group, no group names a missing drawing and no
  // key stands twice.
  expect(keys.toSorted()).toEqual(Object.keys(CATEGORY_ICON_SVGS).sort())
  expect(keys.filter((key) => !translator.exists(`cat_icons.names.${key}`))).toEqual([])
  // Whole elements from start to end, with not even a space between them. A fill, stroke or style
  // attribute doesn't match.
  const element =
    /^(<(path|circle|ellipse|rect)( (d|cx|cy|r|rx|ry|x|y|width|height|transform)="[^"<>]*")+\/>|<g transform="[^"<>]*">|<\/g>)+$/
  expect(keys.filter((key) => !element.test(CATEGORY_ICON_SVGS[key]!))).toEqual([])
})

// toString is inherited by ordinary objects, so its null shows that only own keys count.
test.each([
  ['svg:pizza', { kind: 'svg', key: 'pizza' }],
  ['svg:unicorn', null],
  ['svg:toString', null],
  [' 🍕 ', { kind: 'text', text: '🍕' }],
  ['', null],
])('icon value "%s"', (value, icon) => {
  const resolved = resolveCategoryIcon(value)
  if (icon) expect(resolved).toMatchObject(icon)
  else expect(resolved).toBeNull()
})

test('children stand below their parents, orphans at the top, a circle of parents nowhere', () => {
  const category = (id: string, parent_id?: string) => ({ id, parent_id, name: id })
  // The child red comes before its parent here, yet has to follow it in the tree.
  const tree = categoryTree([
    category('red', 'wine'),
    category('wine'),
    category('old', 'gone'),
    category('a', 'b'),
    category('b', 'a'),
  ])
  expect(tree.map(({ category, depth }) => `${depth} ${category.id}`)).toEqual(['0 wine', '1 red', '0 old'])
})
