import type { Till } from '@zoltpos/till/till'
import type { BreakAnswer, ClockInAnswer, ClockOutAnswer, PinRefusal } from './answers'
import type { WorkPeriod } from './periods'

export interface ShiftState {
  /** The shop lets linked staff sell only while they are clocked in. */
  required: boolean
  linked: boolean
  open: Pick<WorkPeriod, 'id' | 'clock_in' | 'on_break_since' | 'external_source'> | null
  on_break: boolean
  blocked: boolean
}

export type ClockState = ShiftState & { entries: WorkPeriod[]; synced: boolean }
export type ClockInNotes = string | null | { notes?: string | null; pin?: string }

export function currentPeriod(_till: Till, _staffId: string): WorkPeriod | null {
  throw new Error('not built: currentPeriod')
}

export async function clockInWithPin(
  _till: Till,
  _staffId: string,
  _notes?: ClockInNotes,
  _pin?: string,
): Promise<ClockInAnswer | PinRefusal> {
  throw new Error('not built: clockInWithPin')
}

export async function clockOutWithPin(
  _till: Till,
  _staffId: string,
  _pin?: string | { pin?: string },
): Promise<ClockOutAnswer | PinRefusal> {
  throw new Error('not built: clockOutWithPin')
}

export async function takeBreak(
  _till: Till,
  _staffId: string,
  _action: 'start' | 'end',
  _pin?: string,
): Promise<BreakAnswer> {
  throw new Error('not built: takeBreak')
}

export async function clockState(_till: Till, _staffId: string): Promise<ClockState> {
  throw new Error('not built: clockState')
}

export function clockGate(_till: Till, _staffId: string): { blocked: boolean; on_break: boolean } {
  throw new Error('not built: clockGate')
}
