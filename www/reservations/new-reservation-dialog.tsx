/*
 * Shows the form for booking a table, with a day, a party size, the times to choose from and the
 * guest's details. The state and the requests live in the booking made by `createNewReservation`;
 * this dialog subscribes to its store and passes input back. A change of day or party goes through
 * `ask`, which looks up the times again, whereas the guest's details go through `write` and leave
 * the times alone. A successful booking is reported through `reservationCreated`.
 */
import { groupSlotsByPeriod } from '@zoltpos/pos-core/reservation-tables'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { DateField } from '../ui/date-field'
import { Dialog } from '../ui/dialog'
import { Field, TextArea, TextField } from '../ui/field'
import { Spinner } from '../ui/spinner'
import { Stepper } from '../ui/stepper'
import { createNewReservation, sameSlot } from './new-reservation'
import { closeNewReservation, reservationCreated, useReservationsStore } from './reservations'

type Booking = ReturnType<typeof createNewReservation>

/** On a low screen it would stand below the fold, and the button seemed to do nothing. */
const comeIntoView = (line: HTMLElement | null) => line?.scrollIntoView({ block: 'nearest' })

/**
 * Confirming needs a chosen time and a name that isn't just spaces, the same conditions that
 * `submit` checks itself. Emptying the date field is ignored, so the form keeps its last valid
 * day.
 */
export function NewReservationDialog() {
  const { t } = useTranslation()
  // Made once per mount by the initializer; calling it directly in the body would start an empty
  // form on each render. The day is read with `getState` and not subscribed to, so it is just the
  // starting value, and a later change on the page doesn't move a form that is being filled in.
  const [booking] = useState(() =>
    createNewReservation(useReservationsStore.getState().date, reservationCreated),
  )
  const form = useStore(booking.store)
  // `void` matters here: the effect would otherwise return the promise, and React accepts nothing
  // but a cleanup function or undefined. `booking` stays the same for the life of the dialog, so
  // later lookups come from `ask`, from the retry button or from `submit`.
  useEffect(() => void booking.loadSlots(), [booking])
  const { submitting, error } = form
  // While a request is under way the dialog gets neither a close handler nor its label, and the
  // cancel button is disabled too. The form thus stays open to show an error, with the details
  // still in it.
  const close = submitting ? undefined : closeNewReservation
  const optional = (label: string) => `${label} (${t('reservations.new_optional')})`

  return (
    <Dialog
      width="lg"
      title={t('reservations.new')}
      onClose={close}
      closeLabel={close && t('reservations.new_cancel')}
      footer={
        <>
          <Button variant="secondary" size="lg" disabled={submitting} onClick={closeNewReservation}>
            {t('reservations.new_cancel')}
          </Button>
          <Button
            size="lg"
            disabled={submitting || !form.slot || !form.name.trim()}
            onClick={() => void booking.submit()}
          >
            {submitting && <Spinner className="size-5" />}
            {t('reservations.new_confirm')}
          </Button>
        </>
      }
    >
      <div className="grid gap-x-6 gap-y-4 sm:grid-cols-2">
        <Field label={t('reservations.new_date')}>
          {(control) => (
            <DateField
              {...control}
              required
              value={form.date}
              onChange={({ target }) => target.value && booking.ask({ date: target.value })}
            />
          )}
        </Field>
        <div className="flex flex-col gap-1.5">
          <span className="text-sm font-medium">{t('reservations.new_party')}</span>
          <Stepper
            value={form.party}
            max={99}
            lessLabel={t('reservations.new_less')}
            moreLabel={t('reservations.new_more')}
            onChange={(party) => booking.ask({ party })}
          />
        </div>
      </div>

      <h3 className="mt-5 mb-2 text-sm font-medium">{t('reservations.new_slot')}</h3>
      <Slots booking={booking} />

      <div className="mt-5 grid gap-x-6 gap-y-4 sm:grid-cols-2">
        <Field label={t('reservations.new_name')} className="sm:col-span-2">
          {(control) => (
            <TextField
              {...control}
              maxLength={120}
              value={form.name}
              onChange={({ target }) => booking.write({ name: target.value })}
            />
          )}
        </Field>
        <Field label={optional(t('reservations.new_phone'))}>
          {(control) => (
            <TextField
              {...control}
              type="tel"
              maxLength={40}
              value={form.phone}
              onChange={({ target }) => booking.write({ phone: target.value })}
            />
          )}
        </Field>
        <Field label={optional(t('reservations.new_email'))}>
          {(control) => (
            <TextField
              {...control}
              type="email"
              maxLength={160}
              value={form.email}
              onChange={({ target }) => booking.write({ email: target.value })}
            />
          )}
        </Field>
        <Field label={optional(t('reservations.new_notes'))} className="sm:col-span-2">
          {(control) => (
            <TextArea
              {...control}
              rows={2}
              maxLength={500}
              placeholder={t('reservations.new_notes_ph')}
              value={form.notes}
              onChange={({ target }) => booking.write({ notes: target.value })}
            />
          )}
        </Field>
      </div>
      {error && (
        <p
          ref={comeIntoView}
          role="alert"
          className="mt-4 rounded-lg bg-destructive-soft px-4 py-3 text-destructive-ink"
        >
          {t(error)}
        </p>
      )}
    </Dialog>
  )
}

/**
 * The order of the checks counts. Null means that the times are still being looked up; a failed
 * lookup leaves an empty list and has to be caught before the grouping, or it would read as a day
 * without times.
 */
function Slots({ booking }: { booking: Booking }) {
  const { t } = useTranslation()
  // `slot` is renamed because the buttons below use that name for the time they stand for.
  const { slots, slotsFailed, slot: chosen } = useStore(booking.store)
  if (!slots) return <p className="py-4 text-muted-foreground">{t('reservations.new_loading')}</p>
  // The retry repeats the lookup for the day and party now in the form. It sets the list back to
  // null, so the loading text returns at once.
  if (slotsFailed)
    return (
      <div className="flex flex-wrap items-center gap-3 py-2">
        <p className="text-destructive-ink">{t('reservations.new_slots_failed')}</p>
        <Button variant="outline" className="h-touch" onClick={() => void booking.loadSlots()}>
          {t('reservations.new_retry')}
        </Button>
      </div>
    )
  // The groups are the service periods. A heading appears just when there are at least two, since
  // a single period needs no telling apart.
  const groups = groupSlotsByPeriod(slots)
  if (groups.length === 0)
    return <p className="py-4 text-muted-foreground">{t('reservations.new_no_slots')}</p>
  // A time that is taken stays visible, struck through and disabled. The label keeps the first
  // five characters, so "18:30:00" reads "18:30". The chosen button is found with `sameSlot`,
  // which also compares the period: if two periods both offer 18:30, one of them is marked and not
  // both.
  return groups.map((group) => (
    <div key={group.id} className="mb-3">
      {groups.length > 1 && <h4 className="mb-1.5 text-sm text-muted-foreground">{group.name}</h4>}
      <div className="flex flex-wrap gap-2">
        {group.slots.map((slot) => (
          <Button
            key={slot.slotTime}
            variant={sameSlot(slot, chosen) ? 'default' : 'outline'}
            aria-pressed={sameSlot(slot, chosen)}
            disabled={!slot.available}
            className={mergeClassNames(
              'h-12 min-w-20 text-base tabular-nums',
              !slot.available && 'line-through',
            )}
            onClick={() => booking.choose(slot)}
          >
            {slot.slotTime.slice(0, 5)}
          </Button>
        ))}
      </div>
    </div>
  ))
}
