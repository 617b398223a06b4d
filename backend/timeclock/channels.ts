import {
  type ClockInNotes,
  clockGate,
  clockInWithPin,
  clockOutWithPin,
  clockState,
  currentPeriod,
  takeBreak,
} from '@zoltpos/pos-services/timeclock/clock'
import { listPeriods, type PeriodFilter, summarisePeriods } from '@zoltpos/pos-services/timeclock/periods'
import type { Till } from '@zoltpos/till/till'

export const timeclockChannels = (till: Till) => ({
  'timeclock:current': (staffId: string) => currentPeriod(till, staffId),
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
  'emp-prefs:push': (_employeeId: string, _prefs: unknown): { ok: true } => {
    throw new Error('not built: pushEmployeePrefs')
  },
  'emp-prefs:pull': (_employeeId: string): Promise<unknown> => {
    throw new Error('not built: pullEmployeePrefs')
  },
})
