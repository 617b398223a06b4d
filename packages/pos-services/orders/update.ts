import { kdsCloseByRef } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { buildUpdate } from '@zoltpos/local-db/update'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { bcastTable } from './announce'
import { ORDER_FIELDS, type OrderPatch, type OrderUpdated } from './answers'
import { giveBackHeld, reportGivenBack } from './cancel'
import { isClosedByPeer } from './ended-elsewhere'
import { orderById } from './order'
import { applyServiceVat } from './totals'

const WRITABLE = [...ORDER_FIELDS, 'suite_mode', 'updated_at']

/** Writes the fields that a patch names; a status of any kind is taken as it comes. */
export function updateOrder(till: Till, orderId: string, patch: OrderPatch): OrderUpdated {
  const { expected_version: expected, ...fields } = patch
  const cancelling = fields.status === 'cancelled'
  const ending = cancelling || fields.status === 'closed'
  if (fields.status && !ending && isClosedByPeer(till.db, orderId))
    return { ok: false, reason: 'paid_elsewhere' }

  const now = isoStamp(till.clock.now())
  const stamped = { ...fields, updated_at: now, ...(ending && { closed_at: now }) }
  const outcome = till.db.write((tx) => {
    const order = orderById(tx, orderId)
    if (!order) return null
    if (typeof expected === 'number' && expected !== order.version) return { conflict: order.version }

    const update = buildUpdate('orders', stamped, WRITABLE, orderId)
    if (update) tx.prepare(update.sql).run(...update.params)
    tx.prepare('UPDATE orders SET version = version + 1 WHERE id = ?').run(orderId)
    if ('type' in fields || 'price_list' in fields) {
      const rated = tx.attempt(() => applyServiceVat(tx, orderId))
      if (!rated.ok) till.log.error('[vat] service', rated.error)
    }
    return { order: orderById(tx, orderId), given: cancelling ? giveBackHeld(till, tx, order) : null }
  })
  if (outcome?.conflict !== undefined) {
    return { ok: false, reason: 'version conflict', currentVersion: outcome.conflict }
  }

  if (outcome?.given) reportGivenBack(till, orderId, outcome.given)
  if (ending) kdsCloseByRef(till, orderId)
  const ended = fields.status === 'closed' ? ({ order_id: orderId, status: 'closed' } as const) : undefined
  bcastTable(till, outcome?.order?.table_id, ended)
  return { ok: true }
}
