/** A pixel of the map is a centimetre of the room. */
const GRID_SNAP_PX = 20

export const SIZE_CLASSES = ['S', 'M', 'L', 'XL'] as const
type SizeClass = (typeof SIZE_CLASSES)[number]
export type Shape = 'rect' | 'circle'

export interface Size {
  width: number
  height: number
}

const round = (width: number): Size => ({ width, height: width })

export const TABLE_SIZES: Record<SizeClass, Record<Shape, Size>> = {
  S: { rect: { width: 90, height: 60 }, circle: round(70) },
  M: { rect: { width: 120, height: 80 }, circle: round(100) },
  L: { rect: { width: 160, height: 100 }, circle: round(130) },
  XL: { rect: { width: 200, height: 120 }, circle: round(200) },
}

/** A table made from a class falls back into it. */
export function sizeClassOf({ width, height }: Size): SizeClass {
  const longest = Math.max(width, height)
  if (longest <= 90) return 'S'
  if (longest <= 120) return 'M'
  return longest <= 160 ? 'L' : 'XL'
}

/** Tables of older plans have no size. */
export const sizeOf = ({ width, height }: Partial<Size>): Size => ({
  width: width || 120,
  height: height || 80,
})

export const canvasSize = (room?: { width_cm?: number; height_cm?: number }): Size => ({
  width: Math.max(300, room?.width_cm || 1000),
  height: Math.max(200, room?.height_cm || 700),
})

export const snapToGrid = (value: number, step = GRID_SNAP_PX) => Math.round(value / step) * step
