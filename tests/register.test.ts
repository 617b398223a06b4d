/*
 * Works the register page with a bill of two soups at 5.00 each, and checks that the page and the
 * till agree on it. Where a test needs something that the cashier didn't do, such as a changed
 * product or a bill from elsewhere, it calls the till directly and reloads if the page has to
 * learn of it. Checks on stored data mostly poll, since a write may land after the screen has
 * changed.
 */
import { expect, test } from 'vitest'
import { startCounter } from './counter'
import { handOn } from './hand'
import { MANAGER } from './screen'

const openCounter = startCounter()

test('what the kitchen has comes off the bill with a reason, and the cashier sees what is gone', async () => {
  const { page, faults, lines, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await tap('Send to kitchen')
  await page.locator('[data-item-status]', { hasText: 'Sent' }).waitFor()
  await tap('2× Soup')
  await tap('− Soup')
  await tap('Scan error')
  await page.getByRole('region', { name: 'Removed' }).getByText('Soup').waitFor()
  // A dish added after sending gets a line of its own. One of the two sent soups is gone, so one
  // stays sent and the new one is pending.
  await tap('Soup')
  await page.getByText('2 items').waitFor()
  await expect.poll(lines).toEqual(['1 Soup sent', '1 Soup pending'])
  expect(faults).toEqual([])
})

test('a price that is typed replaces the old one, and nothing that others changed meanwhile', async () => {
  const { till, page } = await openCounter({ route: '/pos', staff: MANAGER })
  await page.getByText('2 items').waitFor()
  const hand = await handOn(page)
  // A short tap would sell the soup; holding it for 900 ms opens the dialog for its price.
  await hand.tap(page.getByRole('button', { name: 'Soup' }).first(), { holdMs: 900 })
  const dialog = page.getByRole('dialog')
  // The keys 6 and 00 make 600 cents, so 6.00.
  for (const digits of ['6', '00']) await dialog.getByRole('button', { name: digits, exact: true }).tap()
  const [soup] = await till.call('db:products:list')
  // Changes the VAT rate while the dialog is open. If saving sent back the whole product as the
  // dialog first read it, the 22 would be lost.
  await till.call('db:products:update', soup!.id, { vat_rate: 22 })
  await dialog.getByRole('button', { name: 'Save' }).tap()
  const stored = async () =>
    (await till.call('db:products:list')).map(({ price, vat_rate }) => [price, vat_rate])
  await expect.poll(stored).toEqual([[6, 22]])
})

test('whoever changes the language finds the bill written in it', async () => {
  const { page, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await tap('Special functions')
  await tap('Change language')
  await tap('Nederlands')
  // Dutch puts a space after the sign and a comma before the cents. The space may be one that
  // doesn't break, which \s matches as well.
  await expect.poll(() => page.locator('[data-line]').innerText()).toMatch(/€\s10,00/)
})

test('a reload goes on with the same order, also with what it catches before it is written', async () => {
  const { page, lines, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  // Fails only the calls that update order items, so the page shows 3 soups while the till still
  // holds 2.
  await page.route('**/invoke', (route) =>
    route.request().postData()?.includes('order-items:update') ? route.abort() : route.continue(),
  )
  await tap('Soup')
  await page.getByText('3 items').waitFor()
  expect(await lines()).toEqual(['2 Soup pending'])
  // Lifted before the reload, so that the page can now deliver the change it kept.
  await page.unroute('**/invoke')
  await page.reload()
  await page.getByText('3 items').waitFor()
  await expect.poll(lines).toEqual(['3 Soup pending'])
})

test('a page that sends an order to its payment opens it once', async () => {
  const { page, tap } = await openCounter('/pos?pay=1')
  const payment = page.getByRole('dialog', { name: 'Payment' })
  await payment.waitFor()
  // The request to pay is gone from the address as soon as the dialog is open, so the address
  // can't ask for it again.
  expect(new URL(page.url()).hash).toBe('#/pos')
  await payment.getByRole('button', { name: 'Cancel' }).tap()
  // Changing the order after the cancel gives the dialog a reason to come back, if the request
  // were still remembered.
  await tap('Soup')
  await page.getByText('3 items').waitFor()
  expect(await payment.count()).toBe(0)
})

test.each([
  ['a restaurant', [], /^Pay/],
  ['a shop', ['retail_ui'], 'PAY'],
])(
  'at the register of %s a bill that no other page has is a tap away, and gone when it is paid',
  async (...[, modules, pay]) => {
    const { till, page, faults, tap } = await openCounter('/pos', ...modules)
    // The bill is made at the till and not on this page, which reads it with the reload below.
    const { id } = await till.call('db:orders:create', { type: 'counter', origin: { source: 'self' } })
    await till.call('db:order-items:add', { order_id: id, product_name: 'Cake', qty: 1, unit_price: 7 })
    await page.reload()
    const open = page.getByRole('region', { name: 'Open orders' })
    await open.getByRole('button', { name: /QR order.*€7.00/ }).tap()
    // The two bills change places: the one for 7.00 comes to the register, and the page's own sale
    // of 10.00 joins the open ones.
    await open.getByRole('button', { name: /Counter sale.*€10.00/ }).waitFor()
    await page.getByRole('button', { name: pay }).first().tap()
    await tap('Cash')
    await page.keyboard.press('Enter')
    await tap('Finish')
    // With the 7.00 paid, the page returns to its own two items, and no bill is left in the
    // region.
    await page.getByText('2 items').waitFor()
    await expect.poll(() => open.count()).toBe(0)
    expect(faults).toEqual([])
  },
)

test('a shop reaches the orders that come from outside, and comes back to its sale', async () => {
  const { page, faults, tap } = await openCounter('/pos', 'retail_ui', 'online_pickup')
  await page.getByText('2 items').waitFor()
  await tap('Online pickup')
  await page.getByRole('heading', { name: 'Online pickup' }).waitFor()
  await page.getByRole('link', { name: 'Register' }).tap()
  await page.getByText('2 items').waitFor()
  expect(faults).toEqual([])
})

test('a restaurant with many categories reaches the last one', async () => {
  const { till, page } = await openCounter('/pos')
  for (let at = 1; at <= 16; at++)
    await till.call('db:categories:create', { name: `Category ${at}`, icon: 'svg:pizza' })
  await page.reload()
  const more = page.getByRole('button', { name: 'Scroll right' })
  await more.waitFor()
  const categories = page.locator('[data-category-scroller]')
  // Jumps to the end without an animation. The button that scrolls right has to vanish there,
  // since nothing lies beyond.
  await categories.evaluate((strip) => strip.scrollTo({ left: strip.scrollWidth, behavior: 'instant' }))
  await expect.poll(() => more.count()).toBe(0)
})
