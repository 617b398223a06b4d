import { isBehindCritical } from '@zoltpos/pos-core/versions'
import { useEffect } from 'react'
import { criticalUpdateView, subscribeCriticalUpdate, useCriticalUpdateStore } from './critical-update'

/** What the till shows of an update that should not wait: nothing, a badge, or the question. */
export function useCriticalUpdate() {
  const { current, critical, snoozed, scheduled, wanted, now, ...actions } = useCriticalUpdateStore()
  useEffect(subscribeCriticalUpdate, [])
  const behind = isBehindCritical(current, critical)
  return {
    ...actions,
    behind,
    view: criticalUpdateView({ behind, snoozedUntil: snoozed, scheduledAt: scheduled, wanted, now }),
    version: critical,
    scheduledAt: scheduled,
  }
}
