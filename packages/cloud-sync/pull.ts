import type { Till } from '@zoltpos/till/till'

export interface PullResult {
  /** Rows written. */
  applied: number
  ok: boolean
}

export async function syncOnce(_till: Till): Promise<PullResult> {
  throw new Error('not built: syncOnce')
}

/** First pull after 5 s, then at the pace that the shop chose. */
export function startPulls(_till: Till): () => void {
  throw new Error('not built: startPulls')
}

export async function markNotificationsRead(_till: Till, _ids: string[]): Promise<void> {
  throw new Error('not built: markNotificationsRead')
}
