/*
 * Turns the two channel tables into one object of functions over the bridge. A channel with a
 * `member` becomes a method that sends its arguments on as one array; an event with a `member`
 * becomes one that takes a listener and returns what `bridge.on` returns.
 */
import { CHANNELS, type ChannelName, EVENTS } from '@zoltpos/pos-core/channel-table'
import type { Bridge } from './bridge'

// biome-ignore lint/suspicious/noExplicitAny: typed once, by the API client over it.
export type ShellApi = { invoke(channel: string, ...args: unknown[]): Promise<any> } & Record<
  string,
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  (...args: any[]) => any
>

/** The page's one way to the main process. */
export function createShellApi(bridge: Bridge): ShellApi {
  const shell: ShellApi = {
    invoke(channel, ...args) {
      const entry = CHANNELS[channel as ChannelName]
      // A channel with just a `member` is refused here as well. The refusal is a rejected promise,
      // so a caller handles it like a failed call.
      if (!entry || !('generic' in entry)) {
        console.error('[preload] IPC channel refusé (hors allowlist):', channel)
        return Promise.reject(new Error(`IPC channel not allowed: ${channel}`))
      }
      return bridge.invoke(channel, args)
    },
  }
  for (const [channel, entry] of Object.entries(CHANNELS)) {
    if ('member' in entry) shell[entry.member] = (...args: unknown[]) => bridge.invoke(channel, args)
  }
  for (const [channel, entry] of Object.entries(EVENTS)) {
    if (!('member' in entry)) continue
    // Listeners of `fdm:messages` may count on an array: a payload of null reaches them as [].
    shell[entry.member] = (heard: (payload: unknown) => void) =>
      bridge.on(channel, (payload) =>
        heard(channel === 'fdm:messages' && !Array.isArray(payload) ? [] : payload),
      )
  }
  return shell
}
