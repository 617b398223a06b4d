/*
 * Lays out the totals of an X or Z as ticket lines, from the heading down to the cut. The figures
 * arrive ready in `totals`; little is worked out here beyond signs and which lines are worth
 * showing. Small helpers build single rows, and `when` turns a condition into a list that is
 * spread into the result, so a hidden block leaves no gap.
 */
import { closureLabels, paymentMediaLabel } from '@zoltpos/receipt/labels'
import type { TicketMerchant } from '@zoltpos/receipt/merchant'
import { centred, dateAndTime, fmtMoney } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { LateSums } from './late-changes'
import type { ClosureTotals } from './totals'

type ReportMerchant = Partial<
  Pick<TicketMerchant, 'business_name' | 'logo_base64' | 'register_number' | 'lang'>
>

/** The till's own X or Z report; `extra` stands at its end. */
export function closureReportLines(
  kind: 'x' | 'z',
  date: string,
  totals: ClosureTotals,
  merchant: ReportMerchant,
  extra: readonly TicketLine[] = [],
  now = new Date(),
): TicketLine[] {
  const labels = closureLabels(merchant.lang)
  const row = (left: string, right: string): TicketLine => ({ kind: 'two-col', left, right })
  const money = (left: string, amount: number) => row(left, fmtMoney(amount))
  // Puts the sign there itself, so it wants a positive amount: refunds of 3 print as -3,00.
  const minus = (left: string, amount: number) => row(left, `-${fmtMoney(amount)}`)
  // The lines are built before `shown` is looked at, so their amounts must be usable even when the
  // block stays hidden.
  const when = (shown: boolean, ...lines: TicketLine[]) => (shown ? lines : [])
  const rule: TicketLine = { kind: 'separator' }
  // A missing optional amount counts as zero, which the conditions below leave out.
  const { opening, cash_in, cash_out, from_last_z = 0, next_drawer = 0, rounding = 0, late } = totals
  // Totals without a breakdown by media show their one sum under `other`.
  const others = Object.entries(totals.others ?? { other: totals.other })
  // Goes by the count, not the total: a correction from 10 in cash to 10 by card has total 0, yet
  // must show -10 and 10. VAT lines show base and tax together.
  const changed = (title: string, { count, total, vat, media }: LateSums) =>
    when(
      count > 0,
      rule,
      money(`${title} (${count})`, total),
      ...Object.entries(vat).map(([rate, tax]) => money(`  ${labels.vat} ${rate}%`, tax.base + tax.vat)),
      ...Object.entries(media)
        .filter(([, amount]) => amount !== 0)
        .map(([name, amount]) => money(`  ${paymentMediaLabel(name, merchant.lang)}`, amount)),
    )

  // The drawer block also appears without any cash movement as soon as the expected drawer differs
  // from the cash taken. `next_drawer` is printed negated, since that money is in the cash above
  // but not in this drawer.
  return [
    ...(merchant.logo_base64 ? [{ kind: 'image', base64: merchant.logo_base64 } as const] : []),
    centred(merchant.business_name || 'ZoltPos', { bold: true }),
    centred(labels[`title_${kind}`], { bold: true }),
    centred(labels[`sub_${kind}`]),
    rule,
    row(labels.date, date),
    ...when(
      typeof merchant.register_number === 'number',
      row(labels.register, `#${merchant.register_number}`),
    ),
    row(labels.tickets, String(totals.tickets)),
    rule,
    money(labels.cash, totals.cash),
    money(labels.card, totals.card),
    ...others
      .filter(([, amount]) => amount !== 0)
      .map(([media, amount]) => money(paymentMediaLabel(media, merchant.lang), amount)),
    ...when(Math.abs(totals.unexplained) >= 0.01, money(labels.unexplained, totals.unexplained)),
    rule,
    money(labels.total, totals.revenue),
    ...when(rounding !== 0, money(labels.rounding, rounding)),
    ...when(totals.refunds > 0, minus(`${labels.refunds} (${totals.refund_count})`, totals.refunds)),
    ...when(totals.voided_count > 0, money(`${labels.voided} (${totals.voided_count})`, totals.voided_total)),
    ...when(totals.module_follows === true, centred(labels.module_follows)),
    ...(late
      ? [...changed(labels.late_voids, late.voids), ...changed(labels.late_corrections, late.corrections)]
      : []),
    ...when(
      opening > 0 || cash_in > 0 || cash_out > 0 || totals.expected_drawer !== totals.cash,
      rule,
      money(labels.opening, opening),
      ...when(cash_in > 0, money(labels.cash_in, cash_in)),
      ...when(cash_out > 0, minus(labels.cash_out, cash_out)),
      ...when(from_last_z !== 0, money(labels.from_last_z, from_last_z)),
      ...when(next_drawer !== 0, money(labels.next_drawer, -next_drawer)),
      money(labels.expected, totals.expected_drawer),
    ),
    { kind: 'feed' },
    centred(dateAndTime(now)),
    ...extra,
    { kind: 'cut' },
  ]
}
