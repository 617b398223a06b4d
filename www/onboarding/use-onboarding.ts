/*
 * Keeps the answers of the first set-up in React state and writes them to the till in one go at
 * the end. A country that the till already knows replaces the untouched answers after mounting;
 * from then on each change is merged in as a patch. Finishing hands the whole set to storeChoices,
 * which marks the set-up as complete only after all else is stored, so a failure on the way leaves
 * it open.
 */
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { setCountry } from '../format/locale'
import { api } from '../shell/api'
import { BUSINESS_PRESETS } from '../state/business-types'
import { useConfigStore } from '../state/config'

export const STEPS = ['country', 'business', 'modules', 'shop'] as const
export type Step = (typeof STEPS)[number]

export const COUNTRIES = [
  { code: 'IT', flag: 'it', label: 'Italia', currency: 'EUR', note: 'onboarding.fiscal_note_it' },
  { code: 'BE', flag: 'be', label: 'Belgique / België', currency: 'EUR', note: 'onboarding.fiscal_note_be' },
] as const

export interface Choices {
  country: (typeof COUNTRIES)[number]['code']
  fiscalRequired: boolean
  businessType: string
  modules: ReadonlySet<string>
  name: string
  address: string
  vat: string
}

/**
 * The object itself is the mark for "nothing chosen yet": useOnboarding compares by reference, so
 * a copy with equal values would count as touched.
 */
export const UNTOUCHED: Choices = {
  country: 'IT',
  fiscalRequired: true,
  businessType: 'restaurant',
  modules: new Set(),
  name: '',
  address: '',
  vat: '',
}

export type Onboarding = ReturnType<typeof useOnboarding>

export function useOnboarding() {
  const navigate = useNavigate()
  const [choices, setChoices] = useState(UNTOUCHED)
  const [at, setAt] = useState(0)
  const [busy, setBusy] = useState(false)
  useEffect(() => {
    // The profile arrives late. Whatever was changed in the meantime has made a new object, and
    // then the known answers are dropped rather than laid over it.
    const begin = (known: Choices) => setChoices((before) => (before === UNTOUCHED ? known : before))
    // Nobody has chosen a country, then.
    knownChoices().then(begin, () => {})
  }, [])
  const change = (patch: Partial<Choices>) => setChoices((before) => ({ ...before, ...patch }))
  return {
    choices,
    change,
    /** A trade brings its modules, also when it is chosen again. */
    chooseBusiness: (businessType: string) =>
      change({ businessType, modules: new Set(BUSINESS_PRESETS[businessType]) }),
    // Works on a copy, as the set in the state must not change in place. `delete` gives false for
    // an absent key, which is then added.
    toggleModule(key: string) {
      const modules = new Set(choices.modules)
      if (!modules.delete(key)) modules.add(key)
      change({ modules })
    },
    step: STEPS[at]!,
    number: at + 1,
    // Has no bounds of its own: a step back from the first or on from the last would leave `step`
    // undefined.
    go: (steps: 1 | -1) => setAt(at + steps),
    busy,
    async finish() {
      setBusy(true)
      try {
        await storeChoices(choices)
        void navigate('/', { replace: true })
      } catch {
        // What is stored stays; another press writes all of it again.
      }
      setBusy(false)
    },
  }
}

/** A till that was reset still knows its country: a Belgian one that only "continues" goes on signing. */
export async function knownChoices(): Promise<Choices> {
  const profile = await api.fiscalProfileGet()
  const country = COUNTRIES.find(({ code }) => code === profile?.country)?.code
  // Takes over only the country and the fiscal duty. No profile, or a country that isn't offered,
  // gives UNTOUCHED itself.
  return country ? { ...UNTOUCHED, country, fiscalRequired: profile.fiscalRequired } : UNTOUCHED
}

export async function storeChoices(choices: Choices) {
  const { country, fiscalRequired, businessType, modules, name, address, vat } = choices
  const { currency } = COUNTRIES.find(({ code }) => code === country)!
  await api.fiscalProfileUpdate({
    country,
    currency,
    fiscal_required: fiscalRequired,
    ...(vat && { vat_number: vat }),
  })
  setCountry(country)
  const config = useConfigStore.getState()
  await config.applyConfig({ businessType, enabledFlags: modules })
  const details = { restaurant_name: name, restaurant_address: address, restaurant_vat: vat }
  // An answer left empty is skipped, so it doesn't blank a setting that is already there.
  for (const [key, value] of Object.entries(details)) if (value) await api.setSetting(key, value)
  await config.completeOnboarding()
}
