export type ActiveStatus = 'open' | 'in-progress' | 'ready'
export type OrderStatus = ActiveStatus | 'closed' | 'cancelled' | 'refunded'

/** Its receipt is written, or it was cancelled: nobody may pay it a second time. */
export const hasEnded = (status: OrderStatus): boolean =>
  status === 'closed' || status === 'cancelled' || status === 'refunded'
