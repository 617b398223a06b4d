import type { Till } from '@zoltpos/till/till'
import { loadVerifiedCatalog } from './catalogue'
import { chainState } from './chain'
import { verifyIntegrityLog } from './log'

/** Whether the price list, the chain of receipts and the log can still be trusted. */
export function integrityStatus(till: Pick<Till, 'db' | 'clock'>) {
  const { state, issued_at } = loadVerifiedCatalog(till)
  const chain = chainState(till.db)
  return {
    catalog_state: state,
    catalog_issued_at: issued_at,
    chain_id: chain?.chain_id ?? null,
    seq: chain?.seq ?? 0,
    log: verifyIntegrityLog(till.db),
  }
}
