import type { Stop } from '@zoltpos/runtime/clock'
import type { Till } from '@zoltpos/till/till'

/** Whether the back office answers, and who hears when that changes. */
export function createOnlineFlag({ events }: Pick<Till, 'events'>, reachable: () => Promise<boolean>) {
  const listeners = new Set<(online: boolean) => void>()
  let online = true

  function set(value: boolean) {
    if (value === online) return
    online = value
    events.emit('cloud:online-change', online)
    for (const listener of listeners) listener(online)
  }

  return {
    now: () => online,
    set,
    check: async () => set(await reachable()),
    onChange(listener: (online: boolean) => void): Stop {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

export type OnlineFlag = ReturnType<typeof createOnlineFlag>
