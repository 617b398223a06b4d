import type { OnlineOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { type IntakeEntry, intakeKey } from '@zoltpos/pos-core/intake'
import { api } from '../shell/api'
import { useInjectedOrdersStore } from '../state/intake'

const journal = () => useInjectedOrdersStore.getState()

/** The list may still name what was handed over or refused here. */
export const answeredOnline = new Set<string>()

export const resolveOnline = (id: string, action: string, pickupAt?: string | null) =>
  api.invoke('online:resolve', id, action, pickupAt)

/** What its guest hasn't heard yet of an order that this till has taken in. */
function newsOf(
  { status }: OnlineOrder,
  entry: IntakeEntry,
): [action: string, pickupAt?: string | null] | null {
  const { outcome, fired, resolved, resolveAction, pickupAt } = entry
  if (status !== 'pending' && status !== 'confirmed') return null
  if (outcome === 'cancelled') return ['reject']
  if (!fired) return null
  if (status === 'pending') return resolved ? null : [resolveAction, pickupAt]
  return outcome === 'ready' || outcome === 'sold' ? ['ready'] : null
}

/** Tells the guests what has become of their orders, also while the page is closed. What fails is told the next time. */
export async function settleOnlineOrders(orders: OnlineOrder[]) {
  await journal().load()
  for (const order of orders) {
    const key = intakeKey('online', order.id)
    const entry = journal().entries[key]
    const news = entry && !answeredOnline.has(order.id) && newsOf(order, entry)
    if (!news) continue
    const answer = await resolveOnline(order.id, ...news).catch(() => null)
    if (!answer?.ok) continue
    if (news[0] === 'reject' || news[0] === 'ready') answeredOnline.add(order.id)
    const now = journal().entries[key]
    if (now) await journal().put(key, { ...now, resolved: true })
  }
}
