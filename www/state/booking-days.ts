import type { BookingTable, Reservation } from '@zoltpos/cloud-sync/shop/booking'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { localIsoDate } from '../format/time'
import { api } from '../shell/api'

interface KnownDay {
  tables: BookingTable[]
  reservations: Reservation[]
}

const known = new Map<string, KnownDay>()

export const knownBookings = (date: string): KnownDay => known.get(date) ?? { tables: [], reservations: [] }

/**
 * A day as the booking service has it. While that is away or says only a part, with an `error`, what it said before
 * stays: a reserved table that looks free goes to somebody else.
 */
export async function askBookings(date: string): Promise<KnownDay & { error: string | null }> {
  const answer = await api
    .invoke('zoltbook:sync', date)
    .catch((error) => ({ ok: false as const, reason: messageOf(error) }))
  if (!answer?.ok) {
    const last = answer && 'last' in answer ? answer.last : undefined
    return { ...(last ?? knownBookings(date)), error: answer?.reason || 'unreachable' }
  }
  const isWhole = answer.reservations_ok !== false
  const { tables = [], reservations = [] } = answer
  const day = {
    tables,
    reservations: isWhole ? reservations : (known.get(date)?.reservations ?? reservations),
  }
  for (const old of known.keys()) if (old < localIsoDate()) known.delete(old)
  known.set(date, day)
  return { ...day, error: isWhole ? null : 'reservations_unavailable' }
}
