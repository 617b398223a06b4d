/*
 * Confirms, defers, completes and rejects orders from the web shop, and keeps the back office, the
 * journal and the board in step. A read of the board lays what the journal knows over the server's
 * list. Confirming prices the lines anew, saves an entry and runs it through `injectOrder`;
 * deferring a pending order takes the same path with a later time. In the other cases the back
 * office is asked first, and local data follows only if it agrees.
 */
import type { OnlineOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { type IntakeEntry, intakeKey } from '@zoltpos/pos-core/intake'
import { r2 } from '@zoltpos/pos-core/money'
import { localStamp } from '@zoltpos/pos-core/time'
import { injectOrder, staffId, tellIntakeFailed, tillHooks } from '../intake/inject-order'
import { answeredOnline, resolveOnline, settleOnlineOrders } from '../intake/online-intake'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiError } from '../state/dialogs'
import { newIntakeEntry, useInjectedOrdersStore } from '../state/intake'
import { createBoard, entryOf, forgetStale } from './board'
import { repricedLines } from './repriced'

const { t } = translator

/**
 * A discount without a code is ignored. One that isn't a number becomes 0, and a negative one is
 * raised to 0, so callers can subtract the result or test it for > 0.
 */
export const couponDiscount = ({ coupon_code, discount }: Pick<OnlineOrder, 'coupon_code' | 'discount'>) =>
  coupon_code ? Math.max(0, r2(Number(discount) || 0)) : 0

export const onlineBoard = createBoard<OnlineOrder>(async () => {
  const answer = await api.invoke('online:pending')
  if (!answer?.ok) return null
  const { orders } = answer
  // Not awaited, so the list doesn't wait for it. The next call is, because the journal is read
  // right after it.
  void settleOnlineOrders(orders)
  await forgetStale('online', orders)
  return orders
    .filter(({ id }) => !answeredOnline.has(id))
    .map((order) => {
      const entry = entryOf('online', order.id)
      // The server may still call an order pending that this till has fired. It is then shown as
      // confirmed, with the entry's pickup time if there is one. An entry that hasn't fired
      // changes nothing, so the card keeps its confirm button.
      if (!entry?.fired) return order
      return order.status === 'pending'
        ? { ...order, ...confirmedBy(entry) }
        : { ...order, deferred: order.deferred || entry.pickupAt !== null }
    })
})

/**
 * The entry's time ends with the minutes, so the seconds are added to match the board's orders.
 * Without a time both keys are left out, and the spread keeps the order's own pickup.
 */
const confirmedBy = ({ pickupAt }: IntakeEntry): Partial<OnlineOrder> => ({
  status: 'confirmed',
  ...(pickupAt && { pickup_at: `${pickupAt}:00`, deferred: true }),
})

export const confirmOnlineOrder = (order: OnlineOrder, pickupAt: string | null = null) =>
  onlineBoard.act(order.id, async () => {
    const { id, customer_name, customer_phone } = order
    const origin = { source: 'online' } as const
    try {
      // `pickupAt` counts only for a new entry; a resumed one keeps its first time and its prices.
      const entry = entryOf('online', id) ?? (await newEntry(order, pickupAt))
      // Nothing comes back when products are unknown, and the user has been told by then. An entry
      // without lines isn't injected either.
      if (!entry?.items.length) return
      const hooks = tillHooks(intakeKey('online', id), origin)
      await hooks.save(entry)
      const done = await injectOrder(entry, {
        ...hooks,
        // This `pickupAt` is the one handed in by `injectOrder` and hides the outer parameter.
        // Without it the order gets the time the guest chose. A discount of 0 is passed as
        // undefined.
        async createOrder({ note, pickupAt }, newId) {
          const created = await api.createOrder({
            id: newId,
            type: 'takeaway',
            staff_id: staffId(),
            customer_name: customer_name || null,
            customer_phone: customer_phone || null,
            pickup_time: pickupAt ?? order.pickup_at,
            price_list: 2,
            notes: note || null,
            prepaid_total: couponDiscount(order) || undefined,
            origin,
          })
          return created.id
        },
        resolve: async ({ resolveAction, pickupAt }) =>
          (await resolveOnline(id, resolveAction, pickupAt))?.ok === true,
      })
      // Shows the order as confirmed right away instead of waiting for the next read.
      onlineBoard.change(id, confirmedBy(done))
    } catch (error) {
      console.error('[online]', error)
      tellIntakeFailed(error, t('online.confirm_failed'))
    }
  })

async function newEntry({ id, items: lines, note }: OnlineOrder, pickupAt: string | null) {
  const { items, missing } = await repricedLines(lines, 2)
  // One unknown product stops the whole order. No entry has been saved yet, so the next attempt
  // looks the products up again.
  if (missing.length) return void uiError(t('online.unknown_products', { names: missing.join(', ') }))
  const resolveAction = pickupAt ? 'defer' : 'confirm'
  return newIntakeEntry({ source: 'online', id, items, note: note ?? '', resolveAction, pickupAt })
}

/** Without the seconds, as the back office takes it. */
export const laterPickup = (pickup: string, minutes: number): string =>
  localStamp(Date.parse(pickup.replace(' ', 'T')) + minutes * 60_000).slice(0, 16)

export function deferOnlineOrder(order: OnlineOrder, minutes: number) {
  // Counts from the order's current pickup and not from now: 18:00 deferred twice by 15 minutes
  // ends at 18:30, since the board holds 18:15 after the first time.
  const pickup_time = laterPickup(order.pickup_at, minutes)
  // Deferring a pending order accepts it as well. This returns before the `act` below, as
  // confirming brings its own.
  if (order.status === 'pending') return confirmOnlineOrder(order, pickup_time)
  return onlineBoard.act(order.id, async () => {
    // A failed call becomes null and is told like a refusal. Nothing local has changed at this
    // point.
    const answer = await resolveOnline(order.id, 'defer', pickup_time).catch(() => null)
    if (!answer?.ok) return tellRefused(answer)
    // The journal has to learn the new time too: a read that still lists the order as pending
    // would otherwise lay the old hour over it.
    const entry = entryOf('online', order.id)
    if (entry)
      await useInjectedOrdersStore
        .getState()
        .put(intakeKey('online', order.id), { ...entry, pickupAt: pickup_time })
    // A failure here is ignored, because the back office has already accepted the new time; the
    // board is changed in any case.
    if (entry?.localOrderId) await api.updateOrder(entry.localOrderId, { pickup_time }).catch(() => {})
    onlineBoard.change(order.id, { status: 'confirmed', deferred: true, pickup_at: `${pickup_time}:00` })
  })
}

const tellRefused = (answer: { ok: boolean; reason?: string } | null) =>
  void uiError(t(answer?.reason === 'taken_elsewhere' ? 'tables.taken_elsewhere' : 'online.action_failed'))

/** Nobody cooks it here, or only whoever cancelled its receipt alone can know. */
export const mayReject = (entry: IntakeEntry | undefined) =>
  !entry || entry.outcome === 'cancelled' || (entry.outcome === 'moved' && entry.staysOutside === true)

export const answerOnlineOrder = ({ id }: OnlineOrder, action: 'ready' | 'reject') =>
  onlineBoard.act(id, async () => {
    // Asked again although the button has been checked: the card may have been drawn before an
    // entry came into being.
    if (action === 'reject' && !mayReject(entryOf('online', id))) return
    const answer = await resolveOnline(id, action).catch(() => null)
    if (!answer?.ok) return tellRefused(answer)
    const orderId = entryOf('online', id)?.localOrderId
    if (action === 'ready' && orderId) await readyAtCounter(orderId)
    // Remembered before the card goes, so that a later read which still lists the order doesn't
    // bring it back.
    answeredOnline.add(id)
    onlineBoard.remove(id)
  })

/** Where it is handed over it would still be in preparation. Somebody may have done so already. */
async function readyAtCounter(orderId: string) {
  const order = await api.getOrderById(orderId).catch(() => null)
  // Any other status is left as it is, and so is an order that couldn't be read. The version just
  // read goes along with the update, and a failure is only logged, as the back office already has
  // its answer.
  if (order?.status !== 'in-progress') return
  await api
    .updateOrder(orderId, { status: 'ready', expected_version: order.version })
    .catch((error) => console.error('[online]', error))
}
