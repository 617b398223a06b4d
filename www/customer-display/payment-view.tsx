import { useTranslation } from 'react-i18next'
import { dateLocale } from '../format/locale'
import { formatMoney } from '../format/money'
import { QrImage } from '../ui/qr-image'
import { BrandMark } from './brand-mark'
import { quantityText, shownName, useShown } from './display-state'

export function PaymentView() {
  const { t } = useTranslation()
  const { total = 0, change_due, qr_data_uri, qr_url, receipt_number } = useShown()
  const hasQr = !!(qr_data_uri || qr_url)
  return (
    <div className="flex min-h-0 flex-1 items-center justify-center gap-12 overflow-hidden p-8 portrait:flex-col-reverse">
      <PaperTicket />
      <div className="flex min-w-0 flex-1 flex-col items-center gap-6 text-center">
        {hasQr ? (
          <span className="rounded-3xl border bg-white p-5 shadow-md">
            {qr_data_uri ? (
              <img src={qr_data_uri} alt="" className="size-75" />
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
  const { cart = [], total = 0, vat_total, amount_given, change_due, receipt_number } = shown
  const now = new Date()
  return (
    <section className="flex max-h-full w-96 shrink-0 -rotate-1 flex-col overflow-hidden rounded-sm bg-white px-7 py-6 font-mono text-sm text-neutral-900 shadow-lg portrait:w-full portrait:max-w-md portrait:shrink">
      <header className="flex flex-col items-center gap-2 border-b border-dashed border-black/40 pb-3 text-center">
        <BrandMark size={36} />
        <b className="text-base uppercase">{shownName(shown)}</b>
        <span className="tabular-nums">
          {now.toLocaleDateString(dateLocale())} ·{' '}
          {now.toLocaleTimeString(dateLocale(), { hour: '2-digit', minute: '2-digit' })}
        </span>
      </header>
      <ul className="min-h-0 flex-1 overflow-hidden py-3">
        {cart.length === 0 && <li className="text-center">{t('customerDisplay.ticket.empty')}</li>}
        {cart.map(({ product_name, qty, unit_price, promo }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name here.
          <li key={at} className="py-0.5">
            <span className="flex gap-2">
              <span className="shrink-0 tabular-nums">{quantityText(qty)}</span>
              <span className="min-w-0 flex-1 truncate uppercase">{product_name}</span>
              <span className="shrink-0 tabular-nums">{formatMoney(qty * unit_price)}</span>
            </span>
            {promo && <span className="block pl-6">↳ {promo}</span>}
          </li>
        ))}
      </ul>
      <dl className="border-t border-dashed border-black/40 pt-3 tabular-nums">
        {vat_total !== undefined && <Sum name={t('common.vat')} amount={vat_total} />}
        <Sum name={t('common.total')} amount={total} strong />
        {(amount_given ?? 0) > 0 && <Sum name={t('customerDisplay.payment.given')} amount={amount_given!} />}
        {(change_due ?? 0) > 0 && <Sum name={t('customerDisplay.payment.change')} amount={change_due!} />}
      </dl>
      <footer className="pt-4 text-center">
        {t('customerDisplay.ticket.thanks')}
        <span
          aria-hidden
          className="mx-auto mt-3 block h-9 w-52 bg-[repeating-linear-gradient(90deg,#000_0_2px,#fff_2px_5px,#000_5px_6px,#fff_6px_9px)]"
        />
        {receipt_number && <span className="mt-1 block">N° {receipt_number}</span>}
      </footer>
    </section>
  )
}

const Sum = ({ name, amount, strong }: { name: string; amount: number; strong?: boolean }) => (
  <div className={strong ? 'flex justify-between text-lg font-bold' : 'flex justify-between'}>
    <dt>{name}</dt>
    <dd>{formatMoney(amount)}</dd>
  </div>
)
