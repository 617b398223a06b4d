import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { numberOf } from '@zoltpos/pos-core/money'

/** No bill loses more than this to a setting that this till doesn't have. */
const LARGEST = 0.1

/**
 * What cash is rounded to. A sale names the coin that its cashier was shown the bill in: the setting may have changed
 * while the customer looked for money.
 */
export function cashStep(db: Db, shown?: number): number {
  const now = numberOf(readSetting(db, 'cash_rounding'))
  return typeof shown === 'number' && shown >= 0 && shown <= Math.max(now, LARGEST) ? shown : now
}
