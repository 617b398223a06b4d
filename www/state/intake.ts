import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { IntakeEntry, IntakeSource } from '@zoltpos/pos-core/intake'
import { create } from 'zustand'
import { api } from '../shell/api'
import { newUuid } from './uuid'

interface Journal {
  entries: Record<string, IntakeEntry>
  /** Another window of this till may have written in it. */
  load(): Promise<void>
  put(key: string, entry: IntakeEntry): Promise<void>
  remove(keys: string[]): Promise<void>
}

let writes = 0

/** Each step is kept by the main process before the next one begins, so that nothing is lost and nothing comes twice. */
export const useInjectedOrdersStore = create<Journal>()((set) => ({
  entries: {},
  async load() {
    await moveOldEntries()
    const before = writes
    const entries = await api.invoke('intake:entries')
    // What was written meanwhile is newer than the answer.
    if (entries && writes === before) set({ entries })
  },
  async put(key, entry) {
    writes++
    set(({ entries }) => ({ entries: { ...entries, [key]: entry } }))
    await api.invoke('intake:put', key, entry)
  },
  async remove(keys) {
    if (keys.length === 0) return
    writes++
    set(({ entries }) => ({
      entries: Object.fromEntries(Object.entries(entries).filter(([key]) => !keys.includes(key))),
    }))
    await api.invoke('intake:remove', keys)
  },
}))

const OLD_KEY = 'zoltpos-injected-orders'

/** Tills before this release kept them in the browser. */
async function moveOldEntries() {
  const stored = localStorage.getItem(OLD_KEY)
  if (!stored) return
  for (const [key, entry] of Object.entries(entriesOf(stored))) {
    const { newOrderId = newUuid(), ...rest } = entry as IntakeEntry
    await api.invoke('intake:put', key, { ...rest, newOrderId })
  }
  localStorage.removeItem(OLD_KEY)
}

function entriesOf(stored: string) {
  try {
    return fieldsOf(fieldsOf(fieldsOf(JSON.parse(stored)).state).entries)
  } catch {
    return {}
  }
}

interface NewIntake extends Pick<IntakeEntry, 'source' | 'items' | 'note' | 'resolveAction'> {
  /** What its source calls it. */
  id: string
  pickupAt?: string | null
  now?: number
}

export const newIntakeEntry = ({
  source,
  id,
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
  // Nothing but letters: references to an order are put together with other signs.
  newOrderId: `${source}-${id.replace(/[^\w-]/g, '_')}`,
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
): string[] =>
  Object.entries(entries)
    .filter(
      ([key, entry]) =>
        entry.source === source &&
        (now - entry.at > OLDEST_MS || (entry.resolved && !live.has(key) && !entry.toRingUp)),
    )
    .map(([key]) => key)
