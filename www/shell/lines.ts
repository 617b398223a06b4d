/** Questions that are asked again and again and that the main process passes on to the network. */
const POLLS = new Set([
  'selforder:pending',
  'online:pending',
  'kiosk:pending',
  'delivery:orders',
  'delivery:stores',
  'delivery:availability',
  'notifications:unread-for',
  'peer:kds',
  'db:kds:list',
  'db:customers:refresh',
  'cloud:sync-now',
  'cloud:sync-master',
  'display:cloud-push',
])
const SHARED_LINES = 2

/**
 * A browser opens six connections to one address. While the back office hangs, polls would take them all and a
 * payment would stand behind them: they share two.
 */
export function createLines() {
  const waiting: (() => void)[] = []
  let busy = 0
  return async <T>(channel: string, call: () => Promise<T>): Promise<T> => {
    if (!POLLS.has(channel)) return call()
    if (busy === SHARED_LINES) await new Promise<void>((free) => waiting.push(free))
    else busy++
    try {
      return await call()
    } finally {
      const next = waiting.shift()
      // The line passes on without ever counting as free.
      if (next) next()
      else busy--
    }
  }
}
