/*
 * Asks for a receipt number, and for a day when withDate is set, and has that receipt printed
 * again. The typed text is parsed on each render, and the result decides both whether the button
 * is enabled and whether print() does anything. A success closes the dialog and is told outside it
 * through tellOutcome; a refusal stays inside as a notice, so the number can be corrected. Errors
 * that are thrown go to report().
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { localIsoDate } from '../../format/time'
import { api } from '../../shell/api'
import { formatFiscalError } from '../../state/fiscal-texts'
import { Button } from '../../ui/button'
import { DateField } from '../../ui/date-field'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { Notice, type Outcome } from '../../ui/notice'
import type { DialogLife } from '../dialogs/dialogs'
import { report } from '../message'
import { staff } from '../sale'
import { tellOutcome } from '../special/outcome'
import { readReceiptNumber } from './receipt-number'

interface ReprintProps extends DialogLife {
  /** Of a day to choose; otherwise of this year, or of the one that follows the number. */
  withDate: boolean
}

/** Prints a receipt again, by the number on it. */
export default function ReprintDialog({ withDate, onClose }: ReprintProps) {
  const { t } = useTranslation()
  const [number, setNumber] = useState('')
  // The local date fills the field until the till's own day arrives, and stays there if that
  // question fails.
  const [date, setDate] = useState(() => localIsoDate())
  const [printing, setPrinting] = useState(false)
  const [fault, setFault] = useState<Outcome | null>(null)
  const wanted = readReceiptNumber(number)
  // After midnight the guest's ticket is often still that of the evening.
  useEffect(() => {
    if (withDate) void report(api.invoke('closure:today').then(setDate))
  }, [withDate])

  async function print() {
    // The form's submit handler also calls this, past the button's disabled state, so both
    // conditions are tested again here.
    if (!wanted || printing) return
    setPrinting(true)
    setFault(null)
    // Clears the outcome of an earlier print, which would otherwise still show beside the new
    // attempt.
    tellOutcome(null)
    try {
      const answer = await api.invoke('receipt:reprint-by-number', {
        ...wanted,
        ...(withDate && { date }),
        staffId: staff()?.id,
      })
      if (answer.ok) {
        tellOutcome({ ok: true, text: t('pos.special.receipt_sent_printer') })
        return onClose()
      }
      // A fiscal refusal is worded from its code. For others an empty message falls through to the
      // reason, and then to a general text.
      const text =
        'fiscal_error' in answer
          ? formatFiscalError(answer.code, answer.message)
          : answer.message || answer.reason || t('pos.special.print_fail')
      setFault({ ok: false, text })
    } finally {
      // Runs after a refusal, a success and a thrown error alike, so the button never stays
      // disabled by a failed print.
      setPrinting(false)
    }
  }

  return (
    <Dialog
      title={t(withDate ? 'pos.special.reprint_date_label' : 'pos.special.reprint_num_label')}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={!wanted || printing} onClick={() => void report(print())}>
            {t('common.print')}
          </Button>
        </>
      }
    >
      <form
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          void report(print())
        }}
      >
        {withDate && (
          <Field label={t('pos.special.ticket_date_label')}>
            {(control) => (
              <DateField
                {...control}
                value={date}
                max={localIsoDate()}
                required
                onChange={({ target }) => setDate(target.value)}
              />
            )}
          </Field>
        )}
        <Field
          label={t('pos.special.ticket_num_label')}
          hint={
            withDate
              ? t('pos.special.ticket_num_hint_date')
              : `${t('pos.special.ticket_num_hint_today')} ${t('pos.receipt_of_year', { year: new Date().getFullYear() - 1 })}`
          }
        >
          {(control) => (
            <TextField
              {...control}
              autoFocus
              inputMode="numeric"
              data-vk-sign="/"
              className="h-16 text-center text-3xl font-semibold tabular-nums"
              placeholder={t('pos.example_ph', { value: 42 })}
              value={number}
              onChange={({ target }) => setNumber(target.value.replace(/[^\d/.,-]/g, ''))}
            />
          )}
        </Field>
        {fault && <Notice tone="error">{fault.text}</Notice>}
      </form>
    </Dialog>
  )
}
