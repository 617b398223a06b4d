import { type RefObject, useLayoutEffect, useState } from 'react'

/** Rows above and below the visible ones, so that a flick of the finger finds them drawn. */
const SPARE_ROWS = 3
const FEWEST = 2
const MOST = 5
const COLUMN_REM = 9.25

interface GridWindow {
  columns: number
  /** The part of the list that is drawn. */
  from: number
  until: number
  /** Room for the rows that are not, in pixels. */
  above: number
  below: number
}

/**
 * Which items of a grid are worth drawing, inside the nearest `data-scroller`. All rows are as high as its first
 * `data-tile`. Without a number of columns there are as many as fit.
 */
export function useGridWindow(
  grid: RefObject<HTMLElement | null>,
  count: number,
  wantedColumns?: number,
): GridWindow {
  const [shape, setShape] = useState<GridWindow>({ columns: 4, from: 0, until: 40, above: 0, below: 0 })

  useLayoutEffect(() => {
    const element = grid.current
    const scroller = element?.closest<HTMLElement>('[data-scroller]')
    if (!element || !scroller) return
    const measure = () => {
      const rem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize)
      const gap = Number.parseFloat(getComputedStyle(element).rowGap) || 0
      const fitting = Math.floor((element.clientWidth + gap) / (COLUMN_REM * rem + gap))
      const columns = wantedColumns ?? Math.min(MOST, Math.max(FEWEST, fitting))
      const item = element.querySelector<HTMLElement>('[data-tile]')
      const row = (item?.offsetHeight ?? 7 * rem) + gap
      const rows = Math.ceil(count / columns)
      const top = scroller.getBoundingClientRect().top - element.getBoundingClientRect().top
      const clamp = (at: number) => Math.min(rows, Math.max(0, at))
      const first = clamp(Math.floor(top / row) - SPARE_ROWS)
      const last = clamp(Math.ceil((top + scroller.clientHeight) / row) + SPARE_ROWS)
      const next = {
        columns,
        from: first * columns,
        until: Math.max(last, Math.min(rows, 1)) * columns,
        above: first * row,
        below: (rows - Math.max(last, Math.min(rows, 1))) * row,
      }
      setShape((known) => (isSame(known, next) ? known : next))
    }
    measure()
    const size = new ResizeObserver(measure)
    size.observe(element)
    size.observe(scroller)
    scroller.addEventListener('scroll', measure, { passive: true })
    return () => {
      size.disconnect()
      scroller.removeEventListener('scroll', measure)
    }
  }, [grid, count, wantedColumns])
  return shape
}

const isSame = (a: GridWindow, b: GridWindow) =>
  (Object.keys(a) as (keyof GridWindow)[]).every((key) => a[key] === b[key])
