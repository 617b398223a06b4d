/** True: the key is used up, and neither the page nor anything below hears it. */
export type KeyHandler = (event: KeyboardEvent) => boolean | undefined

interface Listener {
  level: number
  /** Covers what is below: no key goes past it. */
  covers: boolean
  handle: KeyHandler
}

const listeners: Listener[] = []

/** They come in the middle of a code, and are none of it. */
export const SILENT_KEYS = ['Shift', 'Control', 'Alt', 'Meta', 'CapsLock', 'Dead']

export const SCANNER_MS = 60
/** Nobody types this many keys that fast; two quick ones in a row are a practised hand. */
export const SCANNED_KEYS = 6
/** What was typed before a pause belongs to something else: a reader may falter, but never that long. */
export const PAUSE_MS = 500
/** No amount has more digits, so what is longer is a code, however slow its reader is. */
const LONGEST_AMOUNT = 8

/**
 * Tells a barcode reader from a person who types an amount or an answer. Asked at every key, it answers whether this
 * one ends a code. A name that somebody types may be as long.
 */
export function createScanRecognizer() {
  let last = { key: '', at: Number.NEGATIVE_INFINITY }
  let keys = 0
  let fast = 0
  return (key: string, at: number) => {
    if (SILENT_KEYS.includes(key)) return false
    const pause = at - last.at
    // Some readers end a code with two Enters.
    if (pause >= (last.key === 'Enter' ? SCANNER_MS : PAUSE_MS)) keys = fast = 0
    // One falter is forgiven; whoever types has many.
    else fast = Math.max(0, fast + (pause < SCANNER_MS ? 1 : -1))
    last = { key, at }
    if (key === 'Enter') return fast >= SCANNED_KEYS || keys > LONGEST_AMOUNT
    // A reader corrects nothing and looks for no button.
    if (key.length > 1) keys = fast = 0
    else keys++
    return false
  }
}

/**
 * Physical keys for the whole window, from the top of the screen down, so that Enter and Escape reach only what
 * lies on top. Answers the function that stops listening.
 */
export function listenForKeys(handle: KeyHandler, { level = 0, covers = false } = {}) {
  if (listeners.length === 0) {
    window.addEventListener('keydown', dispatch, true)
    window.addEventListener('mousedown', notePress, true)
    window.addEventListener('focusin', noteFocus)
  }
  const listener = { level, covers, handle }
  const above = listeners.findIndex((other) => other.level <= level)
  listeners.splice(above < 0 ? listeners.length : above, 0, listener)

  return () => {
    const at = listeners.indexOf(listener)
    if (at >= 0) listeners.splice(at, 1)
    if (listeners.length > 0) return
    window.removeEventListener('keydown', dispatch, true)
    window.removeEventListener('mousedown', notePress, true)
    window.removeEventListener('focusin', noteFocus)
  }
}

/** Whether something lies over the page that keeps keys from it. Readers that don't type have to ask. */
export const isPageCovered = () => listeners.some(({ covers }) => covers)

const isCodeEnd = createScanRecognizer()
let codeEnd: KeyboardEvent | null = null

/** Whether this Enter ends a code that a barcode reader typed: it answers no question, and presses no button. */
export const endsCode = (event: KeyboardEvent) => event === codeEnd

function dispatch(event: KeyboardEvent) {
  codeEnd = isCodeEnd(event.key, event.timeStamp) ? event : null
  if (codeEnd && (event.target instanceof HTMLButtonElement || isTypingAmount(event))) event.preventDefault()
  // An accent being composed, or Ctrl+C, is no command to the till.
  if (event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
  for (const { handle, covers } of [...listeners]) {
    if (handle(event)) {
      event.preventDefault()
      event.stopImmediatePropagation()
      return
    }
    if (covers) return
  }
}

/** Whether the key goes into a field that somebody is typing in. */
export function isTyping(event: KeyboardEvent) {
  const target = event.target
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('textarea, select, input:not([type=checkbox], [type=radio])'))
  )
}

/** Whether it goes into a field for an amount. The on-screen keyboard has taken the field's own mark. */
export const isTypingAmount = ({ target }: KeyboardEvent) =>
  target instanceof HTMLInputElement && (target.dataset.vkInputmode ?? target.inputMode) === 'decimal'

let reachedByKey: EventTarget | null = null
let pressed = false

/** The press gives the focus right after its event. */
function notePress() {
  pressed = true
  setTimeout(() => {
    pressed = false
  })
}

function noteFocus({ target }: FocusEvent) {
  // A tap leaves no focus behind: the Enter of a barcode reader would sell the article again.
  if (pressed && target instanceof HTMLButtonElement && target.role !== 'combobox') target.blur()
  reachedByKey = (target as Element).matches(':focus-visible') ? target : null
}

/** A button that was reached with Tab answers Enter for itself; one that was only pressed does not. */
export const isOnButton = ({ target }: KeyboardEvent) =>
  target instanceof HTMLButtonElement && target === reachedByKey
