import type { KdsTicket } from '@zoltpos/pos-core/kitchen-display'
import { pad2 } from '@zoltpos/pos-core/time'
import type { TextKey } from '../shell/i18n/keys'
import { translator } from '../shell/i18n/translator'

const BADGES: Record<string, TextKey> = {
  takeaway: 'kitchen.takeaway_badge',
  delivery: 'kitchen.delivery_badge',
  counter: 'kitchen.counter_badge',
  dine_in: 'kitchen.dine_in_badge',
}

/** What kind of order it is, in words; none for a kind that has no word. */
export function sourceBadge(source: string | null | undefined): string | undefined {
  const key = BADGES[(source ?? '').replaceAll('-', '_')]
  return key && translator.t(key)
}

export const kdsTicketLabel = (ticket: Pick<KdsTicket, 'table_name' | 'customer_name' | 'source'>): string =>
  ticket.table_name ||
  ticket.customer_name ||
  sourceBadge(ticket.source) ||
  translator.t('kitchen.counter_badge')

/** The order on the till that sent the ticket: what stands before the station. */
export const orderOfRef = (localRef: string | null | undefined) =>
  (localRef ?? '').split('#')[0]!.split(':')[0]!

/** What a cook and a cashier call an order by. */
export const shortRef = (orderId: string | null | undefined): string =>
  (orderId ?? '')
    .replace(/[^A-Za-z0-9]/g, '')
    .slice(-4)
    .toUpperCase()

/** Which addition to its order the ticket is. */
export function additionNumber({ local_ref }: Pick<KdsTicket, 'local_ref'>): number | null {
  const digits = /#(\d+)$/.exec(local_ref ?? '')?.[1]
  return digits ? Number(digits) : null
}

const ZONE = /(?:z|[+-]\d{2}:?\d{2})$/i

const readTime = (text: string) => Date.parse(text.trim().replace(' ', 'T'))

/** Milliseconds between two times of the server, whether or not it names its zone. */
function between(from: string, to: string): number {
  if (ZONE.test(from) && ZONE.test(to)) return readTime(to) - readTime(from)
  const asUtc = (text: string) => readTime(`${text.trim().replace(ZONE, '')}Z`)
  return asUtc(to) - asUtc(from)
}

interface Clocks {
  serverTime: string | null
  receivedAt: number | null
  firstSeen: Record<string, number>
}

/** How long the ticket waits. The server's clock counts: the screen's own may be an hour off. */
export function kdsTicketAge(
  { id, created_at }: Pick<KdsTicket, 'id' | 'created_at'>,
  clocks: Clocks,
  now: number,
) {
  const { serverTime, receivedAt, firstSeen } = clocks
  if (serverTime && receivedAt && created_at) {
    const age = between(created_at, serverTime) + now - receivedAt
    if (!Number.isNaN(age)) return Math.max(0, age)
  }
  return firstSeen[id] ? Math.max(0, now - firstSeen[id]) : 0
}

export type AgeLevel = 'normal' | 'warning' | 'urgent'

export const ageLevel = (minutes: number): AgeLevel =>
  minutes >= 20 ? 'urgent' : minutes >= 10 ? 'warning' : 'normal'

/** "9 min", from an hour on "1:05 h". */
export function ageText(ageMs: number): string {
  const minutes = Math.floor(ageMs / 60_000)
  if (minutes < 60) return `${minutes} ${translator.t('kds.minutes_short')}`
  return `${Math.floor(minutes / 60)}:${pad2(minutes % 60)} ${translator.t('kds.hours_short')}`
}
