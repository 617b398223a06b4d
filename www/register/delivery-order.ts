import { lastAnswer } from './catalogue'

interface Journal {
  state?: { entries?: Record<string, { source?: string; localOrderId?: string | null }> }
}

/** Whether an order came from a delivery platform; the journal of outside orders knows. */
export const injectedDeliveryOrder = lastAnswer((orderId: string | null): boolean => {
  if (!orderId) return false
  try {
    const journal: Journal = JSON.parse(localStorage.getItem('zoltpos-injected-orders') ?? '{}')
    return Object.values(journal.state?.entries ?? {}).some(
      (entry) => entry.source === 'delivery' && entry.localOrderId === orderId,
    )
  } catch {
    return false
  }
})
