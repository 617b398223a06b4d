import type { Outbox } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import type { OutboundPending } from './pending'

/** One pass over every queue towards the back office, never two at once. `immediate` tries rested rows again. */
export async function flushOutbound(_till: Till, _immediate: boolean): Promise<void> {
  throw new Error('not built: flushOutbound')
}

/** Sends one queue now, as `createCloud` asks for it; nobody waits. */
export function flushOutbox(_till: Till, _outbox: Outbox): void {
  throw new Error('not built: flushOutbox')
}

/** Passes 2 s after start, on every return of the network and every 60 s. */
export function startOutbound(_till: Till): () => void {
  throw new Error('not built: startOutbound')
}

/** Sends until nothing waits or nothing moves any more; a local reset needs it. */
export async function drainAllOutboxes(
  _till: Till,
): Promise<{ online: boolean; pending: Omit<OutboundPending, 'total'>; total: number }> {
  throw new Error('not built: drainAllOutboxes')
}
