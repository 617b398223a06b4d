import { ageMs } from '@zoltpos/pos-core/age'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { STATIONS, type Station } from '@zoltpos/pos-core/kitchen-display'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

// No till is told which stations have a display, but somebody begins the dishes there.

const DAY = 24 * 3_600_000
const KEPT_MS = 30 * DAY

const seenAt = ({ settings }: Pick<Till, 'settings'>, station: Station) =>
  settings.number(`kds.seen_at.${station}`, 0)

export function noteDisplays(till: Pick<Till, 'settings' | 'clock'>, tickets: readonly unknown[]) {
  const now = till.clock.now()
  const begun = new Set(
    tickets.map(fieldsOf).flatMap(({ status, station }) => (status === 'preparing' ? [station] : [])),
  )
  for (const station of STATIONS)
    if (begun.has(station) && ageMs(seenAt(till, station), now) > DAY)
      till.settings.set(`kds.seen_at.${station}`, now)
}

/** Stations whose cooks read a display. */
export const withDisplay = (till: Pick<Till, 'settings' | 'clock'>): Station[] =>
  STATIONS.filter((station) => ageMs(seenAt(till, station), till.clock.now()) < KEPT_MS)

/** When cooks last looked at what this till has sent, on its own page or on another till's. */
const listRead = perTill(() => ({ at: Number.NEGATIVE_INFINITY }))

export const noteListRead = (till: Pick<Till, 'db' | 'clock'>) => {
  listRead(till).at = till.clock.now()
}

export const wasListRead = (till: Pick<Till, 'db'>, since: number) => listRead(till).at >= since
