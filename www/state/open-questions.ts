import { useAuthStore } from './auth'
import { useDialogStore } from './dialogs'
import { useSupervisorStore } from './supervisor'
import { useVoidReasonStore } from './void-reasons'

const QUESTIONS = [useDialogStore, useSupervisorStore, useVoidReasonStore]

/**
 * Whoever comes next would answer what the cashier before was asked. Every end of a login settles it as cancelled,
 * until the answered function is called.
 */
export const cancelQuestionsAtLogout = () =>
  useAuthStore.subscribe((now, before) => {
    if (!before.isAuthenticated || now.currentStaff?.id === before.currentStaff?.id) return
    for (const question of QUESTIONS) question.getState().cancel()
  })
