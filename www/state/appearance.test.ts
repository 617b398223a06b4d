/*
 * Checks how a look is put together from defaults, the till's settings, the back office and the
 * cashier, and the small parsers beside it. The settings live in the fake main process, so a test
 * changes them there and hydrates the store again to see the effect. The store itself is shared
 * and isn't reset between tests.
 */
import { beforeEach, expect, test } from 'vitest'
import { shell } from '../shell/testing'

import { useAppStore } from './appearance'
import {
  DEFAULT_APPEARANCE,
  parseCloudAppearance,
  parseHexColorInput,
  showGlobalStatusBar,
} from './appearance-options'

beforeEach(() => shell.reset())

/**
 * Reads the state again after the wait, because a state taken earlier doesn't change with the
 * store.
 */
const hydrate = async () => {
  await useAppStore.getState().hydrateAppearance()
  return useAppStore.getState()
}

test("the shop's look: the till's settings, over them the back office's", async () => {
  expect(await hydrate()).toMatchObject({
    appearance: DEFAULT_APPEARANCE,
    theme: 'light',
    appearanceLocked: true,
  })
  // Each layer holds something to be dropped: "auto" counts as not chosen, "#12345" is a digit
  // short and `surface` isn't the back office's to set. What remains is the till's colour and
  // radius with the shop's dark mode.
  shell.settings = {
    'appearance.primaryColor': '#F97316',
    'appearance.radius': 'sharp',
    'appearance.accentTextColor': 'auto',
    'cloud.pos_appearance.global': '{"mode":"dark","primaryColor":"#12345","surface":"glass"}',
  }
  expect((await hydrate()).appearance).toEqual({
    ...DEFAULT_APPEARANCE,
    primaryColor: '#F97316',
    radius: 'sharp',
    mode: 'dark',
  })
})

test('a look of one’s own needs the permission of the back office, and goes with it', async () => {
  await hydrate()
  // Still locked, as no setting says otherwise, so the call changes nothing.
  useAppStore.getState().setAppearance({ mode: 'dark' })
  expect(useAppStore.getState().appearance.mode).toBe('light')
  shell.settings['cloud.pos_appearance.unlocked'] = '1'
  await hydrate()
  useAppStore.getState().setAppearance({ mode: 'dark' })
  expect(useAppStore.getState()).toMatchObject({ theme: 'dark', appearance: { mode: 'dark' } })
  // Hydrating reads the till's look anew but keeps the cashier's own wishes on top while they are
  // allowed.
  expect((await hydrate()).appearance.mode).toBe('dark')
  // Without the permission the next hydrate throws the personal look away, and the default mode is
  // back.
  shell.settings = {}
  expect((await hydrate()).appearance.mode).toBe('light')
})

test.each([
  ['{"primaryColor":"#abc"}', {}],
  ['{"mode":"DARK"}', {}],
  ['{"surface":"glass","mode":"dark"}', { mode: 'dark' }],
  ['[]', {}],
  ['null', null],
  ['', null],
  ['{', null],
])('the back office sends %s', (text, taken) => expect(parseCloudAppearance(text)).toEqual(taken))

test.each([
  ['2563EB', { show: true, commit: '#2563eb' }],
  ['#256', { show: true, commit: null }],
  ['#25g', { show: false, commit: null }],
  ['#2563EBA', { show: false, commit: null }],
])('a colour typed as %s', (text, answer) => expect(parseHexColorInput(text)).toEqual(answer))

test('the frame shows its status bar where no page brought one', () => {
  expect([showGlobalStatusBar('x', 0), showGlobalStatusBar('x', 1), showGlobalStatusBar('pos', 0)]).toEqual([
    true,
    false,
    false,
  ])
})
