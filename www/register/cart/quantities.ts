import { lineNet } from '@zoltpos/pos-core/bill'
import { isCreditLine, isVidangeLine } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { isoStamp } from '@zoltpos/pos-core/time'
import { isWeighed, weighedIn } from '@zoltpos/pos-core/weight'
import { api } from '../../shell/api'
import type { TextKey } from '../../shell/i18n/keys'
import { translator } from '../../shell/i18n/translator'
import { createQueue } from '../../shell/turns'
import { requireSupervisor } from '../../state/supervisor'
import { requireVoidReason } from '../../state/void-reasons'
import { catalogueIndex } from '../catalogue/catalogue'
import { withQty } from '../codes/scan-codes'
import { openDialog } from '../dialogs/open'
import { tell } from '../message'
import { staff } from '../sale'
import { usePosScreenStore } from '../screen'
import { logCart } from './adding'
import { addOnsWith, type CartLine, lineNow, useCartStore, variantStockDelta } from './cart'
import { isCharged } from './charged'
import { lineName } from './line-name'
import { withWeight } from './line-rules'
import { afterSaves, saveSoon } from './saving'
import { lineOf, mayBeStored, rowId } from './stored-line'
import { isInKitchen, takeUnsent, unsentTwin } from './units'

const inTurn = createQueue()

/** Whoever waited may find the same table open again, whose lines are still being read. */
let openings = 0
useCartStore.subscribe((cart, before) => {
  if (cart.orderId !== before.orderId) openings++
})

/**
 * From the quantity that the caller shows to another one; 0 removes the line. What counts is the difference, and the
 * line as it is when its turn comes: two quick taps on a screen that hasn't followed yet are two units.
 */
export function changeQty(line: CartLine, newQty: number): Promise<void> {
  if (isWeighed(line) && newQty > line.qty) return askWeight(line)
  const by = isWeighed(line) ? -line.qty : newQty - line.qty
  if (by >= 0) return raise(line, by)
  const { orderId } = useCartStore.getState()
  const opening = openings
  return inTurn(() => takeOff(line, -by, orderId, opening !== openings))
}

/** A kilo more of the same piece is another weight. */
async function askWeight(line: CartLine) {
  const { products } = usePosScreenStore.getState()
  const product = catalogueIndex(products).byId.get(line.product_id ?? '')
  if (product) openDialog('weighing', { product, line })
}

/** The goods of a line lay on the scale once more. */
export async function weighAgain(shown: CartLine, weight: number): Promise<void> {
  const { orderId } = useCartStore.getState()
  const line = lineNow(shown)
  const unit = line && weighedIn(line)
  if (!unit || weight === line.qty || isCharged(line, weight)) return
  if (weight < line.qty && !(await mayTakeOff([{ line, qty: line.qty - weight }], orderId))) return
  const { updateItemQty, patchItems } = useCartStore.getState()
  updateItemQty(line.id, weight)
  patchItems([{ id: line.id, product_name: withWeight(line.product_name, weight, unit) }])
  saveSoon()
}

/** Shows at once. */
async function raise(shown: CartLine, by: number) {
  const line = lineNow(shown)
  if (!line || by === 0 || isRefused(line, line.qty + by)) return
  const more = isInKitchen(line) && unsentTwin(line)
  if (more) return raise(more, by)
  moveVariantStock(line, line.qty + by)
  moveQty(line, by)
  if (isInKitchen(line)) takeUnsent(lineNow(line)!, by)
  saveSoon()
}

/** One more of a dish has the same add-ons. */
function moveQty(line: CartLine, by: number) {
  const { items, updateItemQty } = useCartStore.getState()
  for (const addOn of addOnsWith(line, by, items)) updateItemQty(addOn.line.id, addOn.line.qty + addOn.units)
  updateItemQty(line.id, line.qty + by)
}

async function takeOff(shown: CartLine, by: number, orderId: string | null, wasLeft: boolean): Promise<void> {
  const line = lineNow(shown) ?? (wasLeft && shown)
  if (!line) return
  // What nobody makes yet goes first.
  const unsent = isInKitchen(line) && unsentTwin(line)
  const spare = unsent ? Math.min(by, unsent.qty) : 0
  const units = [
    ...(unsent ? [{ line: unsent, qty: spare }] : []),
    ...(by > spare ? [{ line, qty: Math.min(by - spare, line.qty) }] : []),
  ].filter(({ line, qty }) => !isRefused(line, line.qty - qty))
  if (units.length === 0 || !(await mayTakeOff(units, orderId))) return

  // Whoever takes a unit off may be at the next table before that was allowed, or back again.
  for (const { line, qty } of units) {
    if (takeOffHere(line, qty)) continue
    await afterSaves(async () => {
      if (!takeOffHere(line, qty)) await takeOffElsewhere(orderId, line, qty)
    })
  }
}

/** False when the cart doesn't have the line. */
function takeOffHere(line: CartLine, removed: number): boolean {
  const now = lineNow(line)
  if (!now) return false
  const left = Math.max(0, now.qty - removed)
  if (!left && !mayBeStored(now)) {
    const amount = r2(now.qty * now.unit_price)
    logCart('cart.item_void', { product_name: now.product_name, qty: now.qty, amount, high: amount >= 10 })
  }
  moveVariantStock(now, left)
  if (left) moveQty(now, -removed)
  else useCartStore.getState().takeOff(now.id)
  saveSoon()
  return true
}

/** The order gets its new quantity like every line that somebody left: also when the first call fails. */
async function takeOffElsewhere(orderId: string | null, line: CartLine, removed: number) {
  const order = orderId ? await patiently(() => api.getOrderById(orderId)) : null
  const row = order?.id && !hasEnded(order.status) && order.items.find(({ id }) => id === rowId(line))
  if (!row) return
  const dish = lineOf(row)
  const units = Math.min(removed, dish.qty)
  const less = (line: CartLine, by: number) => ({
    ...line,
    ...withQty(line, line.qty - by),
    order_id: orderId,
  })
  const lines = units < dish.qty ? order.items.map(lineOf) : []
  const addOns = addOnsWith(dish, -units, lines)
  const now = [less(dish, units), ...addOns.map((addOn) => less(addOn.line, -addOn.units))]
  useCartStore.setState(({ left }) => ({ left: [...left, ...now] }))
}

const TRIES = 5
const RETRY_MS = 1000

async function patiently<Result>(ask: () => Promise<Result>, tries = TRIES): Promise<Result> {
  try {
    return await ask()
  } catch (error) {
    if (tries <= 1) throw error
    await new Promise((done) => setTimeout(done, RETRY_MS))
    return patiently(ask, tries - 1)
  }
}

function isRefused(line: CartLine, newQty: number): boolean {
  const reason: TextKey | null = isVidangeLine(line)
    ? 'pos.avoir.line_locked'
    : isCreditLine(line) && !line.product_id && newQty > line.qty
      ? 'pos.credit_line_no_plus'
      : line.gift_card_code && newQty > 1
        ? 'pos.gift_sale_one_per_line'
        : null
  if (reason) tell('err', translator.t(reason), 3000)
  return reason !== null || isCharged(line, newQty)
}

/** Units of one dish: some of them may be in the kitchen, others not. */
type Units = { line: CartLine; qty: number }[]

/** Asks whoever has to agree, once, and tells who has to know: also about the add-ons that go with a dish. */
async function mayTakeOff(units: Units, orderId: string | null): Promise<boolean> {
  const credit = units.some(({ line }) => isCreditLine(line))
  if (!credit && !(await requireSupervisor('item_void'))) return false
  const { items } = useCartStore.getState()
  const leaving = units.flatMap(({ line, qty }) => {
    const sent = !credit && Boolean(line.db_id) && line.status !== 'pending'
    const addOns = addOnsWith(line, -qty, items).map((addOn) => ({
      line: addOn.line,
      qty: -addOn.units,
      sent,
    }))
    return [{ line, qty, sent }, ...addOns]
  })
  const amount = r2(leaving.reduce((sum, { line, qty }) => sum + qty * line.unit_price, 0))
  const sent = leaving.some(({ sent }) => sent)
  const { proceed, reason, kitchenReturn } = await requireVoidReason(amount, lineName(units[0]!.line), sent)
  if (!proceed) return false
  if (credit) return true
  for (const { line, qty, sent } of leaving) {
    const kitchen_return = kitchenReturn === true && sent
    await recordRemoval(line, qty, orderId, { reason: reason ?? null, kitchen_return })
  }
  return true
}

interface Why {
  reason: string | null
  kitchen_return: boolean
}

async function recordRemoval(line: CartLine, qty: number, orderId: string | null, why: Why) {
  const { customer } = usePosScreenStore.getState().orderMeta
  const cashier = staff()
  void api
    .invoke('cancellation:record', {
      cashier_id: cashier?.id ?? null,
      cashier_name: cashier?.name ?? null,
      ticket_number: null,
      customer_id: customer?.id ?? null,
      loyalty_card: customer?.loyalty_card ?? null,
      product_name: line.product_name,
      amount: r2(qty * line.unit_price),
      ...why,
      created_at: isoStamp(Date.now()),
    })
    .catch(ignore)
  if (why.kitchen_return) await api.invoke('db:order-items:returned', rowId(line), qty).catch(ignore)
  if (!orderId || !(line.unit_price > 0)) return
  await api
    .recordOrderCorrection({
      order_id: orderId,
      product_id: line.product_id ?? null,
      product_name: line.product_name,
      combo_id: line.combo_id ?? null,
      unit_price: line.unit_price,
      vat_rate: line.vat_rate,
      net_unit_price: line.qty ? lineNet(line) / line.qty : line.unit_price,
      qty,
      staff_id: cashier?.id,
    })
    .catch(ignore)
}

/** Only for lines that the order doesn't have yet; it moves the stock of its own. */
function moveVariantStock(line: CartLine, newQty: number) {
  const units = variantStockDelta(line, newQty)
  if (units > 0) void api.consumeVariantStock(line.variant_id!, units).catch(ignore)
  if (units < 0) void api.invoke('db:variants:release', line.variant_id!, -units).catch(ignore)
}

const ignore = () => {}
