import { useEffect, useRef } from 'react'
import { useCartStore } from '../cart/cart'

/** For the list of the cart: a line that is rung up is seen. It may be in the middle, among those of its course. */
export function useNewestInView() {
  const list = useRef<HTMLDivElement>(null)
  const items = useCartStore((cart) => cart.items)
  const before = useRef(items.length)
  const newest = items.at(-1)?.id
  useEffect(() => {
    if (items.length > before.current)
      list.current?.querySelector(`[data-line="${newest}"]`)?.scrollIntoView({ block: 'nearest' })
    before.current = items.length
  }, [items.length, newest])
  return list
}
