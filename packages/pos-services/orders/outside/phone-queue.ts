/*
 * Fetches the orders that wait at the back office, writes each into the till's database and then
 * acknowledges it. A timed loop and a change notice both lead to the same poll. An order passes
 * from raw JSON through the field readers into writePhoneOrder, which uses the back office's id to
 * recognise a repeat. The acknowledgement has to follow the write: the other way round, a failure
 * between them could lose the order.
 */
import {
  changesBegin,
  changesGate,
  changesInvalidate,
  onChangesDomain,
} from '@zoltpos/cloud-sync/line/changes'
import { isModuleOn } from '@zoltpos/local-db/modules'
import {
  type Fields,
  fieldsOf,
  itemsOf,
  numberOr,
  recordsOf,
  textOf,
  textOrNull,
} from '@zoltpos/pos-core/fields'
import { originDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import type { Stop } from '@zoltpos/runtime/clock'
import { startLoop } from '@zoltpos/runtime/loop'
import type { Till } from '@zoltpos/till/till'
import { writePhoneOrder } from './phone-order'
import { whileNotElsewhere } from './taken-in'

// Orders of phones that are paired through the back office; they wait there until the till has them.

const PERIOD_MS = 6000

export async function pollPhoneOrders(till: Till) {
  if (!till.cloud.token() || !changesGate(till, 'phone')) return
  const fetched = changesBegin(till, 'phone')
  const answer = await till.cloud.request({ path: '/api/pos/phone/pending', background: true })
  const { ok, orders } = fieldsOf(answer.json)
  const waiting = ok === true && answer.ok ? itemsOf(orders) : null
  // A failed request or a malformed answer ends here, before fetched() is called, so it isn't
  // noted as a completed fetch.
  if (!waiting) return
  fetched()
  if (waiting.length > 0) changesInvalidate(till, 'phone')
  for (const order of waiting) {
    const id = textOf(order.id)
    try {
      // Every till of the shop is told of it.
      const taken = await whileNotElsewhere(till, id, async () => {
        // The result is ignored: null, for an order written before, leads to the acknowledgement
        // just like a new id.
        await injectPhoneOrder(till, id, order)
        return { ok: true } as const
      })
      // Another till has claimed it, so this one doesn't acknowledge an order that it hasn't
      // written.
      if (!taken.ok) continue
      // Also for one that was written before: then only this message was lost.
      await till.cloud.request({
        method: 'POST',
        path: `/api/pos/phone/orders/${encodeURIComponent(id)}/ack`,
        background: true,
      })
    } catch (error) {
      // Caught for each order, so that one failure doesn't hold up the rest of the list.
      till.log.error('[phone] order not taken in:', error)
    }
  }
}

async function injectPhoneOrder(till: Till, id: string, order: Fields) {
  const pairingId = textOrNull(order.device_id)
  await writePhoneOrder(till, {
    once: id,
    table_id: textOrNull(order.table_id),
    customer_name: textOrNull(order.customer_name),
    origin_device:
      pairingId && originDeviceId({ source: 'phone', hardwareId: order.device_hardware_id, pairingId }),
    adds_to_ready: true,
    lines: (recordsOf(order.items) ?? []).map((item) => ({
      product_id: textOrNull(item.product_id),
      product_name: textOf(item.product_name),
      qty: numberOr(item.qty, 0),
      unit_price: numberOr(item.unit_price, 0),
      vat_rate: numberOr(item.vat_rate, 0),
      notes: textOrNull(item.notes),
    })),
  })
}

/** Every 6 s, and as soon as the back office has something new. */
export function startPhoneOrderLoop(till: Till): Stop {
  const step = async () => {
    if (isModuleOn(till.db, 'phone_order')) await pollPhoneOrders(till)
  }
  const stopLoop = startLoop({ name: 'phone', firstMs: PERIOD_MS, everyMs: PERIOD_MS, step }, till)
  // This may overlap with a run of the loop; the order's id keeps a second write out.
  const stopListening = onChangesDomain(till, 'phone', () => void step().catch(() => {}))
  return () => {
    stopLoop()
    stopListening()
  }
}
