import { useLayoutEffect, useState } from 'react'

/** The time, renewed at this pace; 0 stops it. */
export function useNow(everyMs: number) {
  const [now, setNow] = useState(Date.now)
  // Before the first picture: it would show a time long past.
  useLayoutEffect(() => {
    if (!everyMs) return
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), everyMs)
    return () => clearInterval(timer)
  }, [everyMs])
  return now
}
