import type { SaleRefusal, SaleRequest } from '@zoltpos/pos-core/sale'
import type { CreatedReceipt } from '@zoltpos/sale-flow/created-receipt'
import { api } from '../shell/api'
import { requestIntegrityOverride } from './integrity-override'

/** A sale that the price list refused, and that nobody wanted to force. */
type CancelledSale = SaleRefusal & { integrity_cancelled: true }

/**
 * The one way to a receipt. When a price differs from the signed catalogue a supervisor may let the sale pass,
 * once: a second refusal goes back to the caller.
 */
export async function createReceiptWithIntegrity(
  sale: SaleRequest,
): Promise<CreatedReceipt | SaleRefusal | CancelledSale> {
  const answer = await api.createReceipt(sale)
  if (answer.reason !== 'integrity_blocked') return answer
  const grant = await requestIntegrityOverride(answer, String(sale.order_id ?? ''))
  return grant
    ? api.createReceipt({ ...sale, integrity_grant: grant })
    : { ...answer, integrity_cancelled: true }
}
