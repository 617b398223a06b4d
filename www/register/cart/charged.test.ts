/*
 * Checks that units which a receipt has charged can neither leave the bill nor change price. Each
 * test starts from one table line of two beers at 4, with one of them paid straight through the
 * backend's receipt channel. Where `readOrder` follows, the register knows of the payment and
 * refuses by itself. Without it the change goes through on screen, and the refused save brings the
 * order's line back.
 */
import '../../shell/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useToast } from '../../ui/toast'
import { readOrder } from '../order'
import { usePosScreenStore } from '../screen'
import { openRegister } from '../testing'
import { addProduct } from './adding'
import { currentBill } from './bill'
import { useCartStore } from './cart'
import { changeQty } from './quantities'
import { applyCatalogToCart, switchPriceList } from './repricing'
import { persistAllNewItems } from './saving'

const cart = useCartStore.getState

/** Two beers, of which a guest has paid one. */
async function open() {
  const shop = await openRegister({ modules: ['tables'] })
  const receipts = receiptChannels(shop.till)
  const order_id = shop.openTable('t4')
  for (const _ of [1, 2]) await addProduct(shop.product('beer'))
  await persistAllNewItems()
  // Saving comes first: the receipt names the order's row, and a line has a `db_id` only once it
  // is written.
  const order_item_id = cart().items[0]!.db_id!
  await receipts['db:receipts:create']({
    order_id,
    total: 4,
    payments: [{ media: 'cash', amount: 4 }],
    split_mode: 'items',
    split_lines: [{ order_item_id, qty: 1, unit_price: 4 }],
  })
  return shop
}

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await translator.changeLanguage('en')
})

const REFUND_FIRST = '€4.00 of this bill already has its receipt: refund that first.'

test('the register knows what is paid: nobody is asked why it goes', async () => {
  const { cart: shown } = await open()
  await readOrder()
  // Two to one passes, as one unit is still unpaid; one to zero would take the paid one.
  await changeQty(cart().items[0]!, 1)
  expect(shown()).toEqual(['1 Beer 4'])
  await changeQty(cart().items[0]!, 0)
  expect([shown(), useToast.getState().toast?.text]).toEqual([['1 Beer 4'], REFUND_FIRST])
  // The one record is from the allowed step: a refused one ends before anything is recorded.
  expect(shell.called('cancellation:record')).toHaveLength(1)
})

test('a new catalogue or price list changes only what nobody has paid', async () => {
  const shop = await open()
  await readOrder()
  await addProduct(shop.product('pizza'))
  const dearer = (id: string) => ({ ...shop.product(id), price: 12, price_list2: 13 })
  applyCatalogToCart([dearer('beer'), dearer('pizza')])
  expect(shop.cart()).toEqual(['2 Beer 4', '1 Pizza 12'])
  // Only now, because `applyCatalogToCart` compares with the products on screen: with the new ones
  // already there it would see no difference.
  usePosScreenStore.setState({ products: [dearer('beer'), dearer('pizza')] })
  switchPriceList(2)
  // 2 × 4 + 13 = 21, less the 4 already paid.
  expect([shop.cart(), currentBill().amountDue]).toEqual([['2 Beer 4', '1 Pizza 13'], 17])
})

test.each<[string, () => unknown]>([
  ['taken off', () => changeQty(cart().items[0]!, 0)],
  ['cheaper', () => cart().setItemPrice(cart().items[0]!.id, 1)],
])('paid at another window, and %s here: the cart shows again what the order kept', async (_, change) => {
  const { cart: shown } = await open()
  await change()
  await persistAllNewItems()
  expect([shown(), useToast.getState().toast?.text]).toEqual([['2 Beer 4'], REFUND_FIRST])
  // A line still in `left` would be written again every three seconds.
  expect(cart().left).toEqual([])
})
