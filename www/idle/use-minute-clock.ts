import { useEffect, useState } from 'react'

const MINUTE_MS = 60_000
/** A timer may come a little early; the minute must have changed. */
const AFTER_MS = 20

/** The time, renewed as each minute begins: a clock on screen turns with it. */
export function useMinuteClock(): Date {
  const [now, setNow] = useState(() => new Date())
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const tick = () => {
      clearTimeout(timer)
      setNow(new Date())
      timer = setTimeout(tick, MINUTE_MS - (Date.now() % MINUTE_MS) + AFTER_MS)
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
  }, [])
  return now
}
