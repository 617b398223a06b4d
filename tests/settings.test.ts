/*
 * Drives the settings dialog in a browser over the real bridge, with prepared answers in place of
 * a main process. openSettings opens the window, keeps it in the shared screen and hands back the
 * dialog with a way to change tabs. A test then works the page and reads from screen.called what
 * reached the bridge. Answers run at the moment of the call, so they can use screen or a variable
 * that the test changes on the way.
 */
import { afterEach, expect, test } from 'vitest'
import { openScreen } from './screen'

type Options = Parameters<typeof openScreen>[0]
let screen: Awaited<ReturnType<typeof openScreen>>
// Closes window and bridge together; the next test gets new ones, with an empty list of calls.
afterEach(() => screen.close())

async function openSettings(options: Options) {
  // Kept before the first click, so that afterEach finds this window even when the dialog doesn't
  // open.
  screen = await openScreen(options)
  const { page } = screen
  await page.getByRole('button', { name: 'POS settings' }).click()
  const dialog = page.getByRole('dialog', { name: 'POS settings' })
  return {
    dialog,
    // Looks in the navigation only and for the whole text, since the same word may stand elsewhere
    // in the dialog.
    open: (tab: string) => dialog.getByRole('navigation').getByText(tab, { exact: true }).click(),
  }
}

test('a cashier sees three tabs, a supervisor the others too', async () => {
  const { dialog } = await openSettings({ staff: { name: 'Ada', role: 'cashier' } })
  await expect
    .poll(() => dialog.getByRole('navigation').getByRole('button').allTextContents())
    .toEqual(['General', 'Appearance', 'About'])
})

// The two answers disagree on purpose: the count asked for beforehand is 0, but the reset itself
// is refused with 2 receipts waiting. So the page has to believe the refusal and not its earlier
// count.
test('a till that still has something to send is not emptied, and says what waits', async () => {
  const left = { receipts: 2 }
  const { dialog, open } = await openSettings({
    staff: { name: 'Ada', role: 'manager' },
    answers: {
      'cloud:outbound-pending': () => ({ total: 0 }),
      'db:reset-local': () => ({ ok: false, reason: 'offline', pending: left }),
    },
  })
  await open('Reset')
  await dialog.getByText('Everything has reached the backoffice.').waitFor()
  const reset = dialog.getByRole('button', { name: 'Reset and log out' })
  // Four letters of the word leave the button locked. With blanks around the whole word it opens,
  // and the click below waits for that.
  await dialog.getByRole('textbox').fill('rese')
  expect(await reset.isDisabled()).toBe(true)
  await dialog.getByRole('textbox').fill(' reset ')
  await reset.click()
  await dialog.getByText('Sales receipts: 2').waitFor()
  await dialog.getByText(/^Reset refused: the till is offline/).waitFor()
})

test('a till that was emptied begins anew, and its page remembers nothing', async () => {
  const { dialog, open } = await openSettings({
    staff: { name: 'Ada', role: 'manager' },
    answers: {
      'db:reset-local': () => {
        // screen.settings is the very object from which db:settings:get answers, so the page finds
        // onboarding undone when it next asks. By the time this runs, openSettings has long set
        // screen.
        screen.settings.onboarding_completed = '0'
        return { ok: true, backupPath: null, cleared: 80 }
      },
    },
  })
  const { page } = screen
  // A mark on the window object lives only as long as the loaded document. A mere change of route
  // would keep it, so its absence at the end proves a real reload.
  await page.evaluate(() => Object.assign(window, { former: 'shop' }))
  await open('Reset')
  await dialog.getByRole('textbox').fill('reset')
  await dialog.getByRole('button', { name: 'Reset and log out' }).click()
  await page.getByText('Step 1').waitFor()
  expect(await page.evaluate(() => 'former' in window)).toBe(false)
})

// Both reasons must lead to the same way out: a first refusal, then a switch that allows the loss,
// then a second attempt.
test.each(['refused', 'unfinished'])(
  'what the back office will never get can be let go of: %s',
  async (reason) => {
    const left = { activity: 3 }
    const { dialog, open } = await openSettings({
      staff: { name: 'Ada', role: 'manager' },
      answers: {
        'cloud:outbound-pending': () => ({ ...left, total: 3 }),
        'db:reset-local': () => ({ ok: false, reason, pending: left }),
      },
    })
    await open('Reset')
    await dialog.getByRole('textbox').fill('reset')
    const reset = dialog.getByRole('button', { name: 'Reset and log out' })
    await reset.click()
    await dialog.getByRole('switch', { name: /^Delete this data anyway/ }).click()
    await reset.click()
    // The first attempt passes no counts. The second passes exactly those the refusal named, here
    // 3 activities, so what is given up is what was shown. Polled, because a click returns before
    // its call has arrived.
    await expect.poll(() => screen.called('db:reset-local')).toEqual([[undefined], [left]])
  },
)

// The locked groups come as a JSON list inside a setting, which is text like the other settings.
test('what the back office keeps the same on every till can be read and not changed', async () => {
  const { dialog, open } = await openSettings({
    staff: { name: 'Ada', role: 'manager' },
    settings: { 'sync.printer_locked_groups': '["fiscal","stations"]' },
    answers: {
      'fiscal:profile:get': () => ({ country: 'BE' }),
      'fdm:profile:get': () => ({ profileId: '', profileLabel: '', cloud: { choices: [] } }),
    },
  })
  await open('Printer')
  await dialog.getByText('Black box (Belgium — FDM)').waitFor()
  // The black box has asked for its profile by now. The checks below read the state once and don't
  // wait for it to change.
  await expect.poll(() => screen.called('fdm:profile:get')).toHaveLength(1)
  expect(await dialog.getByRole('switch', { name: 'Enable the black box' }).isDisabled()).toBe(true)
  expect(await dialog.getByRole('button', { name: 'Add', exact: true }).isDisabled()).toBe(true)
  // Testing changes nothing, so it still works while the group is locked.
  await dialog.getByRole('button', { name: 'Test connection' }).click()
  await expect.poll(() => screen.called('fdm:test')).toHaveLength(1)
  // Both lists are joined, so a single call on either channel fails the test.
  expect([...screen.called('fdm:config:set'), ...screen.called('fdm:profile:claim')]).toEqual([])
})

// The till gives the same answer to both saves: done, but training refused. Only the second save
// had a changed switch, so only there may the page speak of a refusal.
test('a refusal of the training mode that nobody changed is none', async () => {
  const be = {
    sceEnabled: true,
    locked: true,
    training: false,
    auth: 'basic',
    url: 'https://10.0.0.5/graphql',
  }
  const { dialog, open } = await openSettings({
    staff: { name: 'Ada', role: 'manager' },
    answers: {
      'fiscal:profile:get': () => ({ country: 'BE' }),
      'fdm:config:get': () => ({ be }),
      'fdm:config:set': () => ({ ok: true, refused: ['training'] }),
    },
  })
  await open('Printer')
  // Sections around the card contain its text too; the last match is the one furthest on in the
  // document.
  const card = dialog.locator('section', { hasText: 'Fiscal device' }).last()
  await card.getByText('Live: every sale is fiscalised.').waitFor()
  await card.getByRole('button', { name: 'Save', exact: true }).click()
  await card.getByText('Fiscal configuration saved').waitFor()
  await card.getByRole('switch', { name: 'Training mode' }).click()
  await card.getByRole('button', { name: 'Save', exact: true }).click()
  await card.getByText(/^Refused: an event is still waiting/).waitFor()
  // The switch had been turned on before the save, so the page must have put it back to what the
  // till still holds.
  expect(await card.getByRole('switch', { name: 'Training mode' }).getAttribute('aria-checked')).toBe('false')
})

test('an address that was only tried, in vain, leaves the till its printer', async () => {
  // Read anew at each test print, so each step below sets it before it clicks.
  let answer: object = { ok: false, reason: 'print_failed', message: 'bad_tcp_address' }
  const config = { type: 'escpos', escpos: { interface: 'tcp', address: 'tcp://10.0.0.9:9100' } }
  const { dialog, open } = await openSettings({
    staff: { name: 'Ada', role: 'manager' },
    answers: {
      'printer:get-config': () => config,
      'printer:test': () => answer,
    },
  })
  await open('Printer')
  await dialog.getByRole('textbox', { name: 'Address', exact: true }).fill('')
  await dialog.getByRole('button', { name: 'Test print' }).first().click()
  await dialog.getByText("The printer's address is missing or not valid.").waitFor()
  // Only the last save counts: whatever was stored for the trial, the till ends with the printer
  // it had. It is read without polling, so the save must have arrived before the message shows.
  expect(screen.called('printer:save-config').at(-1)).toEqual([config])

  // One that says what it lacks is the right one.
  const faults = [
    [{ reason: 'paper_end' }, 'Load a new roll'],
    [{ reason: 'k3f_print_failed', message: 'stampante occupata', answered: true }, 'stampante occupata'],
  ] as const
  // The position in the list makes a new address for each round, so the second round can't pass on
  // what the first one saved. The second fault has its own message, which the page shows as it
  // came.
  for (const [at, [fault, text]] of faults.entries()) {
    answer = { ok: false, ...fault }
    const address = `tcp://10.0.0.${at}:9100`
    await dialog.getByRole('textbox', { name: 'Address', exact: true }).fill(address)
    await dialog.getByRole('button', { name: 'Test print' }).first().click()
    await dialog.getByText(text).waitFor()
    expect(screen.called('printer:save-config').at(-1)).toMatchObject([{ escpos: { address } }])
  }
})
