import { StickyNote } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { mergeClassNames } from '../ui/class-names'
import { Places } from '../ui/places'
import { useRested } from '../ui/resting-hand'
import type { AgeLevel } from './ticket-text'

export const AGE_TONE: Record<AgeLevel, string> = {
  normal: 'bg-secondary text-foreground',
  warning: 'bg-warning text-warning-foreground',
  urgent: 'bg-destructive text-destructive-foreground',
}

/**
 * The oldest ticket stands at the top left, and one column after the other fills up: a long ticket pushes none off the
 * screen, and none changes its place because of a later one. What no longer fits begins in the margin at the right.
 */
interface TicketColumnsProps {
  className: string
  children: ReactElement[]
  empty: ReactNode
}

export const TicketColumns = ({ className, children, empty }: TicketColumnsProps) => (
  <Places
    empty={empty}
    className={mergeClassNames(
      'min-h-0 flex-1 columns-[19rem] gap-4 overflow-x-auto pr-12 pl-4 [column-fill:auto] [container-type:size]',
      '*:mb-4 *:break-inside-avoid',
      className,
    )}
  >
    {children}
  </Places>
)

/** Under a hand that works a ticket keeps its dishes: a card of another length would move those behind it. */
export const useShownTicket = <Ticket extends { items?: unknown; note?: unknown }>(ticket: Ticket) =>
  useRested(ticket, (shown, now) => ({ ...now, items: shown.items, note: shown.note }))

export const TicketNote = ({ children }: { children: string }) => (
  <span className="mt-1 flex gap-1.5 whitespace-pre-line rounded-md bg-warning-soft px-2 py-1 text-lg font-medium text-warning-ink">
    <StickyNote className="mt-1 size-4 shrink-0" />
    {children}
  </span>
)

interface TicketRefsProps {
  refs: (string | false | null | undefined)[]
  children?: ReactNode
}

/** Who sent it, from which till, and what the cashier calls it by. */
export const TicketRefs = ({ refs, children }: TicketRefsProps) => (
  <span className="flex flex-wrap items-center gap-1.5 px-1 pt-1">
    {children}
    {refs.filter(Boolean).map((ref) => (
      <span
        key={String(ref)}
        className="rounded bg-foreground/7 px-1.5 py-0.5 text-sm font-medium text-foreground/80"
      >
        {ref}
      </span>
    ))}
  </span>
)
