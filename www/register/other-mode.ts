import type { OtherMode } from '@zoltpos/pos-services/orders/bill/mode'
import { translator } from '../shell/i18n/translator'
import { tell } from './message'

const TEXTS = {
  order_is_real: 'fiscal_errors.FDM_ORDER_IS_REAL',
  order_is_training: 'fiscal_errors.FDM_ORDER_IS_TRAINING',
} as const

export const isOtherMode = (reason: unknown): reason is OtherMode =>
  typeof reason === 'string' && reason in TEXTS

/** An order is served in the mode in which it was begun. True: the cashier knows now that this is the other one. */
export function tellOtherMode(answer: object): boolean {
  const reason = 'reason' in answer && answer.reason
  if (!isOtherMode(reason)) return false
  tell('err', translator.t(TEXTS[reason]), 6000)
  return true
}
