/*
 * Draws the bill as a list cut to the height it gets, with one row at the bottom for what did not
 * fit. Each line is rendered first, then the layout effect measures the rows and sets how many
 * fit, before the browser paints. Lines past that count turn invisible but keep their space, so a
 * later measurement can bring them back when the list grows.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { quantityText, useShown } from './display-state'

/** The lines of the bill; of those that the paper is too short for, their number and sum. */
export function TicketLines() {
  const { t } = useTranslation()
  const { cart = [] } = useShown()
  const list = useRef<HTMLUListElement>(null)
  const fitting = useFitting(list, cart)
  const rest = cart.slice(fitting)
  return (
    <ul ref={list} className="relative min-h-6 overflow-hidden">
      {cart.length === 0 && <li className="text-center">{t('customerDisplay.ticket.empty')}</li>}
      {cart.map(({ product_name, qty, unit_price, amount = qty * unit_price, promo }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name here.
        <li key={at} className={at < fitting ? 'py-0.5' : 'invisible py-0.5'}>
          <span className="flex gap-2">
            <span className="shrink-0 tabular-nums">{quantityText(qty)}</span>
            <span className="min-w-0 flex-1 truncate uppercase">{product_name}</span>
            <span className="shrink-0 tabular-nums">{formatMoney(amount)}</span>
          </span>
          {promo && <span className="block truncate pl-6">↳ {promo}</span>}
        </li>
      ))}
      {rest.length > 0 && (
        <li className="absolute inset-x-0 bottom-0 flex justify-between gap-2 py-0.5 font-bold">
          <span className="truncate">{t('customerDisplay.ticket.more', { count: rest.length })}</span>
          <span className="tabular-nums">
            {formatMoney(
              rest.reduce((sum, { qty, unit_price, amount = qty * unit_price }) => sum + amount, 0),
            )}
          </span>
        </li>
      )}
    </ul>
  )
}

const LINE_PX = 24

function useFitting(list: RefObject<HTMLUListElement | null>, cart: object[]) {
  const [fitting, setFitting] = useState(cart.length)
  useLayoutEffect(() => {
    const measure = () => {
      const { children, clientHeight } = list.current!
      // Row `at` must belong to cart line `at`, so nothing may be rendered ahead of the lines; the
      // closing row comes after them.
      const ends = cart.map((_, at) => {
        const { offsetTop, offsetHeight } = children[at] as HTMLElement
        return offsetTop + offsetHeight
      })
      // A height of 100 and five rows of 24 end at 120, over 101, so 24 is kept for the closing
      // row: with 76 left, three rows stay and two are summed. Four rows end at 96 and stay whole.
      const room = (ends.at(-1) ?? 0) > clientHeight + 1 ? clientHeight - LINE_PX : clientHeight + 1
      setFitting(ends.filter((end) => end <= room).length)
    }
    measure()
    const size = new ResizeObserver(measure)
    size.observe(list.current!)
    return () => size.disconnect()
  }, [list, cart])
  return fitting
}
