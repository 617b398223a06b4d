/*
 * Turns the refusal of a sale into the text that the cashier reads. Fiscal errors go to their own
 * text first, and the rest are looked up by reason in one table, whose entries take amounts or the
 * message from the refusal where they need them. What was already paid is read from the screen
 * store at the moment of asking.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRefusal, SaleRefusalReason } from '@zoltpos/pos-core/sale'
import { formatMoney } from '../../format/money'
import type { CloseRecord } from '../../payment/payable'
import { translator } from '../../shell/i18n/translator'
import { fiscalRefusalText } from '../../state/fiscal-texts'
import { usePosScreenStore } from '../screen'

const { t } = translator

const amountsOf = ({ asked = 0, due = 0 }: SaleRefusal) => ({
  shown: formatMoney(asked),
  real: formatMoney(due),
})
/**
 * An empty message counts as none and gives way to the reason.
 */
const asItIs = ({ reason, message }: SaleRefusal) =>
  t('pos.receipt_refused', { reason: message || reason || '?' })

/** Where money waits here as well, each till would send the cashier to the other. */
export const moneyElsewhereText = (euros: number): string =>
  t(usePosScreenStore.getState().prepaidLines.length ? 'tables.money_at_both' : 'tables.money_elsewhere', {
    amount: formatMoney(euros),
    button: t('pos.split_bill'),
  })

/**
 * Typed by the full set of reasons, so a new reason doesn't compile until it has a text here.
 */
const TEXTS: Record<SaleRefusalReason, (refusal: SaleRefusal) => string> = {
  order_not_found: asItIs,
  order_ended: () => t('pos.order_ended'),
  order_changed: () => t('tables.changed_elsewhere'),
  already_paid: asItIs,
  paid_in_part: (refusal) => t('pos.total_mismatch', amountsOf(refusal)),
  paid_elsewhere: () => t('tables.paid_elsewhere'),
  money_elsewhere: ({ due = 0 }) => moneyElsewhereText(due),
  busy: () => t('tables.busy_elsewhere'),
  owes_customer: (refusal) => t('pos.total_mismatch', amountsOf(refusal)),
  invalid_payments: () => t('pos.receipt_refused_payments'),
  not_clocked_in: () => t('time_clock.sale_refused'),
  integrity_blocked: () => t('integrity.still_blocked'),
  fdm_refused: asItIs,
  rt_refused: asItIs,
}

/** Why a receipt was refused: of a whole sale, or of one part of a split bill. */
export function refusalText(
  refusal: SaleRefusal,
  context: 'sale' | 'slice',
  close: Pick<CloseRecord, 'card'> | undefined,
): string {
  if (refusal.fiscal_error && refusal.reason !== 'not_clocked_in') {
    // Card money of this sale plus the payments made before: a card of 20 and 5 prepaid give 25.
    // With nothing paid the text gets an empty string instead of a zero amount.
    const paid = r2((close?.card ?? 0) + sumPayments(usePosScreenStore.getState().prepaidLines))
    return fiscalRefusalText(refusal, context, paid > 0 ? formatMoney(paid) : '')
  }
  return (refusal.reason ? TEXTS[refusal.reason] : asItIs)(refusal)
}
