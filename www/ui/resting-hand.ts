import { useEffect, useReducer, useRef } from 'react'

/** So long after the last touch or key nobody is about to tap or type something. */
export const REST_MS = 800

let touched = Number.NEGATIVE_INFINITY
for (const name of ['pointerdown', 'pointerup', 'touchstart', 'touchmove', 'touchend', 'keydown'])
  globalThis.window?.addEventListener(
    name,
    () => {
      touched = performance.now()
    },
    { capture: true, passive: true },
  )

const restsIn = () => touched + REST_MS - performance.now()

/** Answers the function that calls it off. */
export function whenHandRests(act: () => void) {
  let timer: ReturnType<typeof setTimeout>
  const look = () => {
    const left = restsIn()
    if (left <= 0) act()
    else timer = setTimeout(look, left)
  }
  look()
  return () => clearTimeout(timer)
}

export const handRests = () => new Promise<void>((rests) => void whenHandRests(rests))

/**
 * Nothing moves under a hand that works: `arrange` joins what is shown with what is there now, until the hand has
 * rested. Without it what is shown stays as it was.
 */
export function useRested<T>(now: T, arrange = (shown: T, _now: T) => shown): T {
  const rested = useRef(now)
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const shown = restsIn() <= 0 ? now : arrange(rested.current, now)
  useEffect(() => {
    rested.current = shown
    if (shown !== now) return whenHandRests(redraw)
  })
  return shown
}
