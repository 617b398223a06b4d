import { randomUUID } from 'node:crypto'
import { businessDay, dayBoundaryHour } from '@zoltpos/closure/business-day'
import { type MediaRow, paymentMediaReport } from '@zoltpos/closure/media-report'
import { cashForOthers, zSnapshot, zTotals } from '@zoltpos/closure/totals'
import { type CashMovement, queueCashMovement } from '@zoltpos/cloud-sync/receipts/cancellations'
import { orLater, type SignedRecord, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { logActivity } from '@zoltpos/local-db/activity'
import { insertRow } from '@zoltpos/local-db/insert'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { localDateISO, localDayBounds, utcStamp } from '@zoltpos/pos-core/time'
import { takeOffBottles } from '@zoltpos/pos-services/orders/bill/bottles'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import { type Surplus, writeSurplus } from '@zoltpos/pos-services/orders/money/money-taken'
import { type FiscalAnswer, type FiscalFailure, signedBy } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'

const TYPES = ['opening', 'in', 'out'] as const
type MovementType = (typeof TYPES)[number]

export interface NewMovement {
  type: MovementType
  amount: number
  reason?: string | null
  staffId?: string | null
}

const LARGEST = 1_000_000

function checkCashMovement(
  type: unknown,
  amount: unknown,
): { ok: true; type: MovementType; amount: number } | { ok: false; reason: 'invalid' | 'amount_too_large' } {
  const known = TYPES.find((each) => each === type)
  const euros = r2(Math.abs(Number(amount ?? Number.NaN)))
  if (!known || !Number.isFinite(euros) || euros === 0) return { ok: false, reason: 'invalid' }
  return euros > LARGEST
    ? { ok: false, reason: 'amount_too_large' }
    : { ok: true, type: known, amount: euros }
}

/** Cash that an order owes its customer: its payments exceed the bill, or the bottles that came back do. */
interface PaidBack {
  orderId: string
  /** Its payments as they were looked at. */
  held: string | null
  surplus?: Surplus
  bottles?: number
}

export async function addCashMovement(
  till: Till,
  movement: NewMovement,
  paidBack?: PaidBack,
): Promise<
  | { ok: true; wasRecorded?: true }
  | { ok: false; reason: 'invalid' | 'amount_too_large' | 'order_changed' }
  | FiscalFailure
> {
  const checked = checkCashMovement(movement?.type, movement?.amount)
  if (!checked.ok) return checked
  const { type, amount } = checked
  const { reason = null, staffId = null } = movement
  const asked = { type, amount, reason, staffId, paidBack }
  const orderId = paidBack?.orderId
  const record = orderId ? GIVE_BACK : CASH_MOVEMENT
  const act = { subject: orderId ?? 'drawer', asked }
  const done = await signThenWrite(till, record, act, (errand) =>
    signedBy(till.fiscal.belgian.signCashMovement({ type, amount, reason, staffId, orderId }, errand)),
  )
  if (!done.ok) return orLater(till, record, act, done)
  if (!done.written) return { ok: false, reason: 'order_changed' }
  till.cloud.flush('cancellations')
  return done.wasRecorded ? { ok: true, wasRecorded: true } : { ok: true }
}

type AskedMovement = Omit<CashMovement, 'id'> & { paidBack?: PaidBack }

export const CASH_MOVEMENT: SignedRecord<AskedMovement, FiscalAnswer, string | null> = {
  kind: 'movement',
  keyOf: ({ type, amount, reason, staffId }) => [type, amount, reason, staffId],
  write(till, tx, { type, amount, reason, staffId, paidBack }, { fdm }, askedAt) {
    const paidWith = paidBack?.surplus?.paidWith
    // The module sees by its event's id that the movement is in the books.
    const id = fdm?.eventId ?? randomUUID()
    const movement = { id, type, amount, reason, staffId }
    const training = fdm ? fdm.training === true : till.settings.flag('fdm.training')
    insertRow(tx, 'cash_movements', {
      id,
      type,
      amount,
      reason,
      staff_id: staffId,
      paid_with: paidWith ? JSON.stringify(paidWith) : null,
      training: training ? 1 : 0,
      created_at: utcStamp(askedAt),
    })
    if (!training) queueCashMovement(tx, movement, askedAt)
    logActivity(till, movementTrace(movement, `cash.${type}`))
    return id
  },
  trace: (movement) => movementTrace(movement, 'cash.write_failed'),
}

/** Somebody has to hand it over: as long as nobody was told to, the order owes it. */
export const GIVE_BACK: typeof CASH_MOVEMENT = {
  ...CASH_MOVEMENT,
  kind: 'give-back',
  write(till, tx, asked, answer, askedAt) {
    const { orderId, held, surplus, bottles } = asked.paidBack!
    const order = orderById(tx, orderId)
    // While the module signed, another till may have put money on the bill, or joined it to another one.
    if (!order || hasEnded(order.status) || order.prepaid_lines !== held) return null
    if (surplus) writeSurplus(tx, orderId, surplus)
    if (bottles) takeOffBottles(tx, orderId, bottles)
    return CASH_MOVEMENT.write(till, tx, asked, answer, askedAt)
  },
  isTakenBack: true,
}

const movementTrace = ({ amount, reason, staffId }: AskedMovement, action: string) => ({
  staff_id: staffId,
  action,
  entity: 'cash',
  details: { amount, reason },
})

interface CashSummary {
  date: string
  opening: number
  cash_in: number
  cash_out: number
  /** Cash that stayed in the drawer. */
  cash_sales: number
  /** What the drawer should hold. */
  expected: number
  movements: ListedMovement[]
  media: MediaRow[]
}

interface ListedMovement {
  id: string
  type: MovementType
  amount: number
  reason: string | null
  created_at: string
  staff_name: string | null
  training: number
}

/**
 * What came and went since the last Z, as the next X or Z will say it; today at a till whose Z the main one makes, for
 * nothing is ever closed there.
 */
export function cashSummary({ db, clock, fiscal }: Pick<Till, 'db' | 'clock' | 'fiscal'>): CashSummary {
  const now = clock.now()
  const hour = dayBoundaryHour(db)
  const day = businessDay(now, hour)
  const { from } = localDayBounds(day, hour)
  const since = fiscal.belgian.isTerminal() ? from : undefined
  const open = zSnapshot(db, { day, hour, since }, now)
  const { opening, cash_in, expected_drawer } = zTotals(db, open, day)
  // A payment that is corrected after its Z moves nothing in the drawer.
  const voids = open.changes.filter(({ kind }) => kind === 'void')
  const movements = db
    .prepare<ListedMovement>(
      `SELECT m.id, m.type, m.amount, m.reason, m.created_at, s.name AS staff_name, m.training
       FROM cash_movements m LEFT JOIN staff s ON s.id = m.staff_id
       WHERE m.id IN (SELECT value FROM json_each(?))
         OR m.id IN (SELECT value FROM json_each(?)) AND datetime(m.created_at) >= ?
       ORDER BY m.created_at DESC, m.rowid DESC`,
    )
    // What went out before the float was counted stays in sight, or somebody enters it once more.
    .all(JSON.stringify(open.cashIds), JSON.stringify(open.recountedIds), from)
  const counted = new Set(open.cashIds)
  // A report counts what guests got back with the sales: here it is listed.
  const cash_out = movements.reduce(
    (sum, { id, type, training, amount }) =>
      type === 'out' && !training && counted.has(id) ? r2(sum + amount) : sum,
    0,
  )
  return {
    date: localDateISO(now),
    opening,
    cash_in,
    cash_out,
    cash_sales: r2(expected_drawer - opening - cash_in + cash_out),
    expected: expected_drawer,
    movements,
    media: paymentMediaReport(db, open.receiptIds, voids, cashForOthers(db, open.cashIds)).rows,
  }
}
