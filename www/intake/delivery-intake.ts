/*
 * Brings a platform's orders into the till and keeps both sides in step afterwards. Each list that
 * is read passes through two halves: first the orders with a journal entry are compared with what
 * the till knows, then those that still have to come in are claimed, cooked and reported. Both
 * halves share the journal entry, which is saved after each finished step, so a run that broke off
 * can go on. Each half has its own in-flight set, so overlapping passes don't work on one order
 * twice. A failure with one order is caught there, and the next still gets its turn.
 */
import type { DeliveryOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { type IntakeEntry, type IntakeItem, intakeKey } from '@zoltpos/pos-core/intake'
import { r2 } from '@zoltpos/pos-core/money'
import type { OrderOrigin } from '@zoltpos/pos-services/orders/bill/answers'
import { formatMoney } from '../format/money'
import { playAlertBeep } from '../shell/alert-beep'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import {
  deliveryNamesMismatch,
  deliveryOrderNote,
  deliveryPlatformLabel,
  deliveryReconcileInFlight,
  dispatchDeliveryOrderOnce,
  setDeliveryPrepStage,
  tabletDeliveryInFlight,
  waitsForReadyStage,
} from '../state/delivery'
import { uiError } from '../state/dialogs'
import { newIntakeEntry, staleIntakeKeys, useInjectedOrdersStore } from '../state/intake'
import {
  buildDeliveryFeeLines,
  type ConfirmedRates,
  feeLabel,
  type IntakeCatalogue,
  mapDeliveryLines,
} from './delivery-lines'
import { injectOrder, staffId, tellIntakeFailed, tillHooks } from './inject-order'

const { t } = translator
const journal = () => useInjectedOrdersStore.getState()
const keyOf = ({ id }: Pick<DeliveryOrder, 'id'>) => intakeKey('delivery', id)

/** Never fails: what can't be read is missing. */
export async function loadIntakeCatalog(): Promise<IntakeCatalogue> {
  // Each read has its own fallback, so a failed list of combos doesn't cost the products. A
  // missing default rate shows later, as `vat_unknown`, on the line that needs it.
  const [products, combos, profile] = await Promise.all([
    api.getProducts().catch(() => []),
    api.listCombos().catch(() => []),
    api.fiscalProfileGet().catch(() => null),
  ])
  const rules = profile?.country ? await api.fiscalRules(profile.country).catch(() => null) : null
  return {
    products,
    combos: combos.map(({ id, name, vat_rate }) => ({ id, name, vat_rate })),
    defaultVat: rules?.defaultVat ?? null,
    vatRates: rules?.vatRates ?? [],
  }
}

/** The kitchen has it, and the platform's fees are on the bill. */
export const isDeliveryInjected = (entry: IntakeEntry | undefined) =>
  !!entry?.fired && !!entry.feesAdded && !!entry.localOrderId

/** Through `injectDeliveryOnce` alone: two runs of one order would add its lines twice. */
async function injectDeliveryOrder(
  order: DeliveryOrder,
  catalogue: IntakeCatalogue,
  confirmed?: ConfirmedRates,
): Promise<void> {
  // Lines and fees are worked out before anything is saved: a rate that nobody knows throws here
  // and leaves neither an entry nor an order behind.
  const items = mapDeliveryLines(order, catalogue, confirmed)
  const fees = buildDeliveryFeeLines(order, items, catalogue, (code) => t(feeLabel(code)))
  const key = keyOf(order)
  const { platform, display_id } = order
  const origin = { source: 'delivery', platform } as const
  // An entry that exists wins over the items just mapped: its `itemsAdded` and `lineIds` count
  // positions in its own list.
  const entry = journal().entries[key] ?? {
    ...newIntakeEntry({
      source: 'delivery',
      id: order.id,
      items,
      note: deliveryOrderNote(order, t('delivery.cutlery')),
      resolveAction: 'none',
    }),
    vatConfirmed: !!confirmed,
  }
  const hooks = tillHooks(key, origin)
  await hooks.save(entry)
  const done = await injectOrder(entry, {
    ...hooks,
    // The id comes from the journal entry, so a run that is repeated after a break asks for the
    // same order again.
    async createOrder({ note }, id) {
      const created = await api.createOrder({
        id,
        type: 'delivery',
        staff_id: staffId(),
        customer_name: `${deliveryPlatformLabel(platform)} #${display_id}`,
        price_list: 3,
        notes: note || null,
        origin,
        platform: deliveryPlatformLabel(platform),
        platform_pays: paidThere(order, [...items, ...fees]),
      })
      return created.id
    },
    // Ends the entry's own steps at once; the platform gets its answers through separate calls.
    resolve: async () => true,
  })
  // A stage that doesn't get through must not keep the fees off the bill.
  if (platform === 'deliveroo') await setDeliveryPrepStage(order.id, 'in_kitchen').catch(() => {})
  await addFees(done, fees, origin, hooks.save)
}

/** What the courier doesn't collect. A dish that the till adds later is the guest's. */
function paidThere({ cash_due, total_mismatch }: DeliveryOrder, goods: readonly IntakeItem[]): number {
  // Goods and fees of 40.00 with a mismatch of -3 and 10.00 due in cash give 40 - 3 - 10 = 27.00.
  // A positive mismatch adds nothing, and the result never falls below 0.
  const sum = goods.reduce((total, { qty, unit_price }) => total + qty * unit_price, 0)
  return Math.max(0, r2(sum + Math.min(0, total_mismatch) - cash_due))
}

/** After the kitchen has the order: nobody cooks a fee. */
async function addFees(
  entry: IntakeEntry,
  fees: ReturnType<typeof buildDeliveryFeeLines>,
  origin: OrderOrigin,
  save: (entry: IntakeEntry) => Promise<void>,
) {
  const orderId = entry.localOrderId
  if (entry.feesAdded || !orderId) return
  let now = entry
  // With two fees and `feesDone` at 1, the loop starts at the second one, and `at` is 1 as well:
  // position and id stay together over a break.
  for (const { name: product_name, qty, unit_price, vat_rate } of fees.slice(entry.feesDone ?? 0)) {
    const at = now.feesDone ?? 0
    // The same fee gets the same id in every run. If the till stops after the line was added and
    // before that was saved, the next run repeats this id instead of making up a new one.
    const id = `${orderId}-fee-${at}`
    const line = await api.addOrderItem({
      id,
      order_id: orderId,
      product_name,
      qty,
      unit_price,
      vat_rate,
      course: 1,
      origin,
    })
    if (line.ok === false) throw new Error(`fee refused: ${line.reason}`)
    // `isMade` takes a line without a printer target for the kitchen's, so a fee left pending
    // could hold back the ready stage.
    await api.updateOrderItem(id, { status: 'served' })
    now = { ...now, feesDone: at + 1 }
    await save(now)
  }
  await save({ ...now, feesAdded: true })
}

export const injectDeliveryOnce = (
  order: DeliveryOrder,
  catalogue: IntakeCatalogue,
  confirmed?: ConfirmedRates,
) => dispatchDeliveryOrderOnce(order.id, () => injectDeliveryOrder(order, catalogue, confirmed))

const stands = ({ status }: DeliveryOrder) => status === 'accepted' || status === 'confirmed'
const isDropped = ({ status }: DeliveryOrder) => status === 'canceled' || status === 'rejected'

/** What the platform and the till have to tell each other about one order. */
async function reconcile(order: DeliveryOrder, entry: IntakeEntry): Promise<'paid' | 'cancelled' | null> {
  const { localOrderId: orderId, outcome } = entry
  if (!orderId || !order.handled_here || !(stands(order) || isDropped(order))) return null
  // Asked before the receipts: once the order is cancelled here, what remains is whether the
  // platform knows. If it dropped the order too, both agree and the entry can go.
  if (outcome === 'cancelled') return isDropped(order) ? 'cancelled' : callOff(order, entry)
  const receipts = await api.invoke('db:receipts:count-for-order', orderId).catch(() => null)
  // A count that couldn't be read is not zero. Taken as zero, it would let a dropped order be
  // cancelled although it may have a receipt.
  if (receipts === null) return null
  if (receipts > 0) {
    // An order with a receipt is not cancelled here, even when the platform drops it; one that the
    // platform already shows as paid isn't reported again.
    if (!stands(order) || order.paid) return null
    await api.invoke('delivery:resolve', order.id, 'paid').catch(() => null)
    return 'paid'
  }
  return isDropped(order) ? cancelHere(order, entry, orderId) : null
}

/** Nobody cooks it any more: its guest must not wait for it. */
async function callOff(order: DeliveryOrder, entry: IntakeEntry): Promise<null> {
  // `told` also ends the asking: after a refusal with a reason has been shown, later passes leave
  // the platform alone.
  if (entry.told) return null
  const answer = await api.invoke('delivery:resolve', order.id, 'reject', 'other').catch(() => null)
  // Without a reason, nobody has heard it yet.
  if (answer?.ok === false && answer.reason)
    await tellOnce(order, entry, t('delivery.cancel_refused', { id: order.display_id }))
  return null
}

async function cancelHere(
  order: DeliveryOrder,
  entry: IntakeEntry,
  orderId: string,
): Promise<'cancelled' | null> {
  const answer = await api.updateOrder(orderId, {
    status: 'cancelled',
    origin: { source: 'delivery', platform: order.platform },
  })
  const notice = t('delivery.cancelled_notice', { id: order.display_id })
  if (answer.ok) {
    await tellOnce(order, entry, notice)
    return 'cancelled'
  }
  // Payments are the one refusal that is expected. Any other is thrown, logged by the pass, and
  // tried again with the next list, since the entry stays.
  if (answer.reason !== 'has_payments') throw new Error(`order ${orderId} not cancelled: ${answer.reason}`)
  // It waits at the register until somebody has handed the money back.
  const amount = formatMoney(answer.amount)
  await tellOnce(order, entry, `${notice}\n\n${t('delivery.cancelled_money', { amount })}`)
  // Null keeps the entry, so each pass tries the cancellation again until the payments are gone;
  // `told` keeps the notice from coming back meanwhile.
  return null
}

async function tellOnce(order: DeliveryOrder, entry: IntakeEntry, text: string) {
  if (entry.told) return
  // Noted before it is shown: if the note can't be saved, nothing is shown, and the next pass
  // starts afresh.
  await journal().put(keyOf(order), { ...entry, told: true })
  playAlertBeep()
  void uiError(text)
}

/** Answers the orders that were reported as paid in this pass. Never fails. */
export async function reconcileDeliveryOrders(orders: DeliveryOrder[]): Promise<Set<string>> {
  await journal()
    .load()
    .catch((error) => console.error('[delivery]', error))
  const paid = new Set<string>()
  for (const order of orders) {
    const key = keyOf(order)
    const entry = journal().entries[key]
    if (!entry || deliveryReconcileInFlight.has(key)) continue
    deliveryReconcileInFlight.add(key)
    try {
      const outcome = await reconcile(order, entry)
      if (outcome === 'paid') paid.add(order.id)
      if (outcome === 'cancelled') await journal().remove([key])
      else if (waitsForReadyStage(order) && (await isMade(entry)))
        await setDeliveryPrepStage(order.id, 'ready_for_collection')
    } catch (error) {
      console.error('[delivery]', error)
    } finally {
      deliveryReconcileInFlight.delete(key)
    }
  }
  await journal().remove(
    staleIntakeKeys(journal().entries, new Set(orders.map(keyOf)), 'delivery', Date.now()),
  )
  return paid
}

/** It may be paid long before the cooks are done. */
async function isMade({ outcome, localOrderId }: IntakeEntry): Promise<boolean> {
  // `sold` speaks of the money alone, so the lines are asked. One pizza still `sent` to the
  // kitchen is enough for a no.
  if (outcome !== 'sold') return outcome === 'ready'
  const lines = await api.getOrderItems(localOrderId!)
  return !lines.some(
    ({ status, printer_target }) =>
      ['pending', 'sent', 'preparing'].includes(status) &&
      ['kitchen', 'bar'].includes(printer_target ?? 'kitchen'),
  )
}

/** An order that was accepted on the platform's own tablet: one till takes it, and says how that went. */
async function syncTabletOrder(
  order: DeliveryOrder,
  catalogue: () => Promise<IntakeCatalogue>,
): Promise<void> {
  if (order.paid || order.handled_elsewhere || !stands(order)) return
  const { id, status, asap, handled_here, missing_plu } = order
  // An order whose fees broke off doesn't count as injected. Cooking it again passes over the
  // finished steps and goes on with the fees.
  const injected = isDeliveryInjected(journal().entries[keyOf(order)])
  const cook = async () => injectDeliveryOnce(order, await catalogue())
  // Claim and report are done. What may remain is the cooking of an order that was accepted for
  // later and has now been confirmed.
  if (order.synced) {
    if (handled_here && status === 'confirmed' && !injected) await cook()
    return
  }
  const tell = (action: string, extra?: Record<string, unknown>) =>
    api.invoke('delivery:resolve', id, action, undefined, extra)
  if (handled_here && !order.needs_sync) return
  // The claim comes before the kitchen: a till that doesn't get it must not cook.
  if (!handled_here && !(await tell('claim'))?.ok) return
  if ((status === 'confirmed' || asap) && !injected) {
    try {
      await cook()
    } catch (error) {
      // The platform hears of the failure first. If that call fails too, it is swallowed, so that
      // the cashier gets the first error and not this one.
      await tell('sync', { result: 'failed' }).catch(() => null)
      throw error
    }
  }
  // From here on the order has been cooked or waits for its time; an article that doesn't match
  // changes what the platform is told, not what the kitchen gets.
  const failed = (reason: string) => ({ result: 'failed', reason })
  if (missing_plu) await tell('sync', failed('pos_item_id_not_found'))
  else if (deliveryNamesMismatch(order, (await catalogue()).products))
    await tell('sync', failed('pos_item_id_mismatched'))
  else await tell('sync', { result: 'succeeded' })
}

/** Never fails: what went wrong is shown, and the next order follows. */
export async function dispatchDeliveryOrders(orders: DeliveryOrder[]): Promise<void> {
  let read: Promise<IntakeCatalogue> | undefined
  const catalogue = () => {
    // Read at the first order that needs it and shared by the rest of the pass; a list with
    // nothing to take in reads no catalogue.
    read ??= loadIntakeCatalog()
    return read
  }
  for (const order of orders) {
    if (tabletDeliveryInFlight.has(order.id)) continue
    tabletDeliveryInFlight.add(order.id)
    try {
      await syncTabletOrder(order, catalogue)
    } catch (error) {
      console.error('[delivery]', error)
      tellIntakeFailed(error, t('delivery.kitchen_failed'))
    } finally {
      tabletDeliveryInFlight.delete(order.id)
    }
  }
}

/** What goes on with every list that is read, on whatever page the cashier is. */
export async function settleDeliveries(orders: DeliveryOrder[]) {
  await reconcileDeliveryOrders(orders)
  await dispatchDeliveryOrders(orders)
}
