import type { Bill } from '@zoltpos/pos-core/bill'
import { roundToCashStep } from '@zoltpos/pos-core/money'

/** A bill that was paid in cash may lack a cent or two that no coin pays: that is all of it. */
export const leftToPay = ({ paid, due }: Bill, smallestCoin: number): number =>
  paid > 0 && roundToCashStep(due, smallestCoin) === 0 ? 0 : due
