/*
 * Finds a receipt by its number, lets the cashier pick how much of each line comes back, and
 * issues the refund. One store made by createRefund() holds everything; the parts below receive
 * its state and change it through its own methods. The lines and the confirm button appear once a
 * sale is found, and the paper reference appears while need is set. When the refund is issued the
 * store hands over a text, which is announced as the dialog closes.
 */
import { Search } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatMoney } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { Notice } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { Spinner } from '../../ui/spinner'
import { useLineName } from '../cart/line-name'
import type { DialogLife } from '../dialogs/dialogs'
import { PickQuantity } from '../dialogs/pick-quantity'
import { usePosField } from '../screen'
import { useRegisterNow } from '../special/now'
import { tellOutcome } from '../special/outcome'
import { createRefund, isMoney, isPriced, leftOf, type Refund } from './refund'

/** Money back for a purchase, all of it or some. */
export default function RefundDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  // The initializer function runs once for a mounted dialog. A store created on every render would
  // forget the receipt and the lines picked so far.
  const [store] = useState(() =>
    createRefund((text) => {
      tellOutcome({ ok: true, text })
      onClose()
    }),
  )
  const refund = useStore(store)
  const { sale, total, computing, submitting, error, need } = refund
  // The confirm button stays disabled until isPriced() accepts the state, and again while the
  // refund is being submitted, so a second tap does not issue it twice. While an amount is being
  // computed the button says so and leaves out the sum, because the total of the previous choice
  // may no longer hold.
  return (
    <Dialog
      width="lg"
      title={t('pos.refund.label')}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        sale && (
          <Button
            size="lg"
            className="h-14 text-lg"
            disabled={submitting || !isPriced(refund)}
            onClick={() => void refund.issue()}
          >
            {submitting && <Spinner className="size-5" />}
            {computing ? t('pos.refund.computing') : t('pos.refund.confirm')}
            {!computing && total !== null && total > 0 && ` — ${formatMoney(total)}`}
          </Button>
        )
      }
    >
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form and load the page anew, losing the
          // store. Being a form, it also searches on Enter.
          event.preventDefault()
          void refund.find()
        }}
      >
        <TextField
          autoFocus
          inputMode="numeric"
          data-vk-sign="/"
          className="h-12"
          aria-label={t('pos.refund.number_ph')}
          placeholder={t('pos.refund.number_ph')}
          value={refund.number}
          onChange={({ target }) => refund.write({ number: target.value })}
        />
        <Button type="submit" size="lg" variant={sale ? 'secondary' : 'default'}>
          <Search className="size-5" />
          {t('common.search')}
        </Button>
      </form>
      {!sale && (
        <p className="mt-2 text-sm text-muted-foreground">
          {t('pos.receipt_of_year', { year: new Date().getFullYear() - 1 })}
        </p>
      )}
      {error && (
        <Notice tone="error" className="mt-3">
          {error}
        </Notice>
      )}
      {need && <PaperReference refund={refund} />}
      {sale && <SoldLines refund={refund} sale={sale} />}
    </Dialog>
  )
}

/** The fiscal printer finds the sale by what stands on the customer's paper. */
function PaperReference({ refund }: { refund: Refund }) {
  const { t } = useTranslation()
  const { need, rtZ, rtDoc, write } = refund
  // Strips everything but digits and keeps the result as text, so the leading zeros of "0012" stay
  // visible while typing. Only the fields that need asks for are drawn.
  const digits = (text: string) => text.replace(/\D/g, '')
  return (
    <section className="mt-4 rounded-xl border p-4">
      <h3 className="font-semibold">{t('pos.refund.rt_ref_title')}</h3>
      <p className="mt-1 text-sm text-muted-foreground">{t('pos.refund.rt_ref_hint')}</p>
      <div className="mt-3 grid grid-cols-2 gap-3">
        {need?.z && (
          <Field label={t('pos.refund.rt_z')}>
            {(control) => (
              <TextField
                {...control}
                inputMode="numeric"
                placeholder="0012"
                value={rtZ}
                onChange={({ target }) => write({ rtZ: digits(target.value) })}
              />
            )}
          </Field>
        )}
        {need?.doc && (
          <Field label={t('pos.refund.rt_doc')}>
            {(control) => (
              <TextField
                {...control}
                inputMode="numeric"
                placeholder="0034"
                value={rtDoc}
                onChange={({ target }) => write({ rtDoc: digits(target.value) })}
              />
            )}
          </Field>
        )}
      </div>
    </section>
  )
}

/**
 * The sale comes as a prop of its own because Refund['sale'] may be null; the caller has checked
 * it, and here it needs no further test.
 */
function SoldLines({ refund, sale }: { refund: Refund; sale: NonNullable<Refund['sale']> }) {
  const { t } = useTranslation()
  const lineName = useLineName()
  // Either of these two switches being on hides the fiscal note at the bottom.
  const { fdmOn } = useRegisterNow()
  const [rtOn] = usePosField('rtOn')
  // The total is what the receipt charged and is not reduced by earlier refunds: a receipt of 37
  // with 17 given back shows 37, followed by 17 as already refunded.
  const { receipt_number, receipt_year, total, refunded_total } = sale.receipt
  // A line nobody has touched has no entry in chosen and counts as 0. Cash or card can be picked
  // while no total is known or when at least one of the ways is money; if all of it goes back by
  // other ways, the choice would change nothing and disappears.
  return (
    <>
      <p className="mt-4 text-lg font-semibold tabular-nums">
        #{receipt_number}/{receipt_year} · {sale.till && `${sale.till} · `}
        {formatMoney(total)}
        {refunded_total > 0 && (
          <span className="font-normal text-muted-foreground">
            {' '}
            · {t('pos.refund.already', { amount: formatMoney(refunded_total) })}
          </span>
        )}
      </p>
      <ul className="mt-2 divide-y divide-border border-y">
        {sale.items.map((line) => (
          <PickQuantity
            key={line.id}
            name={lineName(line)}
            detail={`×${quantityText(line.qty)}`}
            value={refund.chosen[line.id] ?? 0}
            left={leftOf(sale, line)}
            disabled={refund.submitting}
            onChange={(qty) => refund.take(line.id, qty)}
          />
        ))}
      </ul>
      <Ways refund={refund} />
      <div className="mt-4 grid gap-3 sm:grid-cols-2">
        {(refund.total === null || refund.ways.some(isMoney)) && (
          <Segmented
            label={t('pos.payment')}
            value={refund.method}
            options={[
              { value: 'cash', label: t('pos.method_cash') },
              { value: 'card', label: t('pos.method_card') },
            ]}
            onChange={(method) => refund.write({ method })}
          />
        )}
        <TextField
          aria-label={t('pos.refund.reason_ph')}
          placeholder={t('pos.refund.reason_ph')}
          value={refund.reason}
          onChange={({ target }) => refund.write({ reason: target.value })}
        />
      </div>
      {/* Whoever refunds once more on a device that has signed already pays twice. */}
      {!fdmOn && !rtOn && <p className="mt-3 text-xs text-muted-foreground">{t('pos.refund.fiscal_note')}</p>}
    </>
  )
}

/** Whoever hands out money must know how much of it is for the customer's voucher instead. */
function Ways({ refund: { ways, points, method } }: { refund: Refund }) {
  const { t } = useTranslation()
  // With money alone and no points, the sum on the confirm button says enough. every() is true for
  // an empty list, so nothing is shown before the first amount is known either.
  if (!points && ways.every(isMoney)) return null
  // The key joins medium and label, since two ways can share a medium and differ only in label. A
  // money way is named after the method chosen now, not after the medium of the sale: what was
  // paid by card reads as cash once cash is selected.
  return (
    <dl className="mt-4 rounded-xl bg-muted px-4 py-3">
      {ways.map((way) => (
        <div key={`${way.media} ${way.label}`} className="flex justify-between gap-4 py-1">
          <dt className="min-w-0 break-words">
            {isMoney(way) ? t(`pos.method_${method}`) : way.label || t(`pos.media.${way.media}`)}
          </dt>
          <dd className="font-semibold tabular-nums">{formatMoney(way.amount)}</dd>
        </div>
      ))}
      {points > 0 && (
        <div className="flex justify-between gap-4 py-1">
          <dt>{t('pos.loyalty_points_label')}</dt>
          <dd className="font-semibold tabular-nums">{points}</dd>
        </div>
      )}
    </dl>
  )
}
