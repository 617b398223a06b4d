/*
 * Turns what a phone sends into an order on the till. Each item is checked and rebuilt by lineOf
 * from the till's own product row, the finished lines go to writePhoneOrder together, and an event
 * then tells the rest of the program.
 */
import type { Db } from '@zoltpos/local-db/store'
import { type CatalogPrices, grossPriceFor } from '@zoltpos/pos-core/catalog'
import { type Fields, fieldsOf, numberOr, textOf, textOrNull } from '@zoltpos/pos-core/fields'
import { type PhoneLine, writePhoneOrder } from '@zoltpos/pos-services/orders/outside/phone-order'
import type { Till } from '@zoltpos/till/till'
import { refuse, type WebAnswer } from '../web/routes'
import type { KnownPhone } from './devices'

/**
 * Per line and inclusive: 999 passes, 1000 is refused.
 */
const MOST_OF_ONE = 999

/** Checks all of it before anything is written. Names and prices are the till's, whatever the phone says. */
export async function takePhoneOrder(till: Till, body: Fields, phone: KnownPhone): Promise<WebAnswer> {
  // Anything but an array counts as an empty order.
  const items = Array.isArray(body.items) ? body.items.map(fieldsOf) : []
  if (items.length === 0) return refuse(400, 'empty')
  const lines: PhoneLine[] = []
  for (const item of items) {
    // A quantity that is no number becomes 0 and fails the next check. Fractions such as 0.5 pass.
    const qty = numberOr(item.qty, 0)
    if (qty <= 0 || qty > MOST_OF_ONE) return refuse(400, 'bad_qty')
    const line = lineOf(till.db, item, qty)
    if (!line) return refuse(400, 'unknown_product')
    lines.push(line)
  }
  const table_id = textOrNull(body.table_id)
  const order_id = await writePhoneOrder(till, {
    table_id,
    customer_id: textOrNull(body.customer_id),
    customer_name: textOrNull(body.customer_name),
    origin_device: phone.fdmDeviceId,
    adds_to_ready: false,
    lines,
  })
  // count is the number of lines, not of pieces: one line with qty 2 gives 1.
  till.events.emit('phone:event', { type: 'order.items_added', order_id, count: lines.length, table_id })
  return { json: { ok: true, order_id } }
}

function lineOf(db: Db, item: Fields, qty: number): PhoneLine | null {
  const product = db
    .prepare<CatalogPrices & { id: string; name: string | null }>(
      'SELECT id, name, price, price_includes_vat, vat_rate FROM products WHERE id = ? AND active = 1',
    )
    .get(textOf(item.product_id))
  if (!product) return null
  // The phone's name for a product serves only if the till has none. The price includes VAT even
  // where the catalogue keeps it without.
  return {
    product_id: product.id,
    product_name: product.name || textOf(item.product_name),
    qty,
    unit_price: grossPriceFor(product, 1),
    vat_rate: numberOr(product.vat_rate, 0),
    notes: textOrNull(item.notes),
  }
}
