import { DISK_FULL, isDiskFull } from '@zoltpos/pos-core/disk-full'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Log } from '@zoltpos/runtime/log'
import { createUnderWay, type UnderWay } from './under-way'

/** Who called. Only the remote-assistance host looks at it. */
export interface CallContext {
  sender: { id: number }
  senderFrame: { url: string }
}

// biome-ignore lint/suspicious/noExplicitAny: each handler types its own arguments; the bridge only carries them.
type Handler = (...args: any[]) => unknown
export type Listener = (context: CallContext, ...args: unknown[]) => void

export interface Registry {
  handle(channel: string, handler: Handler): void
  /** A family of channels, as its domain declares it. */
  register(channels: Record<string, Handler>): void
  /** Puts something around the handler that this channel will get. */
  wrap(channel: string, around: (handler: Handler) => Handler): void
  removeHandler(channel: string): void
  has(channel: string): boolean
  on(channel: string, listener: Listener): void
  once(channel: string, listener: Listener): void
  removeListener(channel: string, listener: Listener): void
  removeAllListeners(channel: string): void
  invoke(channel: string, args: unknown[], context: CallContext): Promise<InvokeAnswer>
  send(channel: string, args: unknown[], context: CallContext): void
  /** The caller of the call that runs now; read it before the first `await`. */
  caller(): CallContext | null
  /** Calls that wait for their answer. Devices that are used without a call are noted here too. */
  underWay: UnderWay
}

type InvokeAnswer = { ok: true; result: unknown } | { ok: false; error: string; noHandler?: true }

const HANDLER_WAIT_MS = 30_000

export function createRegistry(log: Log): Registry {
  const handlers = new Map<string, Handler>()
  const wraps = new Map<string, (handler: Handler) => Handler>()
  const listeners = new Map<string, Listener[]>()
  const underWay = createUnderWay(Date.now)
  let caller: CallContext | null = null

  // The interface may call before the start sequence has come to its channel.
  const waiting = new Map<string, Set<() => void>>()
  async function waitForHandler(channel: string) {
    const waiters = waiting.get(channel) ?? new Set()
    waiting.set(channel, waiters)
    await new Promise<void>((done) => {
      const arrived = () => {
        clearTimeout(timer)
        waiters.delete(arrived)
        done()
      }
      const timer = setTimeout(arrived, HANDLER_WAIT_MS)
      waiters.add(arrived)
    })
    return handlers.get(channel)
  }

  const registry: Registry = {
    handle(channel, handler) {
      handlers.set(channel, wraps.get(channel)?.(handler) ?? handler)
      for (const arrived of waiting.get(channel) ?? []) arrived()
      waiting.delete(channel)
    },
    wrap: (channel, around) => void wraps.set(channel, around),
    register(channels) {
      for (const [channel, handler] of Object.entries(channels)) registry.handle(channel, handler)
    },
    removeHandler: (channel) => void handlers.delete(channel),
    has: (channel) => handlers.has(channel),
    on: (channel, listener) => void listeners.set(channel, [...(listeners.get(channel) ?? []), listener]),
    once(channel, listener) {
      const first: Listener = (context, ...args) => {
        registry.removeListener(channel, first)
        listener(context, ...args)
      }
      registry.on(channel, first)
    },
    removeListener: (channel, listener) =>
      void listeners.set(
        channel,
        (listeners.get(channel) ?? []).filter((other) => other !== listener),
      ),
    removeAllListeners: (channel) => void listeners.delete(channel),
    async invoke(channel, args, context) {
      const handler = handlers.get(channel) ?? (await waitForHandler(channel))
      if (!handler) return { ok: false, error: `No handler for ${channel}`, noHandler: true }
      try {
        caller = context
        const answer = underWay.watch(channel, handler(...args))
        caller = null
        return { ok: true, result: await answer }
      } catch (error) {
        caller = null
        log.error(`[ipc] ${channel}:`, error)
        return { ok: false, error: isDiskFull(error) ? DISK_FULL : messageOf(error) }
      }
    },
    send(channel, args, context) {
      for (const listener of listeners.get(channel) ?? []) {
        try {
          listener(context, ...args)
        } catch (error) {
          log.error(`[ipc] ${channel}:`, error)
        }
      }
    },
    caller: () => caller,
    underWay,
  }
  return registry
}
