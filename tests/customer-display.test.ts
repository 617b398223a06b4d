/*
 * Sends a bill to the guest's display at several screen sizes and measures which lines can really
 * be seen. Lines in full view and the number in the "more items" note must add up to the bill.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openScreen } from './screen'

test.each([
  [{ width: 1024, height: 600 }, 2, 2],
  [{ width: 1024, height: 600 }, 26, 2],
  [{ width: 1280, height: 800 }, 26, 7],
])(
  'on %o the guest reads every line of the bill, or how many more there are: %i lines',
  async (viewport, count, least) => {
    const { page, emit, close } = await openScreen({ route: '/customer-display', browser: { viewport } })
    onTestFinished(close)
    const line = { product_name: 'Coffee', qty: 1, unit_price: 2.5, promo: 'Happy hour' }
    emit('customer-display:state', {
      mode: 'payment',
      cart: Array(count).fill(line),
      total: count * 2.5,
      vat_total: 1,
      amount_given: 100,
      change_due: 1,
    })
    await page.getByText('Cash given').waitFor()
    // A line counts if it is visible and ends within the list, with one pixel to spare for
    // rounding. The note is a child of the list too, so it is taken off again: five lines and "21
    // more items" make 26.
    const { whole, more } = await page.locator('section ul').evaluate((list) => {
      const end = list.getBoundingClientRect().bottom + 1
      const lines = [...list.children].filter(
        (line) =>
          getComputedStyle(line).visibility === 'visible' && line.getBoundingClientRect().bottom <= end,
      )
      const more = /(\d+) more items/.exec(list.lastElementChild!.textContent)
      return { whole: lines.length - (more ? 1 : 0), more: Number(more?.[1] ?? 0) }
    })
    expect(whole + more).toBe(count)
    // Without a least number, a display with no line and "26 more items" would pass.
    expect(whole).toBeGreaterThanOrEqual(least)
  },
)
