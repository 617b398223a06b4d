/*
 * Tests createApi on top of a real shell object whose bridge is replaced by one function. What
 * that function answers or throws decides the case: a refused channel, a lost call, a full disk,
 * or no shell at all.
 */
import { expect, test, vi } from 'vitest'
import { createApi } from './api'
import { type Bridge, CallError } from './bridge'
import { translator } from './i18n/translator'
import { createShellApi } from './shell-api'

/**
 * Only invoke is filled in, which is enough because no test here listens to events.
 */
const shellThat = (invoke: Bridge['invoke']) => createShellApi({ invoke } as Bridge)

test('the generic call refuses channels that have a member of their own only', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Answers with the channel and its arguments, so a test can see what would have been sent.
  const api = createApi(shellThat(async (channel, args) => [channel, ...args]))
  // @ts-expect-error: the compiler refuses it as well.
  await expect(api.invoke('activity:log', {} as never)).rejects.toThrow(
    'IPC channel not allowed: activity:log',
  )
  expect(await api.logActivity({ action: 'cart.item_add' })).toEqual([
    'activity:log',
    { action: 'cart.item_add' },
  ])
})

test('only the removed lines of an order may be missing: other failures reach the screen', async () => {
  const api = createApi(shellThat(() => Promise.reject(new Error('down'))))
  expect(await api.orderRemovedLines('o1')).toEqual([])
  await expect(api.getOrders()).rejects.toThrow('down')
})

test('a till that has no room left on its disk says so in the words of its reader', async () => {
  const api = createApi(shellThat(() => Promise.reject(new CallError('disk_full'))))
  // The language changes after the api was made, so the words must be chosen when the call fails
  // and not before.
  for (const [language, words] of Object.entries({ nl: 'de schijf van deze kassa is vol', it: 'il disco' })) {
    await translator.changeLanguage(language)
    await expect(api.getOrders()).rejects.toThrow(words)
    await expect(api.invoke('db:settings:get', 'theme')).rejects.toThrow(words)
  }
})

test('a page without a main process, or with an older one, shows empty screens', async () => {
  // Without a shell a channel gives its neutral answer, which can be an empty list, a refusal or,
  // for a single order, an error.
  const alone = createApi(undefined)
  expect(await alone.getProducts()).toEqual([])
  expect(await alone.loyaltyRedeem({} as never)).toEqual({ ok: false, reason: 'no_shell' })
  await expect(alone.getOrderById('o1')).rejects.toThrow('no_shell')
  // Here invoke works and would say 'asked'; the empty list shows that a missing method gets the
  // neutral answer instead.
  const { listPromotions, ...older } = shellThat(async () => 'asked')
  expect(await createApi(older as never).listPromotions()).toEqual([])
})
