import { isSupervisorStaff } from '@zoltpos/pos-core/staff-roles'
import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { api } from '../shell/api'
import { pushIdleToCustomerDisplay } from '../shell/customer-display'
import { loadModule } from '../shell/load-module'
import { isTakingMoney } from './idle-holds'

export const CASHIER_CODE_LENGTH = 3
/** The setting with the till's own language, for whoever has not logged in yet. */
export const DEVICE_LANG_KEY = 'device.lang'

const AFTER_PAYMENT_MS = 30_000

/** A staff member as the check of the PIN answered it; the staff list may add more. */
export interface Staff {
  id: string
  name: string
  role: string
  color?: string | null
  is_supervisor?: number | boolean | string | null
}

interface Auth {
  currentStaff: Staff | null
  isAuthenticated: boolean
  /** The login outlives a restart of the interface. */
  stayLoggedIn: boolean
  login(staff: Staff): void
  logout(): void
  setStayLoggedIn(on: boolean): void
  refreshCurrentStaff(): Promise<void>
}

export const useAuthStore = create<Auth>()(
  persist(
    (set, get) => ({
      currentStaff: null,
      isAuthenticated: false,
      stayLoggedIn: false,
      login(staff) {
        void pushIdleToCustomerDisplay(false)
        set({ currentStaff: staff, isAuthenticated: true })
        void preferences().then((prefs) => prefs.applyCashierPrefs(staff.id), ignore)
      },
      logout() {
        void pushIdleToCustomerDisplay(true)
        set({ currentStaff: null, isAuthenticated: false })
        void preferences().then((prefs) => prefs.clearCashierPrefs(), ignore)
      },
      setStayLoggedIn: (stayLoggedIn) => set({ stayLoggedIn }),
      async refreshCurrentStaff() {
        const id = get().currentStaff?.id
        if (!id) return
        const staff: (Staff & { active?: unknown })[] | null = await api.getStaff().catch(() => null)
        // Somebody else may have logged in while the list was read.
        const { currentStaff, logout } = get()
        const row = staff?.find((member) => member.id === id)
        if (!row || currentStaff?.id !== id) return
        if (!Number(row.active)) {
          // Nobody else would write down what a card has just paid.
          if (isTakingMoney()) setTimeout(() => void get().refreshCurrentStaff(), AFTER_PAYMENT_MS)
          else logout()
          return
        }
        if (row.is_supervisor !== currentStaff.is_supervisor || row.role !== currentStaff.role)
          set({ currentStaff: { ...currentStaff, ...row } })
      },
    }),
    {
      name: 'zoltpos-auth',
      storage: createJSONStorage(() => localStorage),
      partialize: ({ currentStaff, isAuthenticated, stayLoggedIn }) => ({
        currentStaff,
        isAuthenticated,
        stayLoggedIn,
      }),
      merge: (stored, fresh) => {
        const kept = stored as Partial<Auth> | undefined
        return kept?.stayLoggedIn ? { ...fresh, ...kept } : fresh
      },
    },
  ),
)

/** Asked after a wait: whether the cashier from before it is still there. */
export function sameCashier() {
  const { currentStaff } = useAuthStore.getState()
  return () => useAuthStore.getState().currentStaff?.id === currentStaff?.id
}

/** Whether a gate that asks for a supervisor lets the present cashier through. */
export const isCurrentStaffPrivileged = () => isSupervisorStaff(useAuthStore.getState().currentStaff)

const preferences = () => loadModule(() => import('./cashier-prefs'))
const ignore = () => {}
