import type { OrderAtRegister } from '@zoltpos/pos-services/orders/at-register'
import { GraduationCap, QrCode, ShoppingBasket, Smartphone, UserRound, UtensilsCrossed } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { quantityText } from '../format/quantity'
import { formatElapsed, pickupBrief } from '../format/time'
import type { Translate } from '../shell/i18n/translator'
import { loadOrdersAtRegister, useOrdersAtRegister } from '../state/orders-at-register'
import { mergeClassNames } from '../ui/class-names'
import { useRested } from '../ui/resting-hand'
import { useNow } from '../ui/use-now'
import { useCartStore } from './cart/cart'
import { useLineName } from './cart/line-name'
import { takeUp } from './leaving'
import { report } from './message'

/** Bills that no other page shows; a tap goes on with one. While there are none, it takes no room. */
export function OpenOrders({ className }: { className?: string }) {
  const { t } = useTranslation()
  const onScreen = useCartStore((cart) => cart.orderId)
  const waiting = useOrdersAtRegister((state) => state.orders)
  const orders = useRested(waiting.filter(({ id }) => id !== onScreen))
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was on screen before may wait now, or have ended.
  useEffect(() => void loadOrdersAtRegister(), [onScreen])
  // Whoever comes back at once doesn't find the bill that he has just closed.
  useEffect(() => () => void loadOrdersAtRegister(), [])
  const now = useNow(orders.length ? 30_000 : 0)
  if (!orders.length) return null
  return (
    <section className={mergeClassNames('shrink-0', className)} aria-label={t('pos.open_orders')}>
      <h2 className="mb-1 text-xs font-medium text-muted-foreground">
        {t('pos.open_orders')} · {orders.length}
      </h2>
      {/* A third row shows its upper edge, so that nobody takes two for all. Where there is room for one, it goes on at the side. */}
      <ul className="grid max-h-36 grid-cols-[repeat(auto-fill,minmax(11.5rem,1fr))] gap-2 overflow-y-auto overscroll-contain short:flex short:overflow-x-auto short:*:w-48 short:*:shrink-0">
        {orders.map((order) => (
          <li key={order.id}>
            <OpenOrder order={order} now={now} />
          </li>
        ))}
      </ul>
    </section>
  )
}

function OpenOrder({ order, now }: { order: OrderAtRegister; now: number }) {
  const { t } = useTranslation()
  const nameOf = useLineName()
  const { icon: Icon, name, alike } = labelOf(t, order)
  const { id, pickup_time, created_at, due, dishes } = order
  const ordered = dishes.map((dish) => `${quantityText(dish.qty)} ${nameOf(dish)}`).join(', ')
  return (
    <button
      type="button"
      onClick={() => void report(takeUp(id).then(loadOrdersAtRegister))}
      className="flex min-h-14 w-full items-center gap-3 rounded-xl border bg-card px-3 py-2 text-left transition-transform active:scale-[.97]"
    >
      <Icon className="size-5 shrink-0 text-muted-foreground" />
      <span className="min-w-0 flex-1">
        <span className="block truncate text-sm font-semibold">
          {alike && ordered ? (
            <>
              <span className="sr-only">{name}</span> {ordered}
            </>
          ) : (
            name
          )}
        </span>
        <span className="flex items-baseline gap-1.5 whitespace-nowrap text-sm tabular-nums">
          {due > 0 ? formatMoney(due) : <span className="text-success-ink">{t('pos.order_paid')}</span>}
          <span className="truncate text-xs text-muted-foreground">
            {pickupBrief(pickup_time) || formatElapsed(created_at, now)}
          </span>
        </span>
      </span>
    </button>
  )
}

function labelOf(t: Translate, { customer_name, table_name, source, training }: OrderAtRegister) {
  if (training) return { icon: GraduationCap, name: t('pos.special.old_ticket_training') }
  if (customer_name) return { icon: UserRound, name: customer_name }
  if (table_name) return { icon: UtensilsCrossed, name: table_name }
  if (source === 'self') return { icon: QrCode, name: t('pos.order_by_qr') }
  if (source) return { icon: Smartphone, name: t('pos.order_by_phone') }
  // Ten of them have the same name: what is on them tells them apart.
  return { icon: ShoppingBasket, name: t('pos.counter_sale'), alike: true }
}
