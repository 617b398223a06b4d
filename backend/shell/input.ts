import { ageMs } from '@zoltpos/pos-core/age'
import type { InputLayer, MouseButton } from '@zoltpos/remote-assistance/input'

type Call = (method: string, params?: Record<string, unknown>) => Promise<{ result?: { value?: unknown } }>

const MODIFIERS: Record<string, number> = { alt: 1, control: 2, command: 4, shift: 8 }
const BUTTONS: Record<MouseButton, number> = { left: 1, right: 2, middle: 4 }

/** Keys that write no character: the page's name for them, and the number that older scripts look at. */
const NAMED: Record<string, [key: string, code: number]> = {
  escape: ['Escape', 27],
  enter: ['Enter', 13],
  tab: ['Tab', 9],
  backspace: ['Backspace', 8],
  delete: ['Delete', 46],
  insert: ['Insert', 45],
  home: ['Home', 36],
  end: ['End', 35],
  pageup: ['PageUp', 33],
  pagedown: ['PageDown', 34],
  up: ['ArrowUp', 38],
  down: ['ArrowDown', 40],
  left: ['ArrowLeft', 37],
  right: ['ArrowRight', 39],
  shift: ['Shift', 16],
  control: ['Control', 17],
  alt: ['Alt', 18],
  command: ['Meta', 91],
  caps_lock: ['CapsLock', 20],
}

function keyOf(
  name: string,
  shifted: boolean,
): { key: string; windowsVirtualKeyCode: number; text?: string } {
  const named = NAMED[name]
  if (named) {
    const [key, windowsVirtualKeyCode] = named
    return { key, windowsVirtualKeyCode, ...(name === 'enter' && { text: '\r' }) }
  }
  if (/^f\d+$/.test(name))
    return { key: name.toUpperCase(), windowsVirtualKeyCode: 111 + Number(name.slice(1)) }
  const character = name === 'space' ? ' ' : shifted ? name.toUpperCase() : name
  return { key: character, text: character, windowsVirtualKeyCode: character.toUpperCase().charCodeAt(0) }
}

const PLACE = '[screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight]'
const PLACE_HOLDS_MS = 1000

/** Acts on one page as mouse and keyboard would. Whoever steers from afar reaches the till, and nothing else here. */
export function pageInput(call: Call): InputLayer {
  const at = { x: 0, y: 0 }
  let held = 0
  let modifiers = 0
  let place = { left: 0, top: 0, readAt: 0 }

  /** Where the page lies on the screen; a till that fills it lies at 0, 0. */
  async function findPage() {
    if (ageMs(place.readAt, Date.now()) < PLACE_HOLDS_MS) return place
    const { result } = await call('Runtime.evaluate', { expression: PLACE, returnByValue: true })
    const [left = 0, top = 0] = (result?.value ?? []) as number[]
    place = { left, top, readAt: Date.now() }
    return place
  }
  const mouse = async (type: string, more: object = {}) =>
    void (await call('Input.dispatchMouseEvent', { type, ...at, buttons: held, modifiers, ...more }))

  return {
    async move(x, y) {
      const { left, top } = await findPage()
      Object.assign(at, { x: x - left, y: y - top })
      await mouse('mouseMoved')
    },
    async button(button, way) {
      held = way === 'down' ? held | BUTTONS[button] : held & ~BUTTONS[button]
      await mouse(way === 'down' ? 'mousePressed' : 'mouseReleased', { button, clickCount: 1 })
    },
    scroll: (deltaX, deltaY) => mouse('mouseWheel', { deltaX, deltaY }),
    async key(name, way) {
      const modifier = MODIFIERS[name] ?? 0
      modifiers = way === 'down' ? modifiers | modifier : modifiers & ~modifier
      const { text, ...key } = keyOf(name, (modifiers & MODIFIERS.shift!) !== 0)
      const writes = way === 'down' && (modifiers & ~MODIFIERS.shift!) === 0 ? text : undefined
      await call('Input.dispatchKeyEvent', {
        type: way === 'up' ? 'keyUp' : writes ? 'keyDown' : 'rawKeyDown',
        ...key,
        modifiers,
        text: writes,
      })
    },
  }
}
