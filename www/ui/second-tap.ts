import { useEffect } from 'react'
import { movedBeyondSlop } from './long-press'
import { swallowNextClick } from './swallow-click'

const DOUBLE_TAP_MS = 400
const FINGER_PX = 24

let last: PointerEvent | undefined
/** What lay under the finger is another thing since the last tap. */
let changed = false

globalThis.window?.addEventListener(
  'pointerdown',
  (press) => {
    // By when the finger came down: a page that was busy drawing hears of it later.
    const again =
      last && press.timeStamp - last.timeStamp < DOUBLE_TAP_MS && !movedBeyondSlop(last, press, FINGER_PX)
    if (changed && again) {
      press.stopImmediatePropagation()
      return swallowNextClick()
    }
    last = press
    changed = false
  },
  { capture: true },
)

/**
 * For whatever changes what lies under the finger. The second tap of a double tap is meant for what was there before:
 * it would choose a variant that nobody read, or say that a card was accepted.
 */
export function swallowSecondTap() {
  changed = true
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
