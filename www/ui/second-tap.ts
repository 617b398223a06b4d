import { useEffect } from 'react'
import { movedBeyondSlop } from './long-press'
import { swallowNextClick } from './swallow-click'

const DOUBLE_TAP_MS = 400
const FINGER_PX = 24

/** What a finger means: the button, not the text on it. */
const thingOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest('button, a, input, textarea, label, [role="option"]') : null

let last: { press: PointerEvent; thing: Element | null; moved?: boolean } | undefined
/** The same thing does something else since the last tap. */
let changed = false
/** What was last pressed, also by a tap that doesn't count. */
let pressed: Element | null = null

function isSecond(press: PointerEvent) {
  // By when the finger came down: a page that was busy drawing hears of it later.
  if (!last || press.timeStamp - last.press.timeStamp >= DOUBLE_TAP_MS) return false
  return !movedBeyondSlop(last.press, press, FINGER_PX)
}

/** A button that waits for its answer lets the finger through to what it stands on. */
const waits = ({ target }: PointerEvent) => Boolean(last?.thing && (target as Element).contains(last.thing))

function hasMoved(again: PointerEvent) {
  const { press, thing, moved } = last!
  // Whoever goes on tapping still means what lay there at first.
  if (moved) return true
  return (
    !waits(again) &&
    thingOf(again.target) !== thing &&
    thingOf(document.elementFromPoint(press.clientX, press.clientY)) !== thing
  )
}

globalThis.window?.addEventListener(
  'pointerdown',
  (press) => {
    pressed = thingOf(press.target)
    const second = isSecond(press)
    const moved = second && hasMoved(press)
    if (second && (moved || changed)) {
      if (moved) last = { press, thing: null, moved }
      press.stopImmediatePropagation()
      return swallowNextClick()
    }
    last = { press, thing: second && waits(press) ? last!.thing : pressed }
    changed = false
  },
  { capture: true },
)

globalThis.window?.addEventListener(
  'click',
  (click) => {
    // A click of the browser goes to what lies there when the finger lifts. Keys and labels click without a pointer.
    const byHand = click.isTrusted && click instanceof PointerEvent && click.pointerType !== ''
    if (!byHand || thingOf(click.target) === pressed) return
    click.preventDefault()
    click.stopImmediatePropagation()
  },
  { capture: true },
)

/**
 * The second tap of a double tap counts only if the same thing still lies there: it would take off the next line, too,
 * or choose a variant that nobody read. This is for what stays and does something else.
 */
export function swallowSecondTap() {
  changed = true
}

/** `meaning` is what a button's work follows from: a ticket that has just been begun isn't ready too. */
export const useSingleTaps = (meaning: unknown) =>
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another meaning, another tap is needed.
  useEffect(() => {
    swallowSecondTap()
    return swallowSecondTap
  }, [meaning])
