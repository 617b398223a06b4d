/*
 * Holds the state of the login page and takes it from typed digits to a logged-in cashier. A full
 * code, or Enter, starts findCashier; a full PIN starts checkPin, which leads to letIn or refuse.
 * While one of them runs, busy decides where further digits go, and the visit counter makes
 * answers void once changeCashier has been called. A cashier with unread notices reaches the auth
 * store through acknowledge, others directly from letIn.
 */
import { createStore } from 'zustand'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { CASHIER_CODE_LENGTH, type Staff, useAuthStore } from '../state/auth'
import { probePinLock } from '../state/supervisor'

export const PIN_LENGTH = 4
/**
 * The store stays busy for this time, so no digit is added to the refused PIN.
 */
const REFUSAL_SHOWN_MS = 1000

export interface Notice {
  id: string
  type: string
  title?: string | null
  body?: string | null
  created_at?: string | null
}

interface Lock {
  /**
   * Milliseconds on the clock of Date.now(): a wait of 30 s ends at now + 30000.
   */
  until: number
  /** The code is locked; otherwise it only waits after a wrong PIN. */
  locked: boolean
}

export interface Login {
  step: 'code' | 'pin'
  /** How the present step was reached. */
  direction: 'forward' | 'back' | null
  code: string
  /** What is typed while the code is looked up belongs to it already. */
  pin: string
  /** Whom the code belongs to. */
  staff: Pick<Staff, 'id' | 'name' | 'color'> | null
  error: TextKey | null
  /**
   * During a lookup digits go to the PIN; during a check they are dropped.
   */
  busy: boolean
  lock: Lock | null
  /** Notices that a verified cashier has to read first. */
  unread: { cashier: Staff; notices: Notice[] } | null
  /** The PIN is complete and being checked. */
  welcome: boolean
  digit(digit: string): void
  backspace(): void
  clear(): void
  /** Looks the code up before it is complete. */
  enter(): void
  changeCashier(): void
  acknowledge(): void
}

/**
 * Also what changeCashier returns to, so a field missing here would carry over to the next
 * cashier.
 */
const START = {
  step: 'code',
  direction: null,
  code: '',
  pin: '',
  staff: null,
  error: null,
  busy: false,
  lock: null,
  unread: null,
  welcome: false,
} satisfies Partial<Login>

/** The way in: a cashier's code, then the PIN. */
export const createLogin = () =>
  createStore<Login>((set, get) => {
    // An answer for somebody who has gone back is no answer for the next one.
    let visit = 0
    const during = (own: number, change: Partial<Login>) => {
      if (own === visit) set(change)
    }

    async function findCashier() {
      const code = get().code.trim()
      if (!code || get().busy) return
      const own = visit
      set({ busy: true, error: null })
      try {
        const staff = await api.invoke('db:staff:find-by-code', code)
        // The reason is awaited while the store is still busy. The PIN goes too, as it was typed
        // for a code that nobody has.
        if (!staff) return during(own, { error: await whyUnknown(), code: '', pin: '' })
        // Read before the step changes, so the PIN step opens with the wait in force and digits
        // typed ahead are dropped.
        const lock = await readLock(code)
        during(own, { staff, lock, step: 'pin', direction: 'forward', ...(lock && { pin: '' }) })
      } catch {
        during(own, { error: 'login.check_failed', code: '', pin: '' })
      } finally {
        during(own, { busy: false })
      }
      // Four digits typed during the lookup never reach the check in digit(), so it is started
      // here, after busy is off.
      if (own === visit && get().pin.length === PIN_LENGTH) void checkPin()
    }

    /** A till that knows nobody yet says why: another code would help as little. */
    async function whyUnknown(): Promise<TextKey> {
      const knowsSomebody = async () => (await api.getStaff()).some(({ active }) => active)
      if (await knowsSomebody()) return 'login.invalid_code'
      const line = await api.invoke('net:info')
      if (!line?.hasPosToken) return 'login.not_connected'
      if (!line.online) return 'login.unreachable'
      const answer = await api.syncMaster()
      // The code was looked up before this sync, so staff that has just arrived does not make it
      // an invalid one.
      if (answer.ok) return (await knowsSomebody()) ? 'login.check_failed' : 'login.no_staff'
      return /^http_40[13]$/.test(answer.reason) ? 'login.refused' : 'login.unreachable'
    }

    async function checkPin() {
      const own = visit
      const code = get().code.trim()
      set({ busy: true, welcome: true })
      try {
        const cashier = await api.invoke('db:staff:verify-code-pin', code, get().pin)
        // letIn notes the visit afresh and would take a late answer for a present one, so it has
        // to be stopped here.
        if (own !== visit) return
        if (cashier) await letIn(cashier, code)
        else await refuse(own, code)
      } catch {
        during(own, { welcome: false, pin: '', error: 'login.check_failed' })
      } finally {
        during(own, { busy: false })
      }
    }

    async function letIn(cashier: Staff, code: string) {
      const own = visit
      void api.setSetting('pos.cashier_code', code).catch(() => {})
      // If the notices can't be fetched, the cashier is let in as if there were none.
      const notices: Notice[] | null = await api.notificationsUnreadFor(cashier.id).catch(() => null)
      if (own !== visit) return
      if (notices?.length) set({ welcome: false, unread: { cashier, notices } })
      else useAuthStore.getState().login(cashier)
    }

    async function refuse(own: number, code: string) {
      set({ welcome: false })
      const lock = await readLock(code)
      during(own, { lock, error: 'login.wrong_pin' })
      await new Promise((shown) => setTimeout(shown, REFUSAL_SHOWN_MS))
      during(own, { pin: '' })
    }

    async function readLock(code: string): Promise<Lock | null> {
      const found = await probePinLock(code)
      if (!found) return null
      const own = visit
      const waitMs = found.retryAfterS * 1000
      const lock = { until: Date.now() + waitMs, locked: found.locked }
      setTimeout(() => {
        // Compared by identity: a newer lock has its own timer and must not be ended by this one.
        if (get().lock === lock) during(own, { lock: null, pin: '', error: null })
      }, waitMs)
      return lock
    }

    return {
      ...START,
      digit(digit) {
        const { busy, step, code, pin, staff, lock } = get()
        if (busy) {
          // A fifth digit typed ahead is dropped, as it would be in the PIN step.
          if (step === 'code' && pin.length < PIN_LENGTH) set({ pin: pin + digit })
        } else if (step === 'code') {
          if (code.length >= CASHIER_CODE_LENGTH) return
          set({ code: code + digit, error: null })
          if (get().code.length === CASHIER_CODE_LENGTH) void findCashier()
        } else if (staff && !lock && pin.length < PIN_LENGTH) {
          set({ pin: pin + digit, error: null })
          if (get().pin.length === PIN_LENGTH) void checkPin()
        }
      },
      backspace() {
        const { busy, step, code, pin } = get()
        // While the code is looked up it stays as it is, and backspace takes from the PIN typed
        // ahead.
        if (step === 'code' && !busy) set({ code: code.slice(0, -1), error: null })
        else if (step === 'code' || !busy) set({ pin: pin.slice(0, -1) })
      },
      clear() {
        set(get().busy ? { pin: '' } : { code: '', error: null })
      },
      enter() {
        if (get().step === 'code') void findCashier()
      },
      changeCashier() {
        // Raised before the reset, so answers still on their way no longer match and change
        // nothing.
        visit++
        set({ ...START, direction: 'back' })
      },
      acknowledge() {
        const { unread } = get()
        if (!unread) return
        void api.notificationsMarkRead(unread.notices.map((notice) => notice.id)).catch(() => {})
        // With unread gone, a second acknowledge returns early and neither marks nor logs in
        // again.
        set({ unread: null })
        useAuthStore.getState().login(unread.cashier)
      },
    }
  })
