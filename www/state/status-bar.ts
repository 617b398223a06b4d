import { create } from 'zustand'

export const NEXT_TICKET_POLL_MS = 5000

interface StatusBar {
  /** Status bars that pages have brought themselves. */
  pageBars: number
  nextTicket: number | null
  addPageBar(): () => void
  setNextTicket(n: number): void
}

export const useStatusBarStore = create<StatusBar>((set) => ({
  pageBars: 0,
  nextTicket: null,
  addPageBar() {
    set(({ pageBars }) => ({ pageBars: pageBars + 1 }))
    let released = false
    return () => {
      if (released) return
      released = true
      set(({ pageBars }) => ({ pageBars: Math.max(0, pageBars - 1) }))
    }
  },
  setNextTicket: (nextTicket) => set((state) => (state.nextTicket === nextTicket ? state : { nextTicket })),
}))

/** The number that the next receipt will have, from its counter or from the setting that remembers the last. */
export function nextTicketNumber(
  answer: unknown,
  counter: string | null | undefined,
  current: number | null,
): number | null {
  const number = typeof answer === 'object' && answer && 'number' in answer ? answer.number : answer
  if (Number.isInteger(number) && Number(number) >= 1) return Number(number)
  return /^\d+$/.test(counter?.trim() ?? '') ? Number(counter) + 1 : current
}
