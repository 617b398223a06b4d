/*
 * Shows the finished sale and lets the cashier choose between QR code, paper, both or email. The
 * work sits in one small store made by createReceiptActions: the dialog and its panels Paper, Code
 * and Email draw that store's state and call its functions. The store is made on mount and opened
 * in an effect; choosing a view decides which panels stand below the buttons. The last button asks
 * the store to finish, and only if it agrees is the receipt left.
 */
import { CircleCheck, Copy, Mail, Printer, QrCode, Send } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatMoney } from '../../format/money'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { Spinner } from '../../ui/spinner'
import { leaveReceipt } from '../leaving'
import { type PaidReceipt, usePosField, usePosScreenStore } from '../screen'
import type { DialogLife } from './dialogs'
import { PrivacyNotice } from './privacy-notice'
import { createReceiptActions, type ReceiptActions, type ReceiptView } from './receipt-actions'

/**
 * DialogLife brings an onClose, but the component doesn't take it and passes none on to Dialog.
 */
interface ReceiptActionsDialogProps extends DialogLife {
  receipt: PaidReceipt
}

/**
 * The buttons in the order they are drawn, one for each column of the grid. The key names the
 * translation; the view goes to the store and decides the panels, where "both" draws Paper above
 * Code.
 */
const VIEWS: {
  view: ReceiptView
  key: 'pay_qr' | 'pay_paper' | 'pay_both' | 'pay_email'
  icon: ReactNode
}[] = [
  { view: 'qr', key: 'pay_qr', icon: <QrCode /> },
  { view: 'paper', key: 'pay_paper', icon: <Printer /> },
  {
    view: 'both',
    key: 'pay_both',
    icon: (
      <span className="flex gap-1">
        <QrCode />
        <Printer />
      </span>
    ),
  },
  { view: 'email', key: 'pay_email', icon: <Mail /> },
]

/** After a sale: how the customer gets the receipt. Only "Done" ends it. */
export default function ReceiptActionsDialog({ receipt }: ReceiptActionsDialogProps) {
  const { t } = useTranslation()
  // Read live, unlike the customer below: the notice about courtesy receipts appears only for a
  // cash sale with rtPrinted set while this is off.
  const [courtesyOn] = usePosField('courtesyOn')
  // The initializer runs once per mount, so renders share one store and its progress isn't lost.
  // It also ties the store to the first receipt id: another receipt needs a new mount, such as
  // through a key.
  const [store] = useState(() => {
    // Read once without subscribing. A later change to the order's customer doesn't reach this
    // store.
    const { customer } = usePosScreenStore.getState().orderMeta
    // Passes the code on to the screen store, so that it can be shown outside this dialog as well.
    const onQr = (qr: string, url: string) => usePosScreenStore.setState({ cdQr: { qr, url } })
    return createReceiptActions({ id: receipt.id, customer, onQr })
  })
  // Subscribes to the whole store, so each change of its state redraws the dialog and passes the
  // new values to the panels.
  const actions = useStore(store)
  // Whatever open returns becomes the effect's cleanup, so it has to be nothing or a function that
  // undoes the opening.
  useEffect(() => store.getState().open(), [store])
  const { view } = actions
  // In the last button finish is called first, and a false result keeps the dialog open, because
  // leaveReceipt is then skipped. Change is drawn only above 0, so an exact payment shows no empty
  // banner.
  return (
    <Dialog
      width="md"
      // "Done" stays where it is, whatever opens above it.
      className="mb-[max(0px,calc(50dvh-24rem))] self-end"
      icon={<CircleCheck className="size-8 shrink-0 text-success-ink" />}
      title={
        <span className="flex items-baseline justify-between gap-4">
          <span>
            {t('pos.payment_completed')}
            <span className="block text-sm font-normal text-muted-foreground">
              {t('pos.receipt_number', { n: receipt.receiptNumber })}
            </span>
          </span>
          <span className="text-2xl font-bold tabular-nums">{formatMoney(receipt.total)}</span>
        </span>
      }
      footer={
        <div className="text-center">
          <Button
            size="lg"
            variant="success"
            className="h-16 w-full text-xl font-semibold"
            onClick={() => actions.finish() && leaveReceipt()}
          >
            {t('pos.receipt_finish_new_sale')}
          </Button>
          <p className="mt-2 text-xs text-muted-foreground">{t('pos.receipt_history_hint')}</p>
        </div>
      }
    >
      {receipt.change > 0 && (
        <p className="mb-4 flex items-center justify-between gap-4 rounded-xl bg-success-soft px-5 py-3 text-success-ink">
          <span className="text-lg font-medium">{t('pos.change')}</span>
          <span className="text-6xl leading-none font-bold tracking-tight tabular-nums">
            {formatMoney(receipt.change)}
          </span>
        </p>
      )}
      {receipt.cash && receipt.rtPrinted && !courtesyOn && (
        <p className="mb-4 rounded-lg bg-warning-soft px-4 py-3 text-sm text-warning-ink">
          {t('pos.receipt.courtesy_off_notice')}
        </p>
      )}
      <p className="mb-2 font-medium">{t('pos.receipt.how_question')}</p>
      <div className="grid grid-cols-4 gap-2">
        {VIEWS.map((one) => (
          <button
            key={one.view}
            type="button"
            aria-pressed={one.view === view}
            onClick={() => actions.choose(one.view)}
            className={mergeClassNames(
              'flex min-h-20 flex-col items-center justify-center gap-2 rounded-xl border-2 px-1 text-center text-sm leading-tight font-medium',
              one.view === view
                ? 'border-primary bg-primary-soft text-primary-ink'
                : 'border-input hover:bg-accent',
            )}
          >
            {one.icon}
            {t(`${one.key}`)}
          </button>
        ))}
      </div>
      {view && (
        <div className="mt-4 flex flex-col gap-4">
          {(view === 'paper' || view === 'both') && <Paper {...actions} />}
          {(view === 'qr' || view === 'both') && <Code {...actions} />}
          {view === 'email' && <Email {...actions} />}
        </div>
      )}
    </Dialog>
  )
}

/**
 * Draws the state of the print job. The store's fields arrive as props, so a job goes on and keeps
 * its state when another view hides this panel.
 */
function Paper({ printing, printed, unconfirmed, printFault, print }: ReceiptActions) {
  const { t } = useTranslation()
  // A job that went out without confirmation is only called sent; "printed" is said only when
  // unconfirmed isn't set.
  const done = unconfirmed ? 'pos.special.receipt_sent_printer' : 'pos.print.printed'
  // The order matters: a running job hides an older fault, and a fault outranks an earlier
  // success. With printed and printFault both set, the text tells of the fault while the button
  // still offers a reprint.
  const state = printing
    ? t('pos.print.printing')
    : printFault
      ? t('pos.print.failed', { err: printFault })
      : t(printed ? done : 'pos.print.ready')
  // The button is gone while a job runs, so a second tap can't start another copy.
  return (
    <div className="flex min-h-14 items-center gap-3 rounded-xl bg-muted px-4 py-2">
      {printing && <Spinner className="size-5" />}
      <p
        role="status"
        className={mergeClassNames(
          'min-w-0 flex-1 text-sm font-medium',
          printFault && 'text-destructive-ink',
        )}
      >
        {state}
      </p>
      {!printing && (
        <Button variant="outline" onClick={() => void print()}>
          {t(printed ? 'pos.print.reprint' : 'pos.print.retry')}
        </Button>
      )}
    </div>
  )
}

/**
 * Shows the code and the address behind it. A link that isn't from the cloud is usable at once;
 * the note that the upload is still going stands beside it only below three tries, so at 2 it
 * shows and at 3 it is gone.
 */
function Code({ link, linkLoading, linkTries }: ReceiptActions) {
  const { t } = useTranslation()
  // A link wins over the loading state, so a code that is already there stays visible while
  // another is fetched. Without one, both buttons are disabled. The clipboard is optional because
  // browsers leave it out of pages that aren't in a secure context.
  return (
    <div className="flex items-center gap-5 rounded-xl bg-muted p-4 max-sm:flex-col">
      <div className="flex size-44 shrink-0 items-center justify-center rounded-lg bg-white text-center text-sm text-black">
        {link ? <img src={link.qr} alt={t('pos.qr_receipt_alt')} className="size-full" /> : null}
        {!link && (linkLoading ? <Spinner className="size-9" /> : t('doc.qr_unavailable'))}
      </div>
      <div className="flex min-w-0 flex-1 flex-col gap-2 text-sm">
        {linkLoading && (
          <p role="status" className="text-muted-foreground">
            {t('pos.receipt.qr_preparing')} {t('pos.qr_generating')}
          </p>
        )}
        {link && (
          <>
            <p className="text-muted-foreground">
              {t(link.source === 'cloud' ? 'pos.receipt_cloud_label' : 'pos.receipt_lan_label')}
              {link.source !== 'cloud' && linkTries < 3 && ` ${t('pos.receipt_cloud_uploading')}`}
            </p>
            <p data-selectable className="break-all text-xs">
              {link.url}
            </p>
          </>
        )}
        <Button variant="outline" disabled={!link} onClick={() => window.open(link?.url, '_blank')}>
          {t('pos.receipt_open_print')}
        </Button>
        <Button
          variant="outline"
          disabled={!link}
          onClick={() => void navigator.clipboard?.writeText(link?.url ?? '')}
        >
          <Copy className="size-4" />
          {t('pos.receipt_copy_link')}
        </Button>
      </div>
    </div>
  )
}

/**
 * The address is kept in the store, not in the form, so hiding this panel doesn't by itself lose
 * what was typed.
 */
function Email({ email, typeEmail, send, sending, message }: ReceiptActions) {
  const { t } = useTranslation()
  // While sending, the submit button is disabled, which also stops Enter in the field from sending
  // a second time. An error gets the role of an alert, so that screen readers announce it at once;
  // a success waits its turn.
  return (
    <form
      className="flex flex-col gap-3"
      // The browser would say in its own words, and language, that an address is wrong.
      noValidate
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and reload the page, with the
        // register's state in it.
        event.preventDefault()
        // Takes no address: the store already has it from typeEmail.
        void send()
      }}
    >
      <div className="flex gap-2">
        <TextField
          type="email"
          aria-label={t('pay_email')}
          placeholder={t('pos.email_ph')}
          value={email}
          onChange={({ target }) => typeEmail(target.value)}
        />
        <Button
          type="submit"
          className="min-h-touch px-5"
          aria-label={t('pos.email.send')}
          title={t('pos.email.send')}
          disabled={sending}
        >
          {sending ? <Spinner className="size-5" /> : <Send className="size-5" />}
        </Button>
      </div>
      {message && (
        <p
          role={message.kind === 'err' ? 'alert' : 'status'}
          className={mergeClassNames(
            'text-sm font-medium',
            message.kind === 'err' ? 'text-destructive-ink' : 'text-success-ink',
          )}
        >
          {message.text}
        </p>
      )}
      <p className="text-sm text-muted-foreground">{t('pos.email.hint')}</p>
      <PrivacyNotice purpose="email" />
    </form>
  )
}
