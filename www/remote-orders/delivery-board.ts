/*
 * Keeps the state of the delivery page and carries out what is done with its orders and shops.
 * Orders live in a board that is read again and again, reconciled with the intake journal and rid
 * of finished ones; the catalogue, the shops, hidden ids and an open VAT question live in a second
 * store. Work that answers or cooks an order runs through the board's `act`, so one order is
 * handled at a time. Where lines match no article, that work first waits in `vat` until the rates
 * are given.
 */
import type { DeliveryOrder } from '@zoltpos/cloud-sync/orders/incoming'
import type { DeliveryStore } from '@zoltpos/cloud-sync/orders/remote-orders'
import { intakeKey, type Outcome } from '@zoltpos/pos-core/intake'
import { create } from 'zustand'
import { parseServerTimestamp } from '../format/time'
import {
  injectDeliveryOnce,
  isDeliveryInjected,
  loadIntakeCatalog,
  reconcileDeliveryOrders,
} from '../intake/delivery-intake'
import {
  buildDeliveryFeeLines,
  type ConfirmedRates,
  type IntakeCatalogue,
  mapDeliveryLines,
} from '../intake/delivery-lines'
import { tellIntakeFailed } from '../intake/inject-order'
import { useCartStore } from '../register/cart/cart'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { translator } from '../shell/i18n/translator'
import {
  deliveryPlatformLabel,
  setDeliveryPrepStage,
  unmatchedDeliveryLines,
  waitsForReadyStage,
} from '../state/delivery'
import { uiError } from '../state/dialogs'
import { useInjectedOrdersStore } from '../state/intake'
import { createBoard, entryOf } from './board'

/**
 * `names` are the lines to ask about. `confirm` starts the waiting work with the rates, which
 * ringing up looks up by those same names.
 */
interface VatQuestion {
  names: string[]
  confirm(rates: ConfirmedRates): void
}

interface DeliveryPage {
  catalogue: IntakeCatalogue
  stores: DeliveryStore[]
  storeBusy: boolean
  hidden: string[]
  /** Lines that no article matches; somebody has to say their VAT. */
  vat: VatQuestion | null
}

const HIDDEN_KEY = 'delivery.hidden'
const MOST_HIDDEN = 200
const STORES_MS = 60_000
const { t } = translator

/**
 * Runs once, when the store is created. A missing key, broken JSON or anything but an array gives
 * an empty list. Ids become strings, [12] becomes ['12'], because `hideOrder` compares them
 * strictly with string ids.
 */
function readHidden(): string[] {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(HIDDEN_KEY) || '[]')
    return Array.isArray(ids) ? ids.map(String) : []
  } catch {
    return []
  }
}

export const useDeliveryPage = create<DeliveryPage>(() => ({
  catalogue: { products: [], combos: [], defaultVat: null, vatRates: [] },
  stores: [],
  storeBusy: false,
  hidden: readHidden(),
  vat: null,
}))

const { getState: page, setState: set } = useDeliveryPage

/**
 * Null makes the board report a failed read and keep the orders it had; a thrown error ends the
 * same way, in the board's `load`.
 */
export const deliveryBoard = createBoard<DeliveryOrder>(async (isWanted) => {
  const answer = await api.invoke('delivery:orders')
  if (!answer?.ok) return null
  // An action began while the list was on its way, so the list must not be reconciled. The empty
  // answer is never shown: `load` asks `isWanted` again before it writes.
  if (!isWanted()) return []
  const paid = await reconcileDeliveryOrders(answer.orders)
  return answer.orders.filter((order) => !isDone(order, paid))
})

/** Somebody may still have to tell the platform that it can be fetched. */
const isDone = (order: DeliveryOrder, paid: ReadonlySet<string>) =>
  (paid.has(order.id) || (stands(order) && entryOf('delivery', order.id)?.outcome === 'sold')) &&
  !waitsForReadyStage(order)

/** Answers the function that ends the visit. */
export function openDeliveryPage(): () => void {
  void loadIntakeCatalog().then((catalogue) => set({ catalogue }))
  void loadStores()
  const timer = setInterval(loadStores, STORES_MS)
  return () => {
    clearInterval(timer)
    // A question left open goes with the page, and the work waiting behind it never runs.
    set({ vat: null })
  }
}

async function loadStores() {
  const answer = await api.invoke('delivery:stores').catch(() => null)
  // After a failed read the last known shops stay.
  if (answer?.ok) set({ stores: answer.stores })
}

export function hideOrder(id: string) {
  // An id that is hidden again moves to the end and counts as the newest. With 200 ids kept, one
  // more pushes out the oldest.
  const hidden = [...page().hidden.filter((each) => each !== id), id].slice(-MOST_HIDDEN)
  set({ hidden })
  try {
    localStorage.setItem(HIDDEN_KEY, JSON.stringify(hidden))
  } catch {
    // Hidden until the next reload.
  }
}

/** Whole minutes left to answer; null when nobody knows since when it waits. */
export function minutesLeft(createdAt: string | null | undefined, now: number, limit = 10): number | null {
  // Rounds up, so a started minute still counts: waiting since 12:00:00 with a limit of 10, at
  // 12:07:30 there are 2.5 minutes left and the answer is 3. Zero means the time is over; it never
  // goes below.
  const since = parseServerTimestamp(createdAt).getTime()
  return Number.isNaN(since) ? null : Math.max(0, Math.ceil((since + limit * 60_000 - now) / 60_000))
}

export const stands = ({ status }: DeliveryOrder) => status === 'accepted' || status === 'confirmed'

type ActionArea = 'answer' | 'confirm' | 'resume' | 'collect' | 'report' | 'hide' | null

/** What can be done with an order now. */
export function actionsOf(order: DeliveryOrder, injected: boolean, outcome?: Outcome | null): ActionArea {
  // The order of the checks matters. Placed and ended orders are settled by status alone, so the
  // journal's outcome counts only for orders that stand and are handled here. An accepted order
  // that isn't for now never gets past its own line, so below it 'accepted' means as soon as
  // possible.
  const { status, tabletless, handled_here, asap } = order
  if (status === 'placed') return tabletless ? 'answer' : 'hide'
  if (status === 'canceled' || status === 'rejected') return 'hide'
  if (status === 'accepted' && !asap) return handled_here && tabletless ? 'confirm' : null
  if (!stands(order) || !handled_here) return null
  // There is nothing to ring up any more. A courier waits also for what is on another receipt.
  if (outcome === 'sold' || (outcome === 'moved' && waitsForReadyStage(order))) return 'report'
  // 'moved' gets here only when no courier waits for the ready stage; the line above takes the
  // others.
  if (outcome === 'cancelled' || outcome === 'moved') return 'hide'
  return injected ? 'collect' : 'resume'
}

/**
 * Reads the journal at the moment of the call and subscribes to nothing; a component needs
 * `useEntry` beside it to be drawn again.
 */
export const isInjected = (order: Pick<DeliveryOrder, 'id'>) =>
  isDeliveryInjected(entryOf('delivery', order.id))

const REFUSALS: Record<string, TextKey> = {
  order_changed: 'delivery.err_order_changed',
  order_not_ready: 'delivery.err_order_not_ready',
}

/** Answers whether the platform agreed. */
async function tell(id: string, action: string, reason?: string): Promise<boolean> {
  // No answer and a refusal both end in a dialog and false, so callers show no error of their own.
  const answer = await api.invoke('delivery:resolve', id, action, reason).catch(() => null)
  if (answer?.ok) return true
  void uiError(t(REFUSALS[answer?.reason ?? ''] ?? 'delivery.err_platform'))
  return false
}

async function sendToKitchen(order: DeliveryOrder, rates?: ConfirmedRates) {
  try {
    // A failure is told and goes no further, so the action ends normally. While the journal has no
    // injected entry, `actionsOf` offers 'resume' for an order that stands and is cooked now, and
    // this can be tried again.
    await injectDeliveryOnce(order, page().catalogue, rates)
  } catch (error) {
    console.error('[delivery]', error)
    const vatUnknown = error instanceof Error && error.message === 'vat_unknown'
    tellIntakeFailed(error, t(vatUnknown ? 'delivery.vat_unknown' : 'delivery.kitchen_failed'))
  }
}

/** Lines without an article are asked for before anything is sent. */
function withRates(order: DeliveryOrder, run: (rates?: ConfirmedRates) => Promise<void>) {
  const { products, combos } = page().catalogue
  const names = unmatchedDeliveryLines(order, products, combos)
  // The board becomes busy only when this is called. While the question is open nothing is locked
  // and the page keeps reading orders.
  const act = (rates?: ConfirmedRates) => deliveryBoard.act(order.id, () => run(rates))
  if (names.length === 0) return void act()
  set({ vat: { names, confirm: (rates) => void act(rates) } })
}

export const acceptOrder = (order: DeliveryOrder) =>
  withRates(order, async (rates) => {
    // Taken when the work runs, not when the button was tapped: the catalogue may have been loaded
    // while the question was open.
    const { catalogue } = page()
    try {
      // Nothing is promised to the guest that the till could not ring up.
      buildDeliveryFeeLines(order, mapDeliveryLines(order, catalogue, rates), catalogue, (code) => code)
    } catch {
      return void uiError(t('delivery.vat_unknown'))
    }
    // The kitchen gets the order only after the platform agreed. One for later is just accepted
    // here and cooked through `startPreparing`.
    if ((await tell(order.id, 'accept')) && order.asap) await sendToKitchen(order, rates)
  })

export const startPreparing = (order: DeliveryOrder) =>
  withRates(order, async (rates) => {
    if (await tell(order.id, 'confirm')) await sendToKitchen(order, rates)
  })

export const resumeKitchen = (order: DeliveryOrder) =>
  withRates(order, (rates) => sendToKitchen(order, rates))

export const rejectOrder = (order: DeliveryOrder, reason: string) =>
  deliveryBoard.act(order.id, async () => {
    // The result isn't needed: `tell` has already shown a refusal.
    await tell(order.id, 'reject', reason)
  })

export const reportStage = (order: DeliveryOrder, stage: string) =>
  deliveryBoard.act(order.id, async () => {
    if (!(await setDeliveryPrepStage(order.id, stage).catch(() => false)))
      void uiError(t('delivery.err_platform'))
  })

/** To the register's payment; lines that nobody gave a rate to are asked for first. */
export async function ringUpDelivery(go: (path: string) => void, order: DeliveryOrder) {
  const entry = entryOf('delivery', order.id)
  const orderId = entry?.localOrderId
  if (!orderId) return
  const pay = () => {
    // The cart must hold the order before the register opens. With cash due the path is
    // '/pos?pay=1'; with none, the platform's label goes along as `media`, encoded because it is
    // free text.
    useCartStore.getState().setOrder(orderId)
    const media = encodeURIComponent(deliveryPlatformLabel(order.platform))
    go((order.cash_due ?? 0) > 0 ? '/pos?pay=1' : `/pos?pay=1&media=${media}`)
  }
  const { products, combos } = page().catalogue
  // Rates are asked for once per order: the journal remembers that they were given.
  if (entry.vatConfirmed || unmatchedDeliveryLines(order, products, combos).length === 0) return pay()
  const { items } = await api.getOrderById(orderId).catch(() => ({ items: [] }))
  // The deposit line has no article either, but nobody is asked about it, so it is left out by its
  // name.
  const open = items.filter((line) => !line.product_id && line.product_name !== t('delivery.fee_deposit'))
  if (open.length === 0) return pay()
  const confirm = async (rates: ConfirmedRates) => {
    try {
      for (const { id, product_name } of open) {
        // Lines are changed one after another. The first refusal stops the rest and leaves the
        // journal unmarked, so the next attempt asks again.
        const answer = await api.updateOrderItem(id, { vat_rate: rates[product_name] })
        if (answer.ok === false) throw new Error(answer.reason)
      }
      // Read again because the entry may have changed during the updates; spreading the one from
      // the start would undo that.
      const present = entryOf('delivery', order.id)
      if (present)
        await useInjectedOrdersStore
          .getState()
          .put(intakeKey('delivery', order.id), { ...present, vatConfirmed: true })
      pay()
    } catch (error) {
      console.error('[delivery]', error)
      void uiError(t('delivery.vat_failed'))
    }
  }
  // Two open lines with the same name are asked about once, and both get the rate given for that
  // name.
  set({
    vat: {
      names: [...new Set(open.map(({ product_name }) => product_name))],
      confirm: (rates) => void confirm(rates),
    },
  })
}

async function changeStore(change: () => Promise<{ ok: boolean } | null>) {
  if (page().storeBusy) return
  // One flag covers all the shops. It is cleared only after they were read again, also when the
  // change failed, so no button comes back while the old state is still shown.
  set({ storeBusy: true })
  const answer = await change().catch(() => null)
  if (!answer?.ok) void uiError(t('delivery.err_platform'))
  await loadStores()
  set({ storeBusy: false })
}

export const PAUSE_MINUTES = 30

export const pauseStore = (id: string) =>
  changeStore(() => api.invoke('delivery:store-status', id, 'PAUSED', PAUSE_MINUTES))
export const resumeStore = (id: string) =>
  changeStore(() => api.invoke('delivery:store-status', id, 'ONLINE'))
export const setPrepTime = (id: string, minutes: number) =>
  changeStore(() => api.invoke('delivery:prep-time', id, minutes))
