/*
 * Checks what a barcode reader, which types like a keyboard, does to the register while buttons, a
 * search or a dialog hold the focus. The bill starts with two items, and the tests count on from
 * there to tell whether a code was sold. scan types a code quickly and scanSlowly takes its time;
 * the names passed after the route switch on the modules that a test needs.
 */
import { expect, test } from 'vitest'
import { startCounter } from './counter'
import { scan, scanSlowly } from './screen'

const openCounter = startCounter()

test('what a barcode reader types presses neither the article that was tapped nor a button reached by key', async () => {
  const { page, tap } = await openCounter('/pos')
  await page.getByText('2 items').waitFor()
  await tap('Soup')
  await scan(page, '5410041001204')
  await page.getByRole('button', { name: 'Soup' }).first().focus()
  await scan(page, '5410041001204')
  // Two taps on top of the two items make 4. Had a scan pressed the button that was tapped or
  // focused, this tap would already lead past 4.
  await tap('Soup')
  await page.getByText('4 items').waitFor()
})

test('a barcode that a reader types into the search sells its article, and the search stays as it was', async () => {
  const { page } = await openCounter('/pos', 'barcode_scanner')
  await page.getByText('2 items').waitFor()
  await page.getByRole('button', { name: 'Search' }).first().tap()
  const search = page.getByRole('textbox').first()
  // Keys 100 ms apart have to pass for typing by hand, so these letters stay while the code that
  // follows them is taken out.
  await search.pressSequentially('so', { delay: 100 })
  await scan(page, '5410041001204')
  await page.getByText('3 items').waitFor()
  expect(await search.inputValue()).toBe('so')
})

test('a slow reader pays no bill and sets no amount, and the till says that nothing was rung up', async () => {
  const { page, faults, tap } = await openCounter('/pos', 'barcode_scanner', 'retail_ui')
  await page.getByText('2 items').waitFor()
  // Waits for the message to go as well, or the next call could take the old message for its own.
  const scanInVain = async () => {
    await scanSlowly(page, '5410041001204')
    await page.getByText('5410041001204 was not rung up').waitFor()
    await page.getByText('was not rung up').waitFor({ state: 'detached' })
  }
  await tap('Aisle')
  await tap('Bar')
  const amount = page.getByRole('textbox')
  await amount.waitFor()
  await scanInVain()
  expect(await amount.inputValue()).toBe('')
  await page.keyboard.press('Escape')

  await tap('PAY')
  await tap('Cash')
  await scanInVain()
  // No amount was typed, so Enter takes exactly the bill. Digits of the code left behind as an
  // amount would show up as change.
  await page.keyboard.press('Enter')
  await page.getByText('PAYMENT COMPLETED').waitFor()
  expect(await page.getByText('Change').count()).toBe(0)
  expect(faults).toEqual([])
})

test("a shop's reader sells whatever lies over the register, or says that it can't", async () => {
  const { page, faults, tap } = await openCounter('/pos', 'barcode_scanner', 'retail_ui')
  await page.getByText('2 items').waitFor()
  // The factor holds for the next code: 2 + 3 = 5 items.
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
  // This Enter counts as the cashier's own and books the amount that the scan left alone, 1.50.
  await page.keyboard.press('Enter')
  await page.getByText('BAR — €1.50 added').waitFor()

  const pay = async () => {
    await tap('PAY')
    await tap('Cash')
    await page.keyboard.press('Enter')
    await page.getByText('PAYMENT COMPLETED').waitFor()
  }
  await pay()
  // The codes arrive while the finished payment is still shown. They start a new sale, so the
  // count is 2 and not the old bill plus 2.
  await scan(page, '5410041001204')
  await scan(page, '5410041001204')
  await page.getByText('2 items').waitFor()
  await pay()
  // Over a finished payment a slow reader sells too, unlike over an open amount or a cash payment.
  await scanSlowly(page, '5410041001204')
  await page.getByText('1 item').waitFor()
  expect(faults).toEqual([])
})
