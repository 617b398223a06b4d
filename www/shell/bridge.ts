import { createLines } from './lines'

/** JSON has no absent value; this text stands for one. */
export const UNDEFINED_ARG = '__zolt_undefined__'

const RETRY_MS = 100
const ATTEMPTS = 101

export interface Bridge {
  invoke(channel: string, args: unknown[]): Promise<unknown>
  send(channel: string, args: unknown[]): void
  /** Answers the function that stops listening. */
  on(channel: string, heard: (...args: unknown[]) => void): () => void
  once(channel: string, heard: (...args: unknown[]) => void): () => void
  removeAllListeners(channel: string): void
  /** One event frame, as it came from the main process. */
  receive(channel: string, args: unknown[]): void
}

interface Options {
  base: string
  token: string
  fetch?: typeof fetch
  pause?: (ms: number) => Promise<void>
}

interface Answer {
  ok: boolean
  result?: unknown
  error?: string
  /** Names a long list. */
  mark?: string
  /** It is still the list that the page named. */
  unchanged?: true
}

const sleep = (ms: number) => new Promise<void>((done) => setTimeout(done, ms))

/** Calls to the main process over its loopback port. */
export function createBridge({
  base,
  token,
  fetch = globalThis.fetch.bind(globalThis),
  pause = sleep,
}: Options): Bridge {
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>()
  const onLine = createLines()
  let listening: Promise<void> | null = null

  // Long lists that this page has already; the main process says whether they are still the same.
  const lists = new Map<string, { mark: string; result: unknown }>()

  const post = async (channel: string, args: unknown[], kind?: 'send'): Promise<Answer> => {
    const list = JSON.stringify([channel, args])
    const held = lists.get(list)
    const body = JSON.stringify({
      token,
      channel,
      kind,
      args: args.map((arg) => (arg === undefined ? UNDEFINED_ARG : arg)),
      known: held?.mark,
    })
    const response = await fetch(`${base}/invoke`, {
      method: 'POST',
      headers: { 'content-type': 'text/plain' },
      body,
    })
    const answer = (await response.json()) as Answer
    if (answer.unchanged) return { ok: true, result: held?.result }
    if (answer.mark) lists.set(list, { mark: answer.mark, result: answer.result })
    return answer
  }

  // A call may have been carried out although its answer was lost, so a sale must never be sent
  // twice: what is repeated is a message that nobody listens to, until the main process is there.
  async function untilListening() {
    for (let attempt = 1; ; attempt++) {
      try {
        await post('app:hello', [], 'send')
        return
      } catch (error) {
        if (attempt === ATTEMPTS) throw error
        await pause(RETRY_MS)
      }
    }
  }

  const on: Bridge['on'] = (channel, heard) => {
    const set = listeners.get(channel) ?? new Set()
    listeners.set(channel, set.add(heard))
    return () => void set.delete(heard)
  }

  return {
    async invoke(channel, args) {
      listening ??= untilListening()
      const first = listening
      try {
        await first
        const answer = await onLine(channel, () => post(channel, args))
        if (!answer.ok) throw new CallError(answer.error ?? 'ipc_error')
        return answer.result
      } catch (error) {
        if (!(error instanceof CallError) && listening === first) listening = null
        throw error
      }
    },
    send: (channel, args) => void post(channel, args, 'send').catch(() => {}),
    on,
    once(channel, heard) {
      const stop = on(channel, (...args) => {
        stop()
        heard(...args)
      })
      return stop
    },
    removeAllListeners: (channel) => void listeners.delete(channel),
    receive(channel, args) {
      for (const heard of [...(listeners.get(channel) ?? [])]) heard(...args)
    },
  }
}

/** The main process answered, and the answer is a failure. */
export class CallError extends Error {}
