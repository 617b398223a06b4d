import { signSaleBeforeWrite } from '@zoltpos/fiscal-engine/sale-gate'
import { signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { errandsOf } from '@zoltpos/local-db/errands'
import type { SaleRefusal } from '@zoltpos/pos-core/sale'
import { isClosedByPeer } from '@zoltpos/pos-services/orders/peers/ended-elsewhere'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { CheckedSale } from './checked-sale'
import type { CreatedReceipt } from './created-receipt'
import { uploadSale } from './upload-sale'
import { type AskedSale, SALE } from './write-sale'

/**
 * Somebody holds the paper that the printer didn't confirm: the sale that it was printed for ends with it, whatever became
 * of the bill since. Null when that doesn't answer who asks.
 */
export async function endWithPaper(
  till: Till,
  { order_id, total, request: { rt_seen, payment_id } }: CheckedSale,
  patienceMs: number,
): Promise<CreatedReceipt | SaleRefusal | null> {
  if (!rt_seen?.doc || !rt_seen.z || isClosedByPeer(till.db, order_id)) return null
  const printed = errandsOf<AskedSale, FiscalAnswer>(till.db, SALE.kind, order_id).findLast(
    ({ told }) => told,
  )
  if (!printed) return null
  const { sale } = printed.asked
  const request = { ...sale.request, rt_seen, payment_id }
  const asked = { ...printed.asked, sale: { ...sale, request } }
  const done = await signThenWrite(till, SALE, { subject: order_id, asked }, (errand) =>
    signSaleBeforeWrite(till.fiscal, request, errand),
  )
  if (!done.ok) return done
  const { answer } = done.written
  if (till.cloud.token()) await uploadSale(till, answer.id, request, patienceMs)
  // Asked for another amount: the bill, which counts this receipt now, says what is still owed.
  return sale.total === total ? answer : null
}
