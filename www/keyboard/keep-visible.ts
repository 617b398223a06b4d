/**
 * Shifts the page so that the field being written into stays above the on-screen keyboard. Each
 * keepVisible first undoes the last shift, then measures afresh and moves the field's dialog
 * panel, a large container around it, or, failing both, scrolls. What was moved and the observer
 * of its size are shared by the inner functions, so one lift holds one element at a time.
 */
const GAP = 12
const EDGE = 8
const MOVE = 'transform 0.18s ease-out'

/** Moves what holds the field up so far that the keyboard doesn't hide it, and puts it back. */
export function createLift() {
  let moved: HTMLElement | null = null
  /** For the next field of a page that is up already: it must not fall and rise again. */
  let isUp = false
  let growth: ResizeObserver | undefined

  // Empties the inline styles, so that the stylesheet's values count again.
  const putBack = () => {
    growth?.disconnect()
    if (moved) Object.assign(moved.style, { transform: '', transition: '', maxHeight: '', overflowY: '' })
    moved = null
  }
  const move = (element: HTMLElement, by: number) => {
    moved = element
    element.style.transition = isUp ? '' : MOVE
    element.style.transform = `translateY(${-by}px)`
  }
  const centre = (field: HTMLElement) => field.scrollIntoView({ block: 'center' })

  /** What was looked up makes a dialog grow, and its buttons slip under the keyboard. */
  function onGrowth(panel: HTMLElement, again: () => void) {
    // An observer also reports once when it starts; only a height that differs from this one lifts
    // anew, which keeps it from looping.
    const height = panel.offsetHeight
    growth = new ResizeObserver(() => {
      if (panel.offsetHeight !== height) again()
    })
    growth.observe(panel)
  }

  function liftPanel(panel: HTMLElement, field: HTMLElement, limit: number) {
    const { top, bottom } = panel.getBoundingClientRect()
    const overflow = bottom - limit
    if (overflow <= 0) return
    // Never pushes the top of the panel above EDGE. With top 200, bottom 600 and limit 488 it
    // rises by 112, well within the 192 there are.
    const by = Math.min(Math.ceil(overflow), Math.max(0, Math.floor(top - EDGE)))
    if (by) move(panel, by)
    else centre(field)
  }

  function keepVisible(field: HTMLElement, keyboard: HTMLElement) {
    // Must be read before putBack, which clears moved.
    isUp = moved !== null
    // The old shift has to be gone before measuring, or it would count as part of the position.
    putBack()
    const limit = window.innerHeight - keyboard.offsetHeight - GAP
    const panel = panelAround(field, keyboard)
    if (!panel) {
      const overflow = field.getBoundingClientRect().bottom - limit
      if (overflow <= 0) return
      const container = findShiftContainer(field, keyboard)
      return container ? move(container, Math.ceil(overflow)) : centre(field)
    }
    liftAbove(panel, field, limit)
    // Comes after liftAbove, so that the height it starts from includes a maxHeight set there. A
    // panel that needed no lift is watched too.
    onGrowth(panel, () => keepVisible(field, keyboard))
  }

  function liftAbove(panel: HTMLElement, field: HTMLElement, limit: number) {
    const { bottom, height } = panel.getBoundingClientRect()
    if (bottom < limit) return
    // Noted even before any shift, so that putBack also clears the maxHeight.
    moved = panel
    if (height <= limit - EDGE) return liftPanel(panel, field, limit)
    panel.style.maxHeight = `${limit - EDGE}px`
    panel.style.overflowY = 'auto'
    requestAnimationFrame(() => {
      // By this frame the panel may have been put back or another one lifted.
      if (moved !== panel) return
      liftPanel(panel, field, limit)
      centre(field)
    })
  }
  return { keepVisible, putBack }
}

/**
 * From the nearest ancestor outwards, without those that hold the keyboard: moving them would move
 * it along.
 */
function* around(field: HTMLElement, keyboard: HTMLElement) {
  for (
    let element = field.parentElement;
    element && element !== document.body;
    element = element.parentElement
  )
    if (!element.contains(keyboard)) yield element
}

/** The panel of the dialog that the field is in. */
function panelAround(field: HTMLElement, keyboard: HTMLElement): HTMLElement | null {
  for (const element of around(field, keyboard)) {
    if (getComputedStyle(element).position !== 'fixed') continue
    const first = element.firstElementChild
    // The fixed element may be just the layer around the box, so its first child is preferred if
    // the field is inside it.
    return first instanceof HTMLElement && first !== field && first.contains(field) ? first : element
  }
  return null
}

function findShiftContainer(field: HTMLElement, keyboard: HTMLElement): HTMLElement | null {
  // In a window of 1000 by 800, a share of 0.5 asks for at least 500 in width and 400 in height.
  const covers = (element: HTMLElement, height: number) =>
    element.offsetWidth >= window.innerWidth / 2 && element.offsetHeight >= window.innerHeight * height
  const all = [...around(field, keyboard)]
  return (
    all.find(
      (element) => ['fixed', 'absolute'].includes(getComputedStyle(element).position) && covers(element, 0.5),
    ) ??
    all.find((element) => covers(element, 0.4)) ??
    null
  )
}
