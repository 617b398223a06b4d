/*
 * Builds the object through which the page calls the main process, from the tables of channels and
 * events. A call goes to the shell's method of the same name, and a full disk is put into words on
 * its way back. The types are derived from the same tables, so they follow them.
 */
import {
  CHANNELS,
  type ChannelName,
  EVENTS,
  type EventName,
  type Told,
} from '@zoltpos/pos-core/channel-table'
import { DISK_FULL } from '@zoltpos/pos-core/disk-full'
import type { Arrived } from '@zoltpos/runtime/long-list'
import type { Channels } from '../../backend/channels'
import { CallError } from './bridge'
import { translator } from './i18n/translator'
import type { ShellApi } from './shell-api'

type Table = typeof CHANNELS
type Args<N extends ChannelName> = Parameters<Channels[N]>
export type Answer<N extends ChannelName> = Arrived<Awaited<ReturnType<Channels[N]>>>

/** Channels with a neutral answer have a method here; `member` is its name. */
type Methods = {
  /**
   * A channel lacking a member name or a neutral answer maps to never, which drops it from the
   * type.
   */
  [N in ChannelName as Table[N] extends { member: infer M extends string; alone: unknown } ? M : never]: (
    ...args: Args<N>
  ) => Promise<Answer<N>>
}

type Subscriptions = {
  [E in EventName as (typeof EVENTS)[E] extends { member: infer M extends string } ? M : never]: (
    heard: (told: Told<E>) => void,
  ) => () => void
}

/** The others are only reached through their method. */
type GenericName = { [N in ChannelName]: Table[N] extends { generic: true } ? N : never }[ChannelName]

type Api = Methods &
  Subscriptions & { invoke<N extends GenericName>(name: N, ...args: Args<N>): Promise<Answer<N>> }

/** Nothing was written; its message says so in the reader's language. */
export class DiskFullError extends CallError {}

/**
 * Any other error is thrown on unchanged, so callers can still tell by its class or message what
 * happened.
 */
function inWords(error: unknown): never {
  if (!(error instanceof CallError) || error.message !== DISK_FULL) throw error
  throw new DiskFullError(translator.t('common.disk_full'))
}

/** Forwards to the page's shell object; without one, screens get neutral answers and stay usable. */
export function createApi(shell: ShellApi | undefined): Api {
  // Loosely typed while the loops fill it; the cast at the end relies on them following the same
  // rules as the types above.
  const api: Record<string, unknown> = {
    invoke: async (name: ChannelName, ...args: unknown[]) =>
      shell ? shell.invoke(name, ...args).catch(inWords) : null,
  }
  for (const entry of Object.values(CHANNELS)) {
    if (!('alone' in entry)) continue
    const alone = entry.alone as (...args: unknown[]) => unknown
    // Undefined without a shell, and also when an older shell doesn't know this channel; both then
    // get the neutral answer.
    const method = shell?.[entry.member]
    api[entry.member] = async (...args: unknown[]) =>
      method ? method(...args).catch(inWords) : alone(...args)
  }
  for (const entry of Object.values(EVENTS)) {
    if (!('member' in entry)) continue
    // Without it nothing is ever heard, but the caller still gets a function to stop with.
    const subscribe = shell?.[entry.member]
    api[entry.member] = (heard: (payload: unknown) => void) => (subscribe ? subscribe(heard) : () => {})
  }
  // Has to come after the loop, which makes the method that is wrapped here. Any failure becomes
  // an empty list, for this method only.
  const removedLines = api.orderRemovedLines as (orderId: string) => Promise<unknown>
  api.orderRemovedLines = (orderId: string) => removedLines(orderId).catch(() => [])
  return api as Api
}

export const api = createApi((globalThis as { shellApi?: ShellApi }).shellApi)
