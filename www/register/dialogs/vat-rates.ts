import { useEffect, useState } from 'react'
import { api } from '../../shell/api'
import { FALLBACK_VAT_RATES, vatRatesFromRules } from '../cart/line-rules'

const FALLBACK = { rates: FALLBACK_VAT_RATES, usual: 10 }

/** The rates of the shop's country, and the one that is chosen at first. Null until they are known. */
export function useVatRates() {
  const [known, setKnown] = useState<typeof FALLBACK | null>(null)
  useEffect(() => void vatRates().then(setKnown), [])
  return known
}

export async function vatRates() {
  try {
    const profile = await api.fiscalProfileGet()
    const rules = profile?.country ? await api.fiscalRules(profile.country) : null
    return ratesOf(rules) ?? FALLBACK
  } catch {
    return FALLBACK
  }
}

function ratesOf(rules: { vatRates?: unknown; defaultVat?: unknown } | null | undefined) {
  const rates = vatRatesFromRules(rules)
  const usual = rates?.find((rate) => Math.abs(rate - Number(rules?.defaultVat)) <= 0.005)
  return rates && { rates, usual: usual ?? rates.at(-1)! }
}
