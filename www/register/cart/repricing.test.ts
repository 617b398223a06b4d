/*
 * Takes one table through a series of price changes: a pizza already sent, a beer being rung up, a
 * payment, and a second visit. Prices change in the till's database and reach the cart through a
 * catalogue reload or the sync event. Each expectation builds on the cart that the steps before it
 * left.
 */
import '../../shell/testing'
import { expect, test, vi } from 'vitest'
import { shell } from '../../shell/testing'
import { reloadCatalog } from '../catalogue/catalogue-loading'
import { closeDialog, openDialog } from '../dialogs/open'
import { readOrder } from '../order'
import { openRegister } from '../testing'
import { prepareVisit } from '../visit'
import { addProduct } from './adding'
import { persistAllNewItems } from './saving'

test('new prices from home are for what is being rung up: not for what was ordered, nor while a guest pays', async () => {
  const shop = await openRegister({ modules: ['tables'] })
  const cart = () => shop.cart().join()
  const order = shop.openTable('t4')
  const leave = shop.enter()
  const priceAtHome = async (price: number) => {
    shop.run('UPDATE products SET price = ?', price)
    // Emptied so that the one call counted below belongs to this event.
    shell.calls.length = 0
    shell.emit('cloud:sync-applied')
    await vi.waitFor(() => expect(shell.called('db:products:list')).toHaveLength(1))
  }
  await addProduct(shop.product('pizza'))
  await persistAllNewItems()
  await shop.orders['db:orders:fire-all'](order)
  await readOrder()
  shop.run("UPDATE products SET price = 9 WHERE id = 'pizza'")
  // Naming the pizza as corrected lets it follow although it was sent; the plain sync to 11 leaves
  // it at 9.
  await reloadCatalog({ corrected: 'pizza' })
  expect(cart()).toBe('1 Pizza 9')
  await addProduct(shop.product('beer'))
  await priceAtHome(11)
  await vi.waitFor(() => expect(cart()).toBe('1 Pizza 9,1 Beer 11'))

  openDialog('payment')
  await priceAtHome(12)
  const receipt = { id: 'r1', receiptNumber: 1, total: 20, cash: true, change: 0, rtPrinted: false }
  openDialog('receipt', { receipt })
  // The receipt opens before the payment closes, so at no moment are both shut and the price of 12
  // let in.
  closeDialog('payment')
  await new Promise((next) => setTimeout(next, 50))
  expect(cart()).toBe('1 Pizza 9,1 Beer 11')
  closeDialog('receipt')
  await vi.waitFor(() => expect(cart()).toBe('1 Pizza 9,1 Beer 12'))

  leave()
  await persistAllNewItems()
  shop.run('UPDATE products SET price = 13')
  shell.emit('cloud:sync-applied')
  await vi.waitFor(() => expect(shop.product('beer').price).toBe(13))
  prepareVisit()
  const end = shop.enter()
  await addProduct(shop.product('beer'))
  await readOrder()
  // The earlier beer keeps its 12, so the new one stands on its own line.
  expect(cart()).toBe('1 Pizza 9,1 Beer 12,1 Beer 13')
  end()
})
