import type { OrderBill } from '@zoltpos/bill/totals'
import { ticketPromoLabel } from '@zoltpos/pos-core/promotions'

/** Order line id → what promotions took off it, as its ticket says it. */
export const promoLabels = ({ lines, promotions }: OrderBill): Record<string, string> =>
  Object.fromEntries(
    promotions.perLine.flatMap((taken, at) => {
      const label = ticketPromoLabel(taken)
      return label ? [[lines[promotions.index[at]!]!.id, label]] : []
    }),
  )
