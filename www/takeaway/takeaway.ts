import type { ListedOrder, OrderWithLines } from '@zoltpos/pos-services/orders/answers'
import { create } from 'zustand'
import { localIsoDate, parseServerTimestamp } from '../format/time'
import { useCartStore } from '../register/cart'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { useAuthStore } from '../state/auth'
import { uiError } from '../state/dialogs'

const RELOAD_MS = 10_000
const MOST_COMPLETED = 20

export type TakeawayOrder = ListedOrder & Partial<Pick<OrderWithLines, 'items'>>
export type TakeawayStatus = 'open' | 'in-progress' | 'ready' | 'closed'

interface Takeaway {
  orders: ListedOrder[]
  selected: TakeawayOrder | null
  creating: boolean
}

export const useTakeawayStore = create<Takeaway>(() => ({ orders: [], selected: null, creating: false }))

const { getState: now, setState: set } = useTakeawayStore
const { t } = translator

export const nextStatus = (status: string): TakeawayStatus | undefined =>
  (({ open: 'in-progress', 'in-progress': 'ready', ready: 'closed' }) as const)[status as 'open']

export const activeOrders = (orders: ListedOrder[]) => orders.filter(({ status }) => nextStatus(status))

export const completedToday = (orders: ListedOrder[]) =>
  orders
    .filter(({ status }) => status === 'closed')
    .filter(({ created_at }) => localIsoDate(parseServerTimestamp(created_at)) === localIsoDate())
    .slice(0, MOST_COMPLETED)

export async function loadTakeaway() {
  try {
    set({
      orders: (await api.getOrders({ type: 'takeaway' })).filter(({ status }) => status !== 'cancelled'),
    })
  } catch (error) {
    console.error('[takeaway] load:', error)
  }
}

/** Answers the function that ends it. */
export function followTakeaway(): () => void {
  set({ selected: null, creating: false })
  void loadTakeaway()
  const timer = setInterval(loadTakeaway, RELOAD_MS)
  return () => clearInterval(timer)
}

/** What the list knows shows at once; its lines follow, unless another order was tapped meanwhile. */
export async function selectOrder(order: ListedOrder) {
  set({ selected: order })
  try {
    const whole = await api.getOrderById(order.id)
    if (whole.id && now().selected?.id === order.id) set({ selected: whole as TakeawayOrder })
  } catch (error) {
    console.error('[takeaway] lecture de la commande échouée', error)
  }
}

export type Go = (path: string) => void

export function openInRegister(go: Go, orderId: string, pay = false) {
  useCartStore.getState().setOrder(orderId)
  go(pay ? '/pos?pay=1' : '/pos')
}

let moving = false

/** Hands an order on; nobody leaves with an unpaid one. */
export async function moveOn(go: Go, order: TakeawayOrder) {
  const status = nextStatus(order.status)
  if (!status || moving) return
  moving = true
  try {
    if (status === 'closed') {
      const receipts = await api.invoke('db:receipts:count-for-order', order.id).catch(() => null)
      if (receipts === null) return void uiError(t('takeaway.close_check_failed'))
      if (receipts === 0) return openInRegister(go, order.id, true)
    }
    const answer = await api.updateOrder(order.id, { status })
    await loadTakeaway()
    // A refused change shows what is stored.
    const stored = answer.ok ? status : now().orders.find(({ id }) => id === order.id)?.status
    set(({ selected }) =>
      selected?.id === order.id && stored ? { selected: { ...selected, status: stored } } : {},
    )
  } finally {
    moving = false
  }
}

export interface NewTakeaway {
  customer_name: string
  customer_phone: string
  pickup_time: string
}

let creating = false

/** Answers whether the order is there. */
export async function createTakeaway(go: Go, order: NewTakeaway) {
  if (creating) return
  creating = true
  try {
    const staff_id = useAuthStore.getState().currentStaff?.id ?? null
    const { id } = await api.createOrder({ type: 'takeaway', staff_id, price_list: 2, ...order })
    if (!id) throw new Error('no order')
    set({ creating: false })
    openInRegister(go, id)
  } catch (error) {
    console.error('[takeaway] création échouée', error)
    void uiError(t('takeaway.create_failed'))
  } finally {
    creating = false
  }
}
