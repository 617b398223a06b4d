import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'

export type IntakeSource = 'delivery' | 'kiosk' | 'online' | 'self'

/** A line of an order that was placed elsewhere. */
export interface IntakeItem {
  product_id: string
  name: string
  qty: number
  unit_price: number
  vat_rate: number
  note?: string
  /** The place, in the same list, of the line that this one belongs to. */
  parent?: number
  combo_id?: string | null
  variant_id?: string | null
  variant_name?: string | null
}

/** How far an order from outside has come into this till. */
export interface IntakeEntry {
  source: IntakeSource
  items: IntakeItem[]
  note: string
  localOrderId: string | null
  /** What its own order is called, from before it is created. */
  newOrderId?: string
  /** The lines went into an order that was there before. */
  onExistingOrder: boolean
  /** So many lines, from the front, are added. */
  itemsAdded: number
  lineIds?: (string | null)[]
  /** The kitchen has it. */
  fired: boolean
  /** What its source is told at the end. */
  resolveAction: string
  pickupAt: string | null
  /** Its source knows. */
  resolved: boolean
  at: number
  /** Deliveries: somebody chose the VAT of lines that no article matches. */
  vatConfirmed?: boolean
  /** Deliveries: so many of the platform's fees are on the bill. */
  feesDone?: number
  /** Deliveries: all of them are. */
  feesAdded?: boolean
}

interface Journal {
  entries: Record<string, IntakeEntry>
  put(key: string, entry: IntakeEntry): void
  remove(keys: string[]): void
}

/** Survives a crash in the middle of an order, so that nothing is lost and nothing comes twice. */
export const useInjectedOrdersStore = create<Journal>()(
  persist(
    (set) => ({
      entries: {},
      put: (key, entry) => set(({ entries }) => ({ entries: { ...entries, [key]: entry } })),
      remove(keys) {
        if (keys.length === 0) return
        set(({ entries }) => ({
          entries: Object.fromEntries(Object.entries(entries).filter(([key]) => !keys.includes(key))),
        }))
      },
    }),
    {
      name: 'zoltpos-injected-orders',
      storage: createJSONStorage(() => localStorage),
      partialize: ({ entries }) => ({ entries }),
    },
  ),
)

export const intakeKey = (source: IntakeSource, id: string) => `${source}:${id}`

interface NewIntake extends Pick<IntakeEntry, 'source' | 'items' | 'note' | 'resolveAction'> {
  pickupAt?: string | null
  now?: number
}

export const newIntakeEntry = ({
  source,
  items,
  note,
  resolveAction,
  pickupAt = null,
  now = Date.now(),
}: NewIntake): IntakeEntry => ({
  source,
  items: items.filter((item) => item.qty > 0).map((item) => ({ ...item })),
  note: note || '',
  localOrderId: null,
  onExistingOrder: false,
  itemsAdded: 0,
  fired: false,
  resolveAction,
  pickupAt,
  resolved: false,
  at: now,
})

/** Whether its board shows an order: it is new, it stuck half-way, or the kitchen has it. */
export function intakeEntryState(entry: IntakeEntry | undefined): 'show' | 'incomplete' | 'hide' {
  if (!entry) return 'show'
  return entry.fired ? 'hide' : 'incomplete'
}

const OLDEST_MS = 3 * 24 * 3600_000

/** What the journal need not keep: old entries, and finished ones that their source no longer lists. */
export const staleIntakeKeys = (
  entries: Record<string, IntakeEntry>,
  live: ReadonlySet<string>,
  source: IntakeSource,
  now: number,
  oldestMs = OLDEST_MS,
): string[] =>
  Object.entries(entries)
    .filter(
      ([key, entry]) =>
        entry.source === source && (now - entry.at > oldestMs || (entry.resolved && !live.has(key))),
    )
    .map(([key]) => key)
