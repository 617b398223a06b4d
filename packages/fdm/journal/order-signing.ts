import type { Errand } from '@zoltpos/local-db/errands'
import type { Db } from '@zoltpos/local-db/store'
import { fdmDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { orderById } from '@zoltpos/pos-services/orders/bill/order'
import {
  allSigned,
  joinSigned,
  ownShareOf,
  ownSigned,
  type SignedLine,
} from '@zoltpos/pos-services/orders/peers/signed-lines'
import type { FdmTableMove } from '@zoltpos/till/fiscal'
import { printLanguage } from '../device/config'
import type { CostCenter } from '../event'
import { currentOrderSnapshot, orderDelta, soldSnapshot, toPosLine } from '../lines/order-snapshot'
import { fdmSaleLines } from '../lines/sale-lines'
import { buildTransaction, tableCostCenter } from '../lines/transaction'
import { vatCalcOf } from '../lines/vat-calc'
import type { FdmTill } from '../till'
import { inModuleTurn, sign } from '../turn'
import type { Draft, Turn } from './emission'
import type { Journalled } from './journal'
import { vatOf } from './outcome'
import { settle } from './settling'

interface OrderRow {
  table_id: string | null
  table_name: string | null
  staff_id: string | null
  origin_device: string | null
  training: 0 | 1
}

export const orderRow = (db: Db, orderId: string): OrderRow | undefined =>
  db
    .prepare<OrderRow>(
      `SELECT o.table_id, t.name AS table_name, o.staff_id, o.origin_device, o.training
       FROM orders o LEFT JOIN tables t ON t.id = o.table_id WHERE o.id = ?`,
    )
    .get(orderId)

/** Only a table's order has one, and only its changes are signed one by one. */
export function orderCostCenter(db: Db, orderId: string): CostCenter | null {
  const order = orderRow(db, orderId)
  if (!order?.table_id) return null
  const name = formerName(db, orderId, order.table_id) ?? order.table_name
  return tableCostCenter(name || order.table_id, orderId)
}

/** The module knows the order at a table of this name. When no other table has it, the owner has renamed this one since. */
const formerName = (db: Db, orderId: string, tableId: string) =>
  db
    .prepare<{ name: string }>(
      `SELECT name FROM (
         SELECT input ->> '$.costCenter.id' AS name FROM fdm_events
         WHERE order_id = ? AND input ->> '$.costCenter.id' IS NOT NULL ORDER BY total_counter DESC LIMIT 1)
       WHERE name NOT IN (SELECT name FROM tables WHERE id <> ?)`,
    )
    .get(orderId, tableId)?.name

export const saleContext = ({ till, config }: Turn, orderId: string) => ({
  db: till.db,
  orderId,
  language: config.language,
  now: till.clock.now(),
})

/**
 * Guests order from outside while somebody practises, and what was practised is cleared away afterwards: the module hears
 * of it in the mode in which the order was begun.
 */
const inModeOf = (turn: Turn, orderId: string): Turn => ({
  ...turn,
  config: { ...turn.config, training: orderRow(turn.till.db, orderId)?.training === 1 },
})

/** Signs what changed on a table's order. Compared when the module is free: an event before this one may have told it. */
export const fdmSyncOrder = (till: FdmTill, orderId: string, staffId: string | null) =>
  sync(till, orderId, staffId, currentOrderSnapshot)

/** The order ends with what its receipts have sold; of the rest the module hears that it is off. */
export const fdmGiveUpRest = (till: FdmTill, orderId: string, staffId: string | null) =>
  sync(till, orderId, staffId, soldSnapshot)

async function sync(till: FdmTill, orderId: string, staffId: string | null, snapshot: Snapshot) {
  if (!orderCostCenter(till.db, orderId)) return null
  return inModuleTurn(till, async (turn) => {
    await settle(turn)
    return signChanges(inModeOf(turn, orderId), orderId, staffId, snapshot)
  })
}

type Snapshot = typeof soldSnapshot

export const signChanges = (
  turn: Turn,
  orderId: string,
  staffId: string | null | undefined,
  snapshot: Snapshot = currentOrderSnapshot,
) => sign(turn, changesOf(turn, orderId, staffId, snapshot))

const changesOf =
  (turn: Turn, orderId: string, staffId: string | null | undefined, snapshot: Snapshot): Draft =>
  () => {
    const { db } = turn.till
    const costCenter = orderCostCenter(db, orderId)
    if (!costCenter) return null
    const context = saleContext(turn, orderId)
    const current = snapshot(context)
    const lines = orderDelta(current, allSigned(db, orderId)).map((each) => toPosLine(context, each))
    if (lines.length === 0) return null
    return {
      operation: 'ORDER',
      staffId: staffId ?? orderRow(db, orderId)?.staff_id,
      orderId,
      ticketMedium: 'PAPER',
      deviceId: lines.some(({ qty }) => qty < 0) ? null : deviceOfNewLines(db, orderId),
      snapshots: { [orderId]: ownShareOf(db, orderId, current) },
      body: { costCenter, transaction: buildTransaction(lines) },
    }
  }

/** The phone that all waiting lines came from, if it was one. */
function deviceOfNewLines(db: Db, orderId: string): string | null {
  const origins = db
    .prepare<{ origin_device: string | null }>(
      `SELECT DISTINCT origin_device FROM order_items WHERE order_id = ? AND status = 'pending'`,
    )
    .all(orderId)
  return origins.length === 1 ? fdmDeviceId(origins[0]?.origin_device) : null
}

/** Takes back everything that was signed of a table's order. */
export async function fdmCancelOrder(till: FdmTill, orderId: string, staffId: string | null) {
  const { db } = till
  if (!orderCostCenter(db, orderId)) return null
  return inModuleTurn(till, async (turn) => {
    // What is still open may be this very cancelling: then nothing is left of the order.
    await settle(turn)
    return sign(inModeOf(turn, orderId), () => {
      const costCenter = orderCostCenter(db, orderId)
      const signed = allSigned(db, orderId)
      if (!costCenter || signed.length === 0) return null
      const context = saleContext(turn, orderId)
      const lines = signed.map((line) => toPosLine(context, { line, qty: -line.qty, reason: 'CORRECTION' }))
      return {
        operation: 'ORDER',
        staffId: staffId ?? orderRow(db, orderId)?.staff_id,
        orderId,
        snapshots: { [orderId]: ownShareOf(db, orderId, []) },
        body: { costCenter, transaction: buildTransaction(lines) },
      }
    })
  })
}

/** Orders go to another table, or onto the bill of the one that sits there. */
export const fdmSignMove = (
  till: FdmTill,
  move: FdmTableMove,
  { id: errand }: Errand,
): Promise<Journalled | null> =>
  inModuleTurn(till, async (turn) => {
    const transfer = () => transferOf(turn, move, errand)
    const { answer } = await settle(turn, transfer)
    if (answer) return answer
    const { srcOrderIds, tgtOrderId, staffId } = move
    for (const id of new Set([...srcOrderIds, tgtOrderId ?? ''])) {
      if (id) await signChanges(turn, id, staffId)
    }
    return sign(turn, transfer)
  })

function transferOf(
  turn: Turn,
  { srcOrderIds, targetTableId, tgtOrderId, staffId }: FdmTableMove,
  errand: number,
) {
  const { db } = turn.till
  const sources = [...new Set(srcOrderIds)]
    .filter((id) => id && id !== tgtOrderId)
    .map((id) => ({ id, costCenter: orderCostCenter(db, id), lines: allSigned(db, id) }))
    .filter((source) => source.costCenter && source.lines.length > 0)
  const into = tgtOrderId ?? sources[0]?.id
  if (!into || sources.length === 0) return null

  const table = db.prepare<{ name: string | null }>('SELECT name FROM tables WHERE id = ?').get(targetTableId)
  const posLines = (id: string, lines: readonly SignedLine[]) =>
    lines.map((line) => toPosLine(saleContext(turn, id), { line, qty: line.qty }))
  const joined = sources
    .filter(({ id }) => id !== into)
    .reduce((lines, source) => joinSigned(lines, source.lines), allSigned(db, into))
  return {
    operation: 'COST_CENTER_CHANGE' as const,
    errand,
    staffId,
    orderId: sources[0]!.id,
    move: {
      from: sources.map(({ id }) => id),
      table: targetTableId,
      into,
      before: Object.fromEntries([...sources.map(({ id }) => id), into].map((id) => [id, ownSigned(db, id)])),
    },
    snapshots: {
      ...Object.fromEntries(sources.map(({ id }) => [id, ownShareOf(db, id, [])])),
      [into]: ownShareOf(db, into, joined),
    },
    body: {
      transfer: {
        from: sources.map(({ id, costCenter, lines }) => ({
          costCenter: costCenter!,
          transaction: buildTransaction(posLines(id, lines), { sign: -1, negReason: 'COST_CENTER_CHANGE' }),
        })),
        to: [
          {
            costCenter: tableCostCenter(table?.name || targetTableId, into),
            transaction: buildTransaction(sources.flatMap(({ id, lines }) => posLines(id, lines))),
          },
        ],
      },
    },
  }
}

export const fdmSignPreBill = (till: FdmTill, orderId: string, staffId: string | null) =>
  inModuleTurn(till, async (turn) => {
    const { db } = till
    const bill = () => {
      // A window may still show it: all its dishes would be signed once more.
      const order = orderById(db, orderId)
      if (!order || hasEnded(order.status)) throw new FdmError('order_ended', { code: 'order_ended' })
      const costCenter = orderCostCenter(db, orderId)
      return {
        operation: 'PRE_BILL' as const,
        staffId: staffId ?? order.staff_id,
        orderId,
        ticketMedium: 'PAPER' as const,
        body: {
          ...(costCenter && { costCenter }),
          transaction: buildTransaction(fdmSaleLines(saleContext(turn, orderId))),
        },
      }
    }
    const { answer } = await settle(turn, bill)
    if (answer) return answer
    bill()
    await signChanges(turn, orderId, staffId)
    return sign(turn, bill)
  })

/** The module computes it for sales only. */
export function fdmVatOwed({ db, settings, clock }: FdmTill, orderId: string) {
  const sale = { db, orderId, language: printLanguage(settings), now: clock.now() }
  return vatOf(vatCalcOf(buildTransaction(fdmSaleLines(sale)).transactionLines))
}
