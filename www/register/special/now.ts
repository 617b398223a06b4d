/*
 * Gathers what the special functions depend on into one object: flags, screen shape, cart, staff
 * role, screen modes and a few settings. The stores are subscribed to, so a change there renders
 * the caller again, whereas the settings are read once per mount. `tilesOf` passes the result to
 * the functions' own `shown`, `disabled` and text callbacks.
 */
import { useEffect, useState } from 'react'
import { api } from '../../shell/api'
import { useAuthStore } from '../../state/auth'
import { useCartStore } from '../cart/cart'
import { useRegisterFlags } from '../flags'
import { usePosScreenStore } from '../screen'
import { useScreenShape } from '../screen-shape'

const KEYS = ['pos.refund_enabled', 'fdm.sce_enabled', 'fdm.profile_id', 'fdm.profile_kind']

/** What decides which functions there are, and which of them can be used. */
export function useRegisterNow() {
  const flags = useRegisterFlags()
  const { compact, numpadPopup, showNumpad } = useScreenShape()
  const isEmpty = useCartStore((cart) => cart.items.length === 0)
  const role = useAuthStore((auth) => auth.currentStaff?.role)
  const { holding, cancelling, refundMode, vidangeMode, editMode, catIcons, syncing, orderMeta } =
    usePosScreenStore()
  // These values hold until the settings have been read.
  const [settings, setSettings] = useState({ refundAllowed: true, fdmOn: false, isFdmTerminal: false })
  useEffect(() => {
    let closed = false
    // One failed read rejects them all, so the defaults above then stay as a whole.
    Promise.all(KEYS.map((key) => api.getSetting(key))).then(
      ([refund, sce, profile, kind]) => {
        const fdmOn = sce === '1'
        const isFdmTerminal = fdmOn && Boolean(profile) && kind === 'terminal'
        // Any stored value but '0', a missing one included, allows refunds.
        if (!closed) setSettings({ refundAllowed: refund !== '0', fdmOn, isFdmTerminal })
      },
      () => {},
    )
    return () => {
      closed = true
    }
  }, [])
  return {
    ...settings,
    flags,
    compact,
    numpadPopup,
    showNumpad,
    isEmpty,
    hasCustomer: orderMeta.customer !== null,
    canManageCatalogue: role === 'admin' || role === 'manager',
    holding,
    cancelling,
    refundMode,
    vidangeMode,
    editMode,
    catIcons,
    syncing,
  }
}

export type RegisterNow = ReturnType<typeof useRegisterNow>
