/*
 * Taps nine tiles in turn on a till whose stored state already has somebody logged in, counts the
 * animation frames until the number of lines in the cart changes, and answers the median.
 */
import { openTillScreen } from '../../tests/screen'
import type { TillProcess } from '../../tests/till'

const TAPS = 9

/** How many frames pass from the tap on an article until the cart shows it; the middle of several taps. */
export async function framesAfterTap(till: TillProcess): Promise<number> {
  const staff = { id: 'ada', name: 'Ada', role: 'manager' }
  const { page, close } = await openTillScreen(till, {
    route: '/pos',
    stored: {
      'zoltpos-auth': JSON.stringify({
        state: { currentStaff: staff, isAuthenticated: true, stayLoggedIn: true },
        version: 0,
      }),
    },
  })
  // Counted from zero, so a tenth tile must be there; the loop below uses 0 to 8.
  await page.locator('[data-tile]').nth(TAPS).waitFor()
  const frames = await page.evaluate(async (taps) => {
    const counts: number[] = []
    for (let at = 0; at < taps; at++) {
      const tile = document.querySelectorAll<HTMLElement>('[data-tile] > button:first-child')[at]!
      const before = document.querySelectorAll('.pos-cart__items li').length
      await new Promise(requestAnimationFrame)
      tile.click()
      let passed = 0
      // Counts at least one frame; a cart that stays as it was ends the loop at 600 instead of
      // hanging.
      do {
        await new Promise(requestAnimationFrame)
        passed++
      } while (document.querySelectorAll('.pos-cart__items li').length === before && passed < 600)
      counts.push(passed)
    }
    return counts.sort((a, b) => a - b)
  }, TAPS)
  await close()
  // Index 4 of nine sorted counts.
  return frames[Math.floor(TAPS / 2)]!
}
