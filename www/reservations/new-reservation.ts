/*
 * Holds the state of one booking form and talks to the booking service for it. `loadSlots` fetches
 * the times for the current day and party and drops answers that were overtaken; `submit` sends
 * the request under a key that is used again when an identical request had no clear answer. The
 * key is kept outside the form, so closing and reopening the dialog doesn't lose it.
 */
import type { BookingSlot, NewReservation } from '@zoltpos/cloud-sync/shop/booking'
import { createStore } from 'zustand'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { newUuid } from '../state/uuid'

interface GuestForm {
  name: string
  phone: string
  email: string
  notes: string
}

interface NewReservationState extends GuestForm {
  date: string
  party: number
  /** Null while they are looked for. */
  slots: BookingSlot[] | null
  /**
   * When true, `slots` is an empty list and not null.
   */
  slotsFailed: boolean
  slot: BookingSlot | null
  submitting: boolean
  error: TextKey | null
}

/**
 * Two nulls don't count as the same slot. The period is compared as well, since a time alone may
 * occur in two periods.
 */
export const sameSlot = (a: BookingSlot | null, b: BookingSlot | null) =>
  !!a && a.slotTime === b?.slotTime && a.servicePeriodId === b.servicePeriodId

const ERRORS: Record<string, TextKey> = {
  capacity_exhausted: 'reservations.err_capacity',
  bad_email: 'reservations.err_email',
  name_required: 'reservations.err_name',
}

/** Nobody said yes or no, or a first try may still be at work there. */
const UNCLEAR = /^(network_error|http_(5..|408|409|425|429))$/

/** What went out without a clear answer, and the key under which it did: only the very same may go again under it. */
let unanswered: { key: string; content: string } | null = null

/** Books a table at the booking service; `created` hears the day. */
export function createNewReservation(date: string, created: (date: string) => void) {
  const store = createStore<NewReservationState>(() => ({
    date,
    party: 2,
    slots: null,
    slotsFailed: false,
    slot: null,
    name: '',
    phone: '',
    email: '',
    notes: '',
    submitting: false,
    error: null,
  }))
  const { getState: now, setState: set } = store
  // Numbers the lookups. If the party goes from 2 to 3 while lookup 1 is out, lookup 2 makes this
  // 2 and the answer to lookup 1 is dropped, even if it arrives last.
  let asked = 0
  async function loadSlots() {
    const own = ++asked
    const { date, party } = now()
    set({ slots: null, slotsFailed: false })
    const answer = await api.invoke('zoltbook:availability', date, party).catch(() => null)
    if (own !== asked) return
    if (!answer?.ok) return set({ slots: [], slotsFailed: true })
    const slots = answer.slots ?? []
    // The chosen time survives a new lookup if it is still available, but as the object from the
    // new list; otherwise the choice is cleared and confirming is blocked.
    set(({ slot }) => ({ slots, slot: slots.find((each) => each.available && sameSlot(each, slot)) ?? null }))
  }

  // Needs a chosen slot, which `submit` checks first. The texts are trimmed, so an added space at
  // the end doesn't make a repeated request count as a different one.
  function requestOf({ date, party, slot, name, phone, email, notes }: NewReservationState): NewReservation {
    return {
      servicePeriodId: slot!.servicePeriodId,
      serviceDate: date,
      slotTime: slot!.slotTime,
      partySize: party,
      guest: {
        fullName: name.trim(),
        phone: phone.trim(),
        email: email.trim(),
        specialRequests: notes.trim(),
      },
    }
  }

  async function submit() {
    const form = now()
    // `submitting` is read from the store and not from a rendered value, so a quick second press
    // is stopped as well.
    if (!form.slot || form.submitting) return
    if (!form.name.trim()) return set({ error: 'reservations.err_name' })
    set({ submitting: true, error: null })
    const request = requestOf(form)
    const content = JSON.stringify(request)
    // Repeating the same content after `http_503` sends the old key; changing the party from 2 to
    // 3 first gives a new one. It is stored before the call, so it is also there if the call
    // throws.
    const key = unanswered?.content === content ? unanswered.key : newUuid()
    unanswered = { key, content }
    try {
      const answer = await api.invoke('zoltbook:create-reservation', request, key)
      if (answer?.ok) {
        unanswered = null
        return created(request.serviceDate)
      }
      const reason = answer?.reason ?? 'network_error'
      // A clear refusal such as `capacity_exhausted` ends the attempt, and the next one gets a new
      // key.
      if (!UNCLEAR.test(reason)) unanswered = null
      set({ error: ERRORS[reason] ?? 'reservations.err_failed' })
      // The times shown are out of date by now, so they are fetched again.
      if (reason === 'capacity_exhausted') void loadSlots()
    } catch (error) {
      console.error('[reservations] create:', error)
      set({ error: 'reservations.err_failed' })
    } finally {
      set({ submitting: false })
    }
  }

  return {
    store,
    loadSlots,
    submit,
    /** Another day or party has other times. */
    ask(change: Partial<Pick<NewReservationState, 'date' | 'party'>>) {
      set(change)
      void loadSlots()
    },
    choose: (slot: BookingSlot) => set({ slot }),
    write: (change: Partial<GuestForm>) => set(change),
  }
}
