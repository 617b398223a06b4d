/*
 * Shows what the cash drawer should hold and records money put in or taken out by hand. The
 * summary comes ready from the api: it is read when the dialog mounts and again after an attempt
 * to add that got past the amount checks, so no sum is worked out here. An attempt passes the
 * amount checks, then the supervisor, then the api, and its answer is looked at for a fiscal error
 * before anything else. Two small components draw the expected amount and the movements from that
 * one summary.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { currencySymbol, formatMoney, typedMoney } from '../../format/money'
import { formatTime } from '../../format/time'
import { type Answer, api } from '../../shell/api'
import { uiAlert, uiError } from '../../state/dialogs'
import { reportFiscalError } from '../../state/fiscal-texts'
import { requireSupervisor } from '../../state/supervisor'
import { Badge } from '../../ui/badge'
import { BigAmount } from '../../ui/big-amount'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { Segmented } from '../../ui/segmented'
import type { DialogLife } from '../dialogs/dialogs'
import { staff } from '../sale'

type Summary = Answer<'db:cash:summary'>

/**
 * Each value is sent as it stands to the api and is also the end of a text key, such as
 * pos.cash.opening, so a new one needs its text as well.
 */
const TYPES = ['opening', 'in', 'out'] as const
/**
 * Exactly 1,000,000 still passes; only more than that is refused.
 */
const LARGEST = 1_000_000

/** What should be in the drawer, and the money that comes in or goes out without a sale. */
export default function CashDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  // Null until a first read has succeeded; from then on it holds the last summary that could be
  // read.
  const [summary, setSummary] = useState<Summary | null>(null)
  const [type, setType] = useState<(typeof TYPES)[number]>('opening')
  const [typed, setTyped] = useState('')
  const [reason, setReason] = useState('')
  const [saving, setSaving] = useState(false)
  // The text is the state and the number is derived from it on each render, so the field keeps
  // exactly what was typed.
  const amount = typedMoney(typed)
  // A failed read is swallowed: the former summary stays, or the dots if there was none. Since
  // this never rejects, add() can await it in its finally block and still get to the line that
  // ends saving.
  const read = () => api.cashSummary().then(setSummary, () => {})
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once; after that each movement reads it again.
  useEffect(() => void read(), [])

  async function add() {
    if (amount <= 0 || saving) return
    // This leaves before the try block, so the button isn't locked and nothing is read again.
    if (amount > LARGEST) return uiError(t('pos.cash.amount_too_large'))
    setSaving(true)
    try {
      // A refusal keeps the typed amount and reason, and the finally block still unlocks the
      // button.
      if (!(await requireSupervisor('drawer_open'))) return
      // A reason of nothing but spaces is sent as no reason.
      const note = reason.trim() || undefined
      const answer = await api.cashAdd({ type, amount, reason: note, staffId: staff()?.id })
      if (await reportFiscalError(answer)) return
      if (!answer.ok) {
        // Every other refusal, whatever its reason, is shown as an invalid amount.
        const isTooLarge = answer.reason === 'amount_too_large'
        return uiError(t(isTooLarge ? 'pos.cash.amount_too_large' : 'pos.cash.invalid_amount'))
      }
      // It may be another one of the same amount: what was typed stays.
      if (answer.wasRecorded) return uiAlert(t('pos.cash.was_recorded'))
      // Only a movement that was newly recorded empties the fields; the chosen type stays for the
      // next one.
      setTyped('')
      setReason('')
    } catch (error) {
      void uiError(messageOf(error))
    } finally {
      // Whatever was answered, the list says what is recorded.
      await read()
      // Comes after the read, so the button stays disabled until the list has been refreshed or
      // that read has failed.
      setSaving(false)
    }
  }

  return (
    <Dialog width="md" title={t('pos.cash.title')} closeLabel={t('common.close')} onClose={onClose}>
      <Expected summary={summary} />
      <form
        className="mt-5 flex flex-col gap-3"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          void add()
        }}
      >
        <Segmented
          label={t('pos.cash.title')}
          value={type}
          options={TYPES.map((value) => ({ value, label: t(`pos.cash.${value}`) }))}
          onChange={setType}
        />
        <div className="grid grid-cols-[10rem_1fr] gap-3">
          <TextField
            inputMode="decimal"
            className="h-12 text-right text-xl font-semibold tabular-nums"
            aria-label={t(`pos.cash.${type}`)}
            placeholder={currencySymbol()}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
          <TextField
            className="h-12"
            aria-label={t('pos.cash.reason_ph')}
            placeholder={t('pos.cash.reason_ph')}
            value={reason}
            onChange={({ target }) => setReason(target.value)}
          />
        </div>
        <Button type="submit" size="lg" disabled={amount <= 0 || saving}>
          {t('common.add')}
          {amount > 0 && ` · ${formatMoney(amount)}`}
        </Button>
      </form>
      {summary && summary.movements.length > 0 && (
        <ul className="mt-5 divide-y divide-border border-t text-sm">
          {summary.movements.map((movement) => (
            <Movement key={movement.id} {...movement} />
          ))}
        </ul>
      )}
    </Dialog>
  )
}

/**
 * The opening and the cash sales are always shown, even at zero; money in and out appear only
 * above zero. The minus before cash_out is written here, as the sum itself comes as a positive
 * number.
 */
function Expected({ summary }: { summary: Summary | null }) {
  const { t } = useTranslation()
  return (
    <section className="rounded-xl bg-muted p-4">
      <h3 className="text-sm font-medium text-muted-foreground">{t('pos.cash.expected')}</h3>
      {summary ? (
        <>
          <BigAmount amount={summary.expected} className="my-1.5 [--most:2.5rem]" />
          <p className="text-sm text-muted-foreground tabular-nums">
            {t('pos.cash.opening')} {formatMoney(summary.opening)} · {t('pos.cash.sales')}{' '}
            {formatMoney(summary.cash_sales)}
            {summary.cash_in > 0 && ` · +${formatMoney(summary.cash_in)}`}
            {summary.cash_out > 0 && ` · −${formatMoney(summary.cash_out)}`}
          </p>
        </>
      ) : (
        <p className="my-1.5 text-4xl font-bold">…</p>
      )}
    </section>
  )
}

function Movement({ created_at, type, reason, staff_name, amount, training }: Summary['movements'][number]) {
  const { t } = useTranslation()
  // The sign comes from the type and not from the amount: an 'out' of 20 is shown as −20, while
  // 'opening' and 'in' both get a plus.
  const isOut = type === 'out'
  return (
    <li className="flex gap-3 py-2.5">
      <span className="min-w-0 flex-1 break-words">
        {formatTime(created_at)} · {t(`pos.cash.${type}`)}
        {reason && ` — ${reason}`}
        {staff_name && <span className="text-muted-foreground"> ({staff_name})</span>}{' '}
        {Boolean(training) && <Badge variant="warning">{t('pos.special.old_ticket_training')}</Badge>}
      </span>
      <span
        className={mergeClassNames(
          'font-semibold tabular-nums',
          isOut ? 'text-destructive-ink' : 'text-success-ink',
        )}
      >
        {isOut ? '−' : '+'}
        {formatMoney(amount)}
      </span>
    </li>
  )
}
