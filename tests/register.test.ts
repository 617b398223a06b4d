import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { openTillScreen, scan } from './screen'
import { startTill, type TillProcess } from './till'

let till: TillProcess
const soup = { product_id: '', product_name: 'Soup', unit_price: 5 }
const MODULES = [
  'kitchen',
  'tables',
  'takeaway',
  'suite_service',
  'barcode_scanner',
  'retail_ui',
  'online_pickup',
]

beforeAll(async () => {
  till = await startTill()
  await till.call('db:settings:set', 'onboarding_completed', '1')
  await till.call('db:settings:set', 'pos.idle_enabled', '0')
  const { id: category_id } = await till.call('db:categories:create', { name: 'Bar' })
  const article = { name: 'Soup', price: soup.unit_price, category_id, barcode: '5410041001204' }
  soup.product_id = (await till.call('db:products:create', article)).id
})
afterAll(() => till.kill())

/** A counter with one article, and an order that already has two of it. */
async function openCounter(route: string, ...modules: string[]) {
  for (const { id } of await till.call('db:orders:list', { active: true }))
    await till.call('db:orders:delete', id)
  const flags = MODULES.map((name) => ({
    key: `module.${name}`,
    enabled: ['kitchen', ...modules].includes(name),
  }))
  await till.call('flags:set-bulk', flags)
  await till.call('db:products:update', soup.product_id, { price: soup.unit_price })
  const { id: order_id } = await till.call('db:orders:create', { type: 'counter' })
  await till.call('db:order-items:add', { ...soup, order_id, qty: 2 })

  const staff = { id: 'ada', name: 'Ada', role: 'manager' }
  const login = { state: { currentStaff: staff, isAuthenticated: true, stayLoggedIn: true }, version: 0 }
  const { page, faults, close } = await openTillScreen(till, {
    route,
    stored: { 'zoltpos-auth': JSON.stringify(login) },
  })
  onTestFinished(close)
  const lines = async () => {
    const { items } = await till.call('db:orders:get', order_id)
    return items.map(({ qty, product_name, status }) => `${qty} ${product_name} ${status}`)
  }
  return {
    page,
    faults,
    lines,
    tap: (name: string) => page.getByRole('button', { name }).first().click(),
  }
}

test('what the kitchen has comes off the bill with a reason, and the cashier sees what is gone', async () => {
  const { page, faults, lines, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await tap('Send to kitchen')
  await page.locator('[data-item-status]', { hasText: 'Sent' }).waitFor()
  await tap('2× Soup')
  await tap('− Soup')
  await tap('Client')
  await page.getByRole('region', { name: 'Removed' }).getByText('Soup').waitFor()
  await tap('Soup')
  await page.getByText('2 items').waitFor()
  await expect.poll(lines).toEqual(['1 Soup sent', '1 Soup pending'])
  expect(faults).toEqual([])
})

test('what a barcode reader types presses neither the article that was tapped nor a button reached by key', async () => {
  const { page, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await tap('Soup')
  await scan(page, '5410041001204')
  await page.getByRole('button', { name: 'Soup' }).first().focus()
  await scan(page, '5410041001204')
  await tap('Soup')
  await page.getByText('4 items').waitFor()
})

test('a barcode that a reader types into the search sells its article, and the search stays as it was', async () => {
  const { page } = await openCounter('/pos', 'barcode_scanner')
  await page.getByText('2 items').waitFor()
  await page.getByRole('button', { name: 'Search' }).first().click()
  const search = page.getByRole('textbox').first()
  await search.pressSequentially('so', { delay: 100 })
  await scan(page, '5410041001204')
  await page.getByText('3 items').waitFor()
  expect(await search.inputValue()).toBe('so')
})

test('a price that is typed replaces the old one', async () => {
  const { page } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await page.getByRole('button', { name: 'Soup' }).first().click({ delay: 900 })
  const dialog = page.getByRole('dialog')
  for (const digits of ['6', '00']) await dialog.getByRole('button', { name: digits, exact: true }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await expect.poll(async () => (await till.call('db:products:list')).map(({ price }) => price)).toEqual([6])
})

test('a reload goes on with the same order, also with what it catches before it is written', async () => {
  const { page, lines, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await page.route('**/invoke', (route) =>
    route.request().postData()?.includes('order-items:update') ? route.abort() : route.continue(),
  )
  await tap('Soup')
  await page.getByText('3 items').waitFor()
  expect(await lines()).toEqual(['2 Soup pending'])
  await page.unroute('**/invoke')
  await page.reload()
  await page.getByText('3 items').waitFor()
  expect(await lines()).toEqual(['3 Soup pending'])
})

test('a page that sends an order to its payment opens it once', async () => {
  const { page, tap } = await openCounter('/pos?pay=1')
  const payment = page.getByRole('dialog', { name: 'Payment' })
  await payment.waitFor()
  expect(new URL(page.url()).hash).toBe('#/pos')
  await payment.getByRole('button', { name: 'Cancel' }).click()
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
    const { page, faults, tap } = await openCounter('/pos', ...modules)
    const { id } = await till.call('db:orders:create', { type: 'counter', origin: { source: 'self' } })
    await till.call('db:order-items:add', { order_id: id, product_name: 'Cake', qty: 1, unit_price: 7 })
    await page.reload()
    const open = page.getByRole('region', { name: 'Open orders' })
    await open.getByRole('button', { name: /QR order.*€7.00/ }).click()
    await open.getByRole('button', { name: /Counter sale.*€10.00/ }).waitFor()
    await page.getByRole('button', { name: pay }).first().click()
    await tap('Cash')
    await page.keyboard.press('Enter')
    await tap('Finish')
    await page.getByText('2 items').waitFor()
    expect(await open.count()).toBe(0)
    expect(faults).toEqual([])
  },
)

test('a shop reaches the orders that come from outside, and comes back to its sale', async () => {
  const { page, faults, tap } = await openCounter('/pos', 'retail_ui', 'online_pickup')
  await page.getByText('2 items').waitFor()
  await tap('Online pickup')
  await page.getByRole('heading', { name: 'Online pickup' }).waitFor()
  await page.getByRole('link', { name: 'Register' }).click()
  await page.getByText('2 items').waitFor()
  expect(faults).toEqual([])
})

test('a slow reader pays no bill and sets no amount, and the till says that nothing was rung up', async () => {
  const { page, faults, tap } = await openCounter('/pos', 'barcode_scanner', 'retail_ui')
  await page.getByText('2 items').waitFor()
  const scanSlowly = async () => {
    await page.keyboard.type('5410041001204', { delay: 90 })
    await page.keyboard.press('Enter')
    await page.getByText('5410041001204 was not rung up').waitFor()
    await page.getByText('was not rung up').waitFor({ state: 'detached' })
  }
  await tap('Aisle')
  await tap('Bar')
  const amount = page.getByRole('textbox')
  await amount.waitFor()
  await scanSlowly()
  expect(await amount.inputValue()).toBe('')
  await page.keyboard.press('Escape')

  await tap('PAY')
  await tap('Cash')
  await scanSlowly()
  await page.keyboard.press('Enter')
  await page.getByText('PAYMENT COMPLETED').waitFor()
  expect(await page.getByText('Change').count()).toBe(0)
  expect(faults).toEqual([])
})

test("a shop's reader sells whatever lies over the register, or says that it can't", async () => {
  const { page, faults, tap } = await openCounter('/pos', 'barcode_scanner', 'retail_ui')
  await page.getByText('2 items').waitFor()
  await page.keyboard.type('3*', { delay: 100 })
  await page.getByText('× 3').waitFor()
  await scan(page, '5410041001204')
  await page.getByText('5 items').waitFor()

  await tap('Aisle')
  await tap('Bar')
  const amount = page.getByRole('textbox')
  await amount.pressSequentially('1.5', { delay: 100 })
  // Whoever reaches for the reader takes a moment.
  await page.waitForTimeout(500)
  await scan(page, '5410041001204')
  await page.getByText('was not rung up').waitFor()
  expect(await amount.inputValue()).toBe('1.5')
  // Some readers end a code with two Enters, which nobody follows as fast.
  await page.waitForTimeout(100)
  await page.keyboard.press('Enter')
  await page.getByText('BAR — €1.50 added').waitFor()

  const pay = async () => {
    await tap('PAY')
    await tap('Cash')
    await page.keyboard.press('Enter')
    await page.getByText('PAYMENT COMPLETED').waitFor()
  }
  await pay()
  await scan(page, '5410041001204')
  await scan(page, '5410041001204')
  await page.getByText('2 items').waitFor()
  await pay()
  await page.keyboard.type('5410041001204', { delay: 90 })
  await page.keyboard.press('Enter')
  await page.getByText('1 item').waitFor()
  expect(faults).toEqual([])
})
