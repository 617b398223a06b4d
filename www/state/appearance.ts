import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { dominantColor, hexToHsl } from '../format/colour'
import { api } from '../shell/api'
import { updateCustomerDisplay } from '../shell/customer-display'
import {
  APPEARANCE_MEMBERS,
  type Appearance,
  DEFAULT_APPEARANCE,
  parseCloudAppearance,
} from './appearance-options'
import { applyAppearance } from './apply-appearance'

interface App {
  /** The mode last shown: the next start paints its first frame in it. */
  theme: Appearance['mode']
  sidebarOpen: boolean
  /** What is shown: the till's look with the cashier's own wishes over it. */
  appearance: Appearance
  deviceAppearance: Appearance
  personalAppearance: Partial<Appearance> | null
  /** The back office lets nobody choose a look of their own. */
  appearanceLocked: boolean
  /** The look has been applied once, or could not be read. Until then the page shows nothing: it would change at once. */
  loaded: boolean
  hydrateAppearance(): Promise<void>
  applySessionAppearance(patch: Partial<Appearance>): void
  restoreDeviceAppearance(): Promise<void>
  setAppearance(patch: Partial<Appearance>): void
  resetAppearance(): Promise<void>
}

export const useAppStore = create<App>()(
  persist(
    (set, get) => ({
      theme: 'dark',
      sidebarOpen: true,
      appearance: DEFAULT_APPEARANCE,
      deviceAppearance: DEFAULT_APPEARANCE,
      personalAppearance: null,
      appearanceLocked: true,
      loaded: false,
      async hydrateAppearance() {
        try {
          const { deviceAppearance, appearanceLocked } = await readDeviceAppearance()
          const personalAppearance = appearanceLocked ? null : get().personalAppearance
          const appearance = { ...deviceAppearance, ...personalAppearance }
          show(appearance)
          set({ appearance, deviceAppearance, personalAppearance, appearanceLocked, theme: appearance.mode })
        } finally {
          set({ loaded: true })
        }
      },
      applySessionAppearance(patch) {
        const { appearanceLocked, deviceAppearance, personalAppearance: before } = get()
        if (appearanceLocked) return
        const personalAppearance = { ...before, ...patch }
        const appearance = { ...deviceAppearance, ...personalAppearance }
        show(appearance)
        set({ appearance, personalAppearance, theme: appearance.mode })
      },
      async restoreDeviceAppearance() {
        set({ personalAppearance: null })
        await get().hydrateAppearance()
      },
      setAppearance(patch) {
        if (get().appearanceLocked) return
        get().applySessionAppearance(patch)
        void savePreferences()
      },
      async resetAppearance() {
        if (get().appearanceLocked) return
        await get().restoreDeviceAppearance()
        void savePreferences()
      },
    }),
    {
      name: 'zoltpos-app',
      storage: createJSONStorage(() => localStorage),
      partialize: ({ theme, sidebarOpen }) => ({ theme, sidebarOpen }),
    },
  ),
)

const savePreferences = () =>
  import('./cashier-prefs').then(
    (prefs) => prefs.pushCashierPrefs(),
    () => {},
  )

/** The till's own settings, over them the shop's, and the colour of its logo when nobody chose one. */
async function readDeviceAppearance() {
  const [values, shop, unlocked] = await Promise.all([
    Promise.all(APPEARANCE_MEMBERS.map((member) => api.getSetting(`appearance.${member}`))),
    api.getSetting('cloud.pos_appearance.global').then(parseCloudAppearance),
    api.getSetting('cloud.pos_appearance.unlocked'),
  ])
  const chosen = APPEARANCE_MEMBERS.map((member, at) => [member, values[at]] as const).filter(
    ([, value]) => value && value !== 'undefined' && value !== 'auto',
  )
  const deviceAppearance: Appearance = { ...DEFAULT_APPEARANCE, ...Object.fromEntries(chosen), ...shop }
  if (!shop?.primaryColor)
    deviceAppearance.primaryColor = (await primaryColorFromLogo()) ?? deviceAppearance.primaryColor
  return { deviceAppearance, appearanceLocked: unlocked !== '1' }
}

export async function primaryColorFromLogo(): Promise<string | null> {
  try {
    const [own, company] = await Promise.all(
      ['restaurant_logo_base64', 'company.logo_base64'].map((key) => api.getSetting(key)),
    )
    return await dominantColor(imageSource(own || company))
  } catch {
    return null
  }
}

/** A stored picture as an address: a bare value is a PNG, or what is named, in base64. */
export function imageSource(value: string | null | undefined, type = 'image/png'): string | undefined {
  const source = value?.trim()
  if (!source) return undefined
  return /^(data:|https?:|blob:|file:)/i.test(source) ? source : `data:${type};base64,${source}`
}

function show(appearance: Appearance) {
  if (typeof document !== 'undefined') applyAppearance(appearance)
  updateCustomerDisplay({ accent: hexToHsl(appearance.primaryColor), theme: appearance.mode })
}
