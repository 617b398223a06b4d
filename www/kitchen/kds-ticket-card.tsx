/*
 * Draws one ticket of the kitchen display as a card, with its name and age on top, the dishes in
 * large type and the buttons below. Clock, print errors, highlights and the busy ticket come from
 * the shared board store, and taps go back through `moveTicket` and `reprint`. A tap on the body
 * does just the first step, from new to preparing; after that the body is disabled and the button
 * below moves the ticket on.
 */
import type { KdsTicket } from '@zoltpos/pos-core/kitchen-display'
import { Printer } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../shell/i18n/keys'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { useRested } from '../ui/resting-hand'
import { moveTicket, nextStatus, reprint, useKdsBoard } from './board'
import { AGE_TONE, TicketNote, TicketRefs, useShownTicket } from './ticket-parts'
import {
  additionNumber,
  ageLevel,
  ageText,
  kdsTicketAge,
  kdsTicketLabel,
  orderOfRef,
  shortRef,
  sourceBadge,
} from './ticket-text'

/**
 * Colour of the thick left edge. A status without an entry yields undefined, and the card then
 * gets no edge colour from here.
 */
const EDGE = { new: 'border-l-info', preparing: 'border-l-warning', ready: 'border-l-success' } as const
/**
 * Partial because a ticket's status may have no step to offer; the main button is then left out.
 */
const ACTION: Partial<Record<KdsTicket['status'], TextKey>> = {
  new: 'kds.act_start',
  preparing: 'kds.act_ready',
  ready: 'kds.act_serve',
}
/** Read from two metres: what to cook comes first, everything else is small. */
export function KdsTicketCard(props: { ticket: KdsTicket }) {
  const { t } = useTranslation()
  // Everything below draws and moves this ticket, not `props.ticket`, so a tap acts on what the
  // cook sees.
  const ticket = useShownTicket(props.ticket)
  // The `!` is a precondition: the card may be drawn only once the board has a state, or the reads
  // of `printErrors` and `config` below would throw.
  const state = useKdsBoard((board) => board.state)!
  // The board names one busy ticket at a time. Comparing inside the selector gives each card a
  // plain boolean, so the buttons of the other cards stay usable.
  const busy = useKdsBoard((board) => board.busyId === ticket.id)
  // Being a key of `highlights` is what counts; the value stored there is not looked at.
  const isFresh = useKdsBoard((board) => ticket.id in board.highlights)
  // Measured against the board's own clock, so the age moves on when `board.now` does, without a
  // timer in the card.
  const ageMs = useKdsBoard((board) => kdsTicketAge(ticket, state, board.now))
  // `ageLevel` takes minutes: 90,000 ms go in as 1.5.
  const level = ageLevel(ageMs / 60_000)
  // A failed print shows as a line of text and, where a printer is configured, as a red border on
  // the reprint button.
  const failed = useRested(state.printErrors[ticket.id])
  // The main button needs both this and a text from ACTION.
  const next = nextStatus(ticket.status)
  const action = ACTION[ticket.status]
  // The main button is keyed by the next status, so React mounts a new one at each step instead of
  // relabelling the old one.
  return (
    <article
      className={mergeClassNames(
        // A party's dishes would push the other tables, and its own button, off the screen.
        'flex max-h-[100cqh] flex-col overflow-hidden rounded-2xl border border-l-8 bg-card-solid shadow-sm',
        EDGE[ticket.status as keyof typeof EDGE],
        level === 'urgent' && 'outline-3 outline-destructive',
        isFresh && 'animate-slide-down ring-6 ring-info/60',
      )}
    >
      <button
        type="button"
        disabled={busy || ticket.status !== 'new'}
        onClick={() => void moveTicket(ticket, 'preparing')}
        className="flex min-h-0 flex-1 flex-col text-left"
      >
        <span className="flex items-start justify-between gap-3 px-4 pt-3">
          <span className="line-clamp-2 min-w-0 break-words text-2xl font-bold leading-tight">
            {kdsTicketLabel(ticket)}
          </span>
          <span
            className={mergeClassNames(
              'shrink-0 rounded-lg px-2.5 py-1 text-xl font-semibold leading-tight tabular-nums',
              AGE_TONE[level],
            )}
          >
            {ageText(ageMs)}
          </span>
        </span>
        <span className="px-3">
          <Badges ticket={ticket} />
        </span>
        <span className="flex goes-on min-h-0 w-full flex-col gap-2 overflow-y-auto px-4 py-3 break-words">
          {ticket.items.map((item, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a ticket's items have no other name, and stay in their order.
            <span key={at} className="flex gap-3 text-2xl leading-snug">
              <b className="w-11 shrink-0 text-right tabular-nums">{item.qty}×</b>
              <span className="min-w-0 flex-1 font-medium">
                <span className="line-clamp-6">{item.name}</span>
                {item.note && <TicketNote>{item.note}</TicketNote>}
              </span>
            </span>
          ))}
        </span>
        {ticket.note && (
          <span className="px-4 pb-3">
            <TicketNote>{ticket.note}</TicketNote>
          </span>
        )}
      </button>
      {failed && <p className="px-4 pb-2 font-medium text-destructive-ink">{t('kds.print_failed')}</p>}
      <div className="flex gap-2 p-3 pt-0">
        {next && action && (
          <Button
            key={next}
            variant={ticket.status === 'new' ? 'default' : 'success'}
            className="h-16 flex-1 text-xl"
            disabled={busy}
            onClick={() => void moveTicket(ticket, next)}
          >
            {t(action)}
          </Button>
        )}
        {state.config.printer && (
          <Button
            variant="outline"
            className={mergeClassNames('size-16 px-0', failed && 'border-2 border-destructive')}
            aria-label={t('kds.act_reprint')}
            disabled={busy}
            onClick={() => void reprint(ticket.id)}
          >
            <Printer className="size-6" />
          </Button>
        )}
      </div>
    </article>
  )
}

/**
 * Collects the small references under the title. A part that is absent leaves a falsy entry in the
 * list; cashier 012 at register 2 gives C-012 and P-2. The source is added for a ticket that has a
 * table but was not ordered as dine-in.
 */
function Badges({ ticket }: { ticket: KdsTicket }) {
  const { t } = useTranslation()
  const { table_name, source, cashier, register, local_ref } = ticket
  // Compared with null below, so that any number, even 0, gets its badge.
  const addition = additionNumber(ticket)
  // The order is first taken out of `local_ref` and then shortened; an empty result drops the T-
  // badge.
  const ref = shortRef(orderOfRef(local_ref))
  const badges = [
    table_name && source !== 'dine_in' && sourceBadge(source),
    addition !== null && t('kds.suite_n', { n: addition }),
    cashier && `C-${cashier}`,
    register && `P-${register}`,
    ref && `T-${ref}`,
  ]
  return <TicketRefs refs={badges} />
}
