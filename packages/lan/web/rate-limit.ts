import { ageMs } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'

interface RateLimit {
  /** Requests that pass within the window. */
  max: number
  windowMs: number
  /** Most callers that are remembered; when they are all active, a new one is refused. */
  maxKeys?: number
}

/** Answers whether one more request of this caller may pass. Refused ones don't count. */
export function createRateLimiter(clock: Clock, { max, windowMs, maxKeys = 5000 }: RateLimit) {
  const hits = new Map<string, number[]>()
  return (key: string): boolean => {
    const now = clock.now()
    const isOver = (at: number) => ageMs(at, now) >= windowMs
    let times = hits.get(key)
    if (!times) {
      if (hits.size >= maxKeys) forgetIdle(hits, isOver)
      if (hits.size >= maxKeys) return false
      times = []
      hits.set(key, times)
    }
    while (times.length > 0 && isOver(times[0]!)) times.shift()
    if (times.length >= max) return false
    times.push(now)
    return true
  }
}

function forgetIdle(hits: Map<string, number[]>, isOver: (at: number) => boolean) {
  for (const [key, times] of hits) {
    if (isOver(times.at(-1) ?? 0)) hits.delete(key)
  }
}
