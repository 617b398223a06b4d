import type { Clock, Stop } from './clock'
import type { Log } from './log'

interface Loop {
  name: string
  firstMs: number
  everyMs: number
  step: () => Promise<unknown> | unknown
}

/** Runs a step again and again, never twice at once; a step that fails is logged and tried again. */
export function startLoop(
  { name, firstMs, everyMs, step }: Loop,
  { clock, log }: { clock: Clock; log: Log },
): Stop {
  let busy = false
  const tick = async () => {
    if (busy) return
    busy = true
    try {
      await step()
    } catch (error) {
      log.error(`[${name}]`, error)
    }
    busy = false
  }
  let stopEvery: Stop = () => {}
  const stopFirst = clock.after(firstMs, () => {
    stopEvery = clock.every(everyMs, () => void tick())
    void tick()
  })
  return () => {
    stopFirst()
    stopEvery()
  }
}

/** Each step says how long after its end the next one follows; null ends the chain. */
export function startChain(clock: Clock, firstMs: number, step: () => Promise<number | null>): Stop {
  let stopped = false
  let stopTimer: Stop = () => {}
  const schedule = (ms: number) => {
    stopTimer = clock.after(ms, async () => {
      const next = await step()
      if (next !== null && !stopped) schedule(next)
    })
  }
  schedule(firstMs)
  return () => {
    stopped = true
    stopTimer()
  }
}
