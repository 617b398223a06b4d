import type { Settings } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { vatSum, vatWithin } from '@zoltpos/pos-core/vat'
import type { GuestBill } from '@zoltpos/pos-services/orders/money/due'
import { defaultTemplate } from '@zoltpos/receipt/default-template'
import { ticketLabels } from '@zoltpos/receipt/labels'
import { renderTicket, type TicketClient, type TicketContext, underBanner } from '@zoltpos/receipt/template'
import { type FdmOutcome, type FiscalFailure, fdmFailure } from '@zoltpos/till/fiscal'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'

/**
 * Read for every ticket, so that a change shows on the next one. Paper takes a template as it is, even one of blanks;
 * the online ticket doesn't (`getTicketTemplate`).
 */
export const getCurrentTicketTemplate = (settings: Settings): string =>
  settings.get('ticket.template') || defaultTemplate

/** A ticket as a copy. A fiscal layout says so itself. */
export function copyLines(settings: Settings, context: TicketContext): TicketLine[] {
  const lines = renderTicket(getCurrentTicketTemplate(settings), context)
  return context.fiscal_compose ? lines : duplicateLines(lines, context.lang)
}

export const duplicateLines = (lines: readonly TicketLine[], language?: string | null): TicketLine[] =>
  underBanner(lines, ticketLabels(language).duplicate)

/** The code or name that a ticket shows for whoever made it: the given staff member, else the order's. */
export function cashierCodeFor(db: Db, staffId?: string | null, orderId?: string | null): string {
  const staff = staffId
    ? db.prepare<Cashier>('SELECT cashier_code, name FROM staff WHERE id = ?').get(staffId)
    : undefined
  return codeOf(staff) || cashierForOrder(db, orderId)
}

export const cashierForOrder = (db: Db, orderId?: string | null): string =>
  codeOf(
    db
      .prepare<Cashier>(
        'SELECT s.cashier_code, s.name FROM orders o JOIN staff s ON s.id = o.staff_id WHERE o.id = ?',
      )
      .get(orderId),
  )

interface Cashier {
  cashier_code: string | null
  name: string | null
}

const codeOf = (staff?: Cashier) => staff?.cashier_code?.trim() || staff?.name?.trim() || ''

/** The customer of an order that isn't paid yet: the points redeemed on it are already gone. */
export function clientForOrder(db: Db, orderId: string): TicketClient | null {
  const customer = db
    .prepare<{ name: string | null; points: number | null; redeemed: number | null }>(
      `SELECT c.name, c.loyalty_points AS points, o.loyalty_redeemed AS redeemed
       FROM orders o JOIN customers c ON c.id = o.customer_id WHERE o.id = ?`,
    )
    .get(orderId)
  if (!customer) return null
  const points = customer.points ?? 0
  return {
    name: customer.name ?? '',
    loyalty_points_before: points + (customer.redeemed ?? 0),
    loyalty_points_after: points,
  }
}

/** The VAT in what is left of a bill. The dishes of a menu may have rates of their own, which only the module's lines know. */
export function vatLeft({ fiscal }: Till, orderId: string, { left, linesLeft }: GuestBill): number {
  const owed = left > 0 ? fiscal.belgian.vatOwed(orderId) : null
  if (!owed) return vatWithin(linesLeft, left)
  const vat = vatSum(owed)
  return r2((vat * left) / Object.values(owed).reduce((sum, { base }) => sum + base, vat))
}

export type SigningRefusal = FiscalFailure & { reason: string }

/** Has a document signed before it is printed; a refusal is an answer, and nothing is printed then. */
export async function signed(
  sign: () => Promise<FdmOutcome | null>,
): Promise<{ ok: true; eventId: string | null } | SigningRefusal> {
  try {
    return { ok: true, eventId: (await sign())?.eventId ?? null }
  } catch (error) {
    return { ...fdmFailure(error), reason: messageOf(error) }
  }
}
