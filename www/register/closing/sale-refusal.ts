import type { SaleRefusal } from '@zoltpos/pos-core/sale'
import { translator } from '../../shell/i18n/translator'
import { fiscalRefusalText } from '../../state/fiscal-texts'

/** Why a receipt was refused: of a whole sale, or of one part of a split bill. */
export function refusalText(refusal: SaleRefusal, context: 'sale' | 'slice'): string {
  const { t } = translator
  if (refusal.reason === 'not_clocked_in') return t('time_clock.sale_refused')
  if (refusal.fiscal_error) return fiscalRefusalText(refusal, context)
  if (refusal.reason === 'integrity_blocked') return t('integrity.still_blocked')
  if (refusal.reason === 'invalid_payments') return t('pos.receipt_refused_payments')
  if (refusal.reason === 'paid_elsewhere') return t('tables.paid_elsewhere')
  return t('pos.receipt_refused', { reason: refusal.message || refusal.reason || '?' })
}
