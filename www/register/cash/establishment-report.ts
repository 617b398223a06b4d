/*
 * Turns the untyped day report of the back office into a typed one, and that into the lines of a
 * ticket. Reading fills each gap with an empty text, a zero or an empty list, so the code after it
 * needs no checks for missing fields. Amounts stay numbers until they are shown, and the helpers
 * that name tills, events and reasons are exported so that screen and paper use the same words.
 */
import { fieldsOf, numberOr, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { isTextKey, type Translate } from '../../shell/i18n/translator'

/**
 * One shape serves the tills that reported and those that are missing; a field that a row lacks,
 * such as the reason of a till with a Z report, is empty text.
 */
interface Till {
  name: string
  register_number: string
  pos_id: string
  report_no: string
  /** Why it is missing. */
  reason: string
}

export interface EstablishmentReport {
  date: string
  estNo: string
  registers: Till[]
  missing: Till[]
  transactions: { label: string; count: number; amount: number }[]
  departments: { name: string; amount: number }[]
  /**
   * The three amounts are taken over as sent: total is not worked out from net and vat.
   */
  vats: { label: string; rate: number; net: number; vat: number; total: number }[]
  /**
   * One entry for each kind of amount within a payment method: Cash with a PAYMENT of 50 and a TIP
   * of 1 becomes 'Cash' with 50 and 'Cash (TIP)' with 1.
   */
  payments: { name: string; amount: number }[]
  drawers: number
  negatives: { reason: string; count: number; amount: number }[]
  /**
   * The id is already masked when the report is read, so neither the screen nor the ticket gets
   * the whole number. One that ends in 3328 becomes •••3328; an id of four characters or fewer
   * stays as it is.
   */
  users: { id: string; amount: number }[]
  /**
   * False only if the back office says so outright; a report without checks counts as coherent.
   */
  coherent: boolean
}

/**
 * An amount sent as text counts too: '51' becomes 51, which toFixed needs later on.
 */
const number = (value: unknown) => numberOr(value, 0)
/**
 * What can't be read as a list of records gives an empty list, and that in turn leaves its section
 * out.
 */
const list = <Row>(value: unknown, read: (row: Record<string, unknown>) => Row) =>
  (recordsOf(value) ?? []).map(read)

const readTill = (till: Record<string, unknown>): Till => ({
  name: textOf(till.name),
  register_number: textOf(till.register_number),
  pos_id: textOf(till.pos_id),
  report_no: textOf(till.report_no),
  reason: textOf(till.reason),
})

/** As the back office sends it: what is missing counts as nothing. */
export function readEstablishmentReport(sent: unknown): EstablishmentReport {
  const report = fieldsOf(sent)
  // A turnover of null still gives an object to read from, so its lists come out empty and its
  // drawer count zero.
  const turnover = fieldsOf(report.turnover)
  return {
    date: textOf(report.date),
    estNo: textOf(report.est_no),
    registers: list(report.registers, readTill),
    missing: list(report.missing, readTill),
    transactions: list(turnover.transactions, (row) => ({
      label: textOf(row.eventLabel),
      count: number(row.ticketCount),
      amount: number(row.amount),
    })),
    departments: list(turnover.departments, (row) => ({
      name: textOf(row.departmentName) || textOf(row.departmentId),
      amount: number(row.amount),
    })),
    vats: list(turnover.vats, (row) => ({
      label: textOf(row.label),
      rate: number(row.rate),
      net: number(row.taxableAmount),
      vat: number(row.vatAmount),
      total: number(row.totalAmount),
    })),
    payments: list(turnover.payments, (row) =>
      list(row.amount, ({ type, totalAmount }) => ({
        name: textOf(row.name) + (type === 'PAYMENT' ? '' : ` (${textOf(type)})`),
        amount: number(totalAmount),
      })),
    ).flat(),
    drawers: number(turnover.drawersOpenCount),
    negatives: list(turnover.negQuantities, (row) => ({
      reason: textOf(row.negQuantityReason),
      count: number(row.negQuantityCount),
      amount: number(row.amount),
    })),
    users: list(report.users, (row) => ({
      id: maskedId(textOf(row.employeeId)),
      amount: number(row.totalAmount),
    })),
    coherent: fieldsOf(report.checks).coherent !== false,
  }
}

/** Employees are known by their national number there. */
const maskedId = (id: string) => (id.length > 4 ? `•••${id.slice(-4)}` : id)

/**
 * The till's own name goes before its number, and the pos_id follows if there is one: no name,
 * number 1 and CZLT001 give 'Till 1 · CZLT001', while a till with only the name Bar gives 'Bar'.
 */
export function tillName(t: Translate, { name, register_number, pos_id }: Till): string {
  const called = name || (register_number && t('pos.special.est_register_no', { n: register_number }))
  return [called, pos_id].filter(Boolean).join(' · ')
}

/**
 * Any reason but no_z, even an empty one, is told as missing data.
 */
export const missingText = (t: Translate, { reason }: Till): string =>
  t(reason === 'no_z' ? 'pos.special.est_missing_no_z' : 'pos.special.est_missing_no_data')

/**
 * A label gets a text only if it is one of these single letters and the key exists, as N gives
 * 'Sales (N)'. Anything else is printed as it was sent, so an unknown event still has its row.
 */
export function eventText(t: Translate, label: string): string {
  const key = `pos.special.est_ev_${label}`
  return /^[NPTSFI]$/.test(label) && isTextKey(key) ? t(key) : label
}

const line = (text: string): TicketLine => ({ kind: 'text', text, bold: true })
const centred = (text: string): TicketLine => ({ kind: 'text', text, align: 'C', bold: true })
const row = (left: string, right: string): TicketLine => ({ kind: 'two-col', left, right })
/**
 * Written the same in every language, with a point and two decimals: 51 gives '51.00 EUR'.
 */
const amountRow = (left: string, amount: number) => row(left, `${amount.toFixed(2)} EUR`)
/**
 * This one object stands in several places of a ticket, so it must not be changed by whoever
 * handles the lines.
 */
const RULE: TicketLine = { kind: 'separator' }

/** The report on paper. */
export function establishmentTicket(t: Translate, report: EstablishmentReport, shop: string): TicketLine[] {
  // Title and rows come together or not at all, so an empty list leaves no lone heading.
  const section = (title: string, rows: TicketLine[]) => (rows.length ? [line(title), ...rows] : [])
  const { registers, missing, vats } = report
  const notice = centred(t('pos.special.est_notice'))
  // The order here is the order on paper. The headings for tills and transactions are printed even
  // without rows, the others only through section. The notice stands both under the title and at
  // the end, and the feed has to come before the cut so that the last lines are clear of it.
  return [
    ...(shop ? [centred(shop)] : []),
    centred(t('pos.special.est_title')),
    notice,
    RULE,
    row(t('pos.special.est_date'), report.date),
    row(t('pos.special.est_est_no'), report.estNo),
    RULE,
    line(t('pos.special.est_registers')),
    ...(registers.length
      ? registers.map((till) => row(tillName(t, till), t('pos.special.est_z_no', { n: till.report_no })))
      : [{ kind: 'text', text: t('pos.special.est_none') } as const]),
    ...section(
      t('pos.special.est_missing'),
      missing.map((till) => row(tillName(t, till), missingText(t, till))),
    ),
    RULE,
    line(t('pos.special.est_transactions')),
    ...report.transactions.map(({ label, count, amount }) =>
      amountRow(`${eventText(t, label)} (${count})`, amount),
    ),
    ...section(
      t('pos.special.est_departments'),
      report.departments.map(({ name, amount }) => amountRow(name, amount)),
    ),
    ...section(
      t('pos.special.est_vats'),
      vats.flatMap(({ label, rate, net, vat, total }) => [
        amountRow(`${label} ${rate} %`, total),
        amountRow(`  ${t('pos.special.est_taxable')}`, net),
        amountRow(`  ${t('pos.special.est_vat')}`, vat),
      ]),
    ),
    ...section(
      t('pos.special.est_payments'),
      report.payments.map(({ name, amount }) => amountRow(name, amount)),
    ),
    row(t('pos.special.est_drawers'), String(report.drawers)),
    ...report.negatives.map(({ reason, count, amount }) =>
      amountRow(t('pos.special.est_neg', { reason, n: count }), amount),
    ),
    ...(report.users.length ? [RULE] : []),
    ...section(
      t('pos.special.est_users'),
      report.users.map(({ id, amount }) => amountRow(id, amount)),
    ),
    ...(report.coherent ? [] : [RULE, line(t('pos.special.est_incoherent'))]),
    RULE,
    notice,
    { kind: 'feed', lines: 2 },
    { kind: 'cut' },
  ]
}
