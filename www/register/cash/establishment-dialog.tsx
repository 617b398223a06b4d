/*
 * Fetches the joint day report of an establishment's tills, shows it and prints it. Loading puts
 * the raw answer in the state; on each render a successful answer is turned into a typed report,
 * which both the screen and the ticket use. While there is no answer the spinner shows and
 * reloading is disabled, and without a report printing is disabled too. A refusal takes the place
 * of the report as a notice.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { type Answer, api } from '../../shell/api'
import type { Translate } from '../../shell/i18n/translator'
import { printerFaultText } from '../../state/fiscal-texts'
import { Button } from '../../ui/button'
import { DateField } from '../../ui/date-field'
import { Dialog } from '../../ui/dialog'
import { Field } from '../../ui/field'
import { Notice, type Outcome, OutcomeLine } from '../../ui/notice'
import { Spinner } from '../../ui/spinner'
import type { DialogLife } from '../dialogs/dialogs'
import {
  type EstablishmentReport,
  establishmentTicket,
  eventText,
  missingText,
  readEstablishmentReport,
  tillName,
} from './establishment-report'

/**
 * The answer is told apart by ok: with true it carries the report, with false it carries offline
 * and reason.
 */
type Fetched = Answer<'fdm:establishment-report'>

interface EstablishmentProps extends DialogLife {
  /** A Belgian business day; without it the main process chooses the last one. */
  date?: string
}

/** What all tills of an establishment took in on one day, as their Z reports say. */
export default function EstablishmentDialog({ date = '', onClose }: EstablishmentProps) {
  const { t } = useTranslation()
  // What the date field shows, which can be ahead of the report below it: editing the date loads
  // nothing until the reload button is pressed.
  const [day, setDay] = useState(date)
  // Null means that a load is under way, so no separate loading flag is needed.
  const [answer, setAnswer] = useState<Fetched | null>(null)
  const [printed, setPrinted] = useState<Outcome | null>(null)
  // Derived and not stored, so it can't outlive its answer: as soon as a load clears the answer,
  // the report is gone and the print button is disabled.
  const report = answer?.ok ? readEstablishmentReport(answer.report) : null

  // Both states are cleared first, so that neither the old report nor the outcome of its printing
  // stands under another date. A rejected call is turned into a refusal with the reason ipc_error,
  // so this never rejects and its callers needn't catch.
  async function load(wanted: string) {
    setAnswer(null)
    setPrinted(null)
    const fetched: Fetched = await api
      .invoke('fdm:establishment-report', { date: wanted })
      .catch(() => ({ date: wanted, ok: false, offline: false, reason: 'ipc_error' }))
    // The answer may name another day than was asked for: after asking with an empty date the
    // field takes the day that was chosen. An answer without a date leaves the field alone.
    if (fetched.date) setDay(fetched.date)
    setAnswer(fetched)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another day is read when somebody asks for it.
  useEffect(() => void load(date), [])

  // Takes the report that is on screen, so a date edited since then doesn't change what is
  // printed.
  async function print(shown: EstablishmentReport) {
    setPrinted(null)
    try {
      // The name is a nicety: if it can't be read, an empty one is passed on and the ticket simply
      // starts with its title.
      const shop = await api.getSetting('cloud.restaurant_name').catch(() => null)
      const done = await api.invoke('printer:print-custom', establishmentTicket(t, shown, shop ?? ''))
      // A printer that answers with a refusal doesn't throw, so it is handled here and not in the
      // catch below. Its reason is put into words if it gave one, else a general text is shown.
      setPrinted(
        done.ok
          ? { ok: true, text: t('pos.special.est_printed') }
          : { ok: false, text: done.reason ? printerFaultText(t, done.reason) : t('pos.special.print_fail') },
      )
    } catch (error) {
      // An error without a message would leave an empty red line, hence the general text.
      setPrinted({ ok: false, text: messageOf(error) || t('pos.special.print_error') })
    }
  }

  return (
    <Dialog
      width="lg"
      title={t('pos.special.est_title')}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={onClose}>
            {t('pos.special.est_close')}
          </Button>
          <Button size="lg" disabled={!report} onClick={() => report && void print(report)}>
            {t('pos.special.est_print')}
          </Button>
        </>
      }
    >
      <p className="text-sm font-medium text-warning-ink">{t('pos.special.est_notice')}</p>
      <div className="my-4 flex items-end gap-3">
        <Field label={t('pos.special.est_date')} className="max-w-64 flex-1">
          {(control) => (
            <DateField {...control} value={day} required onChange={({ target }) => setDay(target.value)} />
          )}
        </Field>
        <Button variant="outline" className="h-11" disabled={!answer} onClick={() => void load(day)}>
          <RefreshCw className="size-4" />
          {t('pos.special.est_reload')}
        </Button>
      </div>
      <div className="mb-4 empty:hidden">{printed && <OutcomeLine outcome={printed} />}</div>
      {!answer && (
        <p className="flex items-center gap-3 py-8 text-muted-foreground">
          <Spinner className="size-5" />
          {t('pos.special.est_loading')}
        </p>
      )}
      {answer && !answer.ok && <Notice tone="error">{refusalText(t, answer)}</Notice>}
      {report && <Report report={report} />}
    </Dialog>
  )
}

/**
 * Being offline is told first, whatever the reason says. A reason without a text of its own, such
 * as ipc_error, is put as it is into the general message.
 */
function refusalText(t: Translate, { offline, reason }: Extract<Fetched, { ok: false }>) {
  if (offline) return t('pos.special.est_offline')
  if (reason === 'establishment_not_found') return t('pos.special.est_not_found')
  return t('pos.special.est_error', { reason })
}

/**
 * Both halves are finished text: whoever builds a row formats its amount, and Section only lays it
 * out.
 */
type Row = [name: string, value: string]

const amountRow = ({ name, amount }: { name: string; amount: number }): Row => [name, formatMoney(amount)]

/**
 * Sections without rows vanish by themselves; only the tills get a notice in their place, as a day
 * without any Z report has to be told. Drawer openings and negative quantities are not among these
 * sections but on the ticket.
 */
function Report({ report }: { report: EstablishmentReport }) {
  const { t } = useTranslation()
  const { registers, missing, transactions, vats, departments, payments, users, coherent } = report
  // Net and VAT go into the name so that the right column holds totals only: B at 12 % with 45.54
  // net and 5.46 VAT has 51 on the right.
  const vatRow = ({ label, rate, net, vat, total }: (typeof vats)[number]): Row => [
    `${label} ${rate} % · ${t('pos.special.est_taxable')} ${formatMoney(net)} · ${t('pos.special.est_vat')} ${formatMoney(vat)}`,
    formatMoney(total),
  ]
  return (
    <div className="flex flex-col gap-5">
      {registers.length ? (
        <Section
          title={t('pos.special.est_registers')}
          rows={registers.map((till) => [
            tillName(t, till),
            t('pos.special.est_z_no', { n: till.report_no }),
          ])}
        />
      ) : (
        <Notice tone="info">{t('pos.special.est_none')}</Notice>
      )}
      {missing.length > 0 && (
        <Notice tone="warning">
          <Section
            title={t('pos.special.est_missing')}
            rows={missing.map((till) => [tillName(t, till), missingText(t, till)])}
          />
        </Notice>
      )}
      <Section
        title={t('pos.special.est_transactions')}
        rows={transactions.map(({ label, count, amount }) => [
          `${eventText(t, label)} (${count})`,
          formatMoney(amount),
        ])}
      />
      <Section title={t('pos.special.est_vats')} rows={vats.map(vatRow)} />
      <Section title={t('pos.special.est_departments')} rows={departments.map(amountRow)} />
      <Section title={t('pos.special.est_payments')} rows={payments.map(amountRow)} />
      <Section
        title={t('pos.special.est_users')}
        rows={users.map(({ id, amount }) => amountRow({ name: id, amount }))}
      />
      {!coherent && <Notice tone="error">{t('pos.special.est_incoherent')}</Notice>}
    </div>
  )
}

/**
 * Gives false for an empty list, which React draws as nothing, so callers can pass any list
 * without checking it.
 */
const Section = ({ title, rows }: { title: string; rows: Row[] }) =>
  rows.length > 0 && (
    <section>
      <h3 className="border-b pb-1.5 text-sm font-semibold">{title}</h3>
      <ul className="divide-y divide-border text-sm">
        {rows.map(([name, value], at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two employees can look alike, and a report doesn't change.
          <li key={at} className="flex gap-4 py-2">
            <span className="min-w-0 flex-1 break-words">{name}</span>
            <span className="shrink-0 font-medium tabular-nums">{value}</span>
          </li>
        ))}
      </ul>
    </section>
  )
