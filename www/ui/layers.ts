/**
 * Everything that lies over a page, from the lowest up. What opens inside a layer (a list of a select in a
 * dialog) stands a little above it, and the on-screen keyboard directly over the layer whose field it serves.
 */
export const LAYERS = {
  page: 0,
  updateCard: 100,
  news: 200,
  sheet: 300,
  closingTicket: 900,
  notice: 1000,
  banner: 1100,
  peerUpdate: 1200,
  fiscalMessages: 1300,
  supervisor: 1400,
  toast: 1500,
  criticalUpdate: 1600,
  assistanceRequest: 1700,
  assistanceBanner: 1800,
  installing: 1900,
  screensaver: 2000,
  dialog: 2100,
  printerFault: 2200,
} as const

export type LayerName = keyof typeof LAYERS

/** The next layer inside a layer. */
export const INSIDE = 10
/** The keyboard lies over its field's layer, and under what opens there. */
export const KEYBOARD = 5

/** How high an element lies: the level of the nearest layer around it. */
export function levelOf(element: Element | null) {
  const layer = element?.closest<HTMLElement>('[data-layer]')
  return Number(layer?.dataset.layer ?? LAYERS.page)
}
