import { isSupervisorStaff } from '@zoltpos/pos-core/staff-roles'
import { useAuthStore } from '../state/auth'

export const useMayEditFloor = () => useAuthStore((state) => isSupervisorStaff(state.currentStaff))
