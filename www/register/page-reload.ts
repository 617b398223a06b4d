import { type LeftLine, unwritten, useCartStore } from './cart'

const KEPT_KEY = 'zoltpos.unwrittenLines'

/** A reload of the page takes the cart away; what wasn't written by then is written after it. */
export function keepLinesOverReload() {
  const kept: LeftLine[] = JSON.parse(sessionStorage.getItem(KEPT_KEY) ?? '[]')
  sessionStorage.removeItem(KEPT_KEY)
  if (kept.length) useCartStore.setState(({ left }) => ({ left: [...left, ...kept] }))

  window.addEventListener('pagehide', () => {
    const cart = useCartStore.getState()
    const lines = [...cart.left, ...unwritten(cart)]
    if (lines.length) sessionStorage.setItem(KEPT_KEY, JSON.stringify(lines))
  })
}
