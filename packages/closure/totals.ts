import { createHash } from 'node:crypto'
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { r2 } from '@zoltpos/pos-core/money'
import { isCard, isMedia, legacyTotalsFromLines, type Media } from '@zoltpos/pos-core/payments'
import { type Instant, localDayBounds, localStamp, readStamp, utcStamp } from '@zoltpos/pos-core/time'
import { businessDay } from './business-day'
import {
  beforeChanges,
  type LateChange,
  type LateSums,
  openLateChanges,
  sumLateChanges,
} from './late-changes'

/** What an X or Z report says about its day; amounts in euros. */
export interface ClosureTotals {
  date: string
  revenue: number
  /** Receipts, refunds included. */
  tickets: number
  cash: number
  card: number
  other: number
  /** The same, one by one. Earlier reports don't have it. */
  others?: Partial<Record<Media, number>>
  /** Of a Belgian day, whose module counts what was sold, not what was paid in coins. */
  rounding?: number
  /** What the payments don't explain of the revenue. */
  unexplained: number
  refunds: number
  refund_count: number
  voided_total: number
  voided_count: number
  opening: number
  cash_in: number
  cash_out: number
  /** Without what was corrected after its Z: that money was in the drawer, or missing, before. */
  expected_drawer: number
  /** Cash that came after the day's end into the next day's drawer, though this Z has its sales. */
  next_drawer?: number
  /** The same of the Z before. */
  from_last_z?: number
  /** What became of receipts after the Z that counted them; the amounts above have it in them. */
  late?: { voids: LateSums; corrections: LateSums }
  /** The fiscal module reports some of it only with its next Z. */
  module_follows?: true
}

/** The documents that a closure takes. */
export interface ZSnapshot {
  receiptIds: string[]
  /** Without training receipts. */
  countedIds: string[]
  cashIds: string[]
  /** Cash that came and went on days without a sale: what it left in the drawer was counted anew since. */
  recountedIds: string[]
  /** What became of receipts that an earlier closure has. */
  changes: LateChange[]
  /** What became of receipts since the day ended. Its own count as they were. */
  later: LateChange[]
  /** When the first and the last counted receipt were made, on the till's wall. */
  firstAt: string | null
  lastAt: string | null
  /** What was sold before is in this closure or an earlier one. */
  until: string
}

export interface ClosedPeriod {
  day: string
  hour: number
  /** Nothing from before, as the database writes time: for a till that makes no Z. */
  since?: string
  source?: 'auto' | 'manual'
}

/**
 * Everything that no Z has closed, but for what came since the day ended. A day that was never closed is taken by the next Z,
 * and so is what a clock that was ahead has dated later than now. With `allSales`, what was sold has no end: only the
 * drawer's money is counted by the day. A day that closes by itself without a sale leaves the opening float: it lies there
 * for the next one, until that counts its own.
 */
export function zSnapshot(db: Db, period: ClosedPeriod, now: Instant, allSales = false): ZSnapshot {
  const end = localDayBounds(period.day, period.hour).until
  const salesSince = [allSales ? '9999' : end, utcStamp(now)] as const
  const since = period.since ?? ''
  const receipts = db
    .prepare<Sale & { id: string; training: number }>(
      `SELECT id, training, datetime(created_at) AS at, datetime(voided_at) AS voided_at,
         amount_cash - COALESCE(amount_change, 0) AS cash
       FROM receipts
       WHERE closed_z_at IS NULL AND datetime(created_at) NOT BETWEEN ? AND ? AND datetime(created_at) >= ?
       ORDER BY at, rowid`,
    )
    .all(...salesSince, since)
  const movements = db
    .prepare<Movement>(
      `SELECT id, type, amount, training, datetime(created_at) AS at FROM cash_movements
       WHERE closed_z_at IS NULL AND datetime(created_at) NOT BETWEEN ? AND ? AND datetime(created_at) >= ?
       ORDER BY at, rowid`,
    )
    .all(end, utcStamp(now), since)
  const counted = receipts.filter(({ training }) => !training)
  const isNight = period.source === 'auto' && counted.length === 0
  const begins = isNight ? 0 : drawerBegins(movements, counted, period.hour)
  const float = isNight ? movements.findIndex(isFloat) : -1
  const cashIds = movements.map(({ id }) => id)
  const receiptIds = receipts.map(({ id }) => id)
  const changes = openLateChanges(db, ...salesSince, since)
  const own = new Set(receiptIds)
  return {
    receiptIds,
    countedIds: counted.map(({ id }) => id),
    cashIds: cashIds.slice(begins, float < 0 ? undefined : float),
    recountedIds: cashIds.slice(0, begins),
    changes: changes.filter(({ later, receipt_id }) => !later && !own.has(receipt_id)),
    later: changes.filter(({ later }) => later),
    firstAt: wallTime(counted[0]?.at),
    lastAt: wallTime(counted.at(-1)?.at),
    until: movements[float]?.at ?? [...salesSince].sort()[0]!,
  }
}

interface Sale {
  at: string
  voided_at: string | null
  /** What it left in the drawer. */
  cash: number
}

interface Movement {
  id: string
  type: string
  amount: number
  training: number
  at: string
}

const isFloat = ({ type, training }: Movement) => type === 'opening' && !training

/**
 * The first movement that the drawer is still counted with. Whoever counts a float counts what lay there from days without a
 * sale; and where more had gone out than came in, it was takings that an earlier Z has.
 */
const drawerBegins = (movements: readonly Movement[], sales: readonly Sale[], hour: number): number =>
  movements.reduce((begins, movement, index) => {
    if (!isFloat(movement)) return begins
    const sold = sales.reduce(
      (sum, { at, voided_at, cash }) =>
        at < movement.at && !(voided_at && voided_at < movement.at) ? sum + cash : sum,
      0,
    )
    if (r2(Math.max(sold, 0) + sumOf(movements.slice(begins, index))) < 0) return index
    const { from } = localDayBounds(businessDay(readStamp(movement.at)!, hour), hour)
    if (sales.some(({ at }) => at < from)) return begins
    const dayBegins = movements.findIndex(({ at }) => at >= from)
    return Math.max(begins, dayBegins)
  }, 0)

const sumOf = (movements: readonly Movement[]) =>
  movements.reduce(
    (sum, { type, amount, training }) => (training ? sum : sum + (type === 'out' ? -amount : amount)),
    0,
  )

export const isEmpty = (snapshot: ZSnapshot) => !hasSales(snapshot) && snapshot.cashIds.length === 0

export const hasSales = ({ countedIds, changes }: ZSnapshot) => countedIds.length > 0 || changes.length > 0

function wallTime(stored: string | undefined): string | null {
  const at = readStamp(stored)
  return at === null ? null : localStamp(at)
}

export function zTotals(db: Db, snapshot: ZSnapshot, day: string): ClosureTotals {
  const { changes, cashIds, recountedIds } = snapshot
  const own = new Set(snapshot.receiptIds)
  const before = beforeChanges(snapshot.later.filter(({ receipt_id }) => own.has(receipt_id)))
  const receiptIds = JSON.stringify(snapshot.receiptIds)
  const valid = JSON.stringify(before.valid)
  const sales = salesOf(db, receiptIds, valid)
  const drawer = drawerOf(db, cashIds)
  const voids = sumLateChanges(changes.filter(({ kind }) => kind === 'void'))
  const corrections = sumLateChanges(changes.filter(({ kind }) => kind === 'correction'))
  const late = [
    ...[...changes, ...before.corrections].flatMap(({ payments }) => payments),
    // Its terminal has the card's money, whoever has counted the drawer since.
    ...cashForOthers(db, [...cashIds, ...recountedIds]),
  ]
  const { amount_cash: lateCash, amount_card: lateCard } = legacyTotalsFromLines(late)
  const from_last_z = cashOfLastZ(db)

  const revenue = r2(sales.revenue + voids.total)
  const cash = r2(sales.cash + lateCash)
  const card = r2(sales.card + lateCard)
  const others = sumOthers([...paymentsOf(db, receiptIds, valid), ...late])
  const other = r2(Object.values(others).reduce((sum, amount) => sum + amount, 0))
  const rounding = roundingOf(db, receiptIds)
  const expected_drawer = r2(
    drawer.opening +
      drawer.cash_in -
      drawer.cash_out +
      sales.cash +
      (voids.media.cash ?? 0) +
      legacyTotalsFromLines(cashForOthers(db, cashIds)).amount_cash +
      from_last_z,
  )
  return {
    date: day,
    revenue,
    tickets: sales.tickets,
    cash,
    card,
    other,
    ...(Object.keys(others).length > 0 && { others }),
    ...(rounding !== 0 && { rounding }),
    unexplained: r2(revenue - cash - card - other),
    refunds: r2(Math.abs(sales.refunds)),
    refund_count: sales.refund_count,
    voided_total: r2(sales.voided_total),
    voided_count: sales.voided_count,
    ...drawer,
    expected_drawer,
    ...(from_last_z !== 0 && { from_last_z }),
    ...(changes.length > 0 && { late: { voids, corrections } }),
  }
}

type Sales = Record<
  'revenue' | 'tickets' | 'cash' | 'card' | 'refunds' | 'refund_count' | 'voided_total' | 'voided_count',
  number
>

/** `valid`: voided since, but not when their day ended. */
const salesOf = (db: Db, receiptIds: string, valid: string) =>
  db
    .prepare<Sales>(
      `WITH taken AS (
         SELECT *, training = 0 AND (voided = 0 OR id IN (SELECT value FROM json_each(?))) AS counts
         FROM receipts WHERE id IN (SELECT value FROM json_each(?))
       )
       SELECT
         TOTAL(total) FILTER (WHERE counts) AS revenue,
         COUNT(*) FILTER (WHERE counts) AS tickets,
         TOTAL(amount_cash - COALESCE(amount_change, 0)) FILTER (WHERE counts) AS cash,
         TOTAL(amount_card) FILTER (WHERE counts) AS card,
         TOTAL(total) FILTER (WHERE counts AND refund_of IS NOT NULL) AS refunds,
         COUNT(*) FILTER (WHERE counts AND refund_of IS NOT NULL) AS refund_count,
         TOTAL(total) FILTER (WHERE voided = 1 AND NOT counts) AS voided_total,
         COUNT(*) FILTER (WHERE voided = 1 AND NOT counts) AS voided_count
       FROM taken`,
    )
    .get(valid, receiptIds)!

const paymentsOf = (db: Db, receiptIds: string, valid: string) =>
  db
    .prepare<{ media: string; amount: number }>(
      `SELECT p.media, TOTAL(CASE WHEN p.is_change THEN -p.amount ELSE p.amount END) AS amount
       FROM receipt_payments p JOIN receipts r ON r.id = p.receipt_id
       WHERE r.id IN (SELECT value FROM json_each(?)) AND r.training = 0
         AND (r.voided = 0 OR r.id IN (SELECT value FROM json_each(?)))
       GROUP BY p.media`,
    )
    .all(receiptIds, valid)

function drawerOf(db: Db, cashIds: readonly string[]) {
  const { opening, cash_in, cash_out } = db
    .prepare<Record<'opening' | 'cash_in' | 'cash_out', number>>(
      `SELECT
         TOTAL(amount) FILTER (WHERE type = 'opening') AS opening,
         TOTAL(amount) FILTER (WHERE type = 'in') AS cash_in,
         TOTAL(amount) FILTER (WHERE type = 'out' AND paid_with IS NULL) AS cash_out
       FROM cash_movements WHERE id IN (SELECT value FROM json_each(?)) AND training = 0`,
    )
    .get(JSON.stringify(cashIds))!
  return { opening: r2(opening), cash_in: r2(cash_in), cash_out: r2(cash_out) }
}

/**
 * A dish came off after a card had paid for it, and its guest got cash. The receipt has only the rest on the card, whose
 * terminal has all of it.
 */
export const cashForOthers = (db: Db, cashIds: readonly string[]): LateChange['payments'] =>
  db
    .prepare<{ amount: number; paid_with: string }>(
      `SELECT amount, paid_with FROM cash_movements
       WHERE id IN (SELECT value FROM json_each(?)) AND training = 0 AND paid_with IS NOT NULL`,
    )
    .all(JSON.stringify(cashIds))
    .flatMap(({ amount, paid_with }) => [
      ...storedList<LateChange['payments'][number]>(paid_with),
      { media: 'cash', amount: -amount },
    ])

function sumOthers(payments: readonly { media: string; amount: number }[]) {
  const sums: Partial<Record<Media, number>> = {}
  for (const { media, amount } of payments) {
    if (media === 'cash' || isCard(media)) continue
    const name = isMedia(media) ? media : 'other'
    sums[name] = r2((sums[name] ?? 0) + amount)
  }
  return sums
}

const roundingOf = (db: Db, receiptIds: string): number =>
  r2(
    db
      .prepare<{ rounding: number }>(
        `SELECT TOTAL(json_extract(f.value, '$.amount')) AS rounding
         FROM fdm_events e, json_each(e.input, '$.financials') f
         WHERE e.receipt_id IN (SELECT value FROM json_each(?)) AND e.operation = 'SALE' AND e.training = 0
           AND json_extract(f.value, '$.amountType') = 'ROUNDING'`,
      )
      .get(receiptIds)!.rounding,
  )

const cashOfLastZ = (db: Db): number =>
  db
    .prepare<{ cash: number | null }>(
      `SELECT json_extract(totals_json, '$.next_drawer') AS cash FROM z_closures
       WHERE status IN ('done', 'early') ORDER BY rowid DESC LIMIT 1`,
    )
    .get()?.cash ?? 0

/** Tells later whether a Z still covers the same receipts. */
export const idsHash = (ids: readonly string[]): string =>
  createHash('sha256')
    .update([...ids].sort().join('\n'))
    .digest('hex')
