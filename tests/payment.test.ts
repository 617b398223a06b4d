/*
 * Pays bills at the register through a real page, against a till process that each test starts for
 * itself. openBar seeds the settings, switches and two products by direct calls, opens the page
 * with somebody already signed in, and hands back small helpers for tapping, reading the dialog
 * and listing receipts. The tests check the screen on the way, but the verdict comes from the
 * receipts that the till holds and from an empty list of page faults.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTillScreen } from './screen'
import { startTill } from './till'

vi.setConfig({ testTimeout: 60_000 })

/** A till with something to sell, and its cashier before the register. */
async function openBar() {
  const till = await startTill()
  // Registered before the seeding, so the till is killed even when a later call throws. Vitest
  // runs these hooks in reverse order, so the page closes before its till goes.
  onTestFinished(() => till.kill())
  await till.call('db:settings:set', 'onboarding_completed', '1')
  await till.call('db:settings:set', 'pos.idle_enabled', '0')
  // With steps of 0.05, 1.51 + 1.51 + 9.30 = 12.32 is taken as 12.30 in cash.
  await till.call('db:settings:set', 'cash_rounding', '0.05')
  // A counter without tables or takeaway starts with its next sale.
  for (const module of ['tables', 'takeaway']) await till.call('flags:set', `module.${module}`, false)
  const { id: category_id } = await till.call('db:categories:create', { name: 'Bar' })
  for (const [name, price] of [
    ['Coffee', 1.51],
    ['Pizza', 9.3],
  ] as const)
    await till.call('db:products:create', { name, price, category_id, vat_rate: 10 })

  const { page, faults, close } = await openTillScreen(till, {
    route: '/pos',
    stored: {
      'zoltpos-auth': JSON.stringify({
        state: {
          currentStaff: { id: 'ada', name: 'Ada', role: 'manager' },
          isAuthenticated: true,
          stayLoggedIn: true,
        },
        version: 0,
      }),
    },
  })
  onTestFinished(close)
  page.setDefaultTimeout(10_000)
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).first().click()
  const see = (text: string) => page.getByRole('dialog').getByText(text).first().waitFor()
  // Keeps the whole list but only the fields about money and numbering, so toEqual also proves
  // that no second receipt was written.
  const receipts = async () => {
    const list = await till.call('db:receipts:list')
    return list.map(({ receipt_number, total, amount_cash, amount_card, amount_change }) => ({
      receipt_number,
      total,
      amount_cash,
      amount_card,
      amount_change,
    }))
  }
  return { page, faults, tap, see, receipts }
}

test('two coffees and a pizza for a twenty: the change is right, and the receipt is written', async () => {
  const { page, faults, tap, see, receipts } = await openBar()
  await tap(/^Coffee/)
  await tap(/^Coffee/)
  await tap(/^Pizza/)
  await tap(/^Pay/)
  // 20.00 handed over for 12.30 leaves 7.70 to give back.
  await tap('+20')
  await see('Change')
  await tap('Take €12.30 in cash')
  await see('PAYMENT COMPLETED')
  await see('€7.70')
  await tap('Finish · New sale')
  await page.getByText('0 items').waitFor()
  expect(await receipts()).toEqual([
    { receipt_number: 1, total: 12.3, amount_cash: 20, amount_card: 0, amount_change: 7.7 },
  ])
  expect(faults).toEqual([])
})

test('a card that paid its part pays it once, also when the page is loaded anew before the cash', async () => {
  const { page, faults, tap, see, receipts } = await openBar()
  await tap(/^Pizza/)
  await tap(/^Pay/)
  // Typed digits count as cents: 500 asks the card for 5.00 of the 9.30, which leaves 4.30.
  await page.keyboard.type('500', { delay: 100 })
  await tap('Take €5.00 by card (partial)')
  await tap('Payment accepted')
  await see('Left to pay')

  // The reload drops whatever the page held in memory, so the part already paid has to outlast it.
  await page.reload()
  await page.getByText('1 items').waitFor()
  await tap(/^Pay/)
  await see('Already paid')
  await tap('Cash')
  await tap('Take €4.30 in cash')
  await see('PAYMENT COMPLETED')
  expect(await receipts()).toEqual([
    { receipt_number: 1, total: 9.3, amount_cash: 4.3, amount_card: 5, amount_change: 0 },
  ])
  expect(faults).toEqual([])
})
