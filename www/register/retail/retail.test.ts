/*
 * Checks how tiles are spread over pages, and how a typed quantity or amount ends up in the
 * register's stores. The dialog tests share one path: a question is asked without awaiting it, the
 * dialog store gets the answer, and then the cart or the pending quantity is compared. The
 * question has to come first, because the answer goes to the dialog store and not to the function
 * that asked.
 */
import { beforeEach, expect, test } from 'vitest'
import { shell } from '../../shell/testing'
import { useDialogStore } from '../../state/dialogs'
import { useCartStore } from '../cart/cart'
import { reloadCatalog } from '../catalogue/catalogue-loading'
import { usePosScreenStore } from '../screen'
import { openRegister } from '../testing'
import { articlesOf, askDepartmentPrice, askPendingQty, topCategories } from './departments'
import { tilePage } from './tile-pages'

const tiles = (count: number) => Array.from({ length: count }, (_, at) => at)

// Sixteen tiles still fit without turning. With 17 the page size drops to 14, so there are two
// pages; the wanted page 5 is held at index 1, which shows tiles 14 to 16 and leaves 11 places
// empty.
test.each([
  [15, 0, { turns: false, pages: 1, shown: 15, empty: 1 }],
  [16, 0, { turns: false, pages: 1, shown: 16, empty: 0 }],
  [17, 0, { turns: true, pages: 2, shown: 14, empty: 0 }],
  [17, 5, { turns: true, pages: 2, shown: 3, empty: 11 }],
])('%i tiles, page %i', (count, page, expected) => {
  const { turns, pages, tiles: shown, empty } = tilePage(tiles(count), page)
  expect({ turns, pages, shown: shown.length, empty }).toEqual(expected)
})

beforeEach(() => openRegister())

const answer = (text: string) => {
  useDialogStore.getState().setValue(text)
  useDialogStore.getState().submit()
}
const dialog = () => useDialogStore.getState().dialog?.kind

test.each([
  ['2.5', 3, undefined],
  ['0.4', null, 'error'],
  ['', null, 'error'],
])('"%s" of the next article', async (typed, qty, said) => {
  const asked = askPendingQty()
  answer(typed)
  // Lets pending promise callbacks run, so that the effect of the answer can be read while `asked`
  // is still not awaited.
  await Promise.resolve()
  expect([usePosScreenStore.getState().pendingQty, dialog()]).toEqual([qty, said])
  useDialogStore.getState().cancel()
  await asked
})

test('a barcode is no price', async () => {
  const asked = askDepartmentPrice(usePosScreenStore.getState().categories[0]!)
  answer('8000000000316')
  // Settles although the error dialog is still open, which the next line relies on.
  await asked
  expect([useCartStore.getState().items, dialog()]).toEqual([[], 'error'])
})

test.each([
  ['of its subcategories', 'food', 4],
  ['usual in the country', null, 10],
])('a department without articles of its own has the rate %s', async (_, parent_id, rate) => {
  const shop = await openRegister()
  shell.answers['fiscal:profile:get'] = () => ({ country: 'IT' })
  shell.answers['fiscal:rules:get'] = () => ({ vatRates: [4, 10, 22], defaultVat: 10 })
  shop.run("INSERT INTO categories (id, name, parent_id) VALUES ('bread', 'Bread', ?)", parent_id)
  // Moves every article to bread, so that food has none itself. With food as parent its rate comes
  // from below, 4; without a parent the country's default of 10 is left.
  shop.run("UPDATE products SET vat_rate = 4, category_id = 'bread'")
  // The SQL changes only the database; the department is looked up in the screen store, which has
  // to be read anew first.
  await reloadCatalog()
  const asked = askDepartmentPrice(usePosScreenStore.getState().categories.find(({ id }) => id === 'food')!)
  answer('3.50')
  await asked
  expect(useCartStore.getState().items[0]).toMatchObject({ product_name: 'Food', vat_rate: rate })
})

test('an amount is sold on a department, at the VAT rate of its articles', async () => {
  const { categories, products } = usePosScreenStore.getState()
  const [department] = topCategories(categories).filter(({ id }) => id === 'drinks')
  const asked = askDepartmentPrice(department!)
  answer('3.50')
  await Promise.resolve()
  expect([useCartStore.getState().items[0], dialog()]).toMatchObject([
    { product_name: 'Drinks', qty: 1, unit_price: 3.5, vat_rate: 21 },
    undefined,
  ])
  await asked
  expect(articlesOf('drinks', categories, products).map(({ id }) => id)).toEqual(['beer'])
})
