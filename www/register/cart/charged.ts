import { DUST, unitsSettled } from '@zoltpos/pos-core/settled'
import { formatMoney } from '../../format/money'
import { translator } from '../../shell/i18n/translator'
import { tell } from '../message'
import { usePosScreenStore } from '../screen'
import type { CartLine } from './cart'
import { rowId } from './stored-line'

// What receipts have charged stays on the bill until it is refunded. The till decides; the register knows it earlier.

export const sayCharged = (euros: number) =>
  tell('err', translator.t('pos.special.cancel_current_receipts', { amount: formatMoney(euros) }), 5000)

export const hasPaidPart = (line: CartLine): boolean =>
  (usePosScreenStore.getState().orderMeta.settled.qty[rowId(line)] ?? 0) > DUST

/** True: the line can't lose so much, and the cashier knows why. */
export function isCharged(line: CartLine, newQty: number): boolean {
  const { settled, paid_amount } = usePosScreenStore.getState().orderMeta
  const sold = line.unit_price > 0 ? unitsSettled(line.qty, settled.qty[rowId(line)]) : 0
  if (newQty >= Math.min(sold, line.qty)) return false
  sayCharged(paid_amount)
  return true
}
