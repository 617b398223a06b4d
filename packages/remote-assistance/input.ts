import { isRecord, numberOr } from '@zoltpos/pos-core/fields'

/** What a technician's browser sends, made safe for the till's screen. */
type RemoteEvent =
  | { type: 'mouse_move'; x: number; y: number }
  | { type: 'mouse_down' | 'mouse_up'; button: MouseButton }
  | { type: 'wheel'; dx: number; dy: number }
  | { type: 'key_down' | 'key_up'; key: string }

export type MouseButton = 'left' | 'right' | 'middle'

/** Moves the pointer and presses keys on this machine, as somebody in front of it would. */
export interface InputLayer {
  move(x: number, y: number): Promise<void>
  button(button: MouseButton, way: 'down' | 'up'): Promise<void>
  scroll(dx: number, dy: number): Promise<void>
  key(name: string, way: 'down' | 'up'): Promise<void>
}

interface ScreenSize {
  width: number
  height: number
}

const LONGEST_KEY = 32
const MOST_SCROLL = 2000

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/** Null for what is no event. */
export function normalizeInput(event: unknown, { width, height }: ScreenSize): RemoteEvent | null {
  if (!isRecord(event)) return null
  const { type, x, y, dx, dy, key } = event
  switch (type) {
    case 'mouse_move': {
      const [left, top] = [numberOr(x, null), numberOr(y, null)]
      if (left === null || top === null) return null
      return {
        type,
        x: Math.round(clamp(left * width, 0, width - 1)),
        y: Math.round(clamp(top * height, 0, height - 1)),
      }
    }
    case 'mouse_down':
    case 'mouse_up':
      return { type, button: robotButton(event.button) }
    case 'wheel':
      return { type, dx: scrollOf(dx), dy: scrollOf(dy) }
    case 'key_down':
    case 'key_up':
      return typeof key === 'string' && key.length <= LONGEST_KEY ? { type, key } : null
    default:
      return null
  }
}

const scrollOf = (value: unknown) => clamp(Math.round(numberOr(value, 0)), -MOST_SCROLL, MOST_SCROLL)

const robotButton = (button: unknown): MouseButton =>
  button === 'right' || button === 'middle' ? button : 'left'

const KEYS: Record<string, string> = {
  Escape: 'escape',
  Enter: 'enter',
  Tab: 'tab',
  Backspace: 'backspace',
  Delete: 'delete',
  Insert: 'insert',
  Home: 'home',
  End: 'end',
  PageUp: 'pageup',
  PageDown: 'pagedown',
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  CapsLock: 'caps_lock',
  Space: 'space',
  ' ': 'space',
}
const MODIFIERS: Record<string, string> = { Shift: 'shift', Control: 'control', Alt: 'alt', Meta: 'command' }

/** The input layer's name of a key that a browser has named; null for one that no till needs. */
export function robotKey(key: string): string | null {
  if (Object.hasOwn(KEYS, key)) return KEYS[key]!
  const modifier = key.replace(/(Left|Right)$/, '')
  if (Object.hasOwn(MODIFIERS, modifier)) return MODIFIERS[modifier]!
  if (/^F([1-9]|1[0-2])$/.test(key)) return key.toLowerCase()
  return [...key].length === 1 ? key.toLowerCase() : null
}

/** True when the event was handled; a key that the layer doesn't know is passed over. */
export async function inject(layer: InputLayer, event: RemoteEvent): Promise<boolean> {
  try {
    if (event.type === 'mouse_move') await layer.move(event.x, event.y)
    else if (event.type === 'wheel') await layer.scroll(event.dx, event.dy)
    else if ('button' in event) await layer.button(event.button, event.type === 'mouse_down' ? 'down' : 'up')
    else {
      const name = robotKey(event.key)
      if (name) await layer.key(name, event.type === 'key_down' ? 'down' : 'up')
    }
    return true
  } catch {
    return false
  }
}
