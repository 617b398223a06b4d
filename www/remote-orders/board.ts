import { type IntakeSource, intakeKey } from '@zoltpos/pos-core/intake'
import { createStore, type StoreApi, useStore } from 'zustand'
import { staleIntakeKeys, useInjectedOrdersStore } from '../state/intake'
import { useLivePoll } from '../state/live-poll'

interface BoardState<Order> {
  orders: Order[]
  loading: boolean
  /** The last read failed; what is shown may be old. */
  failed: boolean
  /** One order at a time is being answered. */
  busyId: string | null
}

export interface Board<Order> {
  store: StoreApi<BoardState<Order>>
  load(): Promise<void>
  /** Runs one action at a time. Lists that were read before or during it are dropped: they don't know it yet. */
  act(id: string, action: () => Promise<void>): Promise<void>
  change(id: string, change: Partial<Order>): void
  remove(id: string): void
}

/** `read` answers the orders to show, or null when they can't be had. */
export function createBoard<Order extends { id: string }>(
  read: (isWanted: () => boolean) => Promise<Order[] | null>,
): Board<Order> {
  const store = createStore<BoardState<Order>>(() => ({
    orders: [],
    loading: true,
    failed: false,
    busyId: null,
  }))
  const { getState: now, setState: set } = store
  let generation = 0
  return {
    store,
    async load() {
      const own = generation
      const isWanted = () => own === generation
      const orders = await useInjectedOrdersStore
        .getState()
        .load()
        .then(() => read(isWanted))
        .catch((error) => {
          console.error('[orders] read:', error)
          return null
        })
      if (!isWanted()) return
      set({ loading: false, failed: !orders, ...(orders && { orders }) })
    },
    async act(id, action) {
      if (now().busyId) return
      generation++
      set({ busyId: id })
      try {
        await action()
      } finally {
        generation++
        set({ busyId: null })
      }
    },
    change: (id, change) =>
      set(({ orders }) => ({
        orders: orders.map((order) => (order.id === id ? { ...order, ...change } : order)),
      })),
    remove: (id) => set(({ orders }) => ({ orders: orders.filter((order) => order.id !== id) })),
  }
}

/** The board's state, kept fresh while its page is open; each action is followed by a read. */
export function useBoard<Order>(
  board: Board<Order>,
  intervalMs: number,
  { domains, paused = false }: { domains?: string[]; paused?: boolean } = {},
) {
  const state = useStore(board.store)
  useLivePoll(board.load, { intervalMs: paused ? 0 : intervalMs, enabled: !state.busyId, domains })
  return state
}

/** What the journal need not remember, once the source's list is known. */
export function forgetStale(source: IntakeSource, orders: { id: string }[]) {
  const { entries, remove } = useInjectedOrdersStore.getState()
  return remove(
    staleIntakeKeys(entries, new Set(orders.map(({ id }) => intakeKey(source, id))), source, Date.now()),
  )
}

export const entryOf = (source: IntakeSource, id: string) =>
  useInjectedOrdersStore.getState().entries[intakeKey(source, id)]

export const useEntry = (source: IntakeSource, id: string) =>
  useInjectedOrdersStore((journal) => journal.entries[intakeKey(source, id)])

/** Tells the source again what it didn't take note of. Nobody waits. */
export async function answerAgain(
  source: IntakeSource,
  id: string,
  tell: () => Promise<{ ok: boolean } | null>,
) {
  const answer = await tell().catch(() => null)
  const entry = entryOf(source, id)
  if (answer?.ok && entry)
    await useInjectedOrdersStore.getState().put(intakeKey(source, id), { ...entry, resolved: true })
}
