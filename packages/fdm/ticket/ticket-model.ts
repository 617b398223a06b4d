/*
 * Turns a journalled event into the model that the ticket blocks print. The event's row is loaded
 * first and decides the kind and the language; amounts, lines, payments and VAT are then read from
 * its signed input and the module's result. Only the shop's name and address and the staff
 * member's name are looked up elsewhere. A refund also loads the event that it takes back, and a
 * copy the event that was signed for the copy itself.
 */
import { type Company, companyAt, companySigning } from '@zoltpos/receipt/merchant'
import { languageFrom } from '../device/config'
import type { FdmRef, Language, Product, TransactionLine, VatCalc } from '../event'
import { type EventRow, eventRow, firstEventOf } from '../journal/journal'
import { worthOf } from '../lines/transaction'
import type { FdmTill } from '../till'
import { beMentions, type Mentions } from './ticket-labels'

export type TicketTill = Pick<FdmTill, 'db' | 'settings' | 'vault'>

interface TicketBasketLine {
  qty: number
  name: string
  price: number
  label: string
  changes: { name: string; amount: number }[]
  /** The articles of a menu. */
  subs: { qty: number; name: string; label: string; amount: number }[]
}

/** A signed event as its ticket shows it: never the receipt's rows, so that a reprint is what was signed. */
export interface BeTicket {
  /**
   * Only 'sale' and 'refund' are printed as VAT tickets.
   */
  kind: 'sale' | 'refund' | 'prebill' | 'order' | 'other'
  language: Language
  row: EventRow
  shop: Shop
  user: string
  lines: TicketBasketLine[]
  payments: { name: string; amount: number }[]
  vat: VatCalc[]
  /** What a refund takes back. */
  origin: FdmRef | null
  /**
   * Reference and time of the copy's own event; the rest of the ticket stays that of the original.
   */
  copy: { ref: FdmRef; posDateTime: string } | null
}

export interface Shop {
  legalName: string
  commercialName: string
  address: string[]
}

/** Who sold what was signed: a day has one company, as the module knows it, which may correct its name and address. */
export function shopOf({ db, settings }: TicketTill, { booking_period_id: period, input }: EventRow): Shop {
  // Looks first for the company that signs under the event's VAT number at the event's time.
  // Failing that, it takes the one that applied when the period's first event was made, so that
  // the whole day shows the same company.
  const { address, street_number, postal_code, city, business_name, legal_name } = trimmed(
    companySigning(db, input.vatNo, Date.parse(input.posDateTime)) ??
      companyAt(db, settings, Date.parse(firstEventOf(db, period)!.input.posDateTime)),
  )
  // Leaves out empty parts, so a missing street number leaves no stray blank.
  const joined = (...parts: string[]) => parts.filter(Boolean).join(' ')
  return {
    legalName: legal_name || business_name,
    commercialName: business_name,
    address: [joined(address, street_number), joined(postal_code, city)].filter(Boolean),
  }
}

/**
 * Trimming turns fields of blanks into empty ones, which the fallback to the business name and the
 * filters on the address rely on.
 */
const trimmed = (company: Company) =>
  Object.fromEntries(Object.entries(company).map(([name, text]) => [name, text.trim()])) as Record<
    keyof Company,
    string
  >

export function beTicketFromEvent(
  till: TicketTill,
  eventId: string | null,
  copyEventId: string | null = null,
): BeTicket | null {
  // An event that isn't found gives no ticket, and the caller gets null.
  const row = eventRow(till, eventId)
  if (!row) return null
  const { input, result } = row
  const language = languageFrom(input.language)
  const mentions = beMentions(language)
  const kind = kindOf(row)
  const origin = kind === 'refund' ? eventRow(till, row.ref_event_id) : null
  // The row above stays the source of everything printed; this one adds only the copy's reference
  // and time.
  const copy = eventRow(till, copyEventId)
  return {
    kind,
    language,
    row,
    shop: shopOf(till, row),
    user: userName(till, row, mentions),
    lines: (input.transaction?.transactionLines ?? []).map(basketLine),
    payments: (input.financials ?? []).map(({ name, amount, amountType }) => ({
      name: paymentName(name, amountType, mentions),
      amount,
    })),
    vat: result.vatCalc ?? [],
    origin: origin?.result.fdmRef ?? null,
    copy: copy && { ref: copy.result.fdmRef, posDateTime: copy.input.posDateTime },
  }
}

/**
 * A SALE with a total of -12.50 is a refund. One with a total of 0 is a refund if it refers to an
 * earlier event, else a sale. A missing transaction counts as 0.
 */
function kindOf({ operation, input, ref_event_id }: EventRow): BeTicket['kind'] {
  switch (operation) {
    case 'SALE':
      // What was free, or paid with points, comes back for nothing.
      return (input.transaction?.transactionTotal ?? 0) < 0 || ref_event_id ? 'refund' : 'sale'
    case 'PRE_BILL':
      return 'prebill'
    case 'ORDER':
      return 'order'
    default:
      return 'other'
  }
}

/**
 * Reads the first VAT entry only; without one the label is empty and the amount 0.
 */
const partOf = ({ quantity: qty, productName: name, vats: [vat] }: Product) => ({
  qty,
  name,
  label: vat?.label ?? '',
  amount: vat ? worthOf(vat) : 0,
})

function basketLine({ mainProduct, subProducts, lineTotal }: TransactionLine): TicketBasketLine {
  const { quantity: qty, productName: name, vats } = mainProduct
  const subs = (subProducts ?? []).map(partOf)
  if (subs.length > 0) {
    // A menu shows each label of its articles once, in order of appearance: A, B, A gives A/B. Its
    // price is the line total, and the articles follow with their own amounts.
    const label = [...new Set(subs.map((sub) => sub.label))].join('/')
    return { qty, name, price: lineTotal, label, changes: [], subs }
  }
  const [vat] = vats
  const changes = (vat?.priceChanges ?? []).map((change) => ({ name: change.name, amount: change.amount }))
  // Shows the price of the VAT entry, with the price changes as lines of their own below it.
  // Without a VAT entry the line total stands in.
  return { qty, name, price: vat?.price ?? lineTotal, label: vat?.label ?? '', changes, subs }
}

/**
 * A rounding loses its own name; a tip keeps it in brackets, as in "Tip (Cash)".
 */
function paymentName(name: string, type: string | undefined, { rounding, tip }: Mentions): string {
  if (type === 'ROUNDING') return rounding
  return type === 'TIP' ? `${tip} (${name})` : name
}

/** Reserved numbers: reports that nobody asked for, and the technician. */
export const roleName = (employeeId: string, { robot, technician }: Mentions): string | null =>
  employeeId === '00000000029' ? robot : employeeId === '00000000097' ? technician : null

/**
 * Reserved numbers come first, so they print a role even where the row has a staff id. Otherwise
 * the name is today's from the staff table, or '-' if there is no id, no such row or no name.
 */
function userName({ db }: TicketTill, { employeeId, staff_id }: EventRow, mentions: Mentions): string {
  const role = roleName(employeeId, mentions)
  if (role) return role
  const staff = staff_id
    ? db
        .prepare<{ name: string | null; cashier_code: string | null }>(
          'SELECT name, cashier_code FROM staff WHERE id = ?',
        )
        .get(staff_id)
    : undefined
  if (!staff?.name) return '-'
  // With a cashier code the line reads like "Name (12)".
  return staff.cashier_code ? `${staff.name} (${staff.cashier_code})` : staff.name
}
