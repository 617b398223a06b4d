import type { CustomerDisplayState } from '@zoltpos/pos-core/customer-display'
import { create } from 'zustand'
import { formatAmount } from '../format/money'
import { quantityText as written } from '../format/quantity'
import { api } from '../shell/api'

const THANKS_MS = 6_000

export const useShown = create<CustomerDisplayState>(() => ({ mode: 'idle', business_name: 'ZoltPos' }))

let thanks: ReturnType<typeof setTimeout> | undefined

/** Lays a patch over what is shown; a thanked customer makes room for the next one. */
function apply(patch: Partial<CustomerDisplayState>) {
  const before = useShown.getState().mode
  useShown.setState(patch)
  const { mode } = useShown.getState()
  if (mode === before) return
  clearTimeout(thanks)
  if (mode === 'thanks')
    thanks = setTimeout(() => useShown.setState({ mode: 'idle', cart: [], total: 0 }), THANKS_MS)
}

/** Answers the function that stops listening. */
export const followSale = () => api.onCustomerDisplayState(apply)

export const shownName = ({ business_name }: Pick<CustomerDisplayState, 'business_name'>) =>
  business_name || 'ZoltPos'

export function brandInitials(name: string): string {
  const words = name.trim().split(/\s+/).filter(Boolean)
  if (words.length === 0) return 'Z'
  const letters = words.length === 1 ? words[0]!.slice(0, 2) : words[0]![0]! + words[1]![0]!
  return letters.toUpperCase()
}

/** Weighed goods and what is given back with two decimals. */
export const quantityText = (qty: number) => `${qty < 1 ? formatAmount(qty) : written(qty)} ×`
