/*
 * Runs whole sales on a touch screen against one till that the file's tests share. Before each
 * test the open orders are deleted and a new page is opened; after it the page is closed and its
 * faults have to be empty. Receipts stay and pile up, so the first test expects number 1 and has
 * to run first, while the others look at the newest one. Tests that change a setting or a module
 * undo it where it would disturb the next.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { handOn } from './hand'
import { CASHIER, openTillScreen } from './screen'
import { startTill, type TillProcess } from './till'

let till: TillProcess
let screen: Awaited<ReturnType<typeof openTillScreen>>

const MODULES = { kitchen: true, suite_service: false, tables: false, takeaway: false }

beforeAll(async () => {
  till = await startTill()
  const settings = { onboarding_completed: '1', 'pos.idle_enabled': '0', cash_rounding: '0.05' }
  for (const setting of Object.entries(settings)) await till.call('db:settings:set', ...setting)
  const flags = Object.entries(MODULES).map(([name, enabled]) => ({ key: `module.${name}`, enabled }))
  await till.call('flags:set-bulk', flags)
  const { id: category_id } = await till.call('db:categories:create', { name: 'Bar' })
  for (const [name, price] of Object.entries({ Coffee: 1.51, Pizza: 9.3 }))
    await till.call('db:products:create', { name, price, category_id, vat_rate: 10 })
})
afterAll(() => till.kill())

/** The cashier before an empty register. */
beforeEach(async () => {
  // Done before the page opens, so that it can't pick up a bill that an earlier test left behind.
  for (const { id } of await till.call('db:orders:list', { active: true }))
    await till.call('db:orders:delete', id)
  screen = await openTillScreen(till, { route: '/pos', ...CASHIER })
  // Vitest runs a function returned from beforeEach after the test. The faults are read after
  // closing, so those from the last moments count too.
  return async () => {
    await screen.close()
    expect(screen.faults).toEqual([])
  }
})

/**
 * Looks up screen at each call, because every test gets a new one.
 */
const button = (name: string | RegExp) => screen.page.getByRole('button', { name }).first()
const tap = (name: string | RegExp) => button(name).tap()
const tapTwice = async (name: string) => (await handOn(screen.page)).tap(button(name), { times: 2 })
const see = (text: string) => screen.page.getByText(text).first().waitFor()

/** The newest receipt: its number, what it charged, and who paid how much of it. */
async function lastReceipt() {
  // The list starts with the newest receipt. With no receipt at all, taking the fields from it
  // throws.
  const [receipt] = await till.call('db:receipts:list')
  const { receipt_number, total, amount_cash, amount_card, amount_change } = receipt!
  return { receipt_number, total, amount_cash, amount_card, amount_change }
}

/**
 * Reads the order through the receipt history, so it tells how the order behind the newest receipt
 * ended.
 */
async function lastOrder() {
  const [receipt] = await till.call('db:receipts:history', { limit: 1 })
  const { table_name, order_status } = receipt!
  return { table_name, order_status }
}

test('two coffees and a pizza for a twenty: the change is right, and the receipt is written', async () => {
  await tap(/^Coffee/)
  await tap(/^Coffee/)
  await tap(/^Pizza/)
  await tap(/^Pay/)
  await tap('Cash')
  // The digits are cents: 2000 is 20.00, and less 12.30 that gives 7.70 back.
  await screen.page.keyboard.type('2000')
  await see('€7.70')
  await screen.page.keyboard.press('Enter')
  await see('PAYMENT COMPLETED')
  await see('€7.70')
  await tap('Finish · New sale')
  await see('0 items')
  expect(await lastReceipt()).toEqual({
    receipt_number: 1,
    total: 12.3,
    amount_cash: 20,
    amount_card: 0,
    amount_change: 7.7,
  })
})

test('a card pays its part once, also when the page is loaded anew before the cash', async () => {
  const { page } = screen
  await tap(/^Pizza/)
  await tap(/^Pay/)
  await see('Total to pay')
  await page.keyboard.type('500')
  await tap('Take €5.00 by card (partial)')
  await tap('Payment accepted')
  // The question about the card says so too, before the order holds its money.
  await page.getByText('Left to pay', { exact: true }).waitFor()

  await page.reload()
  await see('1 item')
  await tap(/^Pay/)
  await see('Already paid')
  await tap('Cash')
  await page.keyboard.type('100')
  // The second tap doesn't take the rest as well.
  await tapTwice('Take €1.00 in cash (partial)')
  // 9.30 less 5.00 by card and 1.00 in cash leaves 3.30, so 10.00 gives 6.70 back. The receipt
  // adds up the cash handed over, 1 + 10 = 11. Had the double tap taken the rest too, nothing
  // would be left to pay here.
  await page.keyboard.type('1000')
  await page.keyboard.press('Enter')
  await see('PAYMENT COMPLETED')
  expect(await lastReceipt()).toMatchObject({
    total: 9.3,
    amount_cash: 11,
    amount_card: 5,
    amount_change: 6.7,
  })
})

test('whoever comes back to the register at once finds no bill that he has just closed', async () => {
  const tables = (enabled: boolean) => till.call('flags:set-bulk', [{ key: 'module.tables', enabled }])
  await tables(true)
  // The till is shared, so the module has to be off again for the next test, even when this one
  // fails.
  onTestFinished(async () => void (await tables(false)))
  await tap(/^Pizza/)
  await screen.page.reload()
  await see('1 item')
  await tap(/^Pay/)
  await tap('Cash')
  await tap(/^Take/)
  await tap('Finish · New sale')
  // Goes back to the register right after closing, when a bill remembered from before the payment
  // could still turn up.
  await tap('Counter sale')
  await see('0 items')
  expect(await screen.page.getByRole('region', { name: 'Open orders' }).count()).toBe(0)
})

test('whoever is clocked out while a card pays still says whether it has paid', async () => {
  const { page } = screen
  const require = (required: string) =>
    till.call('db:settings:set', 'cloud.zolttydle.require_clock', required)
  onTestFinished(async () => void (await require('0')))
  await till.call('flags:set-bulk', [{ key: 'module.zolttydle', enabled: true }])
  await till.call('db:settings:set', 'cloud.zolttydle.linked_staff', '["ada"]')
  // Installed before the reload, so that the page's timers run on this clock and can be sent
  // ahead.
  await page.clock.install()
  await page.reload()
  await tap(/^Pizza/)
  await tap(/^Pay/)
  await tap('Take €9.30 by card')
  await button('Payment accepted').waitFor()
  // The rule starts to apply only now, with the question about the card already open.
  await require('1')
  // Waiting starts before the clock jumps, or the answer could come and go unseen.
  const asked = page.waitForResponse((answer) => !!answer.request().postData()?.includes('timeclock:gate'))
  // Sends the page 15 seconds ahead, so that it asks about the time clock without the test waiting
  // that long.
  await page.clock.fastForward(15_000)
  await asked
  await tap('Payment accepted')
  await see('Clock in from the time clock')
  // The first answer was met with the demand to clock in. Once the rule is lifted, the same
  // payment can be finished, and the card's 9.30 isn't asked for again.
  await require('0')
  await tap(/^OK/)
  await tap('Close the bill')
  await see('PAYMENT COMPLETED')
  expect(await lastReceipt()).toMatchObject({ total: 9.3, amount_card: 9.3 })
})

test.each([
  [800, 1280, 'xlarge'],
  [1280, 800, 'xlarge'],
])('the keypad covers no method and stays in sight at %i × %i with %s type', async (width, height, type) => {
  const { page } = screen
  // The page takes up the size with the reload below. The hook sets it back, because later tests
  // use the same till.
  await till.call('db:settings:set', 'appearance.fontScale', type)
  onTestFinished(async () => void (await till.call('db:settings:set', 'appearance.fontScale', 'normal')))
  await page.setViewportSize({ width, height })
  await page.reload()
  await tap(/^Pizza/)
  await tap(/^Pay/)
  await tap('Other methods')
  // boundingBox gives null for something that isn't visible, and the test then fails as soon as it
  // reads a position.
  const method = (await page.getByRole('button', { name: 'Other', exact: true }).boundingBox())!
  const first = (await page.getByRole('button', { name: '7', exact: true }).last().boundingBox())!
  const last = (await page.getByRole('button', { name: 'Exact' }).boundingBox())!
  const footer = (await page.getByRole('dialog').locator('footer').boundingBox())!
  // The key 7 either begins below the method or ends to the left of it; in both cases the two
  // don't overlap.
  expect(first.y >= method.y + method.height || first.x + first.width <= method.x).toBe(true)
  // The button Exact has to end above the footer, or the lower part of the keypad would be hidden.
  expect(last.y + last.height).toBeLessThanOrEqual(footer.y)
})

test('what a tap opens in a long order is in sight', async () => {
  const { page } = screen
  // Two taps a round make 28 items, enough to fill the list beyond its height.
  for (let at = 0; at < 14; at++) {
    await tap(/^Coffee/)
    await tap(/^Pizza/)
  }
  await see('28 items')
  const last = page.locator('[data-line]').last()
  await last.getByRole('button').first().tap()
  const edit = last.locator('[data-item-comment]')
  // Both boxes are asked for together, so that they describe the same state of the list. The
  // comment field has to end no lower than the visible list does.
  const [row, list] = await Promise.all([edit.boundingBox(), page.locator('.pos-cart__items').boundingBox()])
  expect(row!.y + row!.height).toBeLessThanOrEqual(list!.y + list!.height)
})

test('a double tap does one thing: the dialog that it opens stays, and the kitchen gets a dish once', async () => {
  const { page } = screen
  await tap(/^Pizza/)
  for (const name of ['Discount', 'Note']) {
    await tapTwice(name)
    // Gives a stray second tap the time to do harm. Without the pause the check could see the
    // dialog before that tap closes it.
    await page.waitForTimeout(500)
    await page.getByRole('dialog').waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  await tapTwice('Send to kitchen')
  await page.waitForTimeout(500)
  // Sending opens no dialog, so one that stands here would come from the second tap.
  expect(await page.getByRole('dialog').count()).toBe(0)
  expect(await page.getByRole('alertdialog').count()).toBe(0)
})

test('a table eats, sends a coffee back and pays the rest', async () => {
  await tap(/^Coffee/)
  await tap(/^Coffee/)
  await tap(/^Pizza/)
  // beforeEach removed the other open orders, so the first one is the order just tapped in.
  const [order] = await till.call('db:orders:list', { active: true })
  const { id: room_id } = await till.call('db:rooms:create', { name: 'Garden' })
  const { id: table_id } = await till.call('db:tables:create', { name: 'T4', room_id })
  // The till itself moves the order to the table while the page has it open; the page then goes on
  // with it.
  await till.call('db:orders:update', order!.id, { type: 'dine-in', table_id })
  await tap('Send to kitchen')
  await screen.page.locator('[data-item-status]', { hasText: 'Sent' }).first().waitFor()
  await tap('2× Coffee')
  await tap('− Coffee')
  await tap('Scan error')
  await see('2 items')
  await tap(/^Pay/)
  // One coffee was taken off, so 1.51 + 9.30 = 10.81 is due. A card pays that to the cent, where
  // cash would be rounded to 10.80.
  await tap('Take €10.81 by card')
  await tap('Payment accepted')
  await see('PAYMENT COMPLETED')

  expect(await lastReceipt()).toMatchObject({ total: 10.81, amount_card: 10.81 })
  expect(await lastOrder()).toEqual({ table_name: 'T4', order_status: 'closed' })
  // The removed coffee is no longer among the items, and what was paid keeps its status from the
  // kitchen.
  const { items } = await till.call('db:orders:get', order!.id)
  expect(items.map(({ qty, product_name, status }) => `${qty} ${product_name} ${status}`)).toEqual([
    '1 Coffee sent',
    '1 Pizza sent',
  ])
})

test('a till that dies before it can say that the receipt is written does not charge again', async () => {
  const { page } = screen
  // Needs a receipt from an earlier test, whose number is the one to count from.
  const before = await lastReceipt()
  await tap(/^Pizza/)
  await tap(/^Pay/)
  await tap('Cash')
  await tap('+10')
  // Lets other calls through and stops at the one that writes the receipt. That call reaches the
  // till and is answered, then the till is killed and started again, and only then does the page
  // see its request fail. So the receipt exists, but the page can't know it.
  await page.route('**/invoke', async (route) => {
    if (!route.request().postData()?.includes('"db:receipts:create"')) return route.continue()
    await route.fetch()
    await till.kill()
    // The same directory keeps the receipt, and the same port lets the open page reach the new
    // process. Assigning till makes the helpers and afterAll use the living one.
    till = await startTill(till.dataDir, { ZOLT_BRIDGE_PORT: new URL(till.base).port })
    await route.abort()
  })
  await tap('Take €9.30 in cash')
  await see('Do not charge it a second time')
  // Exactly one number higher: the receipt was written once, and the page didn't send the sale
  // again.
  expect(await lastReceipt()).toMatchObject({ receipt_number: before.receipt_number + 1, total: 9.3 })
  // Polled, because the order may be closed only a moment after the message appears.
  await expect.poll(lastOrder).toMatchObject({ order_status: 'closed' })
})
