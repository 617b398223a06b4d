/*
 * Plays the main process and the tablet around `connectRdpEvents`: commands come in as emitted
 * events, a stubbed `ZoltNative` answers the status, and the recorded calls show what was
 * reported. The watch looks once at the start and then every 1500 ms, so the fake clock decides
 * how many looks a test gets.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import {
  connectRdpEvents,
  formatRdpUntil,
  getNativeRdpHost,
  type NativeRdpHost,
  readNativeRdpStatus,
  useRdpStore,
} from './rdp'

const CONNECT = { room: 'r', password: 'p', signaling_url: 'wss://x' }

let stop = () => {}

beforeEach(() => {
  vi.useFakeTimers()
  shell.reset()
  stop = connectRdpEvents()
})
afterEach(() => {
  // Has to run before the real timers return, because the interval it clears belongs to the fake
  // clock.
  stop()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** A tablet whose screen sharing says what a test wants. */
function openTablet(told: () => object) {
  const started: unknown[] = []
  const host: NativeRdpHost = {
    rdpStart: (connect) => void started.push(JSON.parse(connect)),
    rdpStop: () => void started.push('stopped'),
    rdpStatus: () => JSON.stringify(told()),
  }
  vi.stubGlobal('ZoltNative', host)
  return started
}
/**
 * `join` writes null as nothing, so a report without a detail ends in a bare '|'.
 */
const reports = () =>
  shell.called('rdp:native-status').map(([report]) => Object.values(report as object).join('|'))

test('the tablet shares its screen at the command of the main process, and tells each change once', async () => {
  let told: object = { state: 'connecting' }
  const started = openTablet(() => told)
  shell.emit('rdp:native-host', { action: 'start', connect: CONNECT })
  // A command without `ice` reaches the tablet with an empty list.
  expect(started).toEqual([{ ...CONNECT, ice: [] }])
  await vi.advanceTimersByTimeAsync(3000)
  told = { state: 'connected', accessibility_enabled: true }
  // Two looks find the same status, but only the first differs from what was last reported.
  await vi.advanceTimersByTimeAsync(3000)
  expect(reports()).toEqual(['starting|', 'connected|'])
  expect(useRdpStore.getState().nativeAccessibility).toBe(true)
  shell.emit('rdp:native-host', { action: 'stop' })
  told = { state: 'idle' }
  await vi.advanceTimersByTimeAsync(3000)
  expect(started.at(-1)).toBe('stopped')
  expect(reports()).toHaveLength(2)
  expect(useRdpStore.getState().nativeAccessibility).toBeNull()
})

test('whoever refuses at the tablet ends the session; a fault of the line does not', async () => {
  let told: object = { state: 'error', reason: 'ice_failed' }
  openTablet(() => told)
  shell.emit('rdp:native-host', { action: 'start', connect: CONNECT })
  await vi.advanceTimersByTimeAsync(3000)
  expect(shell.called('rdp:end-session')).toEqual([])
  told = { state: 'error', reason: 'stopped_on_device' }
  // Time for six looks, yet one call: the watch clears its interval before it ends the session.
  await vi.advanceTimersByTimeAsync(9000)
  expect(shell.called('rdp:end-session')).toEqual([[{}]])
  expect(reports()).toEqual(['error|ice_failed', 'error|stopped_on_device'])
})

test('a report that does not arrive is made again', async () => {
  openTablet(() => ({ state: 'connected' }))
  shell.answers['rdp:native-status'] = () => Promise.reject(new Error('gone'))
  shell.emit('rdp:native-host', { action: 'start', connect: CONNECT })
  // The first look reports at once and fails, which empties the remembered report. The look at
  // 1500 ms therefore sends the same news again.
  await vi.advanceTimersByTimeAsync(1500)
  expect(reports()).toHaveLength(2)
})

test('a tablet that cannot share its screen says so', () => {
  // `rdpStop` is missing, and a host counts only with all three functions.
  vi.stubGlobal('ZoltNative', { rdpStart() {}, rdpStatus() {} })
  expect(getNativeRdpHost()).toBeNull()
  shell.emit('rdp:native-host', { action: 'start', connect: CONNECT })
  expect(reports()).toEqual(['unavailable|no_native_host'])
})

test('an answer that is older than an event changes nothing', async () => {
  let answer = (_state: object) => {}
  shell.answers['rdp:status'] = () => new Promise((resolve) => (answer = resolve))
  const asked = useRdpStore.getState().refresh()
  await vi.advanceTimersByTimeAsync(0)
  shell.emit('rdp:state', { enabled: true, requests: [{ id: 'new' }] })
  // `refresh` remembered the state from before the event. It finds another one now and drops this
  // answer.
  answer({ enabled: true, requests: [] })
  await asked
  expect(useRdpStore.getState().state?.requests).toHaveLength(1)
})

// 'toString' exists on every plain object by inheritance, so a lookup without the `Object.hasOwn`
// check would return a function as the status.
test.each([
  ['not json', 'error'],
  ['{"state":"toString"}', 'error'],
  ['{"state":"asking_permission"}', 'asking_permission'],
])('the status text %s is %s', (raw, status) =>
  expect(readNativeRdpStatus(raw)).toEqual({ status, reason: null, accessibility: false }),
)

test('the end of a session is a time of day as the interface writes it, or nothing', () => {
  expect([formatRdpUntil('2026-05-04 18:30'), formatRdpUntil('soon'), formatRdpUntil(null)]).toEqual([
    '18:30',
    '',
    '',
  ])
})
