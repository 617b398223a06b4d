/*
 * Shows the lines of the open order, what came off, what is paid and what is left, beside a QR
 * code that leads to the pre-bill as a PDF. The sums are worked out on each render from the cart,
 * the bill and the screen store, so they follow changes while the dialog is open. The link takes a
 * separate path: a hook asks for it by order id and shares it through the screen store's cdQr
 * until the dialog goes.
 */
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { linesLeft } from '@zoltpos/pos-core/bill-split'
import { r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import { vatWithin } from '@zoltpos/pos-core/vat'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { type Answer, api } from '../../shell/api'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Spinner } from '../../ui/spinner'
import { useBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { lineName } from '../cart/line-name'
import { rowId } from '../cart/stored-line'
import { usePosField, usePosScreenStore } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

/**
 * The VAT in owed counts only while its left equals what is due now. With 30 printed and 30 still
 * due it is used as given; once 10 more is paid, 20 no longer matches and the VAT is worked out
 * from the remaining lines.
 */
interface PrecontoDialogProps extends DialogLife {
  /**
   * Used only to ask for the link; the lines and the table's name come from the cart store.
   */
  orderId: string
  /** As the bill was printed. */
  owed?: { left: number; vat: number }
}

/** What the table owes, perhaps after others have paid; the guests can take it along on their phone. */
export default function PrecontoDialog({ orderId, owed, onClose }: PrecontoDialogProps) {
  const { t } = useTranslation()
  const { items, tableName } = useCartStore()
  // What is due here already takes the prepaid lines into account, so they mustn't be subtracted
  // from it again.
  const { bill, dueAfterPrepaid: left, costOf } = useBill()
  const [{ settled, notes }] = usePosField('orderMeta')
  const [guest] = usePosField('guestName')
  const [waiting] = usePosField('prepaidLines')
  const { link, loading } = usePrecontoLink(orderId)
  // Prepaid lines are held apart from the bill's own payments, and the guests should see both as
  // paid: 20 on the bill and 10 waiting show as 30.
  const paid = r2(bill.paid + sumPayments(waiting))
  // Copies under the id that rowId gives, for matching against what is settled; the cart's own
  // lines keep theirs. The list below passes the same rowId to underTheirDish.
  const stored = items.map((line) => ({ ...line, id: rowId(line) }))
  // Only the main process knows the rates of a menu's dishes.
  const vat = owed?.left === left ? owed.vat : vatWithin(linesLeft(stored, settled, left), left)
  // The lines stand at their full price, so this is all that came off.
  const discount = r2(items.reduce((sum, line) => sum + costOf(line).gross, 0) - bill.total)
  // Lines of 12 and 8 with a bill total of 18 give a row of −2. Without a discount this is false,
  // and React draws nothing.
  const reduction = discount > 0 && <Sum name={t('pos.discount')} amount={`−${formatMoney(discount)}`} />
  // Subtotal and VAT split what is left, not the full total: with a total of 50, 20 paid and 2.73
  // VAT in the remaining 30, the rows read 50, −20, 27.27, 2.73 and 30. With nothing paid, the
  // first two are left out and the last one is labelled as the total.
  return (
    <Dialog
      width="lg"
      title={<DialogTitle kicker={t('doc.preconto_sub')} title={t('doc.preconto_title')} />}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={onClose}>
            {t('common.close')}
          </Button>
          <Button size="lg" disabled={!link} onClick={() => window.open(link?.url, '_blank')}>
            {t('doc.open_pdf')}
          </Button>
        </>
      }
    >
      <div className="flex gap-6 max-md:flex-col">
        <div className="min-w-0 flex-1">
          {tableName && <p className="pb-2 font-medium">{t('pos.table_name', { name: tableName })}</p>}
          <ul className="divide-y divide-border border-y text-sm">
            {underTheirDish(items, rowId).map((line) => (
              <li key={line.id} className="flex gap-2 py-2">
                <span className="min-w-8 shrink-0 font-semibold tabular-nums">{quantityText(line.qty)}×</span>
                <span className="min-w-0 flex-1 break-words">{lineName(line)}</span>
                <span className="tabular-nums">{formatMoney(costOf(line).gross)}</span>
              </li>
            ))}
          </ul>
          <dl className="mt-3 flex flex-col gap-1 text-sm tabular-nums [&>div]:flex [&>div]:justify-between">
            {reduction}
            {paid > 0 && (
              <>
                <Sum name={t('common.total')} amount={formatMoney(bill.total)} />
                <Sum name={t('pos.split_already_paid')} amount={`−${formatMoney(paid)}`} />
              </>
            )}
            <Sum name={t('common.subtotal')} amount={formatMoney(r2(left - vat))} />
            <Sum name={t('common.vat')} amount={formatMoney(vat)} />
            <div className="items-baseline pt-1 text-base font-semibold">
              <dt>{t(paid > 0 ? 'pos.split_left_to_pay' : 'common.total')}</dt>
              <dd className="text-3xl font-bold">{formatMoney(left)}</dd>
            </div>
            {bill.owed > 0 && <Sum name={t('pos.change')} amount={formatMoney(bill.owed)} />}
          </dl>
          {/* A delivery's note is the name of its customer. */}
          {notes.trim() && notes !== guest && (
            <p className="mt-3 whitespace-pre-line break-words font-medium">{notes.trim()}</p>
          )}
        </div>
        <div className="flex w-60 shrink-0 flex-col items-center gap-2 text-center text-sm max-md:w-full">
          <div className="flex size-52 items-center justify-center rounded-lg border bg-white p-1 text-black">
            {link && <img src={link.qr} alt={t('pos.qr_preconto_alt')} className="size-full" />}
            {!link && (loading ? <Spinner className="size-9" /> : t('doc.qr_unavailable'))}
          </div>
          {loading && <p className="text-muted-foreground">{t('pos.qr_generating')}</p>}
          {link && (
            <>
              <p className="font-medium">{t('doc.scan_qr')}</p>
              <p data-selectable className="max-w-full break-all text-xs text-muted-foreground">
                {link.url}
              </p>
            </>
          )}
          <p className="mt-2 text-xs font-medium text-warning-ink">{t('doc.preconto_warning')}</p>
        </div>
      </div>
    </Dialog>
  )
}

/**
 * The div has to be a direct child of the dl, whose classes lay out its child divs as rows.
 */
const Sum = ({ name, amount }: { name: string; amount: string }) => (
  <div>
    <dt className="text-muted-foreground">{name}</dt>
    <dd>{amount}</dd>
  </div>
)

/**
 * Fetches the link when the dialog opens and whenever the order id changes. A failure is only
 * logged: link stays null and loading ends, so the dialog shows that the code is unavailable,
 * while the sums remain readable.
 */
function usePrecontoLink(orderId: string) {
  const [link, setLink] = useState<Answer<'pdf:preconto'> | null>(null)
  // Starts as true, so the first render, before the effect has run, shows the spinner and not the
  // text for a missing code.
  const [loading, setLoading] = useState(true)
  useEffect(() => {
    // Belongs to one run of the effect. It marks an answer that arrives after the dialog has
    // closed, or after another order has taken its place.
    let gone = false
    api
      .getPrecontoPdf(orderId)
      .then((found) => {
        // Without this check a late answer would put its code back into cdQr after the cleanup had
        // cleared it.
        if (gone) return
        setLink(found)
        usePosScreenStore.setState({ cdQr: found })
      })
      .catch((error) => console.error('[pos] pre-bill:', error))
      .finally(() => {
        if (!gone) setLoading(false)
      })
    // Runs on unmount and before a request for another order, so the shared code doesn't outlive
    // the pre-bill it belongs to.
    return () => {
      gone = true
      usePosScreenStore.setState({ cdQr: null })
    }
  }, [orderId])
  return { link, loading }
}
