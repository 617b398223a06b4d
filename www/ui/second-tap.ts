import { movedBeyondSlop } from './long-press'
import { swallowNextClick } from './swallow-click'

const DOUBLE_TAP_MS = 400
const FINGER_PX = 24
const FINGERS = 10

/** What a finger means: the button, not the text on it, and the box, not the words beside it. */
function thingOf(target: EventTarget | null) {
  const thing =
    target instanceof Element ? target.closest('button, a, input, textarea, label, [role="option"]') : null
  return (thing instanceof HTMLLabelElement && thing.control) || thing
}

interface Press {
  press: PointerEvent
  thing: Element | null
}

let last: (Press & { moved?: boolean }) | undefined
/** Of each finger, also by taps that don't count. */
let presses: Press[] = []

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

/**
 * The second tap of a double tap counts only if the same thing still lies there: it would take off the next line, too,
 * or choose a variant that nobody read. A button that stays and does something else is another thing: it gets a `key`
 * of what it does.
 */
function pressed(press: PointerEvent) {
  const thing = thingOf(press.target)
  presses = [...presses.slice(1 - FINGERS), { press, thing }]
  const second = isSecond(press)
  const moved = second && hasMoved(press)
  if (moved) {
    // Beside a dialog that was nothing.
    last = last?.thing ? { ...last, press, moved } : undefined
    press.stopImmediatePropagation()
    return swallowNextClick()
  }
  last = { press, thing: second && waits(press) ? last!.thing : thing }
}

/** A click of the browser goes to what lies there when the finger lifts. */
function clicked(click: MouseEvent) {
  // Keys click without a pointer.
  const byHand = click.isTrusted && click instanceof PointerEvent && click.pointerType !== ''
  const own = byHand && presses.findLast(({ press }) => press.pointerId === click.pointerId)
  if (!own || thingOf(click.target) === own.thing) return
  click.preventDefault()
  click.stopImmediatePropagation()
}

/** The next tap counts, however soon it comes. */
export function forgetTap() {
  last = undefined
}

export function installSingleTaps() {
  window.addEventListener('pointerdown', pressed, { capture: true })
  window.addEventListener('click', clicked, { capture: true })
}
