/*
 * Spells out what clocking in, clocking out and breaks can answer: unions told apart by ok and
 * then by reason.
 */
import type { FiscalFailure } from '@zoltpos/till/fiscal'

/** Proof of a signed work event; absent where no fiscal module signs. */
export interface WorkProof {
  event_id: string
  operation: string
  fdm_id: string
  fdm_date_time: string
  event_counter: number
  total_counter: number
  simulated: boolean
}

/**
 * Only the two reasons that mean waiting carry retry_after_s, in whole seconds.
 */
export type PinRefusal =
  | { ok: false; reason: 'pin_required' | 'bad_pin' }
  | { ok: false; reason: 'pin_locked' | 'pin_wait'; retry_after_s: number }

type ClockRefusal =
  | { ok: false; reason: 'open_elsewhere'; source: string }
  | { ok: false; reason: 'already_clocked_in' | 'not_clocked_in' | 'fdm_inactive' }
  | FiscalFailure

export type ClockInAnswer = { ok: true; id?: string; fdm?: WorkProof } | ClockRefusal
export type ClockOutAnswer = { ok: true; fdm?: WorkProof } | ClockRefusal
/**
 * Holds the PIN refusals itself, as takeBreak always checks the PIN. The clock answers leave them
 * out, because remoteClock gets there without one.
 */
export type BreakAnswer = { ok: true } | PinRefusal | { ok: false; reason: 'not_linked' | 'not_clocked_in' }
