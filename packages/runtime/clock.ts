/** Time as the till sees it. Tests turn it by hand, so nothing in a test ever sleeps. */
export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number
  after(ms: number, step: () => void): Stop
  every(ms: number, step: () => void): Stop
}

export type Stop = () => void

export const pause = (clock: Clock, ms: number) => new Promise<void>((done) => void clock.after(ms, done))

export const systemClock: Clock = {
  now: () => Date.now(),
  after(ms, step) {
    const timer = setTimeout(step, ms)
    release(timer)
    return () => clearTimeout(timer)
  },
  every(ms, step) {
    const timer = setInterval(step, ms)
    release(timer)
    return () => clearInterval(timer)
  },
}

// A background loop must not keep a process alive that wants to end.
function release(timer: unknown) {
  ;(timer as { unref?: () => void }).unref?.()
}

export interface HandClock extends Clock {
  /** Moves the time on and runs what falls due on the way, in order. */
  advance(ms: number): Promise<void>
  /** Somebody puts the clock back; timers run on as they were. */
  putBack(ms: number): void
}

export function handClock(startMs = Date.UTC(2027, 0, 4, 9, 0, 0)): HandClock {
  let now = startMs
  let due: { at: number; step: () => void; everyMs?: number }[] = []
  const add = (entry: (typeof due)[number]): Stop => {
    due.push(entry)
    return () => {
      due = due.filter((other) => other !== entry)
    }
  }
  return {
    now: () => now,
    after: (ms, step) => add({ at: now + ms, step }),
    every: (ms, step) => add({ at: now + ms, step, everyMs: ms }),
    async advance(ms) {
      const end = now + ms
      for (;;) {
        const next = due.filter((entry) => entry.at <= end).sort((a, b) => a.at - b.at)[0]
        if (!next) break
        now = Math.max(now, next.at)
        if (next.everyMs) next.at += Math.max(1, next.everyMs)
        else due = due.filter((entry) => entry !== next)
        next.step()
        await settle()
      }
      // Another call may have turned it further meanwhile.
      now = Math.max(now, end)
      await settle()
    },
    putBack(ms) {
      now -= ms
      for (const entry of due) entry.at -= ms
    },
  }
}

const settle = () => new Promise<void>((done) => setTimeout(done, 0))
