import { type Shape, type Size, snapToGrid } from './sizes'

// Moving and resizing tables with a finger: what a press, its moves and its end make of a table's place.

interface Point {
  x: number
  y: number
}

interface Pressed {
  tableId: string
  /** Where the pointer was pressed. */
  from: Point
  snapping: boolean
}

export interface Drag extends Pressed, Point {
  kind: 'drag'
  start: Point
  size: Size
  canvas: Size
}

export interface Resize extends Pressed, Size {
  kind: 'resize'
  shape: Shape
  start: Size
}

export type Gesture = Drag | Resize

export interface Pointer extends Point {
  /** Alt gives the exact place. */
  exact: boolean
}

const SELECTS_BELOW_PX = 5
const between = (value: number, least: number, most: number) =>
  Math.min(Math.max(value, least), Math.max(least, most))

export function moved(gesture: Gesture, pointer: Pointer): Gesture {
  const dx = pointer.x - gesture.from.x
  const dy = pointer.y - gesture.from.y
  const snapping = !pointer.exact
  if (gesture.kind === 'drag') {
    const { start, size, canvas } = gesture
    return {
      ...gesture,
      snapping,
      x: between(start.x + dx, 0, canvas.width - size.width),
      y: between(start.y + dy, 0, canvas.height - size.height),
    }
  }
  const { start, shape } = gesture
  if (shape === 'circle') {
    const width = between(start.width + (Math.abs(dx) >= Math.abs(dy) ? dx : dy), 50, 300)
    return { ...gesture, snapping, width, height: width }
  }
  return {
    ...gesture,
    snapping,
    width: between(start.width + dx, 60, 400),
    height: between(start.height + dy, 50, 300),
  }
}

export type Outcome =
  | { kind: 'select'; tableId: string }
  | { kind: 'move'; tableId: string; x: number; y: number }
  | { kind: 'resize'; tableId: string; width: number; height: number }

/** What the end of a gesture writes; null when it changed nothing. */
export function ended(gesture: Gesture, pointer: Pointer): Outcome | null {
  const { tableId, from } = gesture
  if (gesture.kind === 'drag') {
    const near = (a: number, b: number) => Math.abs(a - b) < SELECTS_BELOW_PX
    if (near(pointer.x, from.x) && near(pointer.y, from.y)) return { kind: 'select', tableId }
    const place = (value: number) => Math.max(0, gesture.snapping ? snapToGrid(value) : value)
    return { kind: 'move', tableId, x: place(gesture.x), y: place(gesture.y) }
  }
  const side = (value: number) => (pointer.exact ? value : snapToGrid(value, 10))
  const width = side(gesture.width)
  const height = gesture.shape === 'circle' ? width : side(gesture.height)
  if (width === gesture.start.width && height === gesture.start.height) return null
  return { kind: 'resize', tableId, width, height }
}

/** Where an arrow key takes a table; Shift moves it by a hair. */
export function nudged({ x, y }: Point, key: string, fine: boolean): Point | null {
  const step = fine ? 1 : 20
  if (key === 'ArrowLeft') return { x: Math.max(0, x - step), y }
  if (key === 'ArrowUp') return { x, y: Math.max(0, y - step) }
  if (key === 'ArrowRight') return { x: x + step, y }
  if (key === 'ArrowDown') return { x, y: y + step }
  return null
}
