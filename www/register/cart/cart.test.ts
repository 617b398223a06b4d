/*
 * Checks how the cart store merges, counts and removes lines, and how practice on a real table is
 * undone. The first tests call the store and its stock helper directly, on a cart emptied before
 * each test. The last one goes through a whole register, where the cart and the stored order must
 * agree.
 */
import '../../shell/testing'
import { beforeEach, expect, test } from 'vitest'
import { translator } from '../../shell/i18n/translator'
import { useToast } from '../../ui/toast'
import { openRegister } from '../testing'
import { addProduct } from './adding'
import { EMPTY_CART_STATE, type NewCartLine, useCartStore, variantStockDelta } from './cart'
import { persistAllNewItems } from './saving'

const cart = () => useCartStore.getState()
const soup: NewCartLine = {
  product_id: 'soup',
  product_name: 'Soup',
  qty: 1,
  unit_price: 5,
  vat_rate: 10,
  course: 1,
}

// `EMPTY_CART_STATE` has no `left`, so without this an earlier test's left lines would stay.
beforeEach(() => useCartStore.setState({ ...EMPTY_CART_STATE, left: [] }))

// The number is the lines expected; the pieces come to 2 either way. Prices less than 0.0001 apart
// merge, so 5.00005 joins 5 and 5.01 doesn't.
test.each<[string, Partial<NewCartLine>, number]>([
  ['the same', {}, 1],
  ['at almost the same price', { unit_price: 5.00005 }, 1],
  ['at another price', { unit_price: 5.01 }, 2],
  ['with a note', { notes: 'hot' }, 2],
  ['for another course', { course: 2 }, 2],
  ['with a discount', { discount_value: 1 }, 2],
  ['as another variant', { variant_id: 'large' }, 2],
  ['as an add-on', { parent_item_id: 'menu' }, 2],
  ['without being an article', { product_id: null }, 2],
  ['from another order', { db_id: 'row' }, 2],
])('soup again, %s', (_, again, lines) => {
  cart().addItem(soup)
  cart().addItem({ ...soup, ...again })
  expect([cart().items.length, cart().itemCount()]).toEqual([lines, 2])
})

test('a weighed article counts once, and the VAT is what the prices contain', () => {
  cart().addItem({ ...soup, qty: 3 })
  cart().addItem({ ...soup, product_name: 'Ham', qty: 0.35, unit_price: 20, vat_rate: 22 })
  const { itemCount, total, vatTotal, subtotal } = cart()
  // 3 soups and one ham make 4. 15 + 7 is 22, and the VAT in it, 1.364 + 1.262, is rounded once to
  // 2.63.
  expect([itemCount(), total(), vatTotal(), subtotal()]).toEqual([4, 22, 2.63, 19.37])
})

test('nothing changes for a line that is gone, or without a patch', () => {
  cart().addItem(soup)
  const before = cart()
  cart().patchItems([])
  cart().setItemPrice('gone', 1)
  cart().updateItemQty('gone', 0)
  // The very same state object, so no subscriber is told of a change.
  expect(cart()).toBe(before)
  cart().updateItemQty(before.items[0]!.id, -1)
  expect(cart().items).toEqual([])
})

test("only a variant that the order doesn't have yet moves its own stock", () => {
  const line = { ...soup, id: 'a', qty: 2, variant_id: 'large' }
  // Going from 2 units to 5 takes 3 more, and to 0 gives 2 back.
  expect([5, 0, 2].map((qty) => variantStockDelta(line, qty))).toEqual([3, -2, 0])
  expect(variantStockDelta({ ...line, db_id: 'row' }, 5)).toBe(0)
})

test('what is practised on a real table comes off the cart again, and what was there stays', async () => {
  await translator.changeLanguage('en')
  const shop = await openRegister()
  const table = shop.openTable('t4')
  const leave = shop.enter()
  await addProduct(shop.product('pizza'))
  await persistAllNewItems()
  for (const key of ['fdm.sce_enabled', 'fdm.training']) shop.till.settings.set(key, '1')
  const isAsBefore = async () => {
    await persistAllNewItems()
    expect([shop.cart(), shop.stored(table)]).toEqual([['1 Pizza 10'], ['1 Pizza 10']])
  }
  await addProduct(shop.product('beer'))
  await isAsBefore()
  expect(useToast.getState().toast?.text).toMatch('This order is real')
  // A second pizza raises the quantity of the line already there, so here an old quantity has to
  // come back.
  await addProduct(shop.product('pizza'))
  await isAsBefore()
  useCartStore.getState().takeOff(useCartStore.getState().items[0]!.id)
  await isAsBefore()
  leave()
})
