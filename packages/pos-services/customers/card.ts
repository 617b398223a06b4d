import type { Till } from '@zoltpos/till/till'
import type { Customer } from './customers'

export function isLoyaltyCard(
  _till: Till,
  _code: string,
): { isCard: boolean; prefix: string; reserved: boolean } {
  throw new Error('not built: isLoyaltyCard')
}

export function lookupLoyaltyCard(
  _till: Till,
  _code: string,
): { found: boolean; card: string; customer: Customer | null } {
  throw new Error('not built: lookupLoyaltyCard')
}
