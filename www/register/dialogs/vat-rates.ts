import { useEffect, useState } from 'react'
import { api } from '../../shell/api'

const FALLBACK_VAT_RATES = [4, 10, 22]
const FALLBACK = { rates: FALLBACK_VAT_RATES, usual: 10 }

/** The rates of the shop's country, and the one that is chosen at first. Null until they are known. */
export function useVatRates() {
  const [known, setKnown] = useState<typeof FALLBACK | null>(null)
  useEffect(() => void readRates().then(setKnown), [])
  return known
}

async function readRates() {
  try {
    const profile = await api.fiscalProfileGet()
    const rules = profile?.country ? await api.fiscalRules(profile.country) : null
    return ratesOf(rules) ?? FALLBACK
  } catch {
    return FALLBACK
  }
}

export function ratesOf(rules: { vatRates?: unknown; defaultVat?: unknown } | null | undefined) {
  const told = Array.isArray(rules?.vatRates) ? rules.vatRates : []
  const valid = told.filter((rate): rate is number => Number.isFinite(rate) && rate >= 0)
  if (valid.length === 0) return null
  const rates = [...new Set([0, ...valid])].sort((a, b) => a - b)
  const usual = rates.find((rate) => Math.abs(rate - Number(rules?.defaultVat)) <= 0.005)
  return { rates, usual: usual ?? rates.at(-1)! }
}
