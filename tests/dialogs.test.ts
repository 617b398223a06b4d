/*
 * Opens questions on a real page and answers them by touch, keys, barcode reader, a press beside
 * them, or not at all. The interface is built with one addition that makes the store of the
 * dialogs reachable from the page, and ask uses it to put a question and keep its promise there.
 * All tests share one screen, so calls, settings and the fake clock of one test are still there in
 * the next.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildScreens } from '../tools/build'
import { openScreen, scan, scanSlowly } from './screen'

const pages = mkdtempSync(join(tmpdir(), 'zoltpos-pages-'))
let screen: Awaited<ReturnType<typeof openScreen>>

beforeAll(async () => {
  // The built interface, with its questions within a test's reach: no page asks them all.
  await buildScreens({ outDir: pages, emptyOutDir: true }, [
    {
      name: 'reach',
      // One line is added to the module of the store. Undefined leaves the other modules as they
      // are.
      transform: (code, file) =>
        file.endsWith('/www/state/dialogs.ts') ? `${code}\nglobalThis.dialogs = useDialogStore` : undefined,
    },
  ])
  screen = await openScreen({
    pages,
    settings: { 'pos.idle_enabled': '1', 'pos.inactivity_logout': '0' },
    staff: { name: 'Ada', role: 'manager' },
    browser: { hasTouch: true },
  })
})
afterAll(async () => {
  await screen.close()
  rmSync(pages, { recursive: true })
})

interface Reach {
  dialogs: { getState(): Record<string, (options: unknown) => Promise<unknown>> }
  answer: Promise<unknown>
}

/** Asks, and answers the function that waits for what the caller gets. */
async function ask(kind: 'confirm' | 'prompt', options: unknown) {
  const { page } = screen
  // The promise is stored and not returned, because evaluate would wait for it, and nobody could
  // answer the question meanwhile. The function handed back fetches it later.
  await page.evaluate(
    ([kind, options]) => {
      const reach = globalThis as unknown as Reach
      reach.answer = reach.dialogs.getState()[kind]!(options)
    },
    [kind, options] as const,
  )
  await page.getByRole('alertdialog').waitFor()
  // Keys without a pause after those of the test before would be a barcode reader's.
  await page.waitForTimeout(100)
  return () => page.evaluate(() => (globalThis as unknown as Reach).answer)
}

test('a text is typed by touch: the keyboard lies over the question that it serves', async () => {
  const { page } = screen
  const answer = await ask('prompt', { message: 'Name?' })
  const field = page.getByRole('textbox', { name: 'Name?' })
  const keyboard = page.getByRole('toolbar')
  // It is loaded behind the page: whoever is quicker taps again.
  await expect.poll(() => field.tap().then(() => keyboard.isVisible())).toBe(true)
  // Without exact, a name also matches as a part of others and in either case, so "C" would fit
  // "Confirm" as well.
  for (const key of ['C', 'i', 'a', 'o']) await keyboard.getByRole('button', { name: key, exact: true }).tap()
  expect(await field.inputValue()).toBe('Ciao')
  await page.getByRole('button', { name: 'Confirm (↵)' }).tap()
  expect(await answer()).toBe('Ciao')
})

test('a number has no letters, and its "c" gives up', async () => {
  const { page } = screen
  const answer = await ask('prompt', { message: 'Amount?', numeric: true })
  const field = page.getByRole('textbox', { name: 'Amount?' })
  // Keys go to whatever has the focus, so typing has to wait until the field has it.
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true)
  // The x is dropped and the comma becomes a point: "1x2,5" is read as 12.5.
  await page.keyboard.type('1x2,5')
  expect(await field.inputValue()).toBe('12.5')
  await page.keyboard.press('c')
  expect(await answer()).toBeNull()
})

test.each([
  ['Enter', true],
  ['Escape', false],
  ['c', false],
])('%s answers a question with %s', async (key, given) => {
  const answer = await ask('confirm', 'Sure?')
  await screen.page.keyboard.press(key)
  expect(await answer()).toBe(given)
})

test('what a barcode reader types answers no question, however slow it is', async () => {
  const answer = await ask('confirm', 'Sure?')
  await scan(screen.page, '5410041001204')
  await scanSlowly(screen.page, '5410041001204')
  // Had one of the scans answered, the promise would be settled already, and Escape could not
  // change it. The false therefore has to be the answer of Escape only if the scans gave none; a
  // yes from them would show as true.
  await screen.page.keyboard.press('Escape')
  expect(await answer()).toBe(false)
})

test('a press beside a question says no, and nothing to the page below', async () => {
  const { page, called } = screen
  // Measured while nothing covers the button. Later the place is touched by its coordinates, since
  // a tap on the button itself would wait until the question is gone.
  const quit = await page.getByRole('button', { name: 'Quit' }).boundingBox()
  const press = () => page.touchscreen.tap(quit!.x + 10, quit!.y + 10)
  const answer = await ask('confirm', 'Sure?')
  // The keyboard of the question before may still be on its way out, and lies there too.
  await page.getByRole('toolbar').waitFor({ state: 'detached' })
  await press()
  expect(await answer()).toBe(false)
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  expect(called('app:quit')).toEqual([])
  // At once, it would be the second tap of a double one.
  await page.waitForTimeout(500)
  await press()
  await expect.poll(() => called('app:quit')).toHaveLength(1)
})

test('a second tap is one by when the finger came down, however busy the page was', async () => {
  const { page, called } = screen
  const quit = page.getByRole('button', { name: 'Quit' })
  // The calls of earlier tests are still in the list, so only the difference counts.
  const before = called('app:quit').length
  const answer = await ask('confirm', 'Sure?')
  await quit.evaluate(async (element) => {
    const button = element as HTMLElement
    const { x, y } = button.getBoundingClientRect()
    // An event gets its time stamp when it is made, not when it is dispatched. The second press is
    // made before Escape closes the question and arrives 600 ms later, as on a page that was too
    // busy to take it.
    const press = () => new PointerEvent('pointerdown', { bubbles: true, clientX: x + 10, clientY: y + 10 })
    const wait = (ms: number) => new Promise((over) => setTimeout(over, ms))
    document.querySelector('[role=alertdialog]')!.dispatchEvent(press())
    const second = press()
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    await wait(600)
    button.dispatchEvent(second)
    button.click()
  })
  expect(await answer()).toBe(false)
  expect(called('app:quit')).toHaveLength(before)
  // A press that is really a later one gets through.
  await quit.click()
  await expect.poll(() => called('app:quit')).toHaveLength(before + 1)
})

/** Nobody touches the till until it rests. It watches for that a moment after its page is there. */
async function leaveAlone() {
  const { page } = screen
  await expect
    .poll(async () => {
      // Moves the page's clock on by two minutes and fires the timers that fall due. It is
      // repeated because the watch may not have begun in the first round. Needs the clock that the
      // test below installs.
      await page.clock.runFor(2 * 60_000)
      return page.getByLabel('Veille').count()
    })
    .toBe(1)
}

test('a question that comes while the till rests lies over the screensaver, and its button works', async () => {
  const { page } = screen
  // Installed before the reload, so that the timers of the fresh page run on it. It stays for the
  // next test, which relies on it.
  await page.clock.install()
  await page.reload()
  await page.getByRole('button', { name: 'Quit' }).waitFor()
  await leaveAlone()
  const answer = await ask('confirm', 'Sure?')
  await page.getByRole('button', { name: 'Confirm (↵)' }).tap()
  expect(await answer()).toBe(true)
  await page.getByLabel('Veille').waitFor({ state: 'detached' })
})

test('whoever comes next is not asked what the cashier before was asked', async () => {
  const { page } = screen
  // Changed before the reload, so that the page starts with it.
  screen.settings['pos.inactivity_logout'] = '1'
  await page.reload()
  await page.getByRole('button', { name: 'Quit' }).waitFor()
  const answer = await ask('confirm', 'Sure?')
  await leaveAlone()
  // Whoever asked gets a no and is not left waiting, although nobody touched the question.
  expect(await answer()).toBe(false)
  expect(await page.getByRole('alertdialog').count()).toBe(0)
})
