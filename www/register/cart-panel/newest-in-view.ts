import { useEffect, useRef } from 'react'
import { useCartStore } from '../cart/cart'
import { usePosScreenStore } from '../screen'

/**
 * For the list of the cart: a line that is rung up or opened is seen, also when the totals below take some of its room.
 * It may be in the middle, among those of its course.
 */
export function useNewestInView() {
  const list = useRef<HTMLDivElement>(null)
  const shown = useRef<Element | null>(null)
  const items = useCartStore((cart) => cart.items)
  const opened = usePosScreenStore(({ tappedLine }) => tappedLine)
  const before = useRef(items.length)
  const newest = items.at(-1)?.id

  useEffect(() => {
    if (items.length > before.current) {
      shown.current = list.current?.querySelector(`[data-line="${newest}"]`) ?? null
      shown.current?.scrollIntoView({ block: 'nearest' })
    }
    before.current = items.length
  }, [items.length, newest])

  useEffect(() => {
    if (!opened) return
    shown.current = list.current?.querySelector('[data-line]:has([aria-expanded="true"])') ?? null
    shown.current?.scrollIntoView({ block: 'nearest' })
  }, [opened])

  useEffect(() => {
    const room = new ResizeObserver(() => shown.current?.scrollIntoView({ block: 'nearest' }))
    room.observe(list.current!)
    return () => room.disconnect()
  }, [])
  return list
}
