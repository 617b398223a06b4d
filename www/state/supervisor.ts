import { type FixedRight, PROTECTED_BY, protectedActions, type ShopRight } from '@zoltpos/pos-core/rights'
import { create } from 'zustand'
import { api } from '../shell/api'
import { isCurrentStaffPrivileged, sameCashier } from './auth'

export const SUPERVISOR_CODE_MAX_DIGITS = 10
export const SUPERVISOR_PIN_DIGITS = 4

export type SupervisorRight = ShopRight | FixedRight | 'price_override'

type Check = (code: string, pin: string, action: SupervisorRight) => Promise<boolean>

interface Request {
  /** Tells two requests for the same action apart. */
  id: number
  action: SupervisorRight
  resolve: (allowed: boolean) => void
  /** Takes the place of the usual check. */
  verify?: Check
}

interface Supervisor {
  pending: Request | null
  /** Asks when the shop protects this action. */
  require(action: ShopRight): Promise<boolean>
  /** Asks every cashier who is no supervisor. */
  requireAlways(action: FixedRight): Promise<boolean>
  /** Asks everybody. */
  requireVerified(action: SupervisorRight, verify: Check): Promise<boolean>
  submit(code: string, pin: string): Promise<boolean>
  cancel(): void
}

/** The gate before an action that not everybody may do: a supervisor's code and PIN open it. */
export const useSupervisorStore = create<Supervisor>((set, get) => {
  let asked = 0
  const ask = (action: SupervisorRight, verify?: Check) => {
    // The newest request is the one on screen; whoever asked before must not wait for ever.
    get().cancel()
    return new Promise<boolean>((resolve) => set({ pending: { id: ++asked, action, resolve, verify } }))
  }
  return {
    pending: null,
    async require(action) {
      if (isCurrentStaffPrivileged()) return true
      const stillHere = sameCashier()
      if (!(await whatIsProtected()).includes(action)) return true
      return stillHere() && ask(action)
    },
    requireAlways: async (action) => isCurrentStaffPrivileged() || ask(action),
    requireVerified: (action, verify) => ask(action, verify),
    async submit(code, pin) {
      const { pending } = get()
      if (!pending) return false
      const check = pending.verify ?? verifySupervisor
      const allowed = await check(code.trim(), pin.trim(), pending.action)
      // Cancelled, or taken over by another request, while the check ran.
      if (!allowed || get().pending !== pending) return false
      set({ pending: null })
      pending.resolve(true)
      return true
    },
    cancel() {
      const { pending } = get()
      set({ pending: null })
      pending?.resolve(false)
    },
  }
})

export const requireSupervisor = (action: ShopRight) => useSupervisorStore.getState().require(action)
export const requireSupervisorAlways = (action: FixedRight) =>
  useSupervisorStore.getState().requireAlways(action)

const verifySupervisor: Check = async (code, pin, action) =>
  Boolean((await api.verifySupervisor(code, pin, action))?.id)

const whatIsProtected = async () =>
  protectedActions(await Promise.all(PROTECTED_BY.map((key) => api.getSetting(key).catch(() => null))))

interface PinLock {
  /** The code is locked; otherwise it only has to wait after a wrong PIN. */
  locked: boolean
  retryAfterS: number
}

/** Whether a cashier code has to wait before its next PIN. */
export async function probePinLock(code: string): Promise<PinLock | null> {
  const answer = await api.invoke('db:staff:pin-lock', { code: code.trim() }).catch(() => null)
  const retryAfterS = Number(answer?.retry_after_s) || 0
  return (answer?.locked || answer?.wait) && retryAfterS > 0
    ? { locked: Boolean(answer.locked), retryAfterS }
    : null
}
