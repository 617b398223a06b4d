/*
 * Signs cashiers in at the real login screen, with a till process and a back office behind it. The
 * till is given its token and synchronised before the screen opens, so that it knows the shop and
 * its staff. One test goes through a wrong PIN, the right one, and a sign-in without the back
 * office; the other looks at what the till does with outside orders before anybody signs in.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startBackOffice } from '../tools/back-office/back-office'
import { placeOrder } from '../tools/back-office/guests'
import { openTillScreen } from './screen'
import { startTill } from './till'

test('a wrong PIN has to wait, the right one opens the till, also once the back office is gone', async () => {
  const office = await startBackOffice()
  onTestFinished(() => office.close())
  const till = await startTill(undefined, { ZOLTPOS_API_URL: office.url })
  onTestFinished(() => till.kill())
  await till.call('db:settings:set', 'pos_token', office.token)
  await till.call('cloud:sync-now')

  const { page, faults, close } = await openTillScreen(till)
  onTestFinished(close)
  // Exact, because a digit would otherwise match any button with that digit in its name.
  const key = (digit: string) => page.getByRole('button', { name: digit, exact: true })
  const tap = async (digits: string) => {
    for (const digit of digits) await key(digit).click()
  }

  const resting = page.getByText('Touch the screen to continue')
  await resting.waitFor()
  await page.mouse.click(640, 400)
  await tap('102')
  await page.getByText('Marco Testa').waitFor()

  // The second that the keypad waits stands still while it is looked at.
  await page.clock.install()
  // The clock can only be moved forward, so it is stopped at a moment that is surely still to
  // come.
  await page.clock.pauseAt(Date.now() + 60_000)
  await tap('9999')
  await page.getByText('Wrong PIN. Try again in 1 s.').waitFor()
  expect(await key('2').isDisabled()).toBe(true)
  // The page's clock stands still, but the till process counts in real time. Its own lock has to
  // be over before the page goes on, or the right PIN could still be told to wait.
  await expect.poll(() => till.call('db:staff:pin-lock', { code: '102' })).toMatchObject({ wait: false })
  await page.clock.runFor(1000)
  await page.clock.resume()
  await tap('2020')
  await page.getByRole('link', { name: 'Takeaway' }).waitFor()
  await page.getByText('Marco Testa').waitFor()
  await page.getByRole('button', { name: 'Log out' }).click()

  // From here on the second cashier's code and PIN have to be found on the till itself.
  await office.close()
  await resting.waitFor()
  // The key that wakes the till is the first of the code.
  await page.keyboard.type('103')
  await page.getByText('Sara Lodi').waitFor()
  await page.keyboard.type('3030')
  await page.getByRole('link', { name: 'Takeaway' }).waitFor()
  expect(faults).toEqual([])
})

test('while nobody is signed in, orders from outside are counted, and a delivery is cooked that was accepted elsewhere', async () => {
  const office = await startBackOffice()
  onTestFinished(() => office.close())
  const till = await startTill(undefined, { ZOLTPOS_API_URL: office.url })
  onTestFinished(() => till.kill())
  await till.call('db:settings:set', 'pos_token', office.token)
  await till.call('cloud:sync-now')
  await till.call('flags:set-bulk', [
    { key: 'module.kiosk', enabled: true },
    { key: 'module.delivery_integrations', enabled: true },
  ])
  // Both orders are placed after the first synchronisation, so the till has to fetch them by
  // itself.
  office.change((shop) => {
    placeOrder(shop, 'kiosk')
    Object.assign(placeOrder(shop, 'delivery'), { status: 'accepted', tabletless: false })
  })

  const { page, faults, close } = await openTillScreen(till)
  onTestFinished(close)
  await page.getByText('Touch the screen to continue').waitFor()
  await expect
    .poll(async () => {
      // Until the order has arrived this gives undefined, which fails the check and is asked
      // again.
      const [order] = await till.call('db:orders:list', { active: true })
      return order && (await till.call('db:orders:get', order.id)).items.map(({ status }) => status)
    })
    .toContain('sent')
  await page.mouse.click(640, 400)
  // Only the kiosk order is counted here; the accepted delivery is not among them.
  expect(await page.getByRole('status', { name: 'Kiosks, 1' }).textContent()).toBe('1')
  expect(faults).toEqual([])
})
