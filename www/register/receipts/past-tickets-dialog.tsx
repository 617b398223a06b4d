/*
 * Lets the cashier search the receipts of a day, open one and act on it. All state sits in one
 * store made per opening of the dialog: the components read from it and call its methods, and
 * `shown` decides between the list and a single ticket. Within a ticket, `fixing` swaps the
 * buttons for the form that corrects the payment. The outcome of an action appears in the footer,
 * whichever view is up.
 */
import { lineGross } from '@zoltpos/pos-core/bill'
import { r2 } from '@zoltpos/pos-core/money'
import { ArrowLeft, Copy, CreditCard, Printer, RotateCcw, Search } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatMoney } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { formatDateTime } from '../../format/time'
import { isTextKey, type Translate } from '../../shell/i18n/translator'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { DateField } from '../../ui/date-field'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Notice, OutcomeLine } from '../../ui/notice'
import { useCartStore } from '../cart/cart'
import { useLineName } from '../cart/line-name'
import type { DialogLife } from '../dialogs/dialogs'
import {
  canFixPayment,
  canReopen,
  createPastTickets,
  type ListedTicket,
  type PastTickets,
  type Ticket,
} from './past-tickets'
import { PaymentFix } from './payment-fix'

/** The receipts of a day: to look at, to print again, or to take up once more. */
export default function PastTicketsDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  // The function form makes the store once per mount; a plain call would make a new one on each
  // render and lose the search. The store keeps the `onClose` of the first render.
  const [store] = useState(() => createPastTickets(onClose))
  const tickets = useStore(store)
  // Searches at once, so the list is filled without a click. `void` keeps the promise from being
  // returned to React, which expects a cleanup function or nothing.
  useEffect(() => void store.getState().search(), [store])
  return (
    <Dialog
      width="lg"
      className="h-[min(52rem,100%)]"
      title={t('pos.special.old_ticket_title')}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={tickets.message && <OutcomeLine outcome={tickets.message} />}
    >
      {tickets.shown ? <OneTicket tickets={tickets} ticket={tickets.shown} /> : <Tickets tickets={tickets} />}
    </Dialog>
  )
}

/**
 * Gives the translation if the key exists, else the plain name, so a medium without a text of its
 * own still shows as something.
 */
const textOr = (t: Translate, key: string, name: string) => (isTextKey(key) ? t(key) : name)

/** As a Z names it. */
const methodText = (t: Translate, { payment_method: method, other_media }: PaidWith) =>
  other_media
    ?.split(',')
    .map((media) => textOr(t, `pos.media.${media}`, media))
    .join(' + ') ?? textOr(t, `pos.method_${method}`, method)

/**
 * `other_media` is a list with commas and goes before `payment_method`. With "a,b" the keys
 * `pos.media.a` and `pos.media.b` are looked up and joined by " + "; without either text the
 * result is "a + b". When it is null, the method alone is named by `pos.method_…`.
 */
type PaidWith = Pick<ListedTicket, 'payment_method' | 'other_media'>

/**
 * Has a text for the kinds of deduction a ticket can carry. Their amounts are printed behind a
 * fixed minus sign, so they are expected as positive numbers.
 */
const DEDUCTIONS = {
  discount: 'pos.discount',
  promo: 'pos.promo_applied',
  prepaid: 'pos.prepaid_applied',
  paid: 'pos.split_already_paid',
} as const

/**
 * Gives back the empty name itself when there is no table; both callers filter such values out
 * before they join the details.
 */
const tableText = (t: Translate, { table_name: name }: Pick<ListedTicket, 'table_name'>) =>
  name && t('pos.table_name', { name })

/**
 * Receipt 12 of 2030 reads "#12/2030", and just "#12" when it has no year.
 */
const numberOf = ({ receipt_number, receipt_year }: Pick<ListedTicket, 'receipt_number' | 'receipt_year'>) =>
  `#${receipt_number}${receipt_year ? `/${receipt_year}` : ''}`

/**
 * The search form, the day's reports and the receipts found, in that order. The section of reports
 * is left out when there are none. The text for an empty list waits until the store is no longer
 * busy, or it would flash up during each search.
 */
function Tickets({ tickets }: { tickets: PastTickets }) {
  const { t } = useTranslation()
  const { day, today, number, list, reports, busy } = tickets
  return (
    <>
      <form
        className="flex flex-wrap items-end gap-3"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew. Going
          // through submit also lets Enter in a field start the search.
          event.preventDefault()
          void tickets.search()
        }}
      >
        <Field label={t('pos.special.ticket_date_label')} className="min-w-44 flex-1">
          {(control) => (
            <DateField
              {...control}
              value={day}
              max={today}
              required
              onChange={({ target }) => tickets.chooseDay(target.value)}
            />
          )}
        </Field>
        <Field label={t('pos.special.ticket_num_label')} className="min-w-32 flex-1">
          {(control) => (
            <TextField
              {...control}
              inputMode="numeric"
              placeholder="#"
              value={number}
              onChange={({ target }) => tickets.typeNumber(target.value)}
            />
          )}
        </Field>
        <Button type="submit" className="h-11" disabled={busy}>
          <Search className="size-5" />
          {t('common.search')}
        </Button>
      </form>
      {reports.length > 0 && (
        <section aria-label={t('pos.special.reports_title')} className="mt-4">
          <h3 className="text-sm font-medium text-muted-foreground">{t('pos.special.reports_title')}</h3>
          <ul className="divide-y divide-border">
            {reports.map(({ id, time, report_no }) => (
              <li key={id}>
                <ListRow
                  disabled={busy}
                  onClick={() => void tickets.printReport(id)}
                  title={
                    report_no === null
                      ? t('pos.special.report_own')
                      : t('pos.special.report_signed', { n: report_no })
                  }
                  detail={time}
                  trailing={
                    <span className="flex items-center gap-2 text-sm font-medium">
                      <Printer className="size-5" />
                      {t('common.print')}
                    </span>
                  }
                />
              </li>
            ))}
          </ul>
        </section>
      )}
      {list.length === 0 && !busy && (
        <p className="py-12 text-center text-muted-foreground">{t('pos.special.old_ticket_none')}</p>
      )}
      <ul className="mt-4 divide-y divide-border">
        {list.map((ticket) => (
          <li key={ticket.id}>
            <TicketRow ticket={ticket} disabled={busy} onClick={() => void tickets.open(ticket.id)} />
          </li>
        ))}
      </ul>
    </>
  )
}

/**
 * All but `ticket` is handed to the ListRow unchanged, so a name added here reaches it too.
 */
interface TicketRowProps {
  ticket: ListedTicket
  disabled: boolean
  onClick: () => void
}

function TicketRow({ ticket, ...button }: TicketRowProps) {
  const { t } = useTranslation()
  // A ticket without a table leaves an empty entry, which the filter below removes so that no
  // separator is left hanging.
  const details = [
    formatDateTime(ticket.created_at),
    methodText(t, ticket),
    t('pos.special.old_ticket_lines', { count: ticket.item_count }),
    tableText(t, ticket),
  ]
  // A void ticket shows only the badge for that, even if it is a refund as well; its total stays
  // readable but is struck through. `training` goes through Boolean because React would print a
  // bare 0 standing before `&&`. The badge for money owed back is independent of the others and
  // can stand beside them.
  return (
    <ListRow
      {...button}
      title={numberOf(ticket)}
      detail={details.filter(Boolean).join(' · ')}
      trailing={
        <>
          {Boolean(ticket.training) && (
            <Badge variant="warning">{t('pos.special.old_ticket_training')}</Badge>
          )}
          {ticket.owed_back > 0 && (
            <Badge variant="destructive">
              {t('pos.special.old_ticket_owed_back', { amount: formatMoney(ticket.owed_back) })}
            </Badge>
          )}
          {ticket.voided ? (
            <Badge variant="destructive">{t('pos.special.old_ticket_voided')}</Badge>
          ) : (
            ticket.refund_of && <Badge variant="warning">{t('pos.special.old_ticket_refund')}</Badge>
          )}
          <span
            className={mergeClassNames(
              'min-w-20 text-right font-semibold tabular-nums',
              ticket.voided && 'text-muted-foreground line-through',
            )}
          >
            {formatMoney(ticket.total)}
          </span>
        </>
      }
    />
  )
}

/**
 * One receipt with its lines, its deductions and what can be done with it. While the payment is
 * being fixed, the form takes the place of the buttons and warnings, so the ticket can't be
 * reopened or copied halfway through. Line amounts are rounded one by one for display, whereas the
 * total in the header is the receipt's own and isn't added up here.
 */
function OneTicket({ tickets, ticket }: { tickets: PastTickets; ticket: Ticket }) {
  const { t } = useTranslation()
  const lineName = useLineName()
  // `receipts_on_order` above 1 brings a warning, because reopening takes back the order and with
  // it all its receipts, not just the one on screen.
  const { receipt, items, deductions, payments, receipts_on_order } = ticket
  // Selects a boolean, so the view is drawn again when the cart turns empty or filled and not on
  // each change in it. Loading into a cart with articles is refused by `loadOldTicket` too; here
  // it disables the buttons and shows the reason.
  const cartBusy = useCartStore((cart) => cart.items.length > 0)
  return (
    <div className="flex flex-col gap-4">
      <Button variant="ghost" className="-ml-3 self-start" onClick={tickets.back}>
        <ArrowLeft className="size-5" />
        {t('pos.special.old_ticket_back')}
      </Button>
      <header>
        <p className="flex items-baseline justify-between gap-4 text-2xl font-semibold tabular-nums">
          <span>{numberOf(receipt)}</span>
          <span>{formatMoney(receipt.total)}</span>
        </p>
        <p className="text-sm text-muted-foreground">
          {[formatDateTime(receipt.created_at), methodText(t, receipt), tableText(t, receipt)]
            .filter(Boolean)
            .join(' · ')}
        </p>
        {Boolean(receipt.training) && (
          <p className="font-semibold text-warning-ink">{t('pos.special.old_ticket_training')}</p>
        )}
        {Boolean(receipt.voided) && (
          <p className="font-semibold text-destructive-ink">{t('pos.special.old_ticket_voided')}</p>
        )}
      </header>
      {receipt.owed_back > 0 && (
        <Notice tone="warning">
          {t('pos.special.old_ticket_paid_twice', {
            amount: formatMoney(receipt.owed_back),
            button: t('pos.refund.label'),
          })}
        </Notice>
      )}
      <ul className="divide-y divide-border border-y text-sm">
        {items.map((line) => (
          <li key={line.id} className="flex gap-3 py-2">
            <span className="min-w-8 shrink-0 font-semibold tabular-nums">{quantityText(line.qty)}×</span>
            <span className="min-w-0 flex-1 break-words">
              {lineName(line)}
              {line.notes && <span className="block text-muted-foreground">{line.notes}</span>}
            </span>
            <span className="tabular-nums">{formatMoney(r2(lineGross(line)))}</span>
          </li>
        ))}
        {deductions.map(({ kind, amount }) => (
          <li key={kind} className="flex justify-between gap-3 py-2 text-success-ink">
            {t(DEDUCTIONS[kind])}
            <span className="tabular-nums">−{formatMoney(amount)}</span>
          </li>
        ))}
      </ul>
      {tickets.fixing ? (
        <PaymentFix
          receiptId={receipt.id}
          total={receipt.total}
          paid={payments}
          onCancel={() => tickets.fix(false)}
          onDone={() => void tickets.fixed()}
        />
      ) : (
        <>
          {receipts_on_order > 1 && (
            <Notice tone="warning">
              {t('pos.special.old_ticket_multi_warning', { n: receipts_on_order })}
            </Notice>
          )}
          {cartBusy && <Notice tone="info">{t('pos.special.old_ticket_cart_busy')}</Notice>}
          <Actions tickets={tickets} ticket={ticket} cartBusy={cartBusy} />
          <p className="text-sm text-muted-foreground">{t('pos.special.old_ticket_hint')}</p>
        </>
      )}
    </div>
  )
}

/**
 * Printing again needs only an idle store. Reopening and copying also need an empty cart, since
 * both put an order into the register, and reopening must be allowed for this ticket. A reopening
 * that isn't allowed stays visible but disabled, whereas the payment button is missing altogether
 * when `canFixPayment` says no.
 */
function Actions({ tickets, ticket, cartBusy }: { tickets: PastTickets; ticket: Ticket; cartBusy: boolean }) {
  const { t } = useTranslation()
  const { busy } = tickets
  // Lets long translations wrap to several lines within the fixed height.
  const button = 'h-14 justify-start whitespace-normal text-left leading-tight'
  return (
    <div className="grid gap-2 sm:grid-cols-2">
      <Button variant="outline" className={button} disabled={busy} onClick={() => void tickets.reprint()}>
        <Printer className="size-5" />
        {t('pos.special.old_ticket_reprint')}
      </Button>
      <Button
        variant="outline"
        className={button}
        disabled={busy || cartBusy || !canReopen(ticket)}
        onClick={() => void tickets.load('reopen')}
      >
        <RotateCcw className="size-5" />
        {t('pos.special.old_ticket_reopen')}
      </Button>
      <Button
        variant="outline"
        className={button}
        disabled={busy || cartBusy}
        onClick={() => void tickets.load('duplicate')}
      >
        <Copy className="size-5" />
        {t('pos.special.old_ticket_duplicate')}
      </Button>
      {canFixPayment(ticket) && (
        <Button variant="outline" className={button} disabled={busy} onClick={() => tickets.fix(true)}>
          <CreditCard className="size-5" />
          {t('pos.special.payment_fix_btn')}
        </Button>
      )}
    </div>
  )
}
