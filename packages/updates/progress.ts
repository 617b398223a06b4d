import type { UpdateProgress } from '@zoltpos/pos-core/events'
import type { Events } from '@zoltpos/till/events'

const SPACING_MS = 250

/** Turns the bytes of a running download into news for the screens, four a second at most. */
export function downloadNews({
  version,
  size,
  now,
  tell,
}: {
  version: string
  size?: number
  now(): number
  tell(news: UpdateProgress): void
}) {
  const startedAt = now()
  let toldAt = Number.NEGATIVE_INFINITY
  return (received: number, announced: number | undefined) => {
    const at = now()
    if (at - toldAt < SPACING_MS) return
    toldAt = at
    const total = announced ?? size
    const speedBps = Math.round(received / Math.max(0.001, (at - startedAt) / 1000))
    tell({
      phase: 'downloading',
      version,
      received,
      speedBps,
      ...(total && {
        total,
        percent: Math.min(99, Math.round((received / total) * 100)),
        etaSec: Math.max(0, Math.round((total - received) / Math.max(1, speedBps))),
      }),
    })
  }
}

export type Tell = (news: UpdateProgress) => void

/** The last news, for a screen that opens later. */
export function createNews(events: Events) {
  let last: UpdateProgress = { phase: 'idle' }
  return {
    last: () => last,
    tell(news: UpdateProgress) {
      last = news
      events.emit('update:progress', news)
    },
  }
}
