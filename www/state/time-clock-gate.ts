import { useEffect, useState } from 'react'
import { api } from '../shell/api'
import { isTakingMoney } from './idle-holds'

const POLL_MS = 15_000
const OPEN = { blocked: false, on_break: false }

/** The pages that a cashier who has not clocked in may not use. */
export const TIME_CLOCK_BLOCKED_PAGES = ['/pos', '/tables', '/takeaway']

/** Whether the time clock forbids this cashier to sell; asked at once on every page. */
export function useTimeClockGate(staffId: string | undefined, enabled: boolean, path: string) {
  const [gate, setGate] = useState(OPEN)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page asks again at once.
  useEffect(() => {
    if (!staffId || !enabled) return setGate(OPEN)
    let gone = false
    const ask = () =>
      api.tcGate(staffId).then(
        (answer: typeof OPEN | null) => {
          // Nobody else would write down what a card has just paid.
          if (answer && !gone && !isTakingMoney()) setGate(answer)
        },
        () => {},
      )
    void ask()
    const timer = setInterval(ask, POLL_MS)
    return () => {
      gone = true
      clearInterval(timer)
    }
  }, [staffId, enabled, path])
  return gate
}
