/*
 * Works out how much meal vouchers may still pay and asks the cashier for an amount within that.
 * An amount is only returned, not recorded; the caller does that.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { mealVoucherRemaining } from '@zoltpos/pos-core/payment-step'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { formatMoney } from '../format/money'
import { translator } from '../shell/i18n/translator'
import { uiAlert, uiPrompt } from '../state/dialogs'
import type { Amounts } from './amounts'
import type { PayableBill } from './payable'

/** Only some goods may be paid with them, and no more than is left. */
export function leftForMealVouchers(
  { rest }: Pick<Amounts, 'rest'>,
  { prepaid, mealCap }: Pick<PayableBill, 'prepaid' | 'mealCap'>,
  extra: readonly PaymentLine[],
): number {
  if (mealCap === undefined) return rest
  // Vouchers on the order and those of this dialog use up the same cap: 8 and 4 make 12.
  const vouchers = [...prepaid, ...extra].filter(({ media }) => media === 'meal_voucher')
  return mealVoucherRemaining(mealCap, r2(vouchers.reduce((sum, { amount }) => sum + amount, 0)), rest)
}

/** What the customer's vouchers pay; null when nothing came of it. `limit` is asked again after the answer. */
export async function askMealVoucherAmount(
  limit: () => number,
  { typed, rest }: Pick<Amounts, 'typed' | 'rest'>,
): Promise<number | null> {
  const { t } = translator
  const title = t('pos.media.meal_voucher')
  const most = limit()
  if (!(most > 0)) {
    void uiAlert(t('pos.meal_none_eligible'), title)
    return null
  }
  const answer = await uiPrompt({
    title,
    message: t(most < rest ? 'pos.meal_amount_prompt_partial' : 'pos.meal_amount_prompt', {
      max: formatMoney(most),
    }),
    numeric: true,
    initial: Math.min(typed ?? most, most).toFixed(2),
  })
  if (answer === null) return null
  const amount = r2(Number(answer.replace(',', '.')))
  // The limit is read again because the bill may have changed while the prompt was open. The small
  // margin keeps a rounding remainder from refusing the exact maximum.
  if (amount > 0 && amount <= limit() + 1e-9) return amount
  void uiAlert(t('pos.meal_amount_invalid', { max: formatMoney(limit()) }), title)
  return null
}
