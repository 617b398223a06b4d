/*
 * Draws the current sale as a till roll, with its totals and the pay button below. RetailCart
 * takes the lines from useCartStore and their amounts from useBill, and hands each row its
 * finished name and net amount. A row never changes its own figures: its buttons act on the cart,
 * and the new state comes back down through the store. RetailTotals reads the same bill by itself,
 * and in return mode shows the value of the returned goods instead of the total to pay.
 */
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { X } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { StatusBar } from '../../frame/status-bar'
import { NewsSlot } from '../../overlays/news-card'
import { BigAmount } from '../../ui/big-amount'
import { mergeClassNames } from '../../ui/class-names'
import { Places } from '../../ui/places'
import { reductionsOf, useBill } from '../cart/bill'
import { type CartLine, useCartStore } from '../cart/cart'
import { useLineName } from '../cart/line-name'
import { changeQty } from '../cart/quantities'
import { rowId } from '../cart/stored-line'
import { useNewestInView } from '../cart-panel/newest-in-view'
import { RemovedLinesPanel } from '../cart-panel/removed-lines'
import { useShownSale } from '../cart-panel/shown-sale'
import { Step, Steps } from '../cart-panel/step'
import { PaidSoFar } from '../cart-panel/totals'
import { TypedKeys } from '../cart-panel/typed-keys'
import { toHandBack } from '../closing/money-taken'
import { report } from '../message'
import { useModeBadges } from '../mode-badges'
import { OpenOrders } from '../open-orders'
import { openPayment } from '../order'
import { usePosField, usePosScreenStore } from '../screen'
import { valueOfReturns } from '../special/returns'

/** A till roll shows its paper, also where nothing is printed on it yet. */
const RETAIL_CART_ROWS = 14

/**
 * The lines go through underTheirDish before they are drawn, and blank rows fill the roll up to
 * RETAIL_CART_ROWS: 3 lines leave 11 blanks, 14 or more leave none. Promotion rows below a line
 * aren't counted, so they make the roll longer.
 */
export function RetailCart() {
  const { t } = useTranslation()
  const items = useCartStore((cart) => cart.items)
  // Promotions are looked up by line id, and a line that has none gets undefined. The net amount
  // is worked out here, so that a row receives a plain number that memo can compare.
  const { promoByItem, costOf } = useBill()
  const nameOf = useLineName()
  const list = useNewestInView()
  // Serves as the key of Places. When it changes, React builds the rows anew, so nothing that they
  // remember of one sale passes to the next.
  const sale = useShownSale()
  const [removed] = usePosField('removedLines')
  const [refundMode] = usePosField('refundMode')
  const [vidangeMode] = usePosField('vidangeMode')
  const [{ customer }] = usePosField('orderMeta')
  // Only the roll scrolls. Its min-h-0 lets it shrink below the height of its lines; without that
  // a long sale would push the banners, the totals and the pay button out of view. The two mode
  // banners have separate conditions and can show together.
  return (
    <section
      className="retail-cart flex min-w-0 flex-1 flex-col border-r"
      style={{ borderColor: 'var(--rt-line)' }}
    >
      <div className="relative flex min-h-0 flex-1 flex-col">
        <TypedKeys />
        <div ref={list} className="min-h-0 flex-1 overflow-y-auto overscroll-contain p-3">
          <div className="mx-auto max-w-[720px]">
            <div className="retail-cart-table">
              <Places key={sale}>
                {underTheirDish(items, rowId).map((line) => (
                  <RetailCartLine
                    key={line.id}
                    line={line}
                    name={nameOf(line)}
                    net={costOf(line).net}
                    promotions={promoByItem.get(line.id)}
                  />
                ))}
              </Places>
              {Array.from({ length: Math.max(0, RETAIL_CART_ROWS - items.length) }, (_, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: blank rows are their places.
                <div key={at} className="retail-line retail-line--blank" />
              ))}
            </div>
            <RemovedLinesPanel lines={removed} className="mt-3" />
          </div>
        </div>
      </div>
      <OpenOrders className="px-3 py-2" />
      <NewsSlot className="mx-3 mb-2" />
      {vidangeMode && <ModeBanner color="#dc2626">{t('retail.vidange_mode')}</ModeBanner>}
      {refundMode && <ModeBanner color="#b91c1c">{t('retail.refund_mode')}</ModeBanner>}
      <RetailTotals />
      <StatusBar badges={useModeBadges()} customer={customer?.name} />
    </section>
  )
}

/**
 * The color is any CSS colour and lies behind white text, so it has to be dark enough to read on.
 */
interface ModeBannerProps {
  color: string
  children: ReactNode
}

/**
 * The status role lets a screen reader announce the mode when the banner appears, without moving
 * the focus.
 */
const ModeBanner = ({ color, children }: ModeBannerProps) => (
  <p
    role="status"
    className="retail-mode py-2 text-center font-bold tracking-wide text-white"
    style={{ background: color }}
  >
    {children}
  </p>
)

/**
 * Kept apart from the roll with subscriptions of its own. The amount shown is the returned value
 * if there is one, and otherwise the bill's total.
 */
function RetailTotals() {
  const { t } = useTranslation()
  const { bill, billTotal } = useBill()
  const refundMode = usePosScreenStore((state) => state.refundMode)
  // Null outside return mode, which is what lets the bill's total through at the ?? below. A
  // return worth 0 is not null and shows as 0.
  const returned = useCartStore((cart) => (refundMode ? valueOfReturns(cart.items) : null))
  // Counted inside the selector, so the selector yields a number and a cart change that leaves it
  // the same causes no redraw from here.
  const count = useCartStore((cart) => cart.itemCount())
  // An empty cart alone doesn't block the pay button: it stays usable as long as toHandBack
  // reports something.
  const empty = useCartStore((cart) => !cart.items.length)
  // In return mode nothing comes off what the customer gets.
  const reductions = refundMode ? [] : reductionsOf({ ...bill, promo: 0, paid: 0 })
  // The promotions have a fixed row of their own, also at zero, and what is already paid is shown
  // by PaidSoFar. Both are therefore set to 0 before reductionsOf lists the rest; otherwise they
  // could appear twice.
  return (
    <div className="border-t bg-card px-3 pt-2 pb-3" style={{ borderColor: 'var(--rt-line)' }}>
      {/* As wide as the roll above. */}
      <div className="mx-auto max-w-[720px] px-1">
        <div className="flex text-sm tabular-nums" style={{ color: 'var(--rt-promo)' }}>
          <span className="flex-1">{t('retail.promotions')}</span>
          {bill.promo > 0 ? `−${formatMoney(bill.promo)}` : formatMoney(0)}
        </div>
        {reductions.map(({ name, amount }) => (
          <div key={name} className="flex text-sm tabular-nums" style={{ color: 'var(--rt-promo)' }}>
            <span className="flex-1">{t(name)}</span>−{formatMoney(amount)}
          </div>
        ))}
        <div className="mt-1 flex items-end gap-4">
          <div className="min-w-0 flex-1">
            <span className="text-sm font-medium text-muted-foreground">
              {t('retail.total')} · {t('pos.items_count', { count })}
            </span>
            <p style={{ color: 'var(--rt-accent-ink)' }}>
              <BigAmount amount={returned ?? billTotal} className="my-0.5 [--most:2.25rem]" />
            </p>
            {!refundMode && (
              <div className="text-sm **:whitespace-normal">
                <PaidSoFar />
              </div>
            )}
          </div>
          <button
            type="button"
            disabled={empty && !toHandBack()}
            className="retail-pay-btn min-h-16 min-w-44 px-6 text-2xl font-bold"
            onClick={() => void report(openPayment())}
          >
            {t('retail.pay')}
          </button>
        </div>
      </div>
    </div>
  )
}

/**
 * A negative net marks the row with an arrow and the warning colour. The names in promotions are
 * also the React keys of their rows, so they have to differ within one line.
 */
interface RetailCartLineProps {
  line: CartLine
  name: string
  net: number
  promotions?: { name: string; amount: number }[]
}

/**
 * With memo a row is drawn again only if a prop differs. Name and net are compared by value, line
 * and promotions by identity, so this helps as long as a cart change leaves the objects of
 * untouched lines alone.
 */
const RetailCartLine = memo(function RetailCartLine({ line, name, net, promotions }: RetailCartLineProps) {
  const { t } = useTranslation()
  // A fragment, so that the line and its promotions are rows next to each other in the table. The
  // delete button sets the quantity to 0 through changeQty.
  return (
    <>
      <div className="retail-line" data-line={line.id}>
        <Steps line={line}>
          <span className="min-w-9 text-center font-bold tabular-nums">{quantityText(line.qty)}</span>
        </Steps>
        <span
          className={mergeClassNames(
            'min-w-0 flex-1 wrap-break-word px-2 py-1 font-medium uppercase leading-tight',
            net < 0 && 'text-destructive-ink',
          )}
        >
          {net < 0 && '⤺ '}
          {name}
        </span>
        <span className={mergeClassNames('font-semibold tabular-nums', net < 0 && 'text-destructive-ink')}>
          {formatMoney(net)}
        </span>
        <Step name={`${t('common.delete')}: ${name}`} onClick={() => void report(changeQty(line, 0))}>
          <X className="size-5 text-muted-foreground" />
        </Step>
      </div>
      {promotions?.map(({ name, amount }) => (
        <div
          key={name}
          className="retail-line-promo flex gap-3 pr-12 pb-1.5 pl-34 text-sm"
          style={{ color: 'var(--rt-promo)' }}
        >
          <span className="min-w-0 flex-1 truncate">↳ {name}</span>
          <span className="tabular-nums">−{formatMoney(amount)}</span>
        </div>
      ))}
    </>
  )
})
