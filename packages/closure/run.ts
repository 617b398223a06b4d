import { randomUUID } from 'node:crypto'
import { isTraining, rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { type Instant, localDayBounds, localStamp, readStamp, utcStamp } from '@zoltpos/pos-core/time'
import { inTurn } from '@zoltpos/runtime/memory'
import type { FdmReports } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { endLateChanges } from './late-changes'
import { enqueueZ, type ZArchive } from './outbox'
import {
  type ClosedPeriod,
  type ClosureTotals,
  idsHash,
  isEmpty,
  type ZSnapshot,
  zSnapshot,
  zTotals,
} from './totals'

type ClosureTill = Pick<Till, 'db' | 'clock' | 'cloud' | 'log'>

export interface ZActs {
  /** Closes the day on the fiscal devices; throws when one of them refuses. */
  fiscal(): Promise<FdmReports | null>
  /** Answers whether all of it came out. */
  print(totals: ClosureTotals, fiscal: FdmReports | null): Promise<boolean>
}

type ZInput = ClosedPeriod & Required<Pick<ClosedPeriod, 'source'>>

interface Skipped {
  ok: true
  skipped: 'empty' | 'already' | 'training'
}

export type ZRun =
  | Skipped
  | {
      ok: true
      skipped?: undefined
      id: string
      totals: ClosureTotals
      fiscal: FdmReports | null
      printed: boolean
    }
  | { ok: false; id: string; reason: string; totals: ClosureTotals }

/** One Z after the other: the second sees what the first left open. */
export const serialize = <T>(till: Pick<Till, 'db'>, task: () => Promise<T>) => inTurn(till, 'Z', task)

export const runZ = (till: ClosureTill, input: ZInput, acts: ZActs): Promise<ZRun> =>
  serialize(till, () => closeDay(till, input, acts))

async function closeDay(till: ClosureTill, input: ZInput, acts: ZActs): Promise<ZRun> {
  const startedAt = till.clock.now()
  const begun = till.db.write((tx) => begin(tx, input, startedAt))
  if ('skipped' in begun) return begun
  const { id } = begun

  let fiscal: FdmReports | null
  try {
    fiscal = await acts.fiscal()
  } catch (error) {
    const reason = messageOf(error).slice(0, 500)
    till.db.write((tx) =>
      tx
        .prepare(`UPDATE z_closures SET status = 'failed', error = ?, finished_at = ? WHERE id = ?`)
        .run(reason, localStamp(startedAt), id),
    )
    return { ok: false, id, reason, totals: begun.totals }
  }

  const totals = till.db.write((tx) => finish(tx, id, input, till))
  const printed = await acts.print(totals, fiscal).catch((error) => {
    till.log.warn('[closure] print:', error)
    return false
  })
  till.cloud.flush('closures')
  return { ok: true, id, totals, fiscal, printed }
}

function begin(tx: Tx, input: ZInput, startedAt: Instant): Skipped | { id: string; totals: ClosureTotals } {
  // It would close the shop's real day.
  if (isTraining(tx)) return { ok: true, skipped: 'training' }
  const snapshot = zSnapshot(tx, input, startedAt)
  if (input.source === 'auto' && isEmpty(snapshot)) return { ok: true, skipped: 'empty' }
  const id = randomUUID()
  const totals = zTotals(tx, snapshot, input.day)
  const { changes } = tx
    .prepare(
      `INSERT INTO z_closures
         (id, business_date, source, status, receipt_count, ids_hash, totals_json, created_at)
       VALUES (?, ?, ?, 'running', ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    )
    .run(
      id,
      input.day,
      input.source,
      snapshot.countedIds.length,
      idsHash(snapshot.countedIds),
      JSON.stringify(totals),
      localStamp(startedAt),
    )
  return changes === 0 ? { ok: true, skipped: 'already' } : { id, totals }
}

/**
 * Counts and marks the documents, ends the run and queues its archive in one transaction: a till that is switched off here
 * has either closed the day for good or not at all. Counted only now: the devices had first to end the sale that they were
 * at, and closed the day with it.
 */
function finish(tx: Tx, id: string, input: ZInput, { clock, log }: ClosureTill): ClosureTotals {
  const now = clock.now()
  const { snapshot, totals } = countDay(tx, input, now)
  const { countedIds, receiptIds, cashIds, recountedIds, changes } = snapshot
  if (isBookedLater(tx, [...countedIds, ...changes.map(({ receipt_id }) => receipt_id)]))
    totals.module_follows = true
  tx.prepare(
    `UPDATE receipts SET closed_z_at = ?, closed_z_id = ? WHERE id IN (SELECT value FROM json_each(?))`,
  ).run(utcStamp(now), id, JSON.stringify(receiptIds))
  tx.prepare(
    `UPDATE cash_movements SET closed_z_at = ?, closed_z_id = ? WHERE id IN (SELECT value FROM json_each(?))`,
  ).run(utcStamp(now), id, JSON.stringify([...cashIds, ...recountedIds]))
  endLateChanges(tx, id, snapshot.later)
  // For a backup from before this Z.
  writeSetting(tx, 'z.closed_until', snapshot.until)
  writeSetting(tx, 'z.closed_without', readSetting(tx, 'z.lost') ?? '[]')
  tx.prepare(
    `UPDATE z_closures SET status = 'done', receipt_count = ?, ids_hash = ?, totals_json = ?, finished_at = ?
     WHERE id = ?`,
  ).run(countedIds.length, idsHash(countedIds), JSON.stringify(totals), localStamp(now), id)
  const queued = tx.attempt(() => enqueueZ(tx, id, archiveOf(snapshot, totals, input, now)))
  if (!queued.ok) log.error('[cloud] Z enqueue failed:', queued.error)
  return totals
}

/** A fiscal printer knows no day: its Z takes all that it has printed. The cash of what came later is in the next drawer. */
function countDay(tx: Tx, input: ZInput, now: Instant) {
  const ofDay = zSnapshot(tx, input, now)
  const totals = zTotals(tx, ofDay, input.day)
  if (!rtIsEnabled(tx)) return { snapshot: ofDay, totals }
  const snapshot = zSnapshot(tx, input, now, true)
  const printed = zTotals(tx, snapshot, input.day)
  const { expected_drawer } = totals
  const next_drawer = r2(printed.expected_drawer - expected_drawer)
  return { snapshot, totals: { ...printed, expected_drawer, ...(next_drawer !== 0 && { next_drawer }) } }
}

/** The Belgian module books what was sold or corrected after a day's Z on the next day, and closes it with that. */
const isBookedLater = (tx: Tx, receiptIds: readonly string[]) =>
  tx
    .prepare(
      `SELECT 1 FROM fdm_events WHERE receipt_id IN (SELECT value FROM json_each(?))
         AND operation IN ('SALE', 'PAYMENT_CORRECTION')
         AND booking_period_id = (SELECT value FROM settings WHERE key = 'fdm.booking_period_id') LIMIT 1`,
    )
    .get(JSON.stringify(receiptIds)) !== undefined

function archiveOf(snapshot: ZSnapshot, totals: ClosureTotals, input: ZInput, closedAt: Instant): ZArchive {
  const { countedIds, receiptIds, firstAt } = snapshot
  const from = localStamp(readStamp(localDayBounds(input.day, input.hour).from)!)
  const made_at = localStamp(closedAt)
  const counted = new Set(countedIds)
  return {
    type: 'z',
    source: input.source,
    business_date: input.day,
    totals,
    receipt_ids: countedIds,
    receipt_count: countedIds.length,
    ids_hash: idsHash(countedIds),
    training_ids: receiptIds.filter((id) => !counted.has(id)),
    made_at,
    window_from: firstAt && firstAt < from ? firstAt : from,
    window_to: made_at,
  }
}

/**
 * A run that a stop of the till cut short: the device may have closed the day or not. Somebody has to look; the
 * documents stay open for the next Z.
 */
export function recoverInterruptedZ({ db, clock }: Pick<Till, 'db' | 'clock'>) {
  return db.write((tx) =>
    tx
      .prepare<{ id: string; business_date: string }>(
        `UPDATE z_closures SET status = 'needs_review', error = 'interrupted', finished_at = ?
         WHERE status = 'running' RETURNING id, business_date`,
      )
      .all(localStamp(clock.now())),
  )
}
