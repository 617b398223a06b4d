import { useSyncExternalStore } from 'react'
import { create } from 'zustand'
import { isAndroid } from '../shell/android'

const HIDDEN_KEY = 'zoltpos-numpad-hidden'
/** Lower than this, buttons fold into menus. */
const COMPACT_PX = 800
/** Lower than this, a keypad in the cart would leave room for two lines. */
const KEYPAD_PX = 900

function storedVisibility() {
  try {
    return localStorage.getItem(HIDDEN_KEY) !== '1'
  } catch {
    return true
  }
}

const useKeypadStore = create(() => ({ shown: storedVisibility() }))

/** Whether this till shows its keypad. */
export function toggleNumpad() {
  const shown = !useKeypadStore.getState().shown
  useKeypadStore.setState({ shown })
  try {
    localStorage.setItem(HIDDEN_KEY, shown ? '0' : '1')
  } catch {
    // Until the page closes, then.
  }
}

function onResize(heard: () => void) {
  window.addEventListener('resize', heard)
  return () => window.removeEventListener('resize', heard)
}

/** How much room the register has. */
export function useScreenShape() {
  const height = useSyncExternalStore(onResize, () => window.innerHeight)
  const showNumpad = useKeypadStore((state) => state.shown)
  const compact = height < COMPACT_PX
  return {
    compact,
    actionsMenu: compact || isAndroid(),
    numpadPopup: isAndroid() || height < KEYPAD_PX,
    showNumpad,
  }
}
