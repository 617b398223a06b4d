/*
 * Keeps the latest printer list and a queue of faults to announce, and derives badges and their
 * texts from a list. A list arrives as an event or as the answer to the first request, and `apply`
 * replaces the old one and works out the queue in one step. `dismiss` takes the oldest
 * announcement off without touching `lastSeen`, so a lasting fault isn't queued again.
 */
import type { PrinterHealth } from '@zoltpos/pos-core/events'
import { create } from 'zustand'
import { api } from '../shell/api'
import type { Translate } from '../shell/i18n/translator'

export type PrinterFault = NonNullable<PrinterHealth['fault']>

type Announcement = Pick<PrinterHealth, 'key' | 'name' | 'role'> & { fault: PrinterFault }

interface Announcements {
  /** The fault of each printer in the list before. */
  lastSeen: Record<string, PrinterFault | null>
  /** Faults that the cashier has not been told yet, oldest first. */
  queue: Announcement[]
}

interface Printers extends Announcements {
  list: PrinterHealth[]
  apply(list: unknown): void
  dismiss(): void
}

export const usePrinterHealthStore = create<Printers>((set) => ({
  list: [],
  lastSeen: {},
  queue: [],
  apply(sent) {
    const list: PrinterHealth[] = Array.isArray(sent) ? sent : []
    set((state) => ({ list, ...nextPrinterFaultQueue(state, list) }))
  },
  dismiss: () => set(({ queue }) => ({ queue: queue.slice(1) })),
}))

/** A fault is told once: again only after it cleared or changed, and no longer once the printer works. */
function nextPrinterFaultQueue(state: Announcements, list: PrinterHealth[]): Announcements {
  const lastSeen = Object.fromEntries(list.map(({ key, fault }) => [key, fault ?? null]))
  // Compares with the list before, not with the queue. A printer that wasn't in that list has
  // undefined there, so its fault counts as new.
  const fresh = list.filter(({ key, fault }) => fault && fault !== state.lastSeen[key]) as Announcement[]
  // A changed fault replaces the waiting one of the same printer and moves to the end.
  const known = state.queue.filter(({ key }) => !fresh.some((entry) => entry.key === key))
  const queue = [...known, ...fresh.map(({ key, name, role, fault }) => ({ key, name, role, fault }))]
  // Also drops a printer that is missing from the new list, as its `lastSeen` is undefined.
  return { lastSeen, queue: queue.filter(({ key, fault }) => lastSeen[key] === fault) }
}

let subscribed = false

/** Once for the life of the interface. */
export function subscribePrinterHealth() {
  if (subscribed) return
  subscribed = true
  const { apply } = usePrinterHealthStore.getState()
  let heard = false
  api.onPrinterHealth((list: unknown) => {
    heard = true
    apply(list)
  })
  api.printerHealth().then(
    (list: unknown) => {
      // An event may overtake this answer, which would then put an older list back.
      if (!heard && Array.isArray(list)) apply(list)
    },
    () => {},
  )
}

export type PrinterBadge = 'printer' | 'paper_low'

/**
 * A fault outranks low paper, so one printer never counts for both badges.
 */
const runsLow = ({ fault, nearEnd }: PrinterHealth) => !fault && Boolean(nearEnd)

export const printerBadges = (list: PrinterHealth[]): PrinterBadge[] => [
  ...(list.some(({ fault }) => fault) ? ['printer' as const] : []),
  ...(list.some(runsLow) ? ['paper_low' as const] : []),
]

export const printerDisplayName = (t: Translate, { name }: Pick<PrinterHealth, 'name'>) =>
  name || t('pos.printer_health.main_printer')

/** One line for each printer that a badge speaks of. */
export function printerBadgeDetails(t: Translate, list: PrinterHealth[], badge: PrinterBadge): string {
  const concerned = list.filter((printer) => (badge === 'printer' ? printer.fault : runsLow(printer)))
  return concerned
    .map((printer) => {
      const state = printer.fault
        ? t(`pos.printer_health.title_${printer.fault}`)
        : t('pos.printer_health.near_end')
      return `${printerDisplayName(t, printer)} : ${state}`
    })
    .join('\n')
}
