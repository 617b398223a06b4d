/*
 * Keeps the state of the kitchen display in one store and carries out what the cook does with a
 * ticket. Snapshots come in through followKitchen and receive, which replace the state, sound the
 * alert and mark new tickets. A clock moves now along, which ends highlights and reveals a lost
 * connection. Moves, undos and reprints go out through api.invoke; they don't touch the tickets
 * here, which change only with the next snapshot.
 */
import type { KdsSnapshot, KdsTicket, Station, TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import { create } from 'zustand'
import { playAlertBeep } from '../shell/alert-beep'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { kdsTicketLabel } from './ticket-text'
import { isRead, UNDO_MS } from './undo'

/**
 * Compared with the store's now, not the live clock: a lastOkAt 12,000 ms back still counts as
 * online, 12,001 ms as offline.
 */
const OFFLINE_AFTER_MS = 12_000
const HIGHLIGHT_MS = 6_000
const MESSAGE_MS = 5_000
const CALM_TICK_MS = 15_000
const BUSY_TICK_MS = 1_000

export type StationTab = Station | 'both'

interface Undo {
  ticketId: string
  before: TicketStatus
  status: TicketStatus
  label: string
  since: number
}

interface Board {
  /** What the main process last said; null until it has. */
  state: KdsSnapshot | null
  view: 'board' | 'history'
  tab: StationTab
  now: number
  /** Ticket id → until when it is shown as new. */
  highlights: Record<string, number>
  busyId: string | null
  undo: Undo | null
  message: { ok: boolean; text: string } | null
  setupOpen: boolean
}

export const useKdsBoard = create<Board>(() => ({
  state: null,
  view: 'board',
  tab: 'kitchen',
  now: Date.now(),
  highlights: {},
  busyId: null,
  undo: null,
  message: null,
  setupOpen: false,
}))

const { getState: board, setState: set } = useKdsBoard
const { t } = translator

/** The tickets stay on screen; somebody has to know that they may be old. */
export const isOffline = ({ state, now }: Pick<Board, 'state' | 'now'>) =>
  !state?.lastOkAt || now - state.lastOkAt > OFFLINE_AFTER_MS

/**
 * The result is never empty: no stations gives just the kitchen. Kitchen and bar give two tabs,
 * and 'both' as a third on a wide screen.
 */
export function stationTabs(stations: readonly Station[] | undefined, wide: boolean): StationTab[] {
  const own: StationTab[] = stations?.length ? [...stations] : ['kitchen']
  return own.length > 1 && wide ? [...own, 'both'] : own
}

/**
 * Compares plain strings without a locale. In the board order a missing created_at becomes '' and
 * sorts first, and the id settles equal times so that cards don't swap places between snapshots.
 */
const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** What is still to be cooked first, the oldest on top. */
export const inBoardOrder = (tickets: readonly KdsTicket[]) =>
  tickets.toSorted(
    (a, b) =>
      Number(a.status === 'ready') - Number(b.status === 'ready') ||
      byText(a.created_at ?? '', b.created_at ?? '') ||
      byText(a.id, b.id),
  )

export const nextStatus = (status: TicketStatus): TicketStatus | null =>
  (({ new: 'preparing', preparing: 'ready', ready: 'served', served: null, cancelled: null }) as const)[
    status
  ]

/** What another hand has taken off the board doesn't come back by this one. */
const canUndo = ({ ticketId, status }: Undo, { tickets }: KdsSnapshot) =>
  status === 'served' || tickets.some(({ id }) => id === ticketId)

let seenArrivals: number | null = null

/** The first state after the page has opened brings nothing new: it neither sounds nor shines. */
export function receive(state: KdsSnapshot) {
  const now = Date.now()
  // An open undo offer survives a snapshot only while its ticket is still on the board; a served
  // one has left it anyway and keeps its offer.
  set(({ undo }) => ({ state, now, undo: undo && canUndo(undo, state) ? undo : null }))
  const before = seenArrivals
  // Taken over even when the number falls. After 7, a 9 sounds; a 3 stays silent but becomes the
  // new mark, so a 4 sounds again.
  seenArrivals = state.arrivalSeq
  if (before === null || state.arrivalSeq <= before) return
  const { enabled, volume } = state.config.sound
  if (enabled) playAlertBeep(volume / 100)
  const fresh = Object.fromEntries(state.arrivals.map((id) => [id, now + HIGHLIGHT_MS]))
  set(({ highlights }) => ({ highlights: { ...highlights, ...fresh } }))
  tickAtPace()
}

let clock: { everyMs: number; timer: ReturnType<typeof setInterval> } | undefined

/** Second by second only while something on screen needs it. */
function tickAtPace() {
  // Highlights must end on time and the offline banner counts seconds; otherwise a slow tick will
  // do. Each tick comes back here, so the pace drops again by itself.
  const everyMs = Object.keys(board().highlights).length || isOffline(board()) ? BUSY_TICK_MS : CALM_TICK_MS
  if (clock?.everyMs === everyMs) return
  clearInterval(clock?.timer)
  clock = { everyMs, timer: setInterval(tick, everyMs) }
}

function tick() {
  const now = Date.now()
  set(({ highlights }) => ({
    now,
    highlights: Object.fromEntries(Object.entries(highlights).filter(([, until]) => until > now)),
  }))
  tickAtPace()
}

/** Answers the function that ends it. */
export function followKitchen(): () => void {
  // A pushed state is newer than the snapshot asked for below, so a late answer must not overwrite
  // it. Subscribing before asking leaves no gap between the two.
  let pushed = false
  let open = true
  seenArrivals = null
  const stop = api.onKdsState((state) => {
    pushed = true
    receive(state)
  })
  api.invoke('kds:snapshot').then(
    (state) => {
      if (open && !pushed && state) receive(state)
    },
    () => {},
  )
  tickAtPace()
  return () => {
    open = false
    stop()
    clearInterval(clock?.timer)
    // Without this the next start would find the same pace, return early and leave no timer
    // running.
    clock = undefined
  }
}

let messageTimer: ReturnType<typeof setTimeout> | undefined
let undoTimer: ReturnType<typeof setTimeout> | undefined

export function say(ok: boolean, text: string) {
  // An older timer would cut the new message short: with one at 0 s and one at 4 s, the second
  // stays until 9 s.
  clearTimeout(messageTimer)
  set({ message: { ok, text } })
  messageTimer = setTimeout(() => set({ message: null }), MESSAGE_MS)
}

export const refusalText = (reason?: string, name = '') =>
  reason === 'changed'
    ? t('kds.changed', { name })
    : t(reason === 'offline' ? 'kds.action_offline' : 'kds.action_failed')

function offerUndo(undo: Undo) {
  clearTimeout(undoTimer)
  // What was refused before would lie over it.
  set({ undo, message: null })
  undoTimer = setTimeout(() => set({ undo: null }), UNDO_MS)
}

/** One ticket at a time shows that it is being changed. */
async function whileBusy(ticketId: string, act: () => Promise<void>) {
  set({ busyId: ticketId })
  try {
    await act()
  } catch (error) {
    console.error('[kds]', error)
    say(false, refusalText())
  } finally {
    // Another ticket may have become the busy one meanwhile; its mark has to stay.
    if (board().busyId === ticketId) set({ busyId: null })
  }
}

export const moveTicket = (ticket: KdsTicket, status: TicketStatus) =>
  whileBusy(ticket.id, async () => {
    const label = kdsTicketLabel(ticket)
    const answer = await api.invoke('kds:set-status', ticket.id, status, ticket)
    if (!answer?.ok) return say(false, refusalText(answer?.reason, label))
    offerUndo({ ticketId: ticket.id, before: ticket.status, status, label, since: Date.now() })
  })

export async function undoMove() {
  const { undo } = board()
  if (!undo || !isRead(undo)) return
  // Cleared before the call, so a second tap finds no offer and sends nothing.
  set({ undo: null })
  const { ticketId, before, status, label } = undo
  const answer = await api.invoke('kds:set-status', ticketId, before, { status }).catch(() => null)
  if (!answer?.ok) say(false, refusalText(answer?.reason, label))
}

export const reprint = (ticketId: string) =>
  whileBusy(ticketId, async () => {
    const answer = await api.invoke('kds:reprint', ticketId)
    if (answer?.ok) say(true, t('kds.reprinted'))
    else say(false, t(answer?.reason === 'no_printer' ? 'kds.printer_none' : 'kds.print_failed'))
  })
