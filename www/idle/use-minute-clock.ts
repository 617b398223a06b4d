import { useEffect, useState } from 'react'

/** A timer may come a little early; the minute must have changed. */
const AFTER_MS = 20

/** The time, renewed each time a period begins: a clock on screen turns with the minute. */
export function useMinuteClock(periodMs = 60_000): Date {
  const [now, setNow] = useState(() => new Date())
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const tick = () => {
      clearTimeout(timer)
      setNow(new Date())
      timer = setTimeout(tick, periodMs - (Date.now() % periodMs) + AFTER_MS)
    }
    const seen = () => {
      if (!document.hidden) tick()
    }
    tick()
    document.addEventListener('visibilitychange', seen)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', seen)
    }
  }, [periodMs])
  return now
}
