import { CHANNELS, type ChannelName } from '@zoltpos/pos-core/channel-table'

type Outside = 'asked' | 'polled'

/** How many of the lines each may take. */
const LINES = { asked: 2, polled: 1 }

const outsideOf = (channel: string): Outside | undefined => {
  const entry = CHANNELS[channel as ChannelName]
  return entry && 'outside' in entry ? entry.outside : undefined
}

/**
 * A browser opens six connections to one address. While the back office or a printer hangs, what waits for them would
 * take them all, and each tap would stand behind it: it shares two, and what is only looked up again and again takes one
 * of these at most.
 */
export function createLines() {
  const waiting: Record<Outside, (() => void)[]> = { asked: [], polled: [] }
  const busy = { asked: 0, polled: 0 }
  const isFree = (kind: Outside) => busy.asked + busy.polled < LINES.asked && busy[kind] < LINES[kind]

  function letNextOn() {
    // Somebody waits for what was asked.
    for (const kind of ['asked', 'polled'] as const) {
      while (isFree(kind) && waiting[kind].length > 0) {
        busy[kind]++
        waiting[kind].shift()!()
      }
    }
  }

  return async <T>(channel: string, call: () => Promise<T>): Promise<T> => {
    const kind = outsideOf(channel)
    if (!kind) return call()
    await new Promise<void>((free) => {
      waiting[kind].push(free)
      letNextOn()
    })
    try {
      return await call()
    } finally {
      busy[kind]--
      letNextOn()
    }
  }
}
