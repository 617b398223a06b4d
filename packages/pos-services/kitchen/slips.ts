/*
 * Compares two readings of an order and turns the difference into slips, station by station.
 * Dishes that go, change or come stand on separate slips, and a station without news gets none. A
 * repeat compares nothing: it puts all of a station's dishes on one slip.
 */
import { STATIONS, type Station } from '@zoltpos/pos-core/kitchen-display'
import { type Change, difference } from './difference'
import type { Read, SentDish } from './dishes'

/** What one station has to read. */
export interface Slip {
  station: Station
  /** `again`: the cooks may have it. Without dishes, a change is one of the order's note. */
  kind: 'order' | 'again' | 'change' | 'gone'
  dishes: readonly Told[]
}

export type Told = { dish: SentDish } & Partial<Change<SentDish>>

const told = (dishes: readonly SentDish[]): Told[] => dishes.map((dish) => ({ dish }))

export const slipsOf = (before: Read, now: Read): Slip[] =>
  STATIONS.flatMap((station) => {
    const made = ({ dishes }: Read) => dishes.filter((dish) => dish.station === station)
    const { more, changed, fewer } = difference(made(before), made(now))
    // Other slips have the note below their dishes.
    const isUntold = now.note === null || more.length + changed.length === 0
    // A changed note gets its own slip only where no new or changed dish carries it. A cleared one
    // (null) has nothing to print below dishes, so it gets one anyway. Stations whose dishes are
    // all served get none.
    const isNoted = before.note !== now.note && made(now).some(({ status }) => status !== 'served')
    return [
      ...(fewer.length ? [{ station, kind: 'gone', dishes: told(fewer) } as const] : []),
      ...(changed.length ? [{ station, kind: 'change', dishes: changed } as const] : []),
      ...(isNoted && isUntold ? [{ station, kind: 'change', dishes: [] } as const] : []),
      ...(more.length ? [{ station, kind: 'order', dishes: told(more) } as const] : []),
    ]
  })

export const againOf = (dishes: readonly SentDish[]): Slip[] =>
  STATIONS.flatMap((station) => {
    const own = dishes.filter((dish) => dish.station === station)
    return own.length ? { station, kind: 'again', dishes: told(own) } : []
  })
