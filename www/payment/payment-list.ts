import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { formatMoney } from '../format/money'
import { translator } from '../shell/i18n/translator'

/** One payment a line, for a message. */
export const listPayments = (lines: readonly Pick<PaymentLine, 'media' | 'label' | 'amount'>[]) =>
  lines
    .map(
      ({ media, label, amount }) => `${label || translator.t(`pos.media.${media}`)} ${formatMoney(amount)}`,
    )
    .join('\n')
