const EDGE = 8
const GAP = 4
/** Enough for a list; more room on the other side is no reason to open there. */
const COMFORT = 320

interface Box {
  left: number
  top: number
  bottom: number
  width: number
}

/** Where a panel of this size goes beside its anchor. `above`: its bottom edge stands at `top`. */
export function placePopover(
  anchor: Box,
  view: { width: number; height: number },
  content: { width: number; height: number },
  minWidth = 0,
) {
  const below = view.height - anchor.bottom - EDGE
  const over = anchor.top - EDGE
  const above = below < Math.min(content.height, COMFORT) && over > below
  const width = Math.max(minWidth, anchor.width)
  return {
    above,
    width,
    left: Math.max(EDGE, Math.min(anchor.left, view.width - Math.max(width, content.width) - EDGE)),
    maxWidth: view.width - 2 * EDGE,
    top: above ? anchor.top - GAP : anchor.bottom + GAP,
    maxHeight: Math.max(160, Math.min(above ? over : below, 0.7 * view.height)),
  }
}
