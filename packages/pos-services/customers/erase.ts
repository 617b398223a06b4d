import type { Till } from '@zoltpos/till/till'

export interface Erasure {
  id: string
  /** What stands in the name's place. */
  label?: string
  staffId?: string | null
}

export type ErasureAnswer = { ok: true } | { ok: false; reason: string; status?: number }

export async function eraseCustomer(_till: Till, _erasure: Erasure): Promise<ErasureAnswer> {
  throw new Error('not built: eraseCustomer')
}
