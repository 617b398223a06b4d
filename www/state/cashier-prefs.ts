import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { useAppStore } from './appearance'
import type { Appearance } from './appearance-options'
import { DEVICE_LANG_KEY, useAuthStore } from './auth'

const PUSH_MS = 900
const SETTLE_MS = 300

let timer: ReturnType<typeof setTimeout> | undefined
/** Above 0 while preferences are put in place: what changes then is nobody's new wish. */
let applying = 0

/** Saves the cashier's language and look in the back office, a moment after the last change. */
export function pushCashierPrefs() {
  const staffId = useAuthStore.getState().currentStaff?.id
  if (applying || !staffId) return
  // Taken now: after a quick logout the screen shows the till's own language and look again.
  const prefs = { lang: translator.resolvedLanguage, appearance: useAppStore.getState().personalAppearance }
  clearTimeout(timer)
  timer = setTimeout(() => void api.invoke('emp-prefs:push', staffId, prefs).catch(() => {}), PUSH_MS)
}

export async function applyCashierPrefs(staffId: string) {
  const here = () => useAuthStore.getState().currentStaff?.id === staffId
  if (!staffId) return
  const prefs = (await api.invoke('emp-prefs:pull', staffId).catch(() => null)) as {
    lang?: unknown
    appearance?: unknown
  } | null
  // The answer may come after the next cashier.
  if (!prefs || !here()) return
  await whileApplying(async () => {
    if (typeof prefs.lang === 'string' && prefs.lang) await speak(prefs.lang)
    const { appearance } = prefs
    if (here() && typeof appearance === 'object' && appearance && !Array.isArray(appearance))
      useAppStore.getState().applySessionAppearance(appearance as Partial<Appearance>)
  })
}

/** Gives the till back its own look and language after a logout. */
export const clearCashierPrefs = () =>
  whileApplying(async () => {
    await useAppStore
      .getState()
      .restoreDeviceAppearance()
      .catch(() => {})
    const language = await api.getSetting(DEVICE_LANG_KEY)
    if (language && !useAuthStore.getState().currentStaff) await speak(language)
  })

async function speak(language: string) {
  if (language !== translator.resolvedLanguage) await translator.changeLanguage(language)
}

async function whileApplying(step: () => Promise<void>) {
  applying++
  try {
    await step()
  } catch {
    // The screen stays as it is.
  } finally {
    setTimeout(() => applying--, SETTLE_MS)
  }
}
