/*
 * Describes what the till exchanges with the back office about orders from outside and about
 * delivery platforms. Self, online, kiosk and delivery orders share one queue shape, and an order
 * is answered by its id. Stores and product availability have shapes of their own. The functions
 * are async, so an error reaches the caller as a rejected promise and not at the call itself.
 */
import type { Till } from '@zoltpos/till/till'

// Orders placed outside the till wait in the back office; the till asks for them and answers each.

/** As the back office sends it; the intake screens read what they know. */
export type RemoteOrder = Record<string, unknown> & { id: string }

/**
 * count is a field of its own, and nothing in the type ties it to the length of orders.
 */
export interface OrderQueue {
  ok: boolean
  orders: RemoteOrder[]
  count: number
}

export interface DeliveryStore {
  id: string
  platform: string
  name: string
  /** "online", "paused", "closed", "offline", "unknown" or what a platform invents. */
  state: string
  /**
   * Null is a valid value here, and setDeliveryPrepTime accepts it too, so a reader must not take
   * it for 0 minutes.
   */
  prep_minutes: number | null
}

/**
 * Both lists are untyped records, so each field has to be checked before use.
 */
export interface DeliveryAvailability {
  ok: boolean
  products: Record<string, unknown>[]
  connections: Record<string, unknown>[]
}

/**
 * Just ok is certain to be there; the reason and the two counts may be absent.
 */
export interface AvailabilityAnswer {
  ok: boolean
  reason?: string
  queued?: number
  failed?: number
}

/**
 * The bare outcome, for answers that carry no reason.
 */
type Done = Promise<{ ok: boolean }>

export async function fetchSelfOrders(_till: Till): Promise<OrderQueue> {
  throw new Error('not built: fetchSelfOrders')
}

export async function resolveSelfOrder(_till: Till, _id: string, _action: string): Done {
  throw new Error('not built: resolveSelfOrder')
}

export async function fetchOnlineOrders(_till: Till): Promise<OrderQueue> {
  throw new Error('not built: fetchOnlineOrders')
}

export async function resolveOnlineOrder(
  _till: Till,
  _id: string,
  _action: string,
  _pickupAt?: string | null,
): Done {
  throw new Error('not built: resolveOnlineOrder')
}

export async function fetchKioskOrders(_till: Till): Promise<OrderQueue> {
  throw new Error('not built: fetchKioskOrders')
}

export async function ackKioskOrder(_till: Till, _id: string): Done {
  throw new Error('not built: ackKioskOrder')
}

export async function fetchDeliveryOrders(_till: Till): Promise<OrderQueue> {
  throw new Error('not built: fetchDeliveryOrders')
}

export async function resolveDeliveryOrder(
  _till: Till,
  _id: string,
  _action: string,
  _rejectReason?: string | null,
  _extra?: Record<string, unknown>,
): Promise<{ ok: boolean; reason?: string }> {
  throw new Error('not built: resolveDeliveryOrder')
}

export async function fetchDeliveryStores(_till: Till): Promise<{ ok: boolean; stores: DeliveryStore[] }> {
  throw new Error('not built: fetchDeliveryStores')
}

export async function setDeliveryStoreStatus(
  _till: Till,
  _id: string,
  _status: string,
  _minutes?: number,
): Done {
  throw new Error('not built: setDeliveryStoreStatus')
}

export async function setDeliveryPrepTime(_till: Till, _id: string, _minutes: number | null): Done {
  throw new Error('not built: setDeliveryPrepTime')
}

export async function fetchDeliveryAvailability(_till: Till): Promise<DeliveryAvailability> {
  throw new Error('not built: fetchDeliveryAvailability')
}

export async function setDeliveryAvailability(
  _till: Till,
  _changes: { product_id: string; status: string }[],
  _replace?: boolean,
): Promise<AvailabilityAnswer> {
  throw new Error('not built: setDeliveryAvailability')
}
