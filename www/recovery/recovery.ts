/*
 * Holds the state of one recovery in a store and drives it with a single timer. `start` obtains a
 * code and hands over to `watch`, which polls until the answer is no longer pending. Then it
 * either fails with a text key, from where `start` may be called again, or reports success and
 * relaunches the till.
 */
import { createStore, type StoreApi } from 'zustand'
import { type Answer, api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { oneAtATime } from '../shell/turns'
import { relaunchApp } from '../state/device-mode'

export type RecoveryStatus = Extract<Answer<'db-recovery:status'>, { needed: true }>

const POLL_MS = 4000
/** Time to read that the key is back. */
const RELAUNCH_MS = 1500

const ERRORS = [
  'not_escrowed',
  'no_identity',
  'network_error',
  'key_rejected',
  'expired',
  'too_many_requests',
] as const

export interface Recovery {
  phase: 'idle' | 'starting' | 'waiting' | 'recovered' | 'error'
  /** What the technician needs to approve the request. */
  code: string | null
  /**
   * A key and not a text, so that the message follows a change of language.
   */
  error: TextKey | null
  start(): Promise<void>
}

/** The way back to a lost database key: a request, its code, and the wait until somebody approves it. */
export function createRecovery({ request }: Pick<RecoveryStatus, 'request'>) {
  // First the interval of the polls, then the timeout of the relaunch, so clearing it stops
  // whichever is due.
  let timer: ReturnType<typeof setInterval> | undefined

  const store: StoreApi<Recovery> = createStore((set, get) => ({
    phase: request ? 'waiting' : 'idle',
    code: request?.code ?? null,
    error: null,
    async start() {
      if (get().phase === 'starting') return
      set({ phase: 'starting', error: null })
      const answer = await api.invoke('db-recovery:start').catch(() => null)
      // A refusal keeps its own reason; a failed call or an empty code counts as a network error.
      if (!answer?.ok || !answer.code) return fail(answer?.ok === false ? answer.reason : 'network_error')
      set({ phase: 'waiting', code: answer.code })
      watch()
    },
  }))

  const fail = (reason: string) =>
    store.setState({ phase: 'error', code: null, error: recoveryErrorKey(reason) })

  function watch() {
    // A new request replaces the old interval, or two would poll side by side.
    clearInterval(timer)
    const poll = oneAtATime(async () => {
      // Remembered before the wait: if `watch` has set another timer meanwhile, the answer belongs
      // to an older request and is dropped.
      const mine = timer
      const answer = await api.invoke('db-recovery:poll').catch(() => null)
      // A failed call or an answer without a status means asking again, not giving up.
      const status = (answer && 'status' in answer && answer.status) || 'pending'
      if (status === 'pending' || mine !== timer) return
      clearInterval(timer)
      // Any status besides pending and recovered ends the wait as an error.
      if (status !== 'recovered') return fail(status)
      store.setState({ phase: 'recovered' })
      timer = setTimeout(relaunchApp, RELAUNCH_MS)
    })
    timer = setInterval(poll, POLL_MS)
  }

  return {
    store,
    /** Goes on with a request that is open already. Answers the function that stops asking. */
    attach() {
      if (store.getState().phase === 'waiting') watch()
      return () => clearInterval(timer)
    },
  }
}

/**
 * `expired` gives `dbRecovery.err_expired`; `http_503` isn't listed and gives the generic text.
 */
export const recoveryErrorKey = (code: string): TextKey => {
  const known = ERRORS.find((error) => error === code)
  return known ? `dbRecovery.err_${known}` : 'dbRecovery.err_generic'
}

export const recoveryReasonKey = (reason: string): TextKey =>
  reason === 'key_missing'
    ? 'dbRecovery.reason_missing'
    : reason === 'key_mismatch'
      ? 'dbRecovery.reason_mismatch'
      : 'dbRecovery.reason_unreadable'
