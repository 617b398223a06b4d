/*
 * Sends events to one till screen, as the backend would, and checks which messages, questions and
 * banners appear, when, and what makes them go. Most tests share the screen opened at the start,
 * along with its answers and its record of calls, so each has to clear away what it put up and
 * count calls with the earlier ones in mind. An answer that a test sets stays in place until
 * another replaces it. The last two tests open a screen of their own, as they need other answers
 * or settings.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { BUILTIN_DESIGNS } from '../www/designs/login-comptoir'
import { handOn, keepWorking } from './hand'
import { openScreen } from './screen'

type Screen = Awaited<ReturnType<typeof openScreen>>

const answers: Record<string, (...args: never[]) => unknown> = {}
let screen: Screen

/**
 * Looks the answer up when the call comes, not when the screen is opened, so a test can change it
 * at any time. Without an answer, or with an undefined one, the screen gets null.
 */
const later = <N extends string>(name: N) => ({
  [name]: (...args: never[]) => answers[name]?.(...args) ?? null,
})

beforeAll(async () => {
  screen = await openScreen({
    staff: { name: 'Ada', role: 'manager' },
    answers: {
      ...later('bridge:set-mode'),
      ...later('bridge:push'),
      ...later('rdp:decide'),
      ...later('update:install-now'),
      'fdm:config:get': () => ({ be: { sceEnabled: true, training: true } }),
    },
  })
  // The overlays listen from the moment on that they ask how things are.
  await vi.waitFor(() => expect(screen.called('rdp:status')).toHaveLength(1), 10_000)
  // Vitest runs the function that is returned here after the last test.
  return screen.close
})

/**
 * A text matches any part of the name, and the click fails if more than one button fits.
 */
const press = (name: string | RegExp) => screen.page.getByRole('button', { name }).click()
const gone = (text: string) => screen.page.getByText(text).waitFor({ state: 'detached' })
/**
 * An answer for a call that breaks down, as opposed to one that answers with ok: false.
 */
const refuse = () => {
  throw new Error('gone')
}

test('a fiscal message stays until somebody has read it, and is shown once', async () => {
  const { page, emit } = screen
  const full = { code: 'M1', message: 'Mémoire presque pleine', level: 'warning' }
  emit('fdm:messages', [full])
  await page.getByText(full.message).waitFor()
  emit('fdm:messages', [full, { code: 'M2', message: 'Horloge réglée' }])
  // Once the second message is there, the repeated first one has been dealt with too, so the count
  // below is not taken too early.
  await page.getByText('Horloge réglée').waitFor()
  expect(await page.getByText(full.message).count()).toBe(1)
  // Must not close the message: the button pressed next has to be there still.
  await page.keyboard.press('Escape')
  await press('I have read it')
  await gone(full.message)
})

test('money that has to go back waits for a resting hand, and for its own button', async () => {
  const { page, emit } = screen
  const text = page.getByText('€42.50 has to go back to the guests')
  // Somebody types an allergy, which a dialog would cut off.
  const rest = await keepWorking(page, 'keydown')
  emit('peer:events', { events: [], states: [], moneyLeft: 42.5, moneyLeftAt: '4' })
  await page.waitForTimeout(500)
  expect(await text.count()).toBe(0)
  await rest()
  await text.waitFor()
  // It is told once.
  await page.reload()
  await text.waitFor()
  // Neither a click in the corner nor Escape counts as having read it.
  await page.mouse.click(5, 5)
  await page.keyboard.press('Escape')
  await page.waitForTimeout(500)
  expect(await text.count()).toBe(1)
  await press('I have read it')
  await text.waitFor({ state: 'detached' })
})

test('kitchen tickets that did not come out are listed until somebody has read it', async () => {
  const { page, emit } = screen
  emit('printer:missed', { station: 'kitchen', about: 'Table 4 - Ada - 19:05', reason: 'paper_end' })
  emit('printer:missed', { station: 'bar', about: 'Table 5 - Ada - 19:06', reason: 'offline' })
  const news = page.getByRole('alert').filter({ hasText: 'Table 5' })
  // Paper was the trouble of the first ticket, yet it is looked for in the alert that names Table
  // 5: both have to stand in one alert.
  await news.getByText('Out of paper').waitFor()
  // Whoever folds the side bar has not read them yet.
  await press('Collapse')
  await news.getByRole('button', { name: 'Close' }).click()
  await gone('Kitchen ticket not printed')
  // More lines than fit at once; the newest has to be in view without anybody scrolling.
  for (let table = 1; table <= 20; table++)
    emit('printer:missed', { station: 'kitchen', about: `Table ${table}.`, reason: 'not_listed' })
  await page.getByText('Order not on the kitchen display').waitFor()
  const isSeen = (line: Element) => {
    const { x, y } = line.getBoundingClientRect()
    // The point lies just inside the line's corner. If the line is scrolled away or covered,
    // something else is found there.
    return document.elementFromPoint(x + 5, y + 5) === line
  }
  await expect.poll(() => page.getByText('Table 20.').evaluate(isSeen)).toBe(true)
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).click()
})

test('tills that are behind: a push that fails asks again, and the choice is remembered', async () => {
  const { page, emit, called } = screen
  const peers = [{ url: 'http://10.0.0.7:4000', register_name: 'Bar', dataOutdated: true }]
  // An empty list is nothing to ask about; the question comes with the second one.
  emit('bridge:outdated', [])
  emit('bridge:outdated', peers)
  await page.getByLabel("Don't ask again").check()
  answers['bridge:push'] = refuse
  await press('Send the updates')
  await expect.poll(() => called('bridge:push')).toHaveLength(1)
  answers['bridge:push'] = () => ({ data: 1 })
  // Can be pressed again only because the failed attempt left the question open.
  await press('Send the updates')
  await gone('One till is out of date')
  // One entry per call, each with its arguments. The remembered choice is sent with both attempts,
  // and so are the same tills.
  expect([called('bridge:set-mode'), called('bridge:push')]).toEqual([
    [['always'], ['always']],
    [[peers], [peers]],
  ])
})

test('nobody takes over the till without a yes, and everybody sees it while it lasts', async () => {
  const { page, emit, called } = screen
  const request = { id: 'r1', technician_role: 'super_admin', expires_in: 30 }
  const state = { enabled: true, requests: [request], session: null, host: { status: 'idle', input: true } }
  emit('rdp:state', { ...state, enabled: false })
  emit('rdp:state', state)
  await page.getByText('ZoltPOS support is asking to take control').waitFor()
  // Refused, not broken: the screen says so and keeps the request, so that the same button works a
  // second time.
  answers['rdp:decide'] = () => ({ ok: false, reason: 'expired' })
  await press('Allow this register')
  await page.getByText('Answer not sent').waitFor()
  answers['rdp:decide'] = () => ({ ok: true })
  await press('Allow this register')
  // Only the last call is looked at, since the refused one is in the record as well. The name is
  // that of the staff member given when the screen was opened.
  await expect
    .poll(() => called('rdp:decide').at(-1))
    .toEqual([{ id: 'r1', decision: 'approve_once', staffName: 'Ada' }])

  const session = { technician_name: 'Marc', until: null }
  // A host that takes no input has to be shown as a session in which support can only look on.
  emit('rdp:state', { ...state, requests: [], session, host: { status: 'connected', input: false } })
  await page.getByLabel('View only').waitFor()
  await press('Remote control by Marc · connected')
  await press('Remote control by Marc')
  await press('Cut')
  await expect.poll(() => called('rdp:end-session')).toEqual([[{ staffName: 'Ada' }]])
  // The session is null again in the basic state, which takes the banner away.
  emit('rdp:state', { ...state, requests: [] })
  await gone('Remote control by Marc')
})

/** Whether a tap reaches the next question's first button at the moment at which it appears. */
const isPressableAtFirst = () =>
  new Promise<boolean>((answer) => {
    // Called after each change of the page, before the browser paints it. It answers for the first
    // button that it finds and then stops watching.
    const look = (_: unknown, page: MutationObserver) => {
      const button = document.querySelector('[role=alertdialog] button')
      if (!button) return
      page.disconnect()
      const { x, y } = button.getBoundingClientRect()
      // The point lies 20 pixels inside the button. If a cover, or nothing at all, is found there,
      // a tap would not reach the button and the answer is false.
      answer(button.contains(document.elementFromPoint(x + 20, y + 20)))
    }
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
  })

test('a question that comes by itself waits until nobody is tapping, and is not answered before it can be read', async () => {
  const { page, emit, called } = screen
  // Earlier tests have answered requests on this screen, so only the difference counts.
  const before = called('rdp:decide').length
  const rest = await keepWorking(page, 'pointerup')
  const request = { id: 'r9', technician_name: 'Nora', expires_in: 60 }
  emit('rdp:state', { enabled: true, requests: [request], session: null, host: { status: 'idle' } })
  const question = page.getByRole('alertdialog').filter({ hasText: 'Nora' })
  await page.waitForTimeout(1200)
  expect(await question.count()).toBe(0)
  // Not awaited yet: the page has to be watching before the hand rests, or the question could
  // appear unseen. The function runs inside the page and can use nothing from this file.
  const isPressable = page.evaluate(isPressableAtFirst)
  await rest()
  expect(await isPressable).toBe(false)
  // Playwright's click waits until the button can be reached, so it goes through once the question
  // takes taps.
  await question.getByRole('button').last().click()
  await expect.poll(() => called('rdp:decide')).toHaveLength(before + 1)
  emit('rdp:state', { enabled: true, requests: [], session: null, host: { status: 'idle' } })
  await question.waitFor({ state: 'detached' })
})

test('an update that is refused says why, and can be tried again; news once put away stay away', async () => {
  const { page, emit, called } = screen
  emit('update:progress', { phase: 'ready', version: '2.0.0' })
  // The code in the answer is turned into a sentence for the cashier, and the button stays for
  // another try.
  answers['update:install-now'] = () => ({ ok: false, message: 'sha256_mismatch' })
  await press('Install now')
  await page.getByText('The update file is corrupted').waitFor()
  answers['update:install-now'] = () => ({ ok: true })
  await press('Install now')
  await page.getByRole('button', { name: 'Installing…' }).waitFor()
  expect(called('update:install-now')).toHaveLength(2)

  await press('Dismiss')
  await gone('Version 2.0.0 ready')
  // The same version starts over after it was put away: its download is shown, but its being ready
  // is not news any more.
  emit('update:progress', { phase: 'downloading', version: '2.0.0' })
  await page.getByText('Downloading version 2.0.0').waitFor()
  emit('update:progress', { phase: 'ready', version: '2.0.0' })
  // Shows that the event before it has arrived; without this wait the count of 0 would prove
  // nothing.
  await gone('Downloading version 2.0.0')
  expect(await page.getByText('Version 2.0.0 ready').count()).toBe(0)
  // Another version has not been put away, so it is announced.
  emit('update:progress', { phase: 'ready', version: '2.0.1' })
  await page.getByText('Version 2.0.1 ready').waitFor()
  emit('update:progress', { phase: 'idle' })
})

test('an automatic Z that failed waits to be read; the till says that it is in training', async () => {
  const { page, emit } = screen
  // The day is written day first, and 41.5 becomes €41.50.
  emit('z-auto:status', { status: 'done', date: '2026-05-04', tickets: 3, revenue: 41.5 })
  await page.getByText('Business day 04/05/2026 closed: 3 receipts, €41.50.').waitFor()
  // The closing itself went well, but the failed print makes it an alert instead of a plain
  // notice.
  emit('z-auto:status', { status: 'done', date: '2026-05-04', tickets: 3, revenue: 41.5, print_failed: true })
  await page.getByRole('alert').getByText('printing the report failed').waitFor()
  emit('z-auto:status', { status: 'failed', date: '2026-05-04', reason: 'no paper' })
  await page.getByRole('alert').getByText('no paper').waitFor()
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).click()
  // Comes from the training flag in the configuration that was answered when the screen opened,
  // not from an event of this test.
  await page.getByText('TRAINING MODE').waitFor()
})

test('the login page shows the published illustration as soon as there is one, and never a broken one', async () => {
  const published = { ...BUILTIN_DESIGNS.login, id: 'spring', revision: 4 }
  // Broken on purpose by its zoom, so the built-in illustration has to appear in its place.
  let design: object = { ...published, zoom: 9 }
  const { page, emit, called, close } = await openScreen({ answers: { 'designs:get': () => design } })
  onTestFinished(close)
  // Only after the page has asked does it say anything that the built-in one is shown.
  await expect.poll(() => called('designs:get')).toContainEqual(['login'])
  await page.locator('[data-design=login-comptoir]').waitFor()
  design = published
  // The event carries no design. It only makes the page ask again, so the new answer has to be in
  // place before.
  emit('designs:changed')
  await page.locator('[data-design=spring][data-design-revision="4"]').waitFor()
})

test('a touch wakes a till without pressing what lies below; a code can be typed straight away', async () => {
  const { page, close } = await openScreen({
    settings: { 'pos.idle_enabled': '1' },
    browser: { hasTouch: true },
  })
  onTestFinished(close)
  const veille = page.getByLabel('Veille')
  const code = page.getByRole('status', { name: 'Cashier code' })
  await veille.waitFor()
  // Measured while the key is still covered; the taps go to this point and hit whatever lies on
  // top.
  const two = await page.getByRole('button', { name: '2', exact: true }).boundingBox()
  const hand = await handOn(page)
  const press = () => hand.tap({ x: two!.x + 20, y: two!.y + 20 })
  await press()
  await veille.waitFor({ state: 'detached' })
  // The first touch was spent on waking the till. The second, at the same point, reaches the key.
  expect(await code.textContent()).toBe('–––')
  await press()
  await expect.poll(() => code.textContent()).toBe('2––')

  await page.reload()
  await veille.waitFor()
  await page.mouse.move(500, 500)
  // Unlike the touch, the key that wakes the till also counts as the first digit.
  await page.keyboard.press('1')
  await veille.waitFor({ state: 'detached' })
  expect(await code.textContent()).toBe('1––')
})
