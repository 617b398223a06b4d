/*
 * Draws one of this till's own orders for the cooks, with its lines grouped by course. The entry
 * passes through `useRested` with `withoutNew`, which keeps newly arrived lines and changed notes
 * out of a card already on screen. A tap on a line goes to `lineReady`, the large button to
 * `orderReady`, and both hand on what the card shows rather than the latest entry.
 */
import { forCooks } from '@zoltpos/pos-core/for-cooks'
import type { KitchenLine } from '@zoltpos/pos-services/orders/bill/answers'
import { Check } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { courseLabel } from '../register/courses'
import { useRegisterFlags } from '../register/flags'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Places } from '../ui/places'
import { useRested } from '../ui/resting-hand'
import { type KitchenOrder, lineReady, orderLabel, orderReady, useKitchenStore } from './kitchen'
import { AGE_TONE, TicketNote, TicketRefs } from './ticket-parts'
import { ageLevel, shortRef } from './ticket-text'

/**
 * Looked up by the result of `ageLevel`, so the keys must match its levels. The two coloured
 * levels also repeat their background in `--behind`, for styles inside the card that need the
 * colour they lie on.
 */
const CARD = {
  normal: 'bg-card-solid',
  warning: 'bg-warning-soft border-warning [--behind:var(--color-warning-soft)]',
  urgent: 'bg-destructive-soft border-destructive [--behind:var(--color-destructive-soft)]',
}

/** One more dish or note would push the buttons below away from the finger. */
const withoutNew = (shown: KitchenOrder, now: KitchenOrder): KitchenOrder => ({
  ...now,
  order: { ...now.order, notes: shown.order.notes },
  items: now.items.filter(({ id }) => shown.items.some((line) => line.id === id)),
})

/** One order: a tap on a line makes it ready, the button below all that the card shows. */
export function KitchenOrderCard({ entry }: { entry: KitchenOrder }) {
  const { t } = useTranslation()
  const { order, items, waitMinutes, cashier } = useRested(entry, withoutNew)
  const { suiteUiOn } = useRegisterFlags()
  // Comes from the store and not from the entry, so it is the same on all of this till's cards.
  const registerNumber = useKitchenStore((kitchen) => kitchen.registerNumber)
  const level = ageLevel(waitMinutes)
  // Keyed by course number; a line without a course counts as course 1.
  const courses = new Map<number, KitchenLine[]>()
  // Appends to the course's list, so the lines of a course keep the order they have in the entry.
  for (const line of items) courses.set(line.course ?? 1, [...(courses.get(line.course ?? 1) ?? []), line])
  // A Map keeps the order of insertion, so an order whose first line is of course 2 would
  // otherwise show course 2 on top. The comparison is numeric, which puts 10 after 9.
  const groups = [...courses].sort(([a], [b]) => a - b)
  // Course headings appear when the suite flag is on and there is more than one group. The button
  // passes the `items` drawn here, so a dish held back by `withoutNew` is not marked ready unseen.
  return (
    <article
      className={mergeClassNames(
        'flex max-h-[100cqh] flex-col rounded-2xl border-2 p-3 shadow-sm',
        CARD[level],
      )}
    >
      <div className="flex items-start justify-between gap-2 px-1">
        <h2 className="line-clamp-2 min-w-0 break-words text-2xl font-bold leading-tight">
          {orderLabel(order)}
        </h2>
        <span
          className={mergeClassNames(
            'shrink-0 rounded-lg px-2.5 py-1 text-xl font-semibold leading-tight tabular-nums',
            AGE_TONE[level],
          )}
        >
          {waitMinutes}m
        </span>
      </div>
      <TicketRefs
        refs={[
          cashier && `C-${cashier}`,
          registerNumber && `P-${registerNumber}`,
          `T-${shortRef(order.id) || '—'}`,
        ]}
      >
        {order.type === 'takeaway' && <Badge variant="info">{t('kitchen.takeaway_badge')}</Badge>}
      </TicketRefs>
      <Places className="goes-on min-h-0 overflow-y-auto">
        {groups.map(([course, lines]) => (
          <section key={course}>
            {suiteUiOn && groups.length > 1 && (
              <h3 className="px-1 pt-2 text-sm font-semibold text-muted-foreground">{courseLabel(course)}</h3>
            )}
            <Places>
              {lines.map((line) => (
                <LineButton key={line.id} line={line} />
              ))}
            </Places>
          </section>
        ))}
      </Places>
      {order.training === 1 && <TicketNote>{t('pos.special.old_ticket_training')}</TicketNote>}
      {order.notes && <TicketNote>{order.notes}</TicketNote>}
      <Button
        variant="success"
        className="mt-3 h-14 shrink-0 text-lg"
        onClick={() => void orderReady({ order, items })}
      >
        <Check className="size-5" />
        {t('kitchen.all_ready')}
      </Button>
    </article>
  )
}

/**
 * The whole row is the button, which gives a large target. A line already being prepared gets a
 * tinted background.
 */
function LineButton({ line }: { line: KitchenLine }) {
  // Wording and quantity for the cooks come from `forCooks`, while the tap passes on the original
  // line.
  const { name, qty, notes } = forCooks(line)
  return (
    <button
      type="button"
      onClick={() => void lineReady(line)}
      className={mergeClassNames(
        'mt-1 flex min-h-13 w-full items-start gap-3 rounded-xl px-1 py-1.5 text-left text-xl leading-snug transition-colors active:bg-success-soft',
        line.status === 'preparing' && 'bg-warning-soft',
      )}
    >
      <span className="flex size-10 shrink-0 items-center justify-center rounded-full bg-foreground font-bold text-background tabular-nums">
        {qty}
      </span>
      <span className="min-w-0 flex-1 pt-1.5 font-medium break-words">
        <span className="line-clamp-6">{name}</span>
        {line.combo_components?.map((component) => (
          <span key={component} className="block text-lg font-normal text-muted-foreground">
            {component}
          </span>
        ))}
        {notes && <TicketNote>{notes}</TicketNote>}
      </span>
    </button>
  )
}
