import { useEffect } from 'react'
import { movedBeyondSlop } from './long-press'
import { swallowNextClick } from './swallow-click'

const DOUBLE_TAP_MS = 400
const FINGER_PX = 24

let last: PointerEvent | undefined
globalThis.window?.addEventListener(
  'pointerdown',
  (press) => {
    last = press
  },
  { capture: true },
)

/**
 * For whatever changes what lies under the finger. The second tap of a double tap is meant for what was there before:
 * it would choose a variant that nobody read, or say that a card was accepted.
 */
export function swallowSecondTap() {
  const first = last
  const msLeft = first ? first.timeStamp + DOUBLE_TAP_MS - performance.now() : 0
  if (!first || msLeft <= 0) return
  const stop = new AbortController()
  const swallow = (second: PointerEvent) => {
    if (movedBeyondSlop(first, second, FINGER_PX)) return
    second.stopImmediatePropagation()
    swallowNextClick()
  }
  window.addEventListener('pointerdown', swallow, { capture: true, signal: stop.signal })
  setTimeout(() => stop.abort(), msLeft)
}

/**
 * For what comes and goes under a finger, or whose buttons change what they do. `meaning` is what that follows from: a
 * ticket that has just been begun isn't ready too.
 */
export const useSingleTaps = (meaning?: unknown) =>
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another meaning, another tap is needed.
  useEffect(() => {
    swallowSecondTap()
    return swallowSecondTap
  }, [meaning])
