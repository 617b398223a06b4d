import type { ListedOrder, OrderWithLines } from '@zoltpos/pos-services/orders/bill/answers'
import { create } from 'zustand'
import { localIsoDate } from '../format/time'
import { useCartStore } from '../register/cart/cart'
import { refreshCatalogue } from '../register/catalogue/catalogue-loading'
import { registerFlags } from '../register/flags'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { createQueue, oneAtATime } from '../shell/turns'
import { useAuthStore } from '../state/auth'
import { uiError } from '../state/dialogs'
import { unsentText } from '../state/fiscal-texts'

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
  orders.filter(({ status }) => status === 'closed').slice(0, MOST_COMPLETED)

export async function loadTakeaway() {
  const type = 'takeaway'
  try {
    const [active, closed] = await Promise.all([
      api.getOrders({ type, active: true }),
      api.getOrders({ type, status: 'closed', date: localIsoDate() }),
    ])
    set({ orders: [...active, ...closed] })
  } catch (error) {
    console.error('[takeaway] load:', error)
  }
  const { selected } = now()
  if (selected) await readSelected(selected.id)
}

/** Answers the function that ends it. */
export function followTakeaway(): () => void {
  set({ selected: null, creating: false })
  void loadTakeaway()
  // Its names, in the cashier's language.
  refreshCatalogue().catch((error) => console.error('[takeaway] catalogue:', error))
  const timer = setInterval(loadTakeaway, RELOAD_MS)
  return () => clearInterval(timer)
}

/** What the list knows shows at once; its lines follow, unless another order was tapped meanwhile. */
export async function selectOrder(order: ListedOrder) {
  set({ selected: order })
  await readSelected(order.id)
}

async function readSelected(orderId: string) {
  try {
    const whole = await api.getOrderById(orderId)
    if (now().selected?.id !== orderId) return
    const isThere = whole.id && whole.status !== 'cancelled'
    set({ selected: isThere ? (whole as TakeawayOrder) : null })
  } catch (error) {
    console.error('[takeaway] lecture de la commande échouée', error)
  }
}

export type Go = (path: string) => void

let atRegister = 0

export function openInRegister(go: Go, orderId: string, pay = false) {
  atRegister++
  useCartStore.getState().setOrder(orderId)
  go(pay ? '/pos?pay=1' : '/pos')
}

/** Who starts preparing needs the ticket now: the payment may come when the guest has left. */
async function sendToKitchen(orderId: string): Promise<boolean> {
  if (!registerFlags().kitchenOn) return true
  const staffId = useAuthStore.getState().currentStaff?.id ?? null
  const answer = await api.fireAll(orderId, staffId).catch(() => null)
  if (answer?.ok) return true
  void uiError(answer ? unsentText(answer) : t('common.change_failed'))
  return false
}

/**
 * A drink that was added at last is handed over with the rest: its payment would send it to the bar. A dish is still to be
 * cooked.
 */
async function serveDrinks(orderId: string) {
  const lines = await api.getOrderItems(orderId).catch(() => [])
  for (const { id, status, printer_target } of lines)
    if (status === 'pending' && (printer_target ?? 'kitchen') !== 'kitchen')
      await api.updateOrderItem(id, { status: 'served' }).catch(() => null)
}

const inTurn = createQueue()

/** Hands an order on; nobody leaves with an unpaid one. */
export function moveOn(go: Go, order: TakeawayOrder): Promise<void> {
  const before = atRegister
  return inTurn(async () => {
    // Whoever is at the register by now serves another guest there.
    if (before === atRegister || nextStatus(order.status) !== 'closed') await handOn(go, order)
    await loadTakeaway()
  })
}

async function handOn(go: Go, order: TakeawayOrder): Promise<void> {
  const status = nextStatus(order.status)
  if (!status) return
  const stored = await api.getOrderById(order.id).catch(() => null)
  // Somebody else has handed it on: the tap was meant for what it was.
  if (stored && stored.status !== order.status) return
  if (status === 'in-progress' && !(await sendToKitchen(order.id))) return
  if (status === 'closed') {
    const receipts = await api.invoke('db:receipts:count-for-order', order.id).catch(() => null)
    if (receipts === null) return void uiError(t('takeaway.close_check_failed'))
    await serveDrinks(order.id)
    if (receipts === 0) return openInRegister(go, order.id, true)
  }
  const expected_version = stored?.version
  const answer = await api.updateOrder(order.id, { status, expected_version }).catch(() => null)
  if (answer?.ok === false && answer.reason === 'version conflict') return handOn(go, order)
  // A part of the bill has its receipt, the rest has none; or somebody has to get money back.
  if (answer?.ok === false && ['still_due', 'has_payments'].includes(answer.reason))
    return openInRegister(go, order.id, true)
  if (answer?.ok) return
  const paidElsewhere = answer?.reason === 'paid_elsewhere'
  void uiError(t(paidElsewhere ? 'tables.paid_elsewhere' : 'common.change_failed'))
}

interface NewTakeaway {
  customer_name: string
  customer_phone: string
  pickup_time: string
}

export const createTakeaway = oneAtATime(async (go: Go, order: NewTakeaway) => {
  try {
    const staff_id = useAuthStore.getState().currentStaff?.id ?? null
    const { id } = await api.createOrder({ type: 'takeaway', staff_id, price_list: 2, ...order })
    if (!id) throw new Error('no order')
    set({ creating: false })
    openInRegister(go, id)
  } catch (error) {
    console.error('[takeaway] création échouée', error)
    void uiError(t('takeaway.create_failed'))
  }
})
