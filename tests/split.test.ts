/*
 * Follows one table's bill through a real till and its interface: paid in shares, partly refunded,
 * then looked up again. The order is set up by direct calls, the rest is tapped as staff would,
 * and the receipts are read back from the till. tap and see use whichever page was signed in last.
 */
import { expect, onTestFinished, test } from 'vitest'
import { CASHIER, MANAGER, openTillScreen, type View } from './screen'
import { startTill } from './till'

test('a table pays in two parts, one after a reload, then gets a dish back and takes the rest up again', async () => {
  const till = await startTill()
  onTestFinished(() => till.kill())
  await till.call('db:settings:set', 'onboarding_completed', '1')
  await till.call('db:settings:set', 'pos.idle_enabled', '0')
  await till.call('flags:set-bulk', [{ key: 'module.tables', enabled: true }])
  const { id: room_id } = await till.call('db:rooms:create', { name: 'Garden' })
  const { id: table_id } = await till.call('db:tables:create', { name: 'T4', room_id })
  const { id: order_id } = await till.call('db:orders:create', { type: 'dine-in', table_id })
  // The bill is 9.30 + 1.51 = 10.81.
  for (const [product_name, unit_price] of [['Pizza', 9.3] as const, ['Coffee', 1.51] as const]) {
    await till.call('db:order-items:add', { order_id, product_name, unit_price, qty: 1, vat_rate: 10 })
  }

  const signIn = async (view: View) => {
    // What the view names wins over the cashier, but the touch screen stays, without which tap
    // fails.
    const screen = await openTillScreen(till, { ...CASHIER, ...view })
    onTestFinished(screen.close)
    return screen
  }
  let { page, faults } = await signIn({ route: '/tables' })
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).first().tap()
  const see = (text: string) => page.getByText(text).first().waitFor()
  const openSplit = async () => {
    await tap(/^T4,/)
    await tap(/^Pay /)
    await tap('Split bill')
  }

  await openSplit()
  await page.getByRole('radio', { name: 'By items' }).tap()
  await tap('+ Coffee')
  await tap('Pay this share · €1.51')
  await tap('Take €1.51 by card')
  await tap('Payment accepted')
  // Its paper: this till has no printer.
  await tap(/^OK/)

  // Changing only what follows the # doesn't load the page anew. The reload does, so the paid
  // share must come from the till.
  await page.goto(page.url().replace(/#.*/, '#/tables'))
  await page.reload()
  await openSplit()
  // The coffee is paid, and the last part takes all that is left.
  await page.getByRole('radio', { name: 'By items' }).tap()
  expect(await page.getByRole('button', { name: '+ Coffee' }).count()).toBe(0)
  await tap('+ Pizza')
  await tap('Pay this share · €9.30')
  await tap('Take €9.30 by card')
  await tap('Payment accepted')
  await tap(/^OK/)
  await see('Floor plan')
  // Newest first, as bare numbers: 9.3, not 9.30. A voided receipt would show by its suffix.
  const receipts = async () =>
    (await till.call('db:receipts:history')).map(({ total, voided }) => `${total}${voided ? ' void' : ''}`)
  expect(await receipts()).toEqual(['9.3', '1.51'])

  // Checked before the next sign-in, which replaces the list with that of the new window.
  expect(faults).toEqual([])

  ;({ page, faults } = await signIn({ route: '/pos', staff: MANAGER }))
  await tap('Special functions')
  await tap(/^Refund/)
  // The pizza was the second share paid, so it is on receipt 2; the refund then becomes number 3.
  await page.getByRole('toolbar').getByRole('button', { name: '2', exact: true }).tap()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Search' }).tap()
  await tap('+ Pizza')
  await tap('Issue refund — €9.30')
  await see('Refund issued — receipt no. 3')
  expect(await receipts()).toEqual(['-9.3', '9.3', '1.51'])

  await tap(/^Past ticket/)
  await tap(/^#1\//)
  await tap('Reopen / edit')
  await tap(/^Confirm/)
  // Money went back for it already.
  await see('already been refunded')
  // The copy takes both dishes, though they were paid apart and one was refunded.
  await tap('Duplicate into a new sale')
  await see('2 items')
  expect(faults).toEqual([])
})
