import type { Till } from '@zoltpos/till/till'

export interface Redemption {
  order_id: string
  points: number
  staff_id?: string | null
}

export type RedemptionAnswer =
  | { ok: true; debited: number; euros: number; capped: boolean }
  | { ok: false; reason: 'no_customer' | 'insufficient' | 'nothing_due' }

export function redeemPoints(_till: Till, _redemption: Redemption): RedemptionAnswer {
  throw new Error('not built: redeemPoints')
}
