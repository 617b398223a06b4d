/*
 * Shows the moment of paying: a drawn paper ticket on one side and what the customer has to do on
 * the other. Both halves read the same display state, so the total and the change agree between
 * them. The large side shows a QR code as soon as there is one and the total until then; the
 * ticket carries the total either way.
 */
import { Children, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { dateLocale } from '../format/locale'
import { formatMoney } from '../format/money'
import { QrImage } from '../ui/qr-image'
import { BrandMark } from './brand-mark'
import { shownName, useShown } from './display-state'
import { TicketLines } from './ticket-lines'

export function PaymentView() {
  const { t } = useTranslation()
  const { total = 0, change_due, qr_data_uri, qr_url, receipt_number } = useShown()
  // Either form will do. A finished image is preferred, and the bare address is drawn as a code
  // only without one.
  const hasQr = !!(qr_data_uri || qr_url)
  // On an upright screen the column is reversed, which puts the ticket below the amount or the
  // code.
  return (
    <div className="flex min-h-0 flex-1 items-center justify-center gap-12 p-8 low:p-5 portrait:flex-col-reverse">
      <PaperTicket />
      <div className="flex min-w-0 flex-1 flex-col items-center gap-6 text-center portrait:flex-none">
        {hasQr ? (
          <span className="w-[min(21.25rem,100vh-24rem)] rounded-2xl portrait:w-60 border bg-white p-5 shadow-md">
            {qr_data_uri ? (
              <img src={qr_data_uri} alt="" className="w-full" />
            ) : (
              <QrImage text={qr_url!} size={300} alt="" />
            )}
          </span>
        ) : (
          <p className="text-8xl font-semibold leading-none tracking-tight text-primary-ink tabular-nums">
            {formatMoney(total)}
          </p>
        )}
        {(change_due ?? 0) > 0 && (
          <p className="text-3xl">
            {t('customerDisplay.payment.change')}{' '}
            <b className="font-semibold text-success-ink tabular-nums">{formatMoney(change_due!)}</b>
          </p>
        )}
        <p className="text-2xl text-muted-foreground">
          {qr_url ? (
            <>
              {t('customerDisplay.payment.scan_hint_prefix')}{' '}
              <b className="font-semibold text-foreground">{t('customerDisplay.payment.scan_hint_strong')}</b>
            </>
          ) : (
            !receipt_number && t('customerDisplay.payment.proceed')
          )}
        </p>
      </div>
    </div>
  )
}

/** The bill as it will come out of the printer. */
function PaperTicket() {
  const { t } = useTranslation()
  const shown = useShown()
  // Each optional figure has its own rule: VAT is printed whenever it is defined, even at 0, while
  // the money given and the change appear only above 0. A payment of the exact sum therefore shows
  // no line for change.
  const { total = 0, vat_total, amount_given, change_due, receipt_number } = shown
  // Taken anew at each render, with no clock behind it, so the printed time moves on only when
  // something redraws the ticket.
  const now = new Date()
  // The height is capped and the overflow hidden, so a long bill cannot push the page apart. The
  // two Ornament blocks shrink far more readily than the rest and give up their room first.
  return (
    <section className="flex max-h-full w-96 shrink-0 -rotate-1 flex-col gap-3 overflow-hidden rounded-sm bg-white px-7 py-6 font-mono text-sm text-black shadow-lg low:py-4 portrait:w-full portrait:max-w-md portrait:shrink">
      <Ornament>
        <BrandMark size={36} />
      </Ornament>
      <header className="text-center">
        <b className="block text-base uppercase">{shownName(shown)}</b>
        <span className="tabular-nums">
          {now.toLocaleDateString(dateLocale())} ·{' '}
          {now.toLocaleTimeString(dateLocale(), { hour: '2-digit', minute: '2-digit' })}
        </span>
      </header>
      <hr className="border-black/40 border-dashed" />
      <TicketLines />
      <hr className="border-black/40 border-dashed" />
      <dl className="tabular-nums">
        <Sum name={t('common.total')} amount={total} strong />
        {vat_total !== undefined && (
          <dd>{t('customerDisplay.cart.vat_included', { amount: formatMoney(vat_total) })}</dd>
        )}
        {(amount_given ?? 0) > 0 && <Sum name={t('customerDisplay.payment.given')} amount={amount_given!} />}
        {(change_due ?? 0) > 0 && <Sum name={t('customerDisplay.payment.change')} amount={change_due!} />}
      </dl>
      <Ornament>
        <span>{t('customerDisplay.ticket.thanks')}</span>
        <span
          aria-hidden
          className="h-9 w-52 bg-[repeating-linear-gradient(90deg,#000_0_2px,#fff_2px_5px,#000_5px_6px,#fff_6px_9px)]"
        />
      </Ornament>
      {receipt_number && <footer className="text-center">N° {receipt_number}</footer>}
    </section>
  )
}

/**
 * Gives way before any line of the bill does, and whole: what has no room left wraps into a second column, which is
 * out of sight. A column always keeps its first child, so that is an empty one.
 */
const Ornament = ({ children }: { children: ReactNode }) => (
  <div className="flex min-h-0 shrink-[9999] flex-col flex-wrap content-start overflow-hidden before:w-full">
    {Children.map(children, (child) => (
      <div className="flex w-full justify-center">{child}</div>
    ))}
  </div>
)

/**
 * One row of the totals. It yields a dt and dd pair in a div, so it has to stand inside a dl;
 * strong is for the grand total.
 */
const Sum = ({ name, amount, strong }: { name: string; amount: number; strong?: boolean }) => (
  <div className={strong ? 'flex justify-between text-lg font-bold' : 'flex justify-between'}>
    <dt>{name}</dt>
    <dd>{formatMoney(amount)}</dd>
  </div>
)
