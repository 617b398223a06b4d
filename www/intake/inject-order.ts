import type { IntakeEntry, IntakeItem } from '@zoltpos/pos-core/intake'
import type { OrderOrigin } from '@zoltpos/pos-services/orders/bill/answers'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { useAuthStore } from '../state/auth'
import { uiError } from '../state/dialogs'
import { unsentText } from '../state/fiscal-texts'
import { useInjectedOrdersStore } from '../state/intake'

interface NewLine {
  id: string
  /** The order's note, for an order that has one of its own. */
  note?: string
  parentId: string | null
}

export interface IntakeHooks {
  /** Whether this till may: each one of the shop shows the order, and the first that takes it cooks it. */
  takeIn(): Promise<boolean>
  /** An order that is there already and takes the lines. */
  findExistingOrder?: () => Promise<string | null | undefined>
  /** An order that is there already under this id is not created again. */
  createOrder(entry: IntakeEntry, id: string): Promise<string>
  /** A line whose id the order already has is not added again. False: the order has ended and takes none. */
  addItem(orderId: string, item: IntakeItem, line: NewLine): Promise<boolean>
  fire(orderId: string, lineIds: string[] | null): Promise<void>
  /** True when the order's source took note. */
  resolve(entry: IntakeEntry): Promise<boolean>
  save(entry: IntakeEntry): Promise<void>
}

const REST = '-more'

/** Whether an order gets what was left when the one before it ended: that had the money. */
export const isForRest = (orderId: string) => orderId.endsWith(REST)

/**
 * Takes an order from outside into the till: its lines, the kitchen, an answer to its source. Each finished step is
 * recorded before the next begins, so that running the entry again goes on where it stopped.
 */
export async function injectOrder(entry: IntakeEntry, hooks: IntakeHooks): Promise<IntakeEntry> {
  let now = { ...entry }
  const record = async (step: Partial<IntakeEntry>) => {
    now = { ...now, ...step }
    await hooks.save(now)
  }

  if (!now.localOrderId) {
    if (!(await hooks.takeIn())) throw new TakenElsewhere()
    const existing = await hooks.findExistingOrder?.()
    const localOrderId = existing || (await hooks.createOrder(now, now.newOrderId))
    if (!localOrderId) throw new Error('order create failed')
    await record({ localOrderId, onExistingOrder: !!existing && existing !== now.newOrderId })
  }
  const orderId = now.localOrderId!

  for (let at = now.itemsAdded; at < now.items.length; at++) {
    const item = now.items[at]!
    const lineIds = [...(now.lineIds ?? [])]
    // Named after the order outside, like its own order: a till that stops in between adds the same line, not another one.
    const id = lineIds[at] ?? `${now.newOrderId}-${at}`
    lineIds[at] = id
    const note = now.onExistingOrder && at === 0 ? now.note || undefined : undefined
    const parentId = item.parent === undefined ? null : (lineIds[item.parent] ?? null)
    if (!(await hooks.addItem(orderId, item, { id, note, parentId }))) {
      // What is left goes into another order when somebody resumes.
      await record({ localOrderId: null, newOrderId: now.newOrderId + REST })
      throw new Error(`order ${orderId} has ended`)
    }
    await record({ itemsAdded: at + 1, lineIds })
  }
  if (!now.fired) {
    await hooks.fire(orderId, now.lineIds?.filter((id) => id !== null) ?? null)
    await record({ fired: true })
  }
  if (!now.resolved && (await hooks.resolve(now).catch(() => false))) await record({ resolved: true })
  return now
}

export class TakenElsewhere extends Error {}

/** Its message is for the cashier. */
class NotSent extends Error {}

/** Says why an order from outside didn't come in. */
export function tellIntakeFailed(error: unknown, text: string) {
  if (error instanceof TakenElsewhere) return void uiError(translator.t('tables.taken_elsewhere'))
  void uiError(error instanceof NotSent ? `${error.message}\n\n${text}` : text)
}

export const staffId = () => useAuthStore.getState().currentStaff?.id ?? null

/** What is the same for every source. */
export const tillHooks = (
  key: string,
  origin: OrderOrigin,
): Pick<IntakeHooks, 'takeIn' | 'addItem' | 'fire' | 'save'> => ({
  async takeIn() {
    const { ok } = await api.invoke('db:orders:take-in', key)
    // There is nothing to resume here.
    if (!ok) await useInjectedOrdersStore.getState().remove([key])
    return ok
  },
  async addItem(order_id, item, { id, note, parentId }) {
    const { name: product_name, qty, unit_price, vat_rate } = item
    const answer = await api.addOrderItem({
      id,
      order_id,
      product_id: item.product_id || null,
      product_name,
      qty,
      unit_price,
      vat_rate,
      course: 1,
      notes: [item.note, note].filter(Boolean).join(' · ') || null,
      combo_id: item.combo_id ?? null,
      variant_id: item.variant_id ?? null,
      variant_name: item.variant_name ?? null,
      parent_item_id: parentId,
      origin,
    })
    return answer.ok !== false
  },
  async fire(orderId, lineIds) {
    const answer = await api.fireAll(orderId, staffId(), lineIds)
    if (answer?.ok === false) throw new NotSent(unsentText(answer))
  },
  save: (entry) => useInjectedOrdersStore.getState().put(key, entry),
})
