import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { type BackOffice, startBackOffice } from '../tools/back-office/back-office'
import { handOn } from './hand'
import { openTillScreen } from './screen'
import { startTill, type TillProcess } from './till'

let office: BackOffice
let till: TillProcess

beforeAll(async () => {
  office = await startBackOffice()
  till = await startTill(undefined, { ZOLTPOS_API_URL: office.url })
  await till.call('db:settings:set', 'pos_token', office.token)
  await till.call('db:settings:set', 'onboarding_completed', '1')
  await till.call('db:settings:set', 'pos.idle_enabled', '0')
  await till.call('cloud:sync-now')
})
afterAll(async () => {
  await till.kill()
  await office.close()
})

/** The demo shop's till under the fingers of its cashier. */
async function touchTill(route: string, { width = 1280, height = 800 } = {}) {
  const staff = await till.call('db:staff:find-by-code', '102')
  const login = { state: { currentStaff: staff, isAuthenticated: true, stayLoggedIn: true }, version: 0 }
  const { page, faults, close } = await openTillScreen(till, {
    route,
    stored: { 'zoltpos-auth': JSON.stringify(login) },
    browser: { hasTouch: true, viewport: { width, height } },
  })
  onTestFinished(close)
  onTestFinished(() => expect(faults).toEqual([]))
  return { page, hand: await handOn(page) }
}

const textOf = async (lines: Locator) =>
  (await lines.allInnerTexts()).map((text) => text.replace(/\s+/g, ' ').trim())

test('a slow press sells, and so do two thumbs at once and a finger beside a sleeve that rests', async () => {
  const { page, hand } = await touchTill('/pos', { width: 800, height: 1280 })
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  const article = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) })
  const cart = () => textOf(page.locator('[data-line] > button'))
  await hand.tap(article('Espresso'), { holdMs: 700 })
  await expect.poll(cart).toEqual(['1× Espresso Pending €1.30'])

  // The first thumb lifts last.
  await hand.press(1, article('Macchiato'))
  await hand.press(2, article('Cappuccino'))
  await hand.lift(2)
  await hand.lift(1)
  await expect
    .poll(async () => (await cart()).slice(1))
    .toEqual(['1× Macchiato Pending €1.40', '1× Cappuccino Pending €1.80'])

  await hand.press(1, article('Black coffee'))
  await page.waitForTimeout(750)
  await hand.tap(article('Espresso'), { finger: 2, times: 3 })
  await hand.lift(1)
  await expect.poll(async () => (await cart())[0]).toBe('4× Espresso Pending €5.20')
  expect(await cart()).toHaveLength(3)
})
