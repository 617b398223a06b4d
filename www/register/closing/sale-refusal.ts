import { r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRefusal } from '@zoltpos/pos-core/sale'
import { formatMoney } from '../../format/money'
import type { CloseRecord } from '../../payment/payable'
import { translator } from '../../shell/i18n/translator'
import { fiscalRefusalText } from '../../state/fiscal-texts'
import { usePosScreenStore } from '../screen'

/** Why a receipt was refused: of a whole sale, or of one part of a split bill. */
export function refusalText(
  refusal: SaleRefusal,
  context: 'sale' | 'slice',
  close: Pick<CloseRecord, 'card'> | undefined,
): string {
  const { t } = translator
  if (refusal.reason === 'not_clocked_in') return t('time_clock.sale_refused')
  if (refusal.fiscal_error) {
    const paid = r2((close?.card ?? 0) + sumPayments(usePosScreenStore.getState().prepaidLines))
    return fiscalRefusalText(refusal, context, paid > 0 ? formatMoney(paid) : '')
  }
  if (refusal.reason === 'integrity_blocked') return t('integrity.still_blocked')
  if (refusal.reason === 'invalid_payments') return t('pos.receipt_refused_payments')
  if (refusal.reason === 'paid_in_part' || refusal.reason === 'owes_customer') {
    const [shown, real] = [refusal.asked, refusal.due].map((amount) => formatMoney(amount ?? 0))
    return t('pos.total_mismatch', { shown, real })
  }
  if (refusal.reason === 'money_elsewhere')
    return t('tables.money_elsewhere', { amount: formatMoney(refusal.due ?? 0) })
  if (refusal.reason === 'paid_elsewhere') return t('tables.paid_elsewhere')
  if (refusal.reason === 'order_changed') return t('tables.changed_elsewhere')
  if (refusal.reason === 'busy') return t('tables.busy_elsewhere')
  return t('pos.receipt_refused', { reason: refusal.message || refusal.reason || '?' })
}
