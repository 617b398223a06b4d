import { clampLinePercent } from '@zoltpos/pos-core/bill'
import { type LineFields, lineFields } from '@zoltpos/pos-core/line-fields'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { createQueue } from '../../shell/turns'
import { openCounterOrder } from '../counter-order'
import { tell } from '../message'
import { isOtherMode, tellOtherMode } from '../other-mode'
import { sale, staff, variantBack } from '../sale'
import { emptyOrderMeta, usePosScreenStore } from '../screen'
import { type CartLine, type LeftLine, lineNow, unwritten, useCartStore } from './cart'
import { sayCharged } from './charged'
import { lineName } from './line-name'
import { rowId, unwrittenFields } from './stored-line'
import { takeUnsent } from './units'

/**
 * Whatever writes or reads the lines of an order waits for what came before it, so that no answer is older than the
 * cart.
 */
export const afterSaves = createQueue()

/** Writes everything that the order doesn't have yet. Answers how many lines were new; rejects when one failed. */
export const persistAllNewItems = () => afterSaves(writeCart)

/** The same, for whoever changes the whole order then. Answers which one he meant: another may be open by now. */
export async function persistOrder(): Promise<string | null> {
  const { orderId } = useCartStore.getState()
  await persistAllNewItems()
  return orderId ?? useCartStore.getState().orderId
}

const RETRY_MS = 3000

let soon = false
let retry: ReturnType<typeof setTimeout> | undefined

/** Behind a change on screen. What fails is tried again after a while, and before anything is paid. */
export function saveSoon() {
  if (soon) return
  soon = true
  afterSaves(() => {
    soon = false
    return writeCart()
  })
    .catch((error) => console.error('[pos] save failed:', error))
    .finally(() => {
      clearTimeout(retry)
      if (hasUnwritten()) retry = setTimeout(saveSoon, RETRY_MS)
    })
}

function hasUnwritten() {
  const cart = useCartStore.getState()
  return cart.left.length > 0 || unwritten(cart).length > 0
}

export async function writeCart(): Promise<number> {
  const faults = await writeLeftLines()
  if (!useCartStore.getState().orderId) await startCounterOrder()
  const { orderId, items } = useCartStore.getState()
  if (!orderId) return 0
  const unsaved = items.filter((line) => !line.db_id)
  for (const { id } of items) {
    if (!useCartStore.getState().orderId) return writeCart()
    await writeLine(orderId, id).catch((error) => faults.push(error))
  }
  if (faults.length) throw faults[0]
  if (!useCartStore.getState().orderId) return writeCart()
  return unsaved.length
}

/** Goods that were rung up while no order could be had. */
async function startCounterOrder() {
  const { items } = useCartStore.getState()
  const id = items.length && (await openCounterOrder())
  if (id && !useCartStore.getState().orderId) useCartStore.getState().startOrder(id)
}

/**
 * Answers what went wrong with the open order. The table that is paid now doesn't wait for the one before: what fails
 * there is tried again later.
 */
async function writeLeftLines(): Promise<unknown[]> {
  const faults: unknown[] = []
  for (const line of useCartStore.getState().left) {
    const { id, order_id, qty } = line
    try {
      if (qty > 0) await writeLine(order_id ?? (await openCounterOrder()), id)
      else await removeLine(line)
      const now = lineNow(line)
      if (qty <= 0 || (now?.db_id && !unwrittenFields(now))) useCartStore.getState().forgetLeft(id)
    } catch (error) {
      if (order_id === useCartStore.getState().orderId) faults.push(error)
      else console.error('[pos] line of an earlier order not saved yet:', error)
    }
  }
  return faults
}

async function removeLine(line: LeftLine) {
  const answer = await api.removeOrderItem(rowId(line), staff()?.id)
  if (line.order_id && answer?.ok === false && staysAsItIs(answer.reason))
    await showOrder(line.order_id, line, answer.reason)
}

async function writeLine(orderId: string, id: string) {
  const line = lineNow({ id })
  if (line && !line.db_id && !(await storeLine(orderId, line))) return
  const now = lineNow({ id })
  const changes = now && unwrittenFields(now)
  if (!now?.db_id || !changes) return
  const { markPersisted, patchItems } = useCartStore.getState()
  // Until somebody answers, nobody knows what the order says there.
  const known = Object.entries(now.stored ?? {}).filter(([field]) => !(field in changes))
  patchItems([{ id, stored: Object.fromEntries(known) }])
  const answer = await api.updateOrderItem(now.db_id, patchOf(now, changes))
  if (answer?.ok === false && answer.reason === 'already_sent') return sendMore(orderId, now, answer)
  if (answer?.ok === false) return giveUp(orderId, now, answer.reason)
  markPersisted(id, now.db_id, lineFields(now))
}

/** Somebody sent the line while more of it was rung up here. Nothing of this change was written. */
async function sendMore(
  orderId: string,
  { id, stored }: CartLine,
  { qty, status }: Pick<CartLine, 'qty' | 'status'>,
) {
  useCartStore.getState().patchItems([{ id, status, stored: { ...stored, qty } }])
  const line = lineNow({ id })
  const more = line && line.qty > qty ? takeUnsent(line, line.qty - qty) : []
  for (const each of [id, ...more]) await writeLine(orderId, each)
}

/** False when the order has no such line afterwards. */
async function storeLine(order_id: string, line: CartLine): Promise<boolean> {
  const { markPersisted, patchItems } = useCartStore.getState()
  // When an answer was lost the order may have the line: the same is asked again, and later changes come after it.
  const sent = { ...lineFields(line), discount_type: null, discount_value: null, ...line.stored }
  patchItems([{ id: line.id, stored: sent }])
  const answer = await api.addOrderItem({
    ...sent,
    id: line.id,
    order_id,
    status: line.status,
    part_of: line.part_of,
  })
  const { id: dbId, vat_rate } = answer
  if (answer.ok === false) await giveUp(order_id, line, answer.reason)
  if (!dbId) return false
  if (sale.avoirIds.has(line.id)) sale.avoirIds.add(dbId)
  const variant = variantBack(line)
  if (variant) sale.avoirVariants.set(dbId, variant)
  if (!lineNow(line)) {
    // Taken off again while it was being written.
    await api.removeOrderItem(dbId, staff()?.id)
    return false
  }
  const rate = vat_rate ?? sent.vat_rate
  markPersisted(line.id, dbId, { ...sent, vat_rate: rate })
  if (rate !== sent.vat_rate) patchItems([{ id: line.id, vat_rate: rate }])
  return true
}

/** The order would refuse the line for ever: it is gone, paid or cancelled, unless no shop sells what the line says. */
async function giveUp(orderId: string, line: CartLine, reason: string) {
  if (staysAsItIs(reason)) return showOrder(orderId, line, reason)
  const { orderId: open, tableId, startAnew, removeItem, forgetLeft } = useCartStore.getState()
  const ended = reason !== 'impossible_amount'
  if (open === orderId && !tableId && ended) {
    // Whoever stands at the counter now is another customer.
    usePosScreenStore.setState({ orderMeta: emptyOrderMeta, prepaidLines: [] })
    return startAnew()
  }
  removeItem(line.id)
  forgetLeft(line.id)
  const { t } = translator
  const text =
    line.db_id && ended ? t('tables.paid_elsewhere') : t('pos.line_refused', { name: lineName(line) })
  tell('err', text, 5000)
}

/** It was begun in the other mode, or receipts have charged what somebody takes off. */
const staysAsItIs = (reason: string) => isOtherMode(reason) || reason === 'has_payments'

/** The order stays as it is, and the cart shows that. */
async function showOrder(orderId: string, line: CartLine, reason: string) {
  const cart = useCartStore.getState
  const { db_id, variant_id, qty } = lineNow(line) ?? line
  // A new line has taken it already.
  if (!db_id && variant_id) void api.invoke('db:variants:release', variant_id, qty).catch(() => {})
  cart().removeItem(line.id)
  cart().forgetLeft(line.id)
  tellOtherMode({ reason })
  const order = await api.getOrderById(orderId)
  if (!order.id) return
  if (reason === 'has_payments') sayCharged(order.paid_amount)
  if (cart().orderId === orderId) cart().loadItems(order.items)
}

function patchOf(line: CartLine, changes: Partial<LineFields>) {
  const { course, ...patch } = changes
  if ('discount_value' in changes || 'discount_type' in changes) {
    const value = line.discount_value ?? 0
    patch.discount_type = value > 0 ? (line.discount_type ?? null) : null
    patch.discount_value = line.discount_type === 'percent' ? clampLinePercent(value) : value
  }
  return { ...patch, ...('course' in changes && { course: course ?? 1 }) }
}

// Lines of an order that somebody just left are written without waiting for the next sale.
useCartStore.subscribe((cart, before) => {
  if (cart.left.length > before.left.length) saveSoon()
})
