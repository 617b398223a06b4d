/*
 * Keeps the shop's trade, its name, whether the first set-up is done and which modules are on, for
 * the interface to read. hydrate fills the store from the saved settings in one step, and nothing
 * else here turns loaded on. The two writers save first and change the store afterwards, so a
 * write that throws leaves the store as it was.
 */
import { create } from 'zustand'
import { api } from '../shell/api'
import { loadModule } from '../shell/load-module'
import { untilAnswered } from '../shell/until-answered'

interface Config {
  businessType: string
  onboardingCompleted: boolean
  companyName: string | null
  /** The modules that are switched on, such as "module.tables". */
  flags: ReadonlySet<string>
  /** Until then the guards of the routes show nothing. */
  loaded: boolean
  hydrate(): Promise<void>
  applyConfig(choice: { businessType: string; enabledFlags: Iterable<string> }): Promise<void>
  completeOnboarding(): Promise<void>
}

export const useConfigStore = create<Config>((set) => ({
  businessType: 'restaurant',
  onboardingCompleted: true,
  companyName: null,
  flags: new Set(),
  loaded: false,
  async hydrate() {
    const [businessType, onboarding, companyName, flags] = await untilAnswered(() =>
      Promise.all([
        api.getSetting('business_type'),
        api.getSetting('onboarding_completed'),
        api.getSetting('company_name'),
        api.getFlags() as Promise<{ key: string; enabled: unknown }[] | null>,
      ]),
    )
    // Missing settings fall back here: no onboarding value counts as '1', so as done, while '0'
    // opens it. A module is on only when enabled is the number 1.
    set({
      businessType: businessType || 'restaurant',
      onboardingCompleted: (onboarding ?? '1') === '1',
      companyName: companyName ?? null,
      flags: new Set((flags ?? []).filter((flag) => flag.enabled === 1).map((flag) => flag.key)),
      loaded: true,
    })
  },
  async applyConfig({ businessType, enabledFlags }) {
    const flags = new Set(enabledFlags)
    await api.setSetting('business_type', businessType)
    const { MODULES } = await loadModule(() => import('./module-catalog'))
    // Writes the whole catalogue, so a module left out of the choice is switched off.
    await api.setFlagsBulk(MODULES.map(({ key }) => ({ key, enabled: flags.has(key) })))
    set({ businessType, flags })
  },
  async completeOnboarding() {
    await api.setSetting('onboarding_completed', '1')
    set({ onboardingCompleted: true })
  },
}))

/** Whether a module is on, for a component. */
export const useFlag = (key: string) => useConfigStore((state) => state.flags.has(key))

/** What belongs to a module; without one it is always there. */
export interface OfModule {
  flag?: string
  /** Opens it as well. */
  orFlag?: string
}

/**
 * With flag "module.tables" and orFlag "module.kitchen" either module opens it; orFlag without
 * flag restricts nothing.
 */
export const isOpen = ({ flag, orFlag }: OfModule, flags: ReadonlySet<string>) =>
  !flag || flags.has(flag) || (orFlag !== undefined && flags.has(orFlag))
