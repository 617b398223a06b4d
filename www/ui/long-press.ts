import { type PointerEvent, useEffect, useRef, useState } from 'react'

const LONG_PRESS_MS = 500
const LONG_PRESS_SLOP_PX = 10

interface Point {
  clientX: number
  clientY: number
}

export const movedBeyondSlop = (start: Point, point: Point, tolerance = LONG_PRESS_SLOP_PX) =>
  Math.hypot(point.clientX - start.clientX, point.clientY - start.clientY) > tolerance

/**
 * Calls `onLong` once a press has stayed in place long enough; the click that ends that press is then no click, unless
 * the answer is false: a slow press where nothing waits for a long one is a tap.
 */
export function createLongPressRecognizer(onLong: () => unknown) {
  let start: Point | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let fired = false

  const cancel = () => {
    clearTimeout(timer)
    start = null
  }
  return {
    handlers: {
      onPointerDown(event: Point & { isPrimary?: boolean; button?: number }) {
        cancel()
        fired = false
        if (event.isPrimary === false || event.button) return
        start = { clientX: event.clientX, clientY: event.clientY }
        timer = setTimeout(() => {
          start = null
          fired = onLong() !== false
        }, LONG_PRESS_MS)
      },
      onPointerMove(event: Point) {
        if (start && movedBeyondSlop(start, event)) cancel()
      },
      onPointerUp: cancel,
      // The browser takes the pointer over when the press becomes a scroll.
      onPointerCancel: cancel,
      onPointerLeave: cancel,
      onContextMenu(event: Pick<PointerEvent, 'preventDefault'>) {
        event.preventDefault()
      },
    },
    /** True once for the click that follows a long press. */
    consumeClick() {
      const swallow = fired
      fired = false
      return swallow
    },
    cancel,
  }
}

export function useLongPress(onLong: (() => void) | undefined, { disabled = false } = {}) {
  const latest = useRef<(() => void) | undefined>(undefined)
  useEffect(() => {
    latest.current = disabled ? undefined : onLong
  })
  const [recognizer] = useState(() =>
    createLongPressRecognizer(() => {
      if (!latest.current) return false
      latest.current()
    }),
  )
  useEffect(() => recognizer.cancel, [recognizer])
  return recognizer
}
