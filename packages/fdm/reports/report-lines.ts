/*
 * Lays out a signed X or Z as ticket lines. The figures are read back from the stored turnover and
 * user events, not worked out from the sales again, so a reprint shows what was signed. The note
 * kept beside the turnover event adds the supplementary heading and the missing terminals, and
 * staff names are looked up in the till's database. Small builders return the lines of one part
 * each, and beReportLines joins them in the order of the paper.
 */
import { centred, decimals } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { sumOf } from '../amounts'
import { insz, languageFrom } from '../device/config'
import { type EventRow, eventRow } from '../journal/journal'
import { type ReportNote, reportNoteOf } from '../report-notes'
import { beMentions, type Mentions } from '../ticket/ticket-labels'
import { roleName, shopOf, type TicketTill } from '../ticket/ticket-model'
import {
  beDateTime,
  fdmRefLines,
  heading,
  localStamp,
  notValid,
  separator,
  strong,
  text,
  twoCol,
  vatRow,
} from '../ticket/ticket-text'
import type { Turnover, UserTotals } from './report-totals'

/** A signed X or Z on paper: turnover, then users. */
export function beReportLines(
  till: TicketTill,
  turnoverEventId: string,
  userEventId: string | null,
): TicketLine[] {
  const row = eventRow(till, turnoverEventId)
  // Without its turnover event a report has no lines at all; without its user event it only loses
  // the users' part.
  if (!row) return []
  const { input, result } = row
  // The language comes from the event's own input, so a reprint keeps it after the till's setting
  // has changed.
  const mentions = beMentions(languageFrom(input.language))
  const isZ = row.operation === 'REPORT_TURNOVER_Z'
  // Null for an ordinary report: closeReport stores a note only for a supplementary one or one
  // with missing terminals.
  const note = reportNoteOf(till.db, turnoverEventId)
  const users = eventRow(till, userEventId)
  // Each of the two events has its own module reference, printed at the end of its own part. The
  // day shown is the reported one, which only a Z carries; an X falls back to the event's booking
  // date.
  return [
    ...(isZ && note?.supplementary ? supplementaryHead(row, mentions) : []),
    heading(isZ ? mentions.z_turnover : mentions.x_turnover),
    ...(isZ && input.reportNo ? [strong(`${mentions.report_no} ${input.reportNo}`)] : []),
    centred(shopOf(till, row).legalName),
    centred(`${mentions.vat_no}: ${input.vatNo}`),
    centred(`${mentions.est_no} ${input.estNo}`),
    centred(beDateTime(input.posDateTime)),
    separator,
    text(`BookingDate: ${input.reportBookingDate ?? input.bookingDate}`),
    text(`BookingPeriodId: ${input.bookingPeriodId}`),
    ...deviceLines(row, note, mentions),
    ...(input.turnover ? turnoverLines(input.turnover, mentions) : []),
    separator,
    strong(mentions.fdm_info),
    ...fdmRefLines(result.fdmRef),
    ...(users
      ? [
          { kind: 'feed', lines: 1 } as const,
          heading(isZ ? mentions.z_users : mentions.x_users),
          ...(users.input.users ?? []).flatMap((user) => userLines(till, user, mentions)),
          separator,
          ...fdmRefLines(users.result.fdmRef),
        ]
      : []),
    { kind: 'feed', lines: 1 },
    notValid(mentions),
    { kind: 'feed', lines: 2 },
    { kind: 'cut' },
  ]
}

const supplementaryHead = ({ input }: EventRow, mentions: Mentions): TicketLine[] => [
  heading(mentions.supplementary),
  centred(mentions.supplementary_law),
  strong(`${mentions.supplementary_day} ${input.reportBookingDate ?? input.bookingDate}`),
  separator,
]

/**
 * Missing terminals come from the note, not from the signed input. A list that the input lacks
 * counts as empty.
 */
function deviceLines({ input }: EventRow, note: ReportNote | null, mentions: Mentions): TicketLine[] {
  const { start, end, terminal, terminal_missing, last_data, never, first_event, last_event } = mentions
  return [
    ...(input.posDevices ?? []).flatMap(({ posId, terminalId, firstPosDateTime, lastPosDateTime }) => [
      text(`POSID ${posId} - ${terminalId}`),
      text(`  ${start} ${beDateTime(firstPosDateTime)}  ${end} ${beDateTime(lastPosDateTime)}`),
    ]),
    ...(note?.missing ?? []).flatMap(({ terminalId, lastDataAt }) => [
      text(`${terminal} ${terminalId} : ${terminal_missing}`, true),
      text(`  ${last_data} : ${lastDataAt ? localStamp(lastDataAt) : never}`),
    ]),
    ...(input.fdmDevices ?? []).flatMap((device) => [
      text(`FDMID ${device.fdmId}`),
      text(`  ${first_event} ${device.firstTotalCounter} ${device.firstFdmDateTime}`),
      text(`  ${last_event} ${device.lastTotalCounter} ${device.lastFdmDateTime}`),
    ]),
  ]
}

/**
 * Without rows the separator and title go too, so no empty block is printed.
 */
const section = (title: string | null, rows: TicketLine[]): TicketLine[] =>
  rows.length > 0 ? [separator, ...(title ? [text(title, true)] : []), ...rows] : []

/**
 * A payment method gets one line for each type of amount, so a payment with a tip takes two. A
 * price change gets a single line with both directions added up: -3.00 and 1.00 print as -2.00.
 */
function turnoverLines(turnover: Turnover, mentions: Mentions): TicketLine[] {
  const { transactions, vats, departments, payments, negQuantities, priceChanges } = turnover
  // Training also has its line among the events; the separate row further down is printed even
  // when there was none, with a count of 0.
  const training = transactions.find(({ eventLabel }) => eventLabel === 'T')
  return [
    separator,
    ...transactions.map(({ eventLabel, ticketCount, amount }) =>
      twoCol(`Event ${eventLabel} (${ticketCount})`, decimals(amount)),
    ),
    ...(vats.length > 0 ? [separator, text(mentions.vat_head), ...vats.map(vatRow)] : []),
    ...section(
      mentions.departments,
      departments.map(({ departmentName, amount }) => twoCol(`  ${departmentName}`, decimals(amount))),
    ),
    ...section(
      mentions.payments,
      payments.flatMap(({ name, amount }) =>
        amount.map(({ type, totalAmount }) =>
          twoCol(`  ${name}${amountTypeText(type, mentions)}`, decimals(totalAmount)),
        ),
      ),
    ),
    separator,
    twoCol(mentions.drawer_opens, String(turnover.drawersOpenCount)),
    twoCol(mentions.training_tickets, `${training?.ticketCount ?? 0} / ${decimals(training?.amount)}`),
    ...negQuantities.map(({ negQuantityReason, ticketCount, amount }) =>
      twoCol(`${mentions.corrections} ${negQuantityReason} (${ticketCount})`, decimals(amount)),
    ),
    ...priceChanges.map(({ name, amount }) =>
      twoCol(
        `${mentions.price_changes}: ${name}`,
        decimals(sumOf(amount, ({ negative, positive }) => negative + positive)),
      ),
    ),
  ]
}

/**
 * A plain payment adds nothing to the name. A type without a word of its own is printed as it
 * stands, so its amount is still labelled.
 */
function amountTypeText(type: string, { rounding, tip }: Mentions): string {
  if (type === 'PAYMENT') return ''
  return ` (${type === 'ROUNDING' ? rounding : type === 'TIP' ? tip : type})`
}

/**
 * Unlike in the turnover, the types of a user's payment are added together: 50.00 paid and a tip
 * of 2.00 print as 52.00.
 */
function userLines(till: TicketTill, user: UserTotals[number], mentions: Mentions): TicketLine[] {
  // Staff are searched only if the number has no role name. If neither is found, the dash stands
  // beside the number, so the user's totals still print.
  const name = roleName(user.employeeId, mentions) ?? staffNameByInsz(till, user.employeeId) ?? '-'
  return [
    separator,
    text(`${name} - NISS ${user.employeeId}`, true),
    twoCol(`  ${mentions.user_total}`, decimals(user.totalAmount)),
    text(`  ${beDateTime(user.firstPosDateTime)} - ${beDateTime(user.lastPosDateTime)}`),
    ...user.socialEvents.map(({ inOut, posDateTime }) =>
      text(`  ${mentions.clock} ${inOut} ${beDateTime(posDateTime)}`),
    ),
    ...user.payments.map((payment) =>
      twoCol(`  ${payment.name}`, decimals(sumOf(payment.amount, ({ totalAmount }) => totalAmount))),
    ),
  ]
}

/** Numbers are sealed with a new key text each time, so each has to be opened. */
function staffNameByInsz({ db, vault }: TicketTill, number: string): string | null {
  // A stored number that doesn't open is compared as empty text, so an empty number stops here
  // before it could match one of those.
  if (!number) return null
  const staff = db
    .prepare<{ name: string; insz: string }>(
      "SELECT name, insz FROM staff WHERE insz IS NOT NULL AND insz <> ''",
    )
    .all()
  // Only the stored number goes through insz, so the one asked for must already be in that form.
  return staff.find((each) => insz(vault.openValue(each.insz) ?? '') === number)?.name ?? null
}
