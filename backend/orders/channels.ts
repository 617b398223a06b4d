/*
 * Builds the table of named channels through which callers reach the services for orders, order
 * lines, kitchen, intake, parked carts and cancellations. The till is bound once, and each handler
 * passes it, or just its database, on together with the caller's arguments. Nothing is kept
 * between calls here: state lives behind the till. Most handlers hand back the service's own
 * answer as it is, so some answer at once and others with a promise. The list channel and the two
 * cancellation channels do a little more than that.
 */
import { recordCancellation, recordCancelledTicket } from '@zoltpos/cloud-sync/receipts/cancellations'
import type { IntakeEntry } from '@zoltpos/pos-core/intake'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { noteListRead } from '@zoltpos/pos-services/kitchen/displays'
import { fireAll, fireCourse, resendKitchen } from '@zoltpos/pos-services/kitchen/fire'
import { linesForOrders, linesOfOrder } from '@zoltpos/pos-services/kitchen/lines'
import { noteReturned } from '@zoltpos/pos-services/kitchen/returned'
import { ordersAtRegister } from '@zoltpos/pos-services/orders/at-register'
import type {
  Correction,
  FireOptions,
  LinePatch,
  NewHold,
  NewLine,
  NewOrder,
  OrderFilter,
  OrderPatch,
  PaperReference,
  ResumedHold,
} from '@zoltpos/pos-services/orders/bill/answers'
import { addOrderCorrection } from '@zoltpos/pos-services/orders/bill/removals'
import { cancelOrder } from '@zoltpos/pos-services/orders/cancel'
import { setCoupon } from '@zoltpos/pos-services/orders/coupon'
import { createOrder, duplicateOrder } from '@zoltpos/pos-services/orders/create'
import { addOrderItem, removeOrderItem, updateOrderItem } from '@zoltpos/pos-services/orders/lines'
import { existingIds, getOrder, listOrders, openForTable } from '@zoltpos/pos-services/orders/list'
import { addPayment, moneyTaken } from '@zoltpos/pos-services/orders/money/money-taken'
import { splitState } from '@zoltpos/pos-services/orders/money/paid-by-receipts'
import {
  intakeEntries,
  putIntakeEntry,
  removeIntakeEntries,
} from '@zoltpos/pos-services/orders/outside/intake-journal'
import { takeInOrder } from '@zoltpos/pos-services/orders/outside/taken-in'
import { consumeHold, createHold, listHolds, lookupHold } from '@zoltpos/pos-services/orders/parked'
import { adoptPeerOrder } from '@zoltpos/pos-services/orders/peers/adoption'
import { paidThere } from '@zoltpos/pos-services/orders/peers/paid-there'
import type { PeerOrder } from '@zoltpos/pos-services/orders/peers/peer-order'
import { updateOrder } from '@zoltpos/pos-services/orders/update'
import { giveBackSurplus } from '@zoltpos/sale-flow/give-back'
import { reopenOrder } from '@zoltpos/sale-flow/reopen-order'
import type { Till } from '@zoltpos/till/till'
/**
 * The keys are the contract with callers, who look a handler up by its exact name, and the
 * inferred type carries each signature on to them. Optional arguments may come as null or be left
 * out, and both go on to the service unchanged. The one argument that is converted is the key of
 * take-in: a number 42 arrives there as '42'.
 */
export const orderChannels = (till: Till) => ({
  'db:orders:list'(filter?: OrderFilter | null) {
    // Reading the list for cooking counts as a sign that cooks look at this till, which keeps it
    // from reporting their tickets as unread. The condition matters: a null filter, or one without
    // cooking, must leave no such note.
    if (filter?.cooking) noteListRead(till)
    // The filter goes on whole, null and undefined included, so the note above does not change
    // what is listed.
    return listOrders(till.db, filter)
  },
  'db:orders:get': (orderId: string) => getOrder(till.db, orderId),
  'db:orders:open-for-table': (tableId: string | null) => openForTable(till.db, tableId),
  'db:orders:ids-exist': (orderIds: string[]) => existingIds(till.db, orderIds),
  'db:orders:at-register': () => ordersAtRegister(till),
  'db:orders:create': (order: NewOrder) => createOrder(till, order),
  'db:orders:update': (orderId: string, patch: OrderPatch) => updateOrder(till, orderId, patch),
  'db:orders:delete': (orderId: string, staffId?: string | null, hold?: string | null) =>
    cancelOrder(till, orderId, staffId, hold),
  'db:orders:duplicate': (ask: { source_order_id: string; staff_id?: string | null }) =>
    duplicateOrder(till, ask),
  'db:orders:split-state': (orderId: string) => splitState(till.db, orderId),
  'db:orders:money-taken': (orderId: string) => moneyTaken(till.db, orderId),
  'db:orders:paid-there': (orderId: string) => paidThere(till, orderId),
  'db:orders:add-payment': (orderId: string, line: PaymentLine) => addPayment(till, orderId, line),
  'db:orders:give-back': (orderId: string, ask?: Parameters<typeof giveBackSurplus>[2]) =>
    giveBackSurplus(till, orderId, ask),
  'db:orders:set-coupon': (orderId: string, coupon: { code: string; euros: number } | null) =>
    setCoupon(till, orderId, coupon),
  'db:orders:reopen': (
    orderId: string,
    staffId?: string | null,
    papers?: PaperReference | readonly PaperReference[] | null,
  ) => reopenOrder(till, orderId, staffId, papers),
  'db:orders:adopt-peer': (order: PeerOrder) => adoptPeerOrder(till, order),
  'db:orders:take-in': (key: string) => takeInOrder(till, String(key)),

  'db:orders:fire-course': (orderId: string, course: number, options?: FireOptions | null) =>
    fireCourse(till, orderId, course, options),
  'db:orders:fire-all': (orderId: string, staffId?: string | null, lineIds?: string[] | null) =>
    fireAll(till, orderId, staffId, lineIds),
  'db:orders:resend': (orderId: string, course: number | null, options?: FireOptions | null) =>
    resendKitchen(till, orderId, course, options),

  'db:order-items:list': (orderId: string) => linesOfOrder(till.db, orderId),
  'db:order-items:for-orders': (orderIds: string[]) => linesForOrders(till.db, orderIds),
  'db:order-items:add': (line: NewLine) => addOrderItem(till, line),
  'db:order-items:update': (lineId: string, patch: LinePatch) => updateOrderItem(till, lineId, patch),
  'db:order-items:remove': (lineId: string, staffId?: string | null) =>
    removeOrderItem(till, lineId, staffId),
  /** Guests sent so much of the line back; it is taken off next. */
  'db:order-items:returned': (lineId: string, units: number) => noteReturned(till, lineId, units),
  'db:order-corrections:add': (correction: Correction) => addOrderCorrection(till, correction),

  'intake:entries': () => intakeEntries(till),
  'intake:put': (key: string, entry: IntakeEntry) => putIntakeEntry(till, key, entry),
  'intake:remove': (keys: string[]) => removeIntakeEntries(till, keys),

  'hold:create': (cart: NewHold) => createHold(till, cart),
  'hold:lookup': (code: string) => lookupHold(till, code),
  'hold:consume': (code: string, into?: ResumedHold | null) => consumeHold(till, code, into),
  'hold:list': () => listHolds(till),

  'cancellation:record': (record?: Record<string, unknown> | null) => {
    // The recorder's own result is not passed on. If it throws, the caller gets that error and not
    // the answer below.
    recordCancellation(till, record)
    // The const assertion keeps the type at the literal true, not boolean, so callers can tell
    // answers apart by ok.
    return { ok: true } as const
  },
  'cancellation:record-ticket': (record?: Record<string, unknown> | null) => {
    // Takes the same loose record as the channel above, null included, but hands it to the
    // recorder for tickets.
    recordCancelledTicket(till, record)
    return { ok: true } as const
  },
})
