/*
 * Lays out one arrival as ticket lines: a header of whatever is known about the order, the dishes
 * through buildComandaLines, then the ticket's note and, for dishes that came back, the mark that
 * says so.
 */
import type { Db } from '@zoltpos/local-db/store'
import { localStamp } from '@zoltpos/pos-core/time'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { comandaLabels, courseNameFor } from '../kitchen/labels'
import { buildComandaLines, markAgain, withNote } from '../kitchen/ticket'
import type { Arrival } from './ledger'

/** What the display's own printer writes. */
export function kdsPaper(
  db: Db,
  { ticket, items, suite, change, again, since }: Arrival,
  now: number,
): TicketLine[] {
  const labels = comandaLabels(db)
  const sources: Record<string, string | undefined> = labels.sources
  // Empty parts drop out before the join, so a ticket without a table starts with the label of its
  // source, if there is one.
  const header = [
    ticket.table_name ? `${labels.table} ${ticket.table_name}` : sources[ticket.source],
    ticket.customer_name,
    ticket.register && `P-${ticket.register}`,
    // Its cooks look for the paper that they have, and nothing else tells two such orders apart.
    localStamp(ticket.table_name || ticket.customer_name ? now : since).slice(11, 16),
  ]
  const lines = buildComandaLines({
    station: ticket.station,
    header: header.filter(Boolean).join(' - '),
    labels,
    suite,
    change,
    courseName: (course) => courseNameFor(db, course, labels),
    items: items.map(({ name, qty, note }) => ({
      name,
      qty,
      notes: note ?? (change ? labels.noNote : null),
    })),
  })
  // A change without items is about the ticket's note alone, so a note that was removed has to be
  // printed as "no note".
  const noted = withNote(lines, ticket.note ?? (change && !items.length ? labels.noNote : null))
  return again ? markAgain(noted, labels) : noted
}
