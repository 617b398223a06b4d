import { api } from '../../shell/api'

/**
 * A receipt can be written although its answer never comes. Ask for this before the receipt is made; the answered
 * function then says whether the order got one since. What can't be counted counts as not written.
 */
export async function watchReceipts(orderId: string): Promise<() => Promise<boolean>> {
  const count = () => api.invoke('db:receipts:count-for-order', orderId).catch(() => null)
  const before = await count()
  return async () => {
    const now = await count()
    return before !== null && now !== null && now > before
  }
}
