/*
 * Puts a `shellApi` over an in-memory bridge into the global scope as soon as it is imported. A
 * call is recorded in `shell.calls`, then answered by the test's own function for that channel, by
 * the standard one for settings, or with null. Messages go the other way through `shell.emit`, to
 * the listeners set with `on`.
 */
import { LongList } from '@zoltpos/runtime/long-list'
import type { Bridge } from './bridge'
import { createShellApi } from './shell-api'

type Answer = (...args: never[]) => unknown

/**
 * A main process for the tests of stores: answers by channel, and everything that was asked. Import it before the
 * store, which takes its shell when it is loaded.
 */
export const shell = {
  settings: {} as Record<string, string | null>,
  answers: {} as Record<string, Answer>,
  calls: [] as [channel: string, ...args: unknown[]][],
  emit: (channel: string, payload?: unknown) => bridge.receive(channel, [payload]),
  // Gives the arguments of each call without the channel's name, in the order of the calls: two
  // calls give two arrays.
  called: (channel: string) => shell.calls.filter(([name]) => name === channel).map(([, ...args]) => args),
  // Listeners and local storage stay: a store subscribes when it is loaded, once for all the tests
  // of a file.
  reset() {
    shell.settings = {}
    shell.answers = {}
    shell.calls = []
  },
}

const listeners = new Map<string, Set<(...args: unknown[]) => void>>()

/**
 * These look up `shell.settings` at each call, so they follow the new object that `reset` or a
 * test puts there.
 */
const standard: Record<string, Answer> = {
  'db:settings:get': (key: string) => shell.settings[key] ?? null,
  'db:settings:set': (key: string, value: string) => {
    shell.settings[key] = value
    return { ok: true }
  },
}

const bridge: Bridge = {
  async invoke(channel, args) {
    shell.calls.push([channel, ...args])
    const answer = shell.answers[channel] ?? standard[channel]
    // Inside the async method an answer that throws becomes a rejected call, and undefined becomes
    // null.
    const result = (await answer?.(...(args as never[]))) ?? null
    return result instanceof LongList ? result.rows() : result
  },
  send: () => {},
  on(channel, heard) {
    listeners.set(channel, (listeners.get(channel) ?? new Set()).add(heard))
    return () => void listeners.get(channel)?.delete(heard)
  },
  once: (channel, heard) => bridge.on(channel, heard),
  removeAllListeners: (channel) => void listeners.delete(channel),
  receive(channel, args) {
    for (const heard of listeners.get(channel) ?? []) heard(...args)
  },
}

const stored = new Map<string, string>()
// Filled in only where the environment has no local storage of its own.
globalThis.localStorage ??= {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
  clear: () => stored.clear(),
} as Storage
globalThis.shellApi = createShellApi(bridge)
