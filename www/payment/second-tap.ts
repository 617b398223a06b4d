import { movedBeyondSlop } from '../ui/long-press'
import { swallowNextClick } from '../ui/swallow-click'

const DOUBLE_TAP_MS = 400
const FINGER_PX = 40

/**
 * For a button that gives way to something else at once. The second tap of a double tap would land on whatever stands
 * there by then: it would say that a card was accepted, take the rest in cash, or ring up an article.
 */
export function swallowSecondTap(first: { clientX: number; clientY: number }) {
  const stop = new AbortController()
  const swallow = (second: PointerEvent) => {
    if (movedBeyondSlop(first, second, FINGER_PX)) return
    second.stopImmediatePropagation()
    swallowNextClick()
  }
  window.addEventListener('pointerdown', swallow, { capture: true, signal: stop.signal })
  setTimeout(() => stop.abort(), DOUBLE_TAP_MS)
}
