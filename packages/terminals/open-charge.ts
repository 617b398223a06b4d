import { readSetting, type Settings, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Store, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Clock } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'

/** What a card pays for an order, until a receipt or the order itself says so. */
interface OpenCharge {
  orderId: string
  cents: number
  /** When it was asked for, in milliseconds. */
  at: number
  /** The terminal said yes; without it, nobody heard how it ended. */
  approved: boolean
  cardLabel?: string
  cardType?: string
}

const KEY = 'payterm.open'
/** What a terminal was asked on a session that can be asked for again. */
export const PENDING_SESSION = 'viva.pending'

const keep = (settings: Settings, charge: OpenCharge) => settings.set(KEY, charge)

export function openCharge(db: Db, orderId: unknown): OpenCharge | null {
  const charge = storedRecord(readSetting(db, KEY))
  return orderId && charge?.orderId === orderId ? (charge as unknown as OpenCharge) : null
}

export function closeOpenCharge(tx: Tx, orderId: unknown) {
  if (openCharge(tx, orderId)) writeSetting(tx, KEY, 'null')
}

/** The order holds now what its card paid: the next equal amount is another guest's, not the same session. */
export function settleCharges(tx: Tx, orderId: string) {
  closeOpenCharge(tx, orderId)
  if (storedRecord(readSetting(tx, PENDING_SESSION))?.ref === orderId) {
    writeSetting(tx, PENDING_SESSION, 'null')
  }
}

interface Answer {
  ok: boolean
  code?: string
  cardLabel?: string
  cardType?: string
}

const runningFor = perTill(() => new Set<string>())

/** A terminal is still at work on it, also when the page that asked for it is gone. */
export const isCharging = (till: { db: Store }, orderId: string) => runningFor(till).has(orderId)

/** The terminal itself says that no money was taken. */
const NOTHING_TAKEN = ['NOT_CONFIGURED', 'CANCELLED', 'DECLINED', 'BUSY', 'TERMINAL_ERROR']

/** Stored before the terminal is asked: a till that stops meanwhile knows afterwards that a card may have paid. */
export async function chargeFor<A extends Answer>(
  { db, settings, clock }: { db: Store; settings: Settings; clock: Clock },
  orderId: string,
  cents: number,
  charge: () => Promise<A>,
): Promise<A> {
  if (!orderId) return charge()
  const open: OpenCharge = { orderId, cents, at: clock.now(), approved: false }
  keep(settings, open)
  const running = runningFor({ db })
  running.add(orderId)
  try {
    const answer = await charge()
    const { ok, code, cardLabel, cardType } = answer
    // Gone when the cashier saw on the terminal that it paid, and the order holds that already.
    const isOpen = openCharge(db, orderId) !== null
    if (ok && isOpen) keep(settings, { ...open, approved: true, cardLabel, cardType })
    else if (code && NOTHING_TAKEN.includes(code)) db.write((tx) => closeOpenCharge(tx, orderId))
    return answer
  } finally {
    running.delete(orderId)
  }
}
