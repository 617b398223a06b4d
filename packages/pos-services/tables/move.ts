import type { FiscalFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'

export type MergeRefusal = 'source_has_payments' | 'source_has_discount' | 'different_customers'

export type MoveAnswer =
  | { ok: true; mode: 'noop' }
  | { ok: true; mode: 'transferred' | 'merged'; targetOrderId: string }
  | { ok: false; reason: 'no source order' | MergeRefusal }
  | FiscalFailure

export async function transferTable(
  _till: Till,
  _source: string,
  _target: string,
  _staffId?: string | null,
): Promise<MoveAnswer> {
  throw new Error('not built: transferTable')
}

export async function mergeTables(
  _till: Till,
  _sources: string[],
  _target: string,
  _staffId?: string | null,
): Promise<MoveAnswer> {
  throw new Error('not built: mergeTables')
}
