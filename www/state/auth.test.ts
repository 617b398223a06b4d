/*
 * Follows a cashier through login, preferences and logout, and the till's configuration through
 * its loading. The stores are the real ones over a fake main process, and time is simulated, so
 * delays and late answers can be placed to the millisecond. What matters in several tests is who
 * is logged in at the moment an answer or a save comes due.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'

import { useAppStore } from './appearance'
import { useAuthStore } from './auth'
import { pushCashierPrefs } from './cashier-prefs'
import { useConfigStore } from './config'
import { holdIdle } from './idle-holds'

const { translator } = await import('../shell/i18n/translator')
const anna = { id: 'a', name: 'Anna', role: 'waiter', color: '#F97316', is_supervisor: 0 }
const ben = { ...anna, id: 'b', name: 'Ben' }
const auth = () => useAuthStore.getState()

// The stores outlive each test, so login, look and language are put back here. The permission must
// be set before the look is hydrated, or the cashiers' own looks would be locked.
beforeEach(async () => {
  vi.useFakeTimers()
  shell.reset()
  shell.settings['cloud.pos_appearance.unlocked'] = '1'
  useAuthStore.setState({ currentStaff: null, isAuthenticated: false, stayLoggedIn: false })
  await useAppStore.getState().hydrateAppearance()
  await translator.changeLanguage('fr')
})
// Timers still waiting run out before the real clock returns; a delayed save would otherwise be
// lost or reach into the next test.
afterEach(async () => {
  await vi.runAllTimersAsync()
  vi.useRealTimers()
})

test('a restart asks for the login again, unless the till stays logged in', async () => {
  auth().login(anna)
  await useAuthStore.persist.rehydrate()
  // The persisted store writes to local storage on each `setState`, so the entry of the supposed
  // restart has to be put there after this line, not before.
  useAuthStore.setState({ ...useAuthStore.getInitialState() })
  localStorage.setItem(
    'zoltpos-auth',
    JSON.stringify({ state: { currentStaff: anna, isAuthenticated: true, stayLoggedIn: false }, version: 0 }),
  )
  // Rehydrating stands for the restart. The stored entry says Anna is logged in, but
  // `stayLoggedIn` is false, so the login is dropped; the second entry differs in that one value
  // and is kept.
  await useAuthStore.persist.rehydrate()
  expect(auth()).toMatchObject({ currentStaff: null, isAuthenticated: false })
  localStorage.setItem(
    'zoltpos-auth',
    JSON.stringify({ state: { currentStaff: anna, isAuthenticated: true, stayLoggedIn: true }, version: 0 }),
  )
  await useAuthStore.persist.rehydrate()
  expect(auth()).toMatchObject({ currentStaff: anna, isAuthenticated: true, stayLoggedIn: true })
})

test('somebody the back office deactivated is logged out; a new right counts at once', async () => {
  auth().login(anna)
  shell.answers['db:staff:list'] = () => [{ ...anna, active: 1, is_supervisor: 1 }]
  await auth().refreshCurrentStaff()
  expect(auth().currentStaff?.is_supervisor).toBe(1)
  // A list in which Anna is missing doesn't log her out; it takes an entry that says she is
  // inactive.
  shell.answers['db:staff:list'] = () => [ben]
  await auth().refreshCurrentStaff()
  expect(auth().isAuthenticated).toBe(true)
  shell.answers['db:staff:list'] = () => [{ ...anna, active: 0 }]
  // The hold stands for a card payment under way. While it lasts the logout is put off, and
  // `charged` releases it; the 30 simulated seconds after that leave time for the logout to
  // follow.
  const charged = holdIdle('card')
  await auth().refreshCurrentStaff()
  expect(auth().isAuthenticated).toBe(true)
  charged()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(auth().isAuthenticated).toBe(false)
})

test('preferences that arrive after the next login are not given to the wrong cashier', async () => {
  // Takes the `resolve` of Anna's pending request, so the test decides when her preferences
  // arrive.
  let answer = (_prefs: unknown) => {}
  shell.answers['emp-prefs:pull'] = (id: string) =>
    id === 'a' ? new Promise((resolve) => (answer = resolve)) : { lang: 'en' }
  auth().login(anna)
  // Long enough for her request to go out; without it `answer` would still be the empty function.
  await vi.advanceTimersByTimeAsync(10)
  auth().logout()
  auth().login(ben)
  await vi.advanceTimersByTimeAsync(10)
  expect(translator.resolvedLanguage).toBe('en')
  // Anna's answer arrives while Ben is logged in: neither her language nor her dark mode may show.
  answer({ lang: 'nl', appearance: { mode: 'dark' } })
  await vi.advanceTimersByTimeAsync(10)
  expect(translator.resolvedLanguage).toBe('en')
  expect(useAppStore.getState().appearance.mode).toBe('light')
})

test("a cashier's look is saved once after a burst, and a quick logout does not save the till's in its place", async () => {
  auth().login(anna)
  await vi.advanceTimersByTimeAsync(500)
  // The changes fall at 500 and 1000 milliseconds and the logout at 1100, before the save is due.
  // One push is expected, with both changes in it and under Anna's id.
  useAppStore.getState().setAppearance({ mode: 'dark' })
  await vi.advanceTimersByTimeAsync(500)
  useAppStore.getState().setAppearance({ radius: 'sharp' })
  await vi.advanceTimersByTimeAsync(100)
  auth().logout()
  await vi.advanceTimersByTimeAsync(2000)
  expect(shell.called('emp-prefs:push')).toEqual([
    ['a', { lang: 'fr', appearance: { mode: 'dark', radius: 'sharp' } }],
  ])
  // By now the till's own look is back, which is what a save that read the store too late would
  // have sent.
  expect(useAppStore.getState().appearance).toMatchObject({ mode: 'light', radius: 'medium' })
  // Nobody is logged in, so this call must not add a second push.
  pushCashierPrefs()
  await vi.advanceTimersByTimeAsync(2000)
  expect(shell.called('emp-prefs:push')).toHaveLength(1)
})

test('a till whose main process is late asks for its modules again', async () => {
  let late = true
  // The function reads `late` at each call, so the same channel fails first and answers later.
  shell.answers['flags:list'] = () => {
    if (late) throw new TypeError('Failed to fetch')
    return [{ key: 'module.tables', enabled: 1 }]
  }
  const asked = useConfigStore.getState().hydrate()
  // After five seconds of failures the store still doesn't call itself loaded: it has not taken
  // silence for a till without modules.
  await vi.advanceTimersByTimeAsync(5000)
  expect(useConfigStore.getState().loaded).toBe(false)
  late = false
  await vi.advanceTimersByTimeAsync(1000)
  await asked
  expect(useConfigStore.getState().flags).toEqual(new Set(['module.tables']))
})

test('the configuration falls back piece by piece, and a shop of its own choice writes every module', async () => {
  shell.answers['flags:list'] = () => [
    { key: 'module.tables', enabled: 1 },
    { key: 'module.kiosk', enabled: 0 },
  ]
  // Only the flags have an answer here. The type of business and the onboarding come back as null
  // and take their fallbacks, and a flag with `enabled` 0 stays out of the set.
  await useConfigStore.getState().hydrate()
  expect(useConfigStore.getState()).toMatchObject({
    businessType: 'restaurant',
    onboardingCompleted: true,
    flags: new Set(['module.tables']),
    loaded: true,
  })
  // An absent setting counted as completed above; an explicit "0" doesn't.
  shell.settings.onboarding_completed = '0'
  await useConfigStore.getState().hydrate()
  expect(useConfigStore.getState().onboardingCompleted).toBe(false)

  await useConfigStore.getState().applyConfig({ businessType: 'bar', enabledFlags: ['module.kitchen'] })
  // The first pair of brackets picks the first call, the second its first argument, the list of
  // flags.
  const [[written]] = shell.called('flags:set-bulk') as [[{ key: string; enabled: boolean }[]]]
  // Modules that are off are written too, so none keeps an earlier value: 29 entries, of which one
  // is on.
  expect(written).toHaveLength(29)
  expect(written.filter((flag) => flag.enabled).map((flag) => flag.key)).toEqual(['module.kitchen'])
})
