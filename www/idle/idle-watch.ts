import { createStore } from 'zustand'
import { api } from '../shell/api'
import { pushCustomerDisplay } from '../shell/customer-display'
import { useAuthStore } from '../state/auth'
import { anyIdleHold, useIdleHoldStore } from '../state/idle-holds'
import { type IdleConfig, readIdleConfig, veillePayload } from './idle-config'

interface Idle {
  config: IdleConfig | null
  /** The screensaver shows. */
  resting: boolean
}

/** Rests the till when nobody uses it, and while nobody is logged in. */
export function createIdleWatch() {
  const store = createStore<Idle>(() => ({ config: null, resting: false }))
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Somebody uses the till, or something changed: the full time begins anew. */
  function arm() {
    clearTimeout(timer)
    const { config, resting } = store.getState()
    if (config?.enabled && !resting && !anyIdleHold()) timer = setTimeout(rest, config.timeoutMs)
  }

  function rest() {
    const { config } = store.getState()
    if (!config) return
    store.setState({ resting: true })
    pushCustomerDisplay(veillePayload(config))
    const { isAuthenticated, logout } = useAuthStore.getState()
    if (config.logout && isAuthenticated) logout()
  }

  function wake() {
    if (!store.getState().resting) return
    store.setState({ resting: false })
    pushCustomerDisplay({ veille: false })
    arm()
  }

  const nobody = () => !useAuthStore.getState().isAuthenticated

  async function refresh() {
    const config = await readIdleConfig()
    const { config: before, resting } = store.getState()
    if (resting && !config.enabled) wake()
    const begins = config.enabled && !before?.enabled
    const rests = resting || (begins && nobody() && !anyIdleHold())
    store.setState({ config, resting: config.enabled && rests })
    arm()
  }

  /** Answers the function that ends it. */
  function attach() {
    void refresh()
    const ends = [
      // A till in kiosk mode never gets the focus anew.
      api.onSettingsChanged(() => void refresh()),
      useAuthStore.subscribe((now, before) => {
        if (now.isAuthenticated === before.isAuthenticated) return
        if (nobody() && store.getState().config?.enabled) store.setState({ resting: true })
        arm()
      }),
      useIdleHoldStore.subscribe(() => {
        // The first set-up begins right after somebody was logged out.
        if (anyIdleHold()) wake()
        arm()
      }),
    ]
    return () => {
      clearTimeout(timer)
      for (const end of ends) end()
    }
  }

  return { store, attach, refresh, active: arm, wake }
}
