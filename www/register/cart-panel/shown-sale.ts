import { useState } from 'react'
import { useCartStore } from '../cart/cart'

/** For the key of what lists the cart: another order keeps no places of the one before. Being written is no change. */
export function useShownSale(): number {
  const orderId = useCartStore((cart) => cart.orderId)
  const [shown, setShown] = useState({ orderId, count: 0 })
  if (shown.orderId !== orderId) setShown({ orderId, count: shown.count + (shown.orderId ? 1 : 0) })
  return shown.count
}
