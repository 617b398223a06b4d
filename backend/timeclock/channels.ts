/*
 * Builds the table of channels through which the screens reach the time clock and the staff
 * preferences of one till. The handlers keep no state and add no checks: PINs, locking and
 * signatures are the services' business. Pure readers get just the database, and the summary also
 * the till's present time, while the rest need the whole till.
 */
import { pullEmployeePrefs, pushEmployeePrefs } from '@zoltpos/cloud-sync/people/preferences'
import {
  type ClockInNotes,
  clockInWithPin,
  clockOutWithPin,
  takeBreak,
} from '@zoltpos/pos-services/timeclock/clock'
import {
  currentPeriod,
  listPeriods,
  type PeriodFilter,
  summarisePeriods,
} from '@zoltpos/pos-services/timeclock/periods'
import { clockGate, clockState } from '@zoltpos/pos-services/timeclock/state'
import type { Till } from '@zoltpos/till/till'

export const timeclockChannels = (till: Till) => ({
  'timeclock:current': (staffId: string) => currentPeriod(till.db, staffId),
  'timeclock:clock-in': (staffId: string, notes?: ClockInNotes, pin?: string) =>
    clockInWithPin(till, staffId, notes, pin),
  'timeclock:clock-out': (staffId: string, pin?: string | { pin?: string }) =>
    clockOutWithPin(till, staffId, pin),
  'timeclock:break': (staffId: string, action: 'start' | 'end', pin?: string) =>
    takeBreak(till, staffId, action, pin),
  'timeclock:state': (staffId: string) => clockState(till, staffId),
  'timeclock:gate': (staffId: string) => clockGate(till, staffId),
  'timeclock:list': (filter?: PeriodFilter | null) => listPeriods(till.db, filter),
  'timeclock:summary': (range?: string) => summarisePeriods(till.db, till.clock.now(), range),

  'emp-prefs:push': (employeeId: string, prefs: unknown) => {
    // The outcome of the push is not passed on: `ok` means that it was handed over, not that it
    // arrived.
    pushEmployeePrefs(till, employeeId, prefs)
    return { ok: true } as const
  },
  'emp-prefs:pull': (employeeId: string) => pullEmployeePrefs(till, employeeId),
})
