/*
 * Shows the sale in progress as a scrolling list between the shop's name and the totals.
 * Everything is read from the shared display state, so a new patch redraws it. Amounts are shown
 * as they were sent; only a line without an amount gets quantity times unit price, so 3 at 2.50
 * gives 7.50.
 */
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney, formatUnitPrice } from '../format/money'
import { quantityText, shownName, useShown } from './display-state'

export function CartView() {
  const { t } = useTranslation()
  const shown = useShown()
  // A patch may carry only some fields, so a missing cart counts as empty and a missing total as
  // 0. vat_total has no default: undefined hides the VAT line, while 0 still prints it.
  const { cart = [], total = 0, vat_total, savings = 0 } = shown
  const list = useRef<HTMLUListElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest line is the one that the customer looks for.
  useEffect(() => {
    // Runs when the cart array is replaced, after the new lines are in the DOM, so scrollHeight
    // already counts them. A patch that changes only the total keeps the same array and leaves the
    // scroll position alone.
    list.current?.scrollTo({ top: list.current.scrollHeight, behavior: 'smooth' })
  }, [cart])
  // Only the list scrolls: it takes the height left over, and min-h-0 lets it shrink below its
  // content, so the totals stay in view however long the sale is.
  return (
    <>
      <div className="flex items-baseline justify-between px-8 pt-6 pb-3">
        <h1 className="truncate text-2xl font-semibold">{shownName(shown)}</h1>
        {cart.length > 0 && <span className="text-xl text-muted-foreground tabular-nums">{cart.length}</span>}
      </div>
      {cart.length === 0 && (
        <p className="m-auto text-3xl text-muted-foreground">{t('customerDisplay.cart.empty')}</p>
      )}
      <ul ref={list} className="min-h-0 flex-1 overflow-y-auto px-8">
        {cart.map(({ product_name, qty, unit_price, amount = qty * unit_price, promo }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name here.
          <li key={at} className="flex items-baseline gap-4 border-b py-3 text-2xl last:border-0">
            <span className="w-20 shrink-0 text-right text-muted-foreground tabular-nums">
              {quantityText(qty)}
            </span>
            <span className="min-w-0 flex-1 break-words">
              <span className="line-clamp-3 font-medium">{product_name}</span>
              {qty !== 1 && (
                <span className="block text-lg text-muted-foreground tabular-nums">
                  {formatUnitPrice(unit_price)} {t('customerDisplay.cart.unit_price')}
                </span>
              )}
              {promo && <span className="block text-lg text-success-ink">↳ {promo}</span>}
            </span>
            <span className="shrink-0 font-medium tabular-nums">{formatMoney(amount)}</span>
          </li>
        ))}
      </ul>
      <div className="panel flex items-end justify-between gap-6 border-t px-8 py-5">
        <div className="text-xl text-muted-foreground tabular-nums">
          <p className="text-2xl font-semibold text-foreground">{t('common.total')}</p>
          {vat_total !== undefined && (
            <p>{t('customerDisplay.cart.vat_included', { amount: formatMoney(vat_total) })}</p>
          )}
          {savings > 0 && (
            <p className="font-medium text-success-ink">
              {t('customerDisplay.cart.savings')} {formatMoney(savings)}
            </p>
          )}
        </div>
        <p className="text-7xl font-semibold leading-none tracking-tight text-primary-ink tabular-nums">
          {formatMoney(total)}
        </p>
      </div>
    </>
  )
}
