import type { SaleRefusal, SaleRequest } from '@zoltpos/pos-core/sale'
import type { CreatedReceipt } from '@zoltpos/sale-flow/created-receipt'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { requestIntegrityOverride } from './integrity-override'
import { promptRtReference } from './rt-reference'

/** A sale that the price list refused, and that nobody wanted to force. */
type CancelledSale = SaleRefusal & { integrity_cancelled: true }

/**
 * The one way to a receipt. When a price differs from the signed catalogue a supervisor may let the sale pass,
 * once: a second refusal goes back to the caller.
 */
export async function createReceiptWithIntegrity(
  sale: SaleRequest,
): Promise<CreatedReceipt | SaleRefusal | CancelledSale> {
  const answer = await create(sale)
  if (answer.reason !== 'integrity_blocked') return answer
  const grant = await requestIntegrityOverride(answer, String(sale.order_id ?? ''))
  return grant ? create({ ...sale, integrity_grant: grant }) : { ...answer, integrity_cancelled: true }
}

/** Where the fiscal printer can't say whether the document came out, whoever finds it there ends the sale with it. */
async function create(sale: SaleRequest) {
  const answer = await api.createReceipt(sale)
  if (answer.ok !== false || answer.code !== 'OUTCOME_UNKNOWN') return answer
  const { t } = translator
  const rt_seen = await promptRtReference(null, null, {
    title: t('pos.rt_ref.seen_title'),
    zMsg: t('pos.rt_ref.seen_z'),
    docMsg: t('pos.rt_ref.seen_doc'),
  })
  return rt_seen ? api.createReceipt({ ...sale, rt_seen }) : answer
}
