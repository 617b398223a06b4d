/*
 * Turns a ticket context into one flat map from placeholder to finished text, which the template
 * code reads twice: first to drop lines whose known placeholders are all blank, then to put the
 * values in. An empty string therefore lets a line vanish, while a fallback such as "?" or "0"
 * keeps it on paper.
 */
import { ticketLabels } from './labels'
import type { TicketContext } from './template'
import { dateAndTime, fmtMoney, formatTimestamp } from './text'

/** What each variable of a template stands for, in the order in which they are filled in. */
export function varValues(context: TicketContext): Record<string, string> {
  const labels = ticketLabels(context.lang)
  // Read once, so that the date, the time and a missing payment time all show the same moment.
  const at = context.timestamp ?? new Date()
  const { date, time } = formatTimestamp(at)
  const total = fmtMoney(context.basket_total)
  const vat = context.vat_number || ''
  // Only a missing code becomes "?"; an empty one stays empty and can make its line drop out.
  const cashier = context.cashier_code ?? '?'
  const ticket = ticketNumber(context)
  return {
    '%name%': context.business_name || '',
    '%address%': context.address || '',
    '%nbr%': context.street_number || '',
    '%postal_code%': context.postal_code || '',
    '%city%': context.city || '',
    '%tel%': context.phone || '',
    '%vat%': vat,
    '%cashier_nb%': cashier,
    '%pos_number%': String(context.register_number ?? '') || context.pos_name || '?',
    '%ticket_number%': ticket,
    '%total%': total,
    '%date_time_of_payement%': dateAndTime(context.payment_timestamp ?? at),
    '%tva%': vat,
    '%cashier_number%': cashier,
    '%nb_ticket%': ticket,
    '%basket_total%': total,
    '%HH:MM%': time,
    '%HH:SS%': time,
    '%DD/MM/YYYY%': date,
    '%client_name%': context.client?.name || '',
    '%nb_fid_client_before%': String(context.client?.loyalty_points_before ?? 0),
    '%nb_fid_client_after%': String(context.client?.loyalty_points_after ?? 0),
    '%payement_media%': context.payment_method || '',
    '%qr_url%': context.qr_url || '',
    '%qr_hint%': labels.qr_hint,
    '%thanks%': labels.thanks,
    '%client_lbl%': labels.customer,
    '%points_lbl%': labels.points,
  }
}

/**
 * The number 0 counts as a number. Without one, a random id of 42 gives "0042"; with neither,
 * "----" is already four characters long and isn't padded.
 */
function ticketNumber({ ticket_number, ticket_random_id }: TicketContext): string {
  if (ticket_number !== undefined && ticket_number !== null) return String(ticket_number)
  return String(ticket_random_id ?? '----').padStart(4, '0')
}
