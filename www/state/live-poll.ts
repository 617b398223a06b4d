import { useEffect, useEffectEvent } from 'react'
import { api } from '../shell/api'

interface LivePoll {
  /** 0: one load, no polling. */
  intervalMs: number
  enabled?: boolean
  /** Kinds of changes in the cloud that reload at once: "selforder", "online", "delivery". */
  domains?: string[]
}

/** Keeps a list fresh while the page is in sight, and loads at once when it comes back. */
export function useLivePoll(load: () => unknown, { intervalMs, enabled = true, domains = [] }: LivePoll) {
  const latest = useEffectEvent(load)
  const names = domains.join()

  useEffect(() => {
    if (!enabled) return
    const run = () => {
      try {
        latest()
      } catch {
        // A loader shows its own failures.
      }
    }
    run()
    if (intervalMs <= 0) return

    let timer: ReturnType<typeof setInterval> | undefined
    const stop = () => {
      clearInterval(timer)
      timer = undefined
    }
    const start = () => {
      timer ??= setInterval(run, intervalMs)
    }
    const seen = () => {
      if (document.hidden) return stop()
      run()
      start()
    }
    if (!document.hidden) start()
    document.addEventListener('visibilitychange', seen)
    const unsubscribe = names
      ? api.onChangesDomain((domain) => {
          if (!document.hidden && names.split(',').includes(domain)) run()
        })
      : undefined
    return () => {
      stop()
      document.removeEventListener('visibilitychange', seen)
      unsubscribe?.()
    }
  }, [enabled, intervalMs, names])
}
