/*
 * Builds the map from channel name to handler through which a till's cloud work is asked for: line
 * status, syncing, notices, outside orders, delivery platforms and table booking. The handlers
 * share the one `till` given to `cloudChannels` and pass it, or its database, on to the function
 * that does the work, so no state is kept here. Most of them only forward their arguments. The
 * handlers that resolve self-orders and online orders also choose by action whether the back
 * office is told directly or through a guard that holds the order's key.
 */
import {
  ackKioskOrder,
  fetchDeliveryAvailability,
  fetchDeliveryOrders,
  fetchDeliveryStores,
  fetchKioskOrders,
  fetchOnlineOrders,
  fetchSelfOrders,
  resolveDeliveryOrder,
  resolveOnlineOrder,
  resolveSelfOrder,
  setDeliveryAvailability,
  setDeliveryPrepTime,
  setDeliveryStoreStatus,
} from '@zoltpos/cloud-sync/orders/remote-orders'
import { markNotificationsRead, unreadNotices } from '@zoltpos/cloud-sync/people/notifications'
import { syncMasterOnce } from '@zoltpos/cloud-sync/pull/master'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { getOutboundPending } from '@zoltpos/cloud-sync/send/pending'
import {
  type NewReservation,
  type TablePatch,
  zoltbookAssignTable,
  zoltbookAvailability,
  zoltbookCreateReservation,
  zoltbookPatchTable,
  zoltbookSync,
  zoltbookUnassignTable,
} from '@zoltpos/cloud-sync/shop/booking'
import { zoltbookImportLayout } from '@zoltpos/cloud-sync/shop/booking-layout'
import { intakeKey } from '@zoltpos/pos-core/intake'
import { refuseOrder, whileNotElsewhere } from '@zoltpos/pos-services/orders/outside/taken-in'
import type { Till } from '@zoltpos/till/till'

/**
 * The type is inferred from the literal, so a key, a parameter or a result changed here changes
 * what callers see. `cloud:flush-now` reads what is pending only after the flush has settled, so
 * its answer is what is left over; if the flush rejects, that count isn't read at all.
 */
export const cloudChannels = (till: Till) => ({
  'cloud:online-status': () => till.cloud.online(),
  'cloud:shop-status': () => till.cloud.shopFault(),
  'cloud:busy-status': () => till.cloud.busyUntil(),
  'cloud:outbound-pending': () => getOutboundPending(till.db),
  'cloud:flush-now': () => flushOutbound(till, true).then(() => getOutboundPending(till.db)),
  'cloud:sync-now': () => syncOnce(till),
  'cloud:sync-master': () => syncMasterOnce(till),

  'notifications:unread-for': (staffId: string) => unreadNotices(till.db, staffId),
  'notifications:mark-read': (ids: string[]) => {
    // Anything but an array, such as null or a single id as a string, becomes an empty list, and
    // the answer is `ok: true` all the same.
    markNotificationsRead(till, Array.isArray(ids) ? ids : [])
    return { ok: true } as const
  },

  'selforder:pending': () => fetchSelfOrders(till),
  'selforder:resolve'(id: string, action: string) {
    // The call is wrapped instead of made, because a rejection hands it over uncalled, together
    // with the order's key, for `refuseOrder` to run. Any other action tells the back office
    // straight away.
    const tell = () => resolveSelfOrder(till, id, action)
    return action === 'reject' ? refuseOrder(till, intakeKey('self', id), tell) : tell()
  },
  'online:pending': () => fetchOnlineOrders(till),
  'online:resolve'(id: string, action: string, pickupAt?: string | null) {
    const tell = () => resolveOnlineOrder(till, id, action, pickupAt)
    // The first part names the kind of order, so the key is built from the kind as well as the id.
    const key = intakeKey('online', id)
    if (action === 'reject') return refuseOrder(till, key, tell)
    // A deferral goes through `whileNotElsewhere` with the same key that a rejection uses; what is
    // neither of the two is told directly.
    return action === 'defer' ? whileNotElsewhere(till, key, tell) : tell()
  },
  'kiosk:pending': () => fetchKioskOrders(till),
  'kiosk:ack': (id: string) => ackKioskOrder(till, String(id)),

  'delivery:orders': () => fetchDeliveryOrders(till),
  'delivery:resolve': (
    id: string,
    action: string,
    rejectReason?: string | null,
    extra?: Record<string, unknown>,
  ) => resolveDeliveryOrder(till, id, action, rejectReason, extra),
  'delivery:stores': () => fetchDeliveryStores(till),
  'delivery:store-status': (id: string, status: string, minutes?: number) =>
    setDeliveryStoreStatus(till, id, status, minutes),
  'delivery:prep-time': (id: string, minutes: number | null) => setDeliveryPrepTime(till, id, minutes),
  'delivery:availability': () => fetchDeliveryAvailability(till),
  'delivery:availability-set': (changes: { product_id: string; status: string }[], replace?: boolean) =>
    setDeliveryAvailability(till, changes, replace),

  'zoltbook:sync': (date?: string | null) => zoltbookSync(till, date),
  'zoltbook:patch-table': (tableId: string, patch: TablePatch) => zoltbookPatchTable(till, tableId, patch),
  'zoltbook:import-layout': (date?: string | null) => zoltbookImportLayout(till, date),
  'zoltbook:assign-table': (tableId: string, reservationId: string) =>
    zoltbookAssignTable(till, tableId, reservationId),
  'zoltbook:unassign-table': (tableId: string, reservationId?: string | null) =>
    zoltbookUnassignTable(till, tableId, reservationId),
  'zoltbook:availability': (date: string, partySize: number) => zoltbookAvailability(till, date, partySize),
  'zoltbook:create-reservation': (reservation: NewReservation, idempotencyKey: string) =>
    zoltbookCreateReservation(till, reservation, idempotencyKey),

  /** Whether the back office passes this till's table changes on to the others. */
  'peer:set-sync': async ({ enabled }: { enabled: boolean }) => {
    // Only `ok` of the answer is passed on. `!!` makes sure that the body carries a real boolean,
    // since an undefined `enabled` would vanish from JSON.
    const { ok } = await till.cloud.request({
      method: 'POST',
      path: '/api/pos/me/sync',
      body: { enabled: !!enabled },
    })
    return { ok }
  },
})
