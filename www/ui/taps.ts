import { movedBeyondSlop } from './long-press'

/** What stays down longer is a palm or a sleeve. */
export const LONGEST_TAP_MS = 700
const TAP_PX = 15

interface Finger {
  touch: Touch
  /** When it came down. */
  at: number
  lifted: boolean
}

/**
 * A finger that lifts where it came down is a tap, whatever else lies on the screen: the browser makes no click while
 * there are several, so that two thumbs would type nothing.
 */
export function installTaps() {
  /** In the order in which they came down. */
  let fingers: Finger[] = []
  let several = false
  const options = { capture: true, passive: true }
  const drop = (touch: Touch) => {
    fingers = fingers.filter((finger) => finger.touch.identifier !== touch.identifier)
  }

  const start = ({ touches, changedTouches, timeStamp: at }: TouchEvent) => {
    if (touches.length === changedTouches.length) {
      fingers = []
      several = false
    }
    several ||= touches.length > 1
    fingers.push(...[...changedTouches].map((touch) => ({ touch, at, lifted: false })))
  }
  const move = ({ changedTouches }: TouchEvent) => {
    for (const touch of changedTouches) {
      const finger = fingers.find((each) => each.touch.identifier === touch.identifier)
      if (finger && movedBeyondSlop(finger.touch, touch, TAP_PX)) drop(touch)
    }
  }
  const end = ({ changedTouches, timeStamp }: TouchEvent) => {
    for (const touch of changedTouches) {
      const finger = fingers.find((each) => each.touch.identifier === touch.identifier)
      if (!finger) continue
      finger.lifted = several && timeStamp - finger.at < LONGEST_TAP_MS
      if (!finger.lifted) drop(touch)
    }
    settle()
  }
  /** As they came down: whoever types 1 and 0 with two thumbs may lift the first one last. */
  function settle() {
    for (const finger of fingers) {
      const left = finger.at + LONGEST_TAP_MS - performance.now()
      if (finger.lifted) {
        drop(finger.touch)
        tap(finger.touch)
        // Two digits in one breath: the second is added to what the first has left.
        return queueMicrotask(settle)
      }
      if (left > 0) {
        if (fingers.some(({ lifted }) => lifted)) setTimeout(settle, left)
        return
      }
    }
  }

  window.addEventListener('touchstart', start, options)
  window.addEventListener('touchmove', move, options)
  window.addEventListener('touchend', end, options)
  window.addEventListener('touchcancel', ({ changedTouches }) => [...changedTouches].forEach(drop), options)
}

const FOCUSABLE = 'button, a[href], input, textarea, [tabindex]'

/** What the browser does for one finger: the focus goes to what was tapped, unless that leaves it where it is. */
function tap({ target, clientX, clientY }: Touch) {
  if (!(target instanceof Element && target.isConnected)) return
  const press = { bubbles: true, cancelable: true, composed: true, view: window, detail: 1, clientX, clientY }
  if (target.dispatchEvent(new MouseEvent('mousedown', press))) {
    const focusable = target.closest<HTMLElement>(FOCUSABLE)
    if (focusable) focusable.focus({ preventScroll: true })
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  }
  target.dispatchEvent(new MouseEvent('mouseup', press))
  target.dispatchEvent(new MouseEvent('click', press))
}
