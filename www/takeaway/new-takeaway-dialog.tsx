/*
 * Asks for the name, phone number and pickup time of a new takeaway order and hands them to
 * createTakeaway along with the navigate function. The draft lives in the component, while whether
 * the dialog is open lives in the takeaway store. Only the name is required. The footer button and
 * the form's own submit event both end in the same submit function.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui/button'
import { TimeField } from '../ui/date-field'
import { Dialog } from '../ui/dialog'
import { Field, TextField } from '../ui/field'
import { createTakeaway, type Go, useTakeawayStore } from './takeaway'

/**
 * Clears the flag by which the page renders this dialog; the draft goes with the unmounted
 * component.
 */
const close = () => useTakeawayStore.setState({ creating: false })

export function NewTakeawayDialog({ go }: { go: Go }) {
  const { t } = useTranslation()
  const [order, setOrder] = useState({ customer_name: '', customer_phone: '', pickup_time: '' })
  const [busy, setBusy] = useState(false)
  // Merges onto the latest state, so a change to one field leaves the other two alone.
  const change = (part: Partial<typeof order>) => setOrder((before) => ({ ...before, ...part }))
  // A name of blanks only doesn't count. Trimming serves this check alone; the order is passed on
  // as typed.
  const isReady = !busy && !!order.customer_name.trim()
  const submit = () => {
    // Pressing Enter submits the form without using the footer button, so its disabled state isn't
    // enough. This also stops a second order while the first is being created.
    if (!isReady) return
    setBusy(true)
    // Runs after a failure too, so the form can be sent again.
    void createTakeaway(go, order).finally(() => setBusy(false))
  }
  return (
    <Dialog
      title={t('takeaway.new_takeaway')}
      onClose={close}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={close}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={!isReady} onClick={submit}>
            {t('common.continue')}
          </Button>
        </>
      }
    >
      <form
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault()
          submit()
        }}
      >
        <Field label={t('takeaway.customer_name_required')}>
          {(control) => (
            <TextField
              {...control}
              autoFocus
              placeholder={t('takeaway.name_placeholder')}
              value={order.customer_name}
              onChange={({ target }) => change({ customer_name: target.value })}
            />
          )}
        </Field>
        <Field label={t('common.phone')}>
          {(control) => (
            <TextField
              {...control}
              type="tel"
              placeholder={t('takeaway.phone_placeholder')}
              value={order.customer_phone}
              onChange={({ target }) => change({ customer_phone: target.value })}
            />
          )}
        </Field>
        <Field label={t('takeaway.pickup_time')}>
          {(control) => (
            <TimeField
              {...control}
              placeholder="13:30"
              value={order.pickup_time}
              onChange={({ target }) => change({ pickup_time: target.value })}
            />
          )}
        </Field>
        <button type="submit" hidden />
      </form>
    </Dialog>
  )
}
