import type { Till } from '@zoltpos/till/till'
import type { TicketContext } from './template'

export type TicketTill = Pick<Till, 'db' | 'settings' | 'clock' | 'fiscal'>

/** Everything that a stored receipt's ticket shows; null when there is no such receipt. */
export function buildReceiptTicketContext(
  _till: TicketTill,
  _receiptId: string,
  _copyEventId: string | null = null,
): TicketContext | null {
  throw new Error('not built: buildReceiptTicketContext')
}
