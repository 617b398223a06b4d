import type { Db, Store } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { IntakeEntry, Outcome, ToRingUp } from '@zoltpos/pos-core/intake'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import type { Till } from '@zoltpos/till/till'
import { isParked } from '../../kitchen/push'
import { orderById } from '../bill/order'
import { leftOfOrder } from '../money/due'
import { hasValidReceipt } from '../money/paid-by-receipts'
import { wasMerged } from '../peers/merged'

// How far each order from outside has come into this till, by the key of its source. It stands in the database: every
// window of the till goes on where another one stopped.

export const intakeEntries = (till: Reading): Record<string, IntakeEntry> =>
  Object.fromEntries(
    till.db
      .prepare<Row>('SELECT key, entry FROM intake_entries ORDER BY rowid')
      .all()
      .flatMap((row) => {
        const entry = read(till, row)
        return entry ? [[row.key, entry]] : []
      }),
  )

/** How an order came in, if it was made for one from outside. */
export function intakeOf(till: Reading, orderId: string) {
  const row = till.db
    .prepare<Row>("SELECT key, entry FROM intake_entries WHERE entry ->> 'newOrderId' = ?")
    .get(orderId)
  const entry = row && read(till, row)
  return entry ? { entry, outsideId: row.key.slice(row.key.indexOf(':') + 1) } : null
}

type Reading = Pick<Till, 'clock'> & { db: Db }

interface Row {
  key: string
  entry: string
}

function read(till: Reading, { entry }: Row): IntakeEntry | null {
  const stored = storedRecord(entry) as IntakeEntry | null
  if (!stored) return null
  const { toRingUp, localOrderId, itemsAdded, staysOutside } = stored
  // One that stuck before its first line is cleared away by itself: that is no word to its guest.
  const outcome = localOrderId && itemsAdded > 0 ? outcomeOf(till.db, localOrderId) : null
  const isMoved = staysOutside && outcome === 'cancelled'
  return {
    ...stored,
    outcome: isMoved ? 'moved' : outcome,
    ...(toRingUp && !isToRingUp(till, toRingUp) && { toRingUp: null }),
  }
}

function outcomeOf(db: Db, orderId: string): Outcome | null {
  const order = orderById(db, orderId)
  if (order?.status === 'cancelled') return wasMerged(order) || isParked(db, orderId) ? 'moved' : 'cancelled'
  if (order?.status === 'ready') return 'ready'
  return order && hasEnded(order.status) ? 'sold' : null
}

const OLDEST_TO_RING_UP_MS = 2 * 24 * 3600_000

/** A kiosk's order that has its receipt may still be cooked and fetched, but nobody rings it up again. */
function isToRingUp({ db, clock }: Reading, { localOrderId, at }: ToRingUp): boolean {
  const order = orderById(db, localOrderId)
  if (!order || hasEnded(order.status) || clock.now() - at > OLDEST_TO_RING_UP_MS) return false
  return !hasValidReceipt(db, order.id) || !leftOfOrder(db, order.id, clock.now()).isCovered
}

export function putIntakeEntry({ db }: { db: Store }, key: string, entry: IntakeEntry): { ok: true } {
  db.write((tx) =>
    tx
      .prepare(
        `INSERT INTO intake_entries (key, entry) VALUES (?, ?)
         ON CONFLICT(key) DO UPDATE SET entry = excluded.entry`,
      )
      .run(key, JSON.stringify(entry)),
  )
  return { ok: true }
}

export function removeIntakeEntries({ db }: { db: Store }, keys: string[]): { ok: true } {
  db.write((tx) =>
    tx
      .prepare('DELETE FROM intake_entries WHERE key IN (SELECT value FROM json_each(?))')
      .run(JSON.stringify(keys)),
  )
  return { ok: true }
}
