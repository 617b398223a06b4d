/*
 * Holds the one punch in progress for both time clock views. `askPin` opens the pad for a person
 * and an action, `submitPin` sends it with the PIN, and the answer either closes the pad, leaves
 * an error in it or closes it and raises the banner. `busy` guards the time in between.
 */
import { create } from 'zustand'
import { formatWait } from '../format/time'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { formatFiscalError } from '../state/fiscal-texts'
import { clockSourceLabel } from './durations'

export type PunchAction = 'in' | 'out' | 'break_start' | 'break_end'

interface Punch {
  staffId: string
  name: string
  action: PunchAction
}

interface Punching {
  /** For whom the PIN pad is open. */
  punch: Punch | null
  /** Every refusal is a new one, also when it says the same. */
  error: { text: string } | null
  busy: boolean
  banner: string | null
}

/**
 * Also the state to return to: the updates replace fields in a new object, so this one is never
 * changed.
 */
const NOTHING: Punching = { punch: null, error: null, busy: false, banner: null }

export const usePunch = create<Punching>(() => NOTHING)

const { getState: now, setState: set } = usePunch
const { t } = translator

export const forgetPunch = () => set(NOTHING)
export const closeBanner = () => set({ banner: null })
export const askPin = (punch: Punch) => set({ punch, error: null })
/**
 * Does nothing while a call is running, as its answer still needs the punch it belongs to.
 */
export const cancelPunch = () => now().busy || set({ punch: null })

const call = ({ staffId, action }: Punch, pin: string) => {
  if (action === 'in') return api.tcClockIn(staffId, undefined, pin)
  if (action === 'out') return api.tcClockOut(staffId, pin)
  // What is left is a break: 'break_start' sends 'start', 'break_end' sends 'end'.
  return api.tcBreak(staffId, action === 'break_start' ? 'start' : 'end', pin)
}

interface Refusal {
  reason?: string
  source?: string
  fiscal_error?: true
  code?: string
  message?: string
  retry_after_s?: number
}

/** Clocks with the PIN of the person in question. `elsewhere` says that another service holds the session. */
export async function submitPin(pin: string, elsewhere: (source: string) => string, reload: () => unknown) {
  // `busy` is set before the first wait, so a second submit in the meantime ends here.
  const { punch, busy } = now()
  if (!punch || busy) return
  set({ busy: true, error: null })
  try {
    const answer = await call(punch, pin)
    // Only an explicit `ok: false` is a refusal. The two kinds below that another PIN can't cure
    // close the pad and go to the banner; the rest keep it open for a new try.
    if (answer?.ok !== false) return set({ punch: null })
    const refusal: Refusal = answer
    if (refusal.reason === 'open_elsewhere')
      set({ punch: null, banner: elsewhere(clockSourceLabel(refusal.source)) })
    else if (refusal.fiscal_error)
      set({ punch: null, banner: formatFiscalError(refusal.code, refusal.message) })
    else set({ error: { text: pinErrorText(punch.name, refusal) } })
  } catch (error) {
    console.error('[timeclock] pointage échoué', error)
    set({ error: { text: t('time_clock.punch_failed') } })
  } finally {
    // Runs after the early return too. The reload follows a refusal or a failure as well, since
    // the state may have changed all the same.
    set({ busy: false })
    void reload()
  }
}

function pinErrorText(name: string, { reason, retry_after_s }: Refusal): string {
  const wait = formatWait(retry_after_s ?? 0)
  if (reason === 'pin_required') return t('time_clock.pin_required')
  if (reason === 'pin_locked') return t('time_clock.pin_locked', { name, wait })
  if (reason === 'pin_wait') return t('time_clock.pin_wait', { wait })
  // What was clocked changed since the last look; the buttons follow it.
  const isPin = !reason || reason === 'bad_pin'
  // No reason at all counts as a wrong PIN; a reason not named here gives the general text.
  return t(isPin ? 'time_clock.pin_wrong' : 'time_clock.punch_failed')
}
