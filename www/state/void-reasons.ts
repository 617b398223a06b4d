import { create } from 'zustand'
import { api } from '../shell/api'
import { sameCashier } from './auth'

interface VoidReasonConfig {
  enabled: boolean
  /** From this amount on a removal needs a reason. */
  threshold: number
  reasons: string[]
  allow_other: boolean
}

const DEFAULT_VOID_REASON_CONFIG: VoidReasonConfig = {
  enabled: true,
  threshold: 10,
  reasons: ['Client', 'Promo NOK', 'Erreur Scan', 'Prix NOK'],
  allow_other: false,
}

type VoidAnswer = { proceed: boolean; reason?: string; kitchenReturn?: boolean }

interface Question {
  /** Tells two questions in a row apart. */
  id: number
  amount: number
  productName: string
  config: VoidReasonConfig
  sentToKitchen: boolean
  resolve: (answer: VoidAnswer) => void
}

interface VoidReasons {
  pending: Question | null
  require(amount: number, productName: string, sentToKitchen?: boolean): Promise<VoidAnswer>
  submit(reason: string, kitchenReturn?: boolean): void
  cancel(): void
}

/** Asks why goods leave a ticket, above an amount and always when the kitchen already has them. */
export const useVoidReasonStore = create<VoidReasons>((set, get) => {
  let asked = 0
  const settle = (answer: VoidAnswer) => {
    const { pending } = get()
    set({ pending: null })
    pending?.resolve(answer)
  }
  return {
    pending: null,
    async require(amount, productName, sentToKitchen = false) {
      const stillHere = sameCashier()
      const config = await loadVoidReasonConfig()
      if (!sentToKitchen && (!config.enabled || amount < config.threshold)) return { proceed: true }
      if (!stillHere()) return { proceed: false }
      // The newest question is the one on screen; whoever asked before must not wait for ever.
      get().cancel()
      return new Promise((resolve) =>
        set({ pending: { id: ++asked, amount, productName, config, sentToKitchen, resolve } }),
      )
    },
    submit: (reason, kitchenReturn = false) => settle({ proceed: true, reason, kitchenReturn }),
    cancel: () => settle({ proceed: false }),
  }
})

export const requireVoidReason = (amount: number, productName: string, sentToKitchen: boolean) =>
  useVoidReasonStore.getState().require(amount, productName, sentToKitchen)

async function loadVoidReasonConfig(): Promise<VoidReasonConfig> {
  for (const key of ['cancellation.config', 'cloud.cancellation.config']) {
    try {
      const stored = JSON.parse((await api.getSetting(key)) ?? '')
      if (typeof stored === 'object' && stored) return readConfig(stored)
    } catch {
      // The next source.
    }
  }
  return DEFAULT_VOID_REASON_CONFIG
}

function readConfig({ enabled, threshold, reasons, allow_other }: Record<string, unknown>): VoidReasonConfig {
  const standard = DEFAULT_VOID_REASON_CONFIG
  return {
    enabled: enabled !== false,
    // The number 0 asks for every removal; a text that reads as 0 was never filled in.
    threshold: typeof threshold === 'number' ? threshold : Number(threshold) || standard.threshold,
    reasons: Array.isArray(reasons) && reasons.length > 0 ? reasons.map(String) : standard.reasons,
    allow_other: Boolean(allow_other),
  }
}
