import { ageMs } from '@zoltpos/pos-core/age'
import type { Station, TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import type { CloudTicket } from '@zoltpos/pos-services/kds/ticket'
import type { KitchenLine, ListedOrder } from '@zoltpos/pos-services/orders/bill/answers'
import { create } from 'zustand'
import { parseServerTimestamp } from '../format/time'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiError } from '../state/dialogs'
import { orderOfRef, sourceBadge } from './ticket-text'
import { isRead, UNDO_MS } from './undo'

const CASHIERS_MS = 5 * 60_000

/** An order of this till with what its station still has to make. */
export interface KitchenOrder {
  order: ListedOrder
  items: KitchenLine[]
  waitMinutes: number
  cashier?: string
}

/** Another till's ticket, from the back office or straight from that till. */
export type SharedTicket = CloudTicket & {
  _peerUrl?: string
  item_ids?: string[]
  /** What other sources tell of the same dishes. */
  twins?: SharedTicket[]
}

interface Undo {
  orderId: string
  label: string
  lines: Pick<KitchenLine, 'id' | 'status'>[]
  orderStatus: ListedOrder['status']
  since: number
}

interface Kitchen {
  station: Station
  /** Whose dishes are shown. */
  listed: Station
  loading: boolean
  own: KitchenOrder[]
  shared: SharedTicket[]
  registerNumber: string
  undo: Undo | null
}

export const useKitchenStore = create<Kitchen>(() => ({
  station: 'kitchen',
  listed: 'kitchen',
  loading: true,
  own: [],
  shared: [],
  registerNumber: '',
  undo: null,
}))

const { getState: kitchen, setState: set } = useKitchenStore
const { t } = translator

const isWaiting = ({ status }: Pick<KitchenLine, 'status'>) => status === 'sent' || status === 'preparing'
const targetOf = ({ printer_target }: KitchenLine) => printer_target ?? 'kitchen'

/** Since the kitchen has had the oldest of these lines. */
export function waitMinutes(lines: readonly KitchenLine[], createdAt: string, now: number): number {
  const times = (texts: (string | null | undefined)[]) =>
    texts.map((text) => parseServerTimestamp(text).getTime()).filter((at) => !Number.isNaN(at))
  const sent = times(lines.map(({ sent_at }) => sent_at))
  const since = sent.length ? Math.min(...sent) : (times([createdAt])[0] ?? now)
  return Math.max(0, Math.floor((now - since) / 60_000))
}

/** What waits longest is cooked first. A new order comes last and moves none of the others. */
export const longestFirst = (own: readonly KitchenOrder[]) =>
  own.toReversed().toSorted((a, b) => b.waitMinutes - a.waitMinutes)

let cashiers: { at: number; codes: Record<string, string> } = { at: Number.NEGATIVE_INFINITY, codes: {} }

async function readCashiers() {
  if (ageMs(cashiers.at, Date.now()) < CASHIERS_MS) return
  const staff = await api.getStaff().catch(() => null)
  if (staff)
    cashiers = {
      at: Date.now(),
      codes: Object.fromEntries(
        staff.flatMap(({ id, cashier_code }) => (cashier_code ? [[id, String(cashier_code)]] : [])),
      ),
    }
}

const withCashier = (entry: KitchenOrder): KitchenOrder => ({
  ...entry,
  cashier: cashiers.codes[entry.order.staff_id ?? ''],
})

let asked = 0

/** Only the last load that was asked for stores what it read. */
export async function loadKitchen() {
  const own = ++asked
  const { station } = kitchen()
  try {
    const orders = await api.getOrders({ active: true, cooking: true })
    const registerNumber = await api.getSetting('register_number').catch(() => null)
    const ids = orders.map(({ id }) => id)
    const lines = await api
      .invoke('db:order-items:for-orders', ids)
      .catch(() => ({}) as Record<string, never>)
    if (own !== asked) return
    const now = Date.now()
    const entries = orders.map((order): KitchenOrder => {
      const items = (lines[order.id] ?? []).filter((line) => isWaiting(line) && targetOf(line) === station)
      return withCashier({ order, items, waitMinutes: waitMinutes(items, order.created_at, now) })
    })
    set({
      own: entries.filter(({ items }) => items.length > 0),
      loading: false,
      listed: station,
      // The other station's tickets from elsewhere are none of this one's.
      ...(station !== kitchen().listed && { shared: [] }),
      ...(registerNumber && { registerNumber: String(registerNumber) }),
    })
    const shared = await sharedTickets(orders, station).catch(() => [])
    if (own === asked) set({ shared })
    // The list of staff waits for the back office, the dishes don't.
    await readCashiers()
    if (own === asked) set({ own: kitchen().own.map(withCashier) })
  } catch (error) {
    console.error('[kitchen] load:', error)
  }
}

/** What other tills sent; where both tell of an order, the back office's copy wins. */
async function sharedTickets(active: ListedOrder[], station: Station): Promise<SharedTicket[]> {
  const [cloud, peers] = await Promise.all([
    api.invoke('db:kds:list').then((list) => (Array.isArray(list) ? list : [])),
    api.invoke('peer:kds').catch(() => []) as Promise<SharedTicket[] | null>,
  ])
  const orderOf = (ticket: SharedTicket) => orderOfRef(ticket.local_ref)
  const tickets: SharedTicket[] = cloud.map((ticket) => ({ ...ticket }))
  for (const ticket of peers ?? []) {
    const known = orderOf(ticket) ? tickets.filter((one) => isTwin(one, ticket)) : []
    if (!known.length) tickets.push({ ...ticket })
    // The back office lists additions apart; a till has one ticket for all of them, and hears when the last is moved.
    else if (known.length === 1) known[0]!.twins = [...(known[0]!.twins ?? []), ticket]
  }
  const ownIds = new Set(active.map(({ id }) => id))
  const unknown = [...new Set(tickets.map(orderOf))].filter((id) => id && !ownIds.has(id))
  const ended = new Set(
    unknown.length ? await api.invoke('db:orders:ids-exist', unknown).catch(() => []) : [],
  )
  const tables = new Set(active.map(({ table_name }) => table_name).filter(Boolean))
  return tickets.filter((ticket) => {
    const orderId = orderOf(ticket)
    const isOwn = orderId ? ownIds.has(orderId) || ended.has(orderId) : tables.has(ticket.table_name ?? null)
    return !isOwn && !ticket.mine && (ticket.station ?? 'kitchen') === station
  })
}

/** Of the same order and station. */
const isTwin = (a: SharedTicket, b: SharedTicket) =>
  orderOfRef(a.local_ref) === orderOfRef(b.local_ref) && (a.station ?? 'kitchen') === (b.station ?? 'kitchen')

export function showStation(station: Station) {
  set({ station })
  void loadKitchen()
}

let undoTimer: ReturnType<typeof setTimeout> | undefined

function offerUndo(undo: Undo) {
  clearTimeout(undoTimer)
  set({ undo })
  undoTimer = setTimeout(() => set({ undo: null }), UNDO_MS)
}

interface Marked {
  done: KitchenLine[]
  failed: KitchenLine[]
  orderFailed: boolean
}

const changeLine = (id: string, status: KitchenLine['status']) =>
  api.updateOrderItem(id, { status }).then(
    (answer) => answer?.ok !== false,
    () => false,
  )

async function markLinesReady(lines: KitchenLine[], orderId: string): Promise<Marked> {
  const outcomes = await Promise.all(lines.map(({ id }) => changeLine(id, 'ready')))
  const done = lines.filter((_, at) => outcomes[at])
  const failed = lines.filter((_, at) => !outcomes[at])
  if (done.length === 0) return { done, failed, orderFailed: false }
  const orderFailed = await orderReadyWhenDone(orderId).then(
    () => false,
    () => true,
  )
  return { done, failed, orderFailed }
}

async function orderReadyWhenDone(orderId: string) {
  const lines = await api.getOrderItems(orderId)
  const toMake = lines.some(
    (line) =>
      (targetOf(line) === 'kitchen' || targetOf(line) === 'bar') &&
      (isWaiting(line) || line.status === 'pending'),
  )
  if (!toMake) await api.updateOrder(orderId, { status: 'ready' })
}

function reportFailures({ failed, orderFailed }: Marked) {
  const names = failed
    .map(({ product_name }) => product_name)
    .filter(Boolean)
    .join(', ')
  if (failed.length)
    void uiError(names ? t('kitchen.ready_failed_named', { names }) : t('kitchen.ready_failed'))
  else if (orderFailed) void uiError(t('kitchen.order_ready_failed'))
}

const orderOf = (orderId: string) => kitchen().own.find(({ order }) => order.id === orderId)?.order

/** Marks lines, offers to take it back, and says what stays on screen. */
async function finish(orderId: string, lines: KitchenLine[], label: string) {
  const orderStatus = orderOf(orderId)?.status ?? 'in-progress'
  const marked = await markLinesReady(lines, orderId)
  for (const { id } of marked.failed) console.error('[kitchen] prêt échoué', id)
  if (marked.done.length) {
    const done = marked.done.map(({ id, status }) => ({ id, status }))
    offerUndo({ orderId, label, lines: done, orderStatus, since: Date.now() })
  }
  reportFailures(marked)
  await loadKitchen()
}

export const lineReady = (line: KitchenLine) => finish(line.order_id, [line], line.product_name)

export const orderLabel = ({ table_name, customer_name, type }: ListedOrder) =>
  table_name ?? customer_name ?? sourceBadge(type) ?? t('kitchen.counter_badge')

/** Of what came to the order since, no cook has read. */
export async function orderReady({ order, items }: Pick<KitchenOrder, 'order' | 'items'>) {
  const { station } = kitchen()
  try {
    const lines = await api.getOrderItems(order.id)
    const read = new Set(items.map(({ id }) => id))
    const waiting = lines.filter((line) => read.has(line.id) && isWaiting(line) && targetOf(line) === station)
    await finish(order.id, waiting, orderLabel(order))
  } catch (error) {
    console.error('[kitchen] tout prêt échoué', error)
    void uiError(t('kitchen.ready_failed'))
    await loadKitchen()
  }
}

export async function undoReady() {
  const { undo } = kitchen()
  if (!undo || !isRead(undo)) return
  set({ undo: null })
  // A line that becomes "sent" again would be printed again.
  const before = (status: KitchenLine['status']) => (status === 'sent' ? 'preparing' : status)
  const outcomes = await Promise.all(undo.lines.map(({ id, status }) => changeLine(id, before(status))))
  const orderBack =
    ['ready', 'closed'].includes(undo.orderStatus) ||
    (await api.updateOrder(undo.orderId, { status: undo.orderStatus }).then(
      // Paid meanwhile, it stays paid; the dishes are back all the same.
      (answer) => answer.ok !== false || answer.reason === 'order_ended',
      () => false,
    ))
  if (!orderBack || outcomes.includes(false)) {
    console.error('[kitchen] annulation échouée', undo.orderId)
    void uiError(t('kitchen.undo_failed'))
  }
  await loadKitchen()
}

export const sharedLabel = ({ table_name, customer_name, source }: SharedTicket) =>
  table_name || customer_name || sourceBadge(source) || source

export const nextSharedStatus = (status: TicketStatus | undefined): TicketStatus =>
  status === undefined || status === 'new' ? 'preparing' : status === 'preparing' ? 'ready' : 'served'

/** False when it has changed since it was shown. */
async function tellSource({ twins, ...ticket }: SharedTicket, status: TicketStatus): Promise<boolean> {
  const { id, _peerUrl, item_ids = [], items } = ticket
  try {
    const answer = _peerUrl
      ? // A till has its own lines, which know no "served".
        await api.invoke(
          'peer:kds-bump',
          _peerUrl,
          item_ids,
          status === 'preparing' ? status : 'ready',
          items,
        )
      : await api.invoke('db:kds:status', id, status, ticket)
    return answer?.ok !== false || answer.reason !== 'changed'
  } catch (error) {
    console.error('[kitchen] mise à jour du ticket partagé échouée', error)
    return true
  }
}

/** Every source is told: what one of them still had would come back as new. */
export async function moveShared(ticket: SharedTicket, status: TicketStatus) {
  let isSame = true
  for (const source of [ticket, ...(ticket.twins ?? [])]) isSame &&= await tellSource(source, status)
  if (!isSame) void uiError(t('kds.changed', { name: sharedLabel(ticket) }))
  await loadKitchen()
}
