import { type CartState, type LeftLine, unwritten, useCartStore } from './cart/cart'

const KEPT_KEY = 'zoltpos.openOrder'

interface Kept extends Pick<CartState, 'orderId' | 'tableId' | 'tableName'> {
  lines: LeftLine[]
}

/**
 * A reload of the page takes the cart away. The register comes back to the order that was open, or its next articles
 * would be on another bill; and what wasn't written by then is written after it.
 */
export function keepOrderOverReload() {
  const kept: Kept | null = JSON.parse(sessionStorage.getItem(KEPT_KEY) ?? 'null')
  sessionStorage.removeItem(KEPT_KEY)
  if (kept) {
    const { orderId, tableId, tableName, lines } = kept
    useCartStore.setState(({ left }) => ({ left: [...left, ...lines] }))
    const { orderId: chosen, setOrder } = useCartStore.getState()
    if (orderId && !chosen) setOrder(orderId, tableId, tableName)
  }

  window.addEventListener('pagehide', () => {
    const cart = useCartStore.getState()
    const { orderId, tableId, tableName, left } = cart
    const now: Kept = { orderId, tableId, tableName, lines: [...left, ...unwritten(cart)] }
    if (orderId || now.lines.length) sessionStorage.setItem(KEPT_KEY, JSON.stringify(now))
  })
}
