/*
 * Draws one ticket of another till and turns taps on it into status changes. The ticket's status
 * picks the badge and, through nextSharedStatus, the single step that the main button offers; the
 * other button cancels. Both hand the ticket to moveShared, which reloads the kitchen afterwards,
 * so the card holds no status of its own and changes when the store does.
 */
import { X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../shell/i18n/keys'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { moveShared, nextSharedStatus, type SharedTicket, sharedLabel } from './kitchen'
import { TicketNote, TicketRefs, useShownTicket } from './ticket-parts'
import { orderOfRef, shortRef } from './ticket-text'

/**
 * A status without an entry, such as "served", is shown in the badge as it stands.
 */
const STATUS: Partial<Record<string, TextKey>> = {
  new: 'kitchen.status_new',
  preparing: 'kitchen.status_preparing',
  ready: 'kitchen.status_ready',
}
/**
 * Has a key for each result of nextSharedStatus, which the cast at the button relies on. A further
 * step there needs its text here.
 */
const ACTION = { preparing: 'kit_prepare', ready: 'kit_ready', served: 'kit_served' } as const

/** Another till's ticket: the dashed frame sets it apart from this till's orders. */
export function SharedKitchenTicketCard(props: { ticket: SharedTicket }) {
  const { t } = useTranslation()
  // Status and references stay current, while items and note may be held back. moveShared gets
  // this same object, so the items it passes on are those the cook saw.
  const ticket = useShownTicket(props.ticket)
  const { cashier, register, local_ref } = ticket
  // For the badge alone; nextSharedStatus takes the raw value and treats a missing one as new by
  // itself.
  const status = ticket.status ?? 'new'
  const next = nextSharedStatus(ticket.status)
  return (
    <article className="flex max-h-[100cqh] flex-col rounded-2xl border-2 border-dashed border-input bg-card-solid p-3">
      <div className="flex items-start justify-between gap-2 px-1">
        <h2 className="line-clamp-2 min-w-0 break-words text-2xl font-bold leading-tight">
          {sharedLabel(ticket)}
        </h2>
        <Badge variant="outline" className="px-2.5 py-1 text-sm">
          {STATUS[status] ? t(STATUS[status]) : status}
        </Badge>
      </div>
      <TicketRefs
        refs={[
          cashier && `C-${cashier}`,
          register && `P-${register}`,
          `T-${shortRef(orderOfRef(local_ref)) || '—'}`,
        ]}
      />
      <ul className="flex goes-on min-h-0 flex-col gap-1 overflow-y-auto px-1 py-2 text-xl leading-snug break-words">
        {(ticket.items ?? []).map((item, at) => {
          // An empty note counts as none, and then "notes" is tried.
          const note = item.note || (item as { notes?: string }).notes
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: a ticket's items have no other name, and stay in their order.
            <li key={at}>
              <b className="tabular-nums">{item.qty || 1}×</b> {item.name}
              {note && <span className="text-warning-ink"> — {note}</span>}
            </li>
          )
        })}
      </ul>
      {ticket.note && <TicketNote>{ticket.note}</TicketNote>}
      <div className="mt-auto flex gap-2 pt-3">
        <Button key={next} className="h-14 flex-1 text-lg" onClick={() => void moveShared(ticket, next)}>
          {t(ACTION[next as keyof typeof ACTION])}
        </Button>
        <Button
          variant="outline"
          className="size-14 px-0"
          aria-label={t('common.cancel')}
          onClick={() => void moveShared(ticket, 'cancelled')}
        >
          <X className="size-6" />
        </Button>
      </div>
    </article>
  )
}
