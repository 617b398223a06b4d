/*
 * Runs the catalogue's view, sorting, prices and drag order against a register whose database the
 * tests change with SQL. The screen store learns of such a change only through `reloadCatalog`, so
 * each `shop.run` has to be followed by one before anything is expected. The setup adds a
 * subcategory of food with one article, and an article without a category.
 */
import { beforeEach, expect, test } from 'vitest'
import { shell } from '../../shell/testing'
import { useConfigStore } from '../../state/config'
import { type Category, type Combo, type Product, usePosScreenStore } from '../screen'
import { openRegister } from '../testing'
import {
  catalogueView,
  firstCategory,
  listedPrice,
  menusOf,
  otherMenus,
  rootCategories,
  UNCATEGORIZED,
} from './catalogue'
import { reloadCatalog } from './catalogue-loading'
import { chooseSort, persistProductOrder } from './catalogue-order'

type Shop = Awaited<ReturnType<typeof openRegister>>
let shop: Shop

const screen = usePosScreenStore
/**
 * Reads `visibleProducts`, so a pending `dragOrder` would show here instead of the sorted list.
 */
const shown = () => catalogueView(screen.getState(), 1).visibleProducts.map(({ id }) => id)
const open = (activeCategory: string) => screen.setState({ activeCategory })

beforeEach(async () => {
  localStorage.clear()
  shop = await openRegister()
  shop.run("INSERT INTO categories (id, name, parent_id, sort_order) VALUES ('pasta', 'Pasta', 'food', 9)")
  shop.run(
    "INSERT INTO products (id, category_id, name, price, sort_order) VALUES ('lasagne', 'pasta', 'Lasagne', 12, 1)",
  )
  shop.run(
    "INSERT INTO products (id, name, price, name_translations) VALUES ('gift', 'Bon', 5, '{\"en\":\"Voucher\"}')",
  )
  // Place 3 is the last of four, which lets the drag test leave the pizza where it is.
  shop.run("UPDATE products SET sort_order = 3 WHERE id = 'pizza'")
  await reloadCatalog()
})

test('a category shows its own articles and those of its subcategories', () => {
  open('food')
  expect(shown().sort()).toEqual(['bag', 'lasagne', 'pizza', 'shirt'])
  open('pasta')
  // With a subcategory open, the root is still food, and its subcategories stay listed.
  const { activeRootId, activeSubs } = catalogueView(screen.getState(), 1)
  expect([shown(), activeRootId, activeSubs.map(({ id }) => id)]).toEqual([['lasagne'], 'food', ['pasta']])
  open(UNCATEGORIZED)
  expect(shown()).toEqual(['gift'])
})

test('articles have a tile however deep their category stands, and below one that is switched off', async () => {
  shop.run("INSERT INTO categories (id, name, parent_id, sort_order) VALUES ('fresh', 'Fresh', 'pasta', 10)")
  shop.run("UPDATE products SET category_id = 'fresh' WHERE id = 'lasagne'")
  await reloadCatalog()
  open('food')
  // Both pasta and fresh count as below food, although fresh stands two levels down.
  expect([shown().includes('lasagne'), catalogueView(screen.getState(), 1).activeSubs.length]).toEqual([
    true,
    2,
  ])
  // Pasta loses its parent and moves to the top, taking along fresh and the lasagne in it.
  shop.run("UPDATE categories SET active = 0 WHERE id = 'food'")
  await reloadCatalog()
  expect(rootCategories(screen.getState().categories).map(({ id }) => id)).toEqual(['drinks', 'pasta'])
  open('pasta')
  expect(shown()).toEqual(['lasagne'])
})

test('a category has its menus, as it has articles; one that stands in none is sold everywhere', () => {
  const { categories } = screen.getState()
  const combos = [
    { id: 'lunch', category_id: 'pasta' },
    { id: 'any', category_id: null },
  ] as Combo[]
  const shown = (id: string) => {
    const own = menusOf(combos, categories, id)
    return [own, otherMenus(combos, categories, own)].map((menus) => menus.map((menu) => menu.id))
  }
  // Lunch stands in pasta, which is below food, so food owns it and only the menu without a
  // category is left over. Drinks owns none and therefore offers both as others.
  expect(shown('food')).toEqual([['lunch'], ['any']])
  expect(shown('drinks')).toEqual([[], ['lunch', 'any']])
})

test('a search looks everywhere, in every language, and keeps the order', () => {
  open('food')
  // The gift has no category and matches by its English name alone, while food is open.
  screen.setState({ search: ' VOUCH', sortMode: 'name_desc' })
  expect(shown()).toEqual(['gift'])
  // A lone space still takes the search branch, and every article matches it.
  screen.setState({ search: ' ' })
  expect(shown().length).toBe(screen.getState().products.length)
})

test('each category remembers how it was sorted', () => {
  const leave = shop.enter()
  open('food')
  chooseSort('price_desc')
  expect(shown()).toEqual(['shirt', 'lasagne', 'pizza', 'bag'])
  open('drinks')
  expect(screen.getState().sortMode).toBe('manual')
  open('food')
  expect(screen.getState().sortMode).toBe('price_desc')
  leave()
})

test('an article is listed at what a guest pays for its cheapest variant, also taken away', async () => {
  // Without this flag `listedPrice` ignores variants and answers the article's own price.
  useConfigStore.setState({ flags: new Set(['module.variants']) })
  const listed = () => [1, 2].map((list) => listedPrice(shop.product('gift'), list))
  shop.run("UPDATE products SET price_list2 = 4 WHERE id = 'gift'")
  shop.run(
    "INSERT INTO product_variants (id, product_id, name, price) VALUES ('s', 'gift', 'S', 6), ('l', 'gift', 'L', 9)",
  )
  await reloadCatalog()
  // The cheaper variant costs 6, and that holds for both price lists.
  expect(listed()).toEqual([6, 6])
  shop.run("UPDATE products SET sold_by_weight = 1 WHERE id = 'gift'")
  await reloadCatalog()
  // Sold by weight, the gift is back at its own prices: 5 on the first list, 4 on the second.
  expect(listed()).toEqual([5, 4])
  shop.run("UPDATE products SET sold_by_weight = 0 WHERE id = 'gift'")
  shop.run("UPDATE product_variants SET price = NULL WHERE id = 's'")
  await reloadCatalog()
  // One variant without a price is enough to list the article's own prices again, though the other
  // still costs 9.
  expect(listed()).toEqual([5, 4])
})

test('dragged articles keep their new places, and only those that moved are written', async () => {
  open('food')
  // Another sorting than manual, to see that a drag switches the category to manual.
  chooseSort('price_asc')
  const { products } = screen.getState()
  const byId = (id: string) => products.find((product) => product.id === id)!
  screen.setState({ dragOrder: ['lasagne', 'shirt', 'bag', 'pizza'].map(byId) })
  await persistProductOrder()
  const written = shell.called('db:products:update').map(([id, patch]) => [id, patch])
  // The pizza is dragged to index 3, the place it already has, so no update may name it.
  expect(written).not.toContainEqual(['pizza', expect.anything()])
  expect([screen.getState().sortMode, screen.getState().dragOrder]).toEqual(['manual', null])

  shell.calls = []
  // The order that is already shown: nothing is written, and not even a reload is asked for.
  screen.setState({ dragOrder: catalogueView(screen.getState(), 1).sorted })
  await persistProductOrder()
  expect(shell.calls).toEqual([])
})

test('two quick drags end in the order of the second', async () => {
  open('food')
  const drag = (...ids: string[]) => {
    screen.setState({ dragOrder: ids.map(shop.product) })
    return persistProductOrder()
  }
  // Each call takes its `dragOrder` before its first wait, so the second drag cannot replace that
  // of the first. The first writes pizza 0, bag 1, shirt 2, lasagne 3; the second then counts from
  // these and moves bag to 0, shirt to 1 and pizza to 2.
  await Promise.all([drag('pizza', 'bag', 'shirt', 'lasagne'), drag('bag', 'shirt', 'pizza', 'lasagne')])
  expect(shown()).toEqual(['bag', 'shirt', 'pizza', 'lasagne'])
})

test('a visit starts where there is something to sell', () => {
  const category = (id: string) => ({ id }) as Category
  const product = (category_id: string | null) => ({ id: 'x', category_id }) as Product
  // Category a comes first but is empty, so b is chosen; with no articles at all, the first
  // category has to do.
  expect(firstCategory([category('a'), category('b')], [product('b')])).toBe('b')
  expect(firstCategory([category('a')], [])).toBe('a')
  expect(firstCategory([], [product(null)])).toBe(UNCATEGORIZED)
  expect(firstCategory([], [])).toBe('')
})
