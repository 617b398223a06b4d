import { setCountry } from '../format/locale'
import { setCurrency } from '../format/money'
import { watchPendingOrders } from '../frame/pending-orders'
import { api } from '../shell/api'
import { pushCustomerDisplay, updateCustomerDisplay } from '../shell/customer-display'
import { translator } from '../shell/i18n/translator'
import { useAppStore } from '../state/appearance'
import { useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { useDeviceModeStore } from '../state/device-mode'
import { cancelQuestionsAtLogout } from '../state/open-questions'
import { usePhoneEventsStore } from '../state/phone-events'
import { loadBranding } from '../state/shop'
import { uiNews } from '../state/unread'

/** Fills the stores and keeps them in step with the main process. Answers the function that ends it. */
export function wireInterface() {
  const { hydrateAppearance } = useAppStore.getState()
  const { refreshCurrentStaff } = useAuthStore.getState()
  const { hydrate } = useConfigStore.getState()
  const look = () => hydrateAppearance().catch(ignore)

  void hydrate()
  void look().then(restoreLogin)
  void readProfile()

  const ends = [
    api.onCloudSyncApplied(() => void look()),
    api.onCloudSyncApplied(() => void refreshCurrentStaff()),
    api.onCloudSyncApplied(() => void readProfile()),
    api.onFlagsChanged(() => void hydrate()),
    api.onPhoneEvent(usePhoneEventsStore.getState().apply),
    cancelQuestionsAtLogout(),
  ]
  let ended = false
  void useDeviceModeStore
    .getState()
    .load()
    .then(() => {
      if (!ended) ends.push(useDeviceModeStore.getState().mode === 'kds' ? tellLanguage() : wireTill())
    })
  return () => {
    ended = true
    for (const end of ends) end()
  }
}

async function readProfile() {
  const profile = await api.fiscalProfileGet().catch(ignore)
  if (!profile) return
  setCurrency(profile.currency)
  setCountry(profile.country)
}

/** Somebody who stayed logged in over the restart. */
async function restoreLogin() {
  const { currentStaff, isAuthenticated, refreshCurrentStaff } = useAuthStore.getState()
  if (!isAuthenticated || !currentStaff?.id) return
  await refreshCurrentStaff()
  const { applyCashierPrefs } = await import('../state/cashier-prefs')
  if (useAuthStore.getState().isAuthenticated) await applyCashierPrefs(currentStaff.id)
}

/** The main process writes its own texts in the language of the interface. */
function tellLanguage() {
  const tell = () => void api.setSetting('app_language', translator.resolvedLanguage ?? 'fr').catch(ignore)
  tell()
  return onLanguage(tell)
}

function wireTill() {
  const speak = () => updateCustomerDisplay({ lang: translator.resolvedLanguage })
  const close = () => {
    if (!useAuthStore.getState().isAuthenticated)
      pushCustomerDisplay({ mode: 'closed', pole: { closed: translator.t('pos.pole_closed') } })
  }
  speak()
  close()
  // A page that was reloaded took the article's card with it; the customer would see nothing else any more.
  updateCustomerDisplay({ product_info: null })
  void showBranding()
  const ends = [
    watchPendingOrders(),
    api.onFloorReplaced(() => uiNews('info', translator.t('tables.plan_replaced'))),
    tellLanguage(),
    onLanguage(() => {
      speak()
      close()
      void import('../state/cashier-prefs').then((prefs) => prefs.pushCashierPrefs(), ignore)
    }),
    useAuthStore.subscribe((now, before) => {
      if (now.isAuthenticated !== before.isAuthenticated) close()
    }),
  ]
  return () => {
    for (const end of ends) end()
  }
}

/** Before the first set-up is done the till has no name to show. */
async function showBranding() {
  try {
    const [branding, onboarding] = await Promise.all([loadBranding(), api.getSetting('onboarding_completed')])
    updateCustomerDisplay(onboarding === '1' ? branding : { ...branding, business_name: '' })
  } catch {
    // The display keeps what it shows.
  }
}

function onLanguage(heard: () => void) {
  translator.on('languageChanged', heard)
  return () => translator.off('languageChanged', heard)
}

const ignore = () => {}
