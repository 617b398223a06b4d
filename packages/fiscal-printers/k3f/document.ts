/*
 * Turns a sale, refund or void into printer commands, sends them in one raw session, and reports
 * the result or the failure. Commands that need no printer are built first. Earlier runs without a
 * known end are then settled before a new one begins. The run object carries state between the
 * steps: its phase decides whether an error is thrown as it is or the printer must be asked what
 * happened, and its baseline and totals let that question be answered. Copies of it are stored
 * with the errand, so a later turn can settle what this one couldn't.
 */
import { k3fSanitize, lun } from '@zoltpos/escpos/k3f/frames'
import { clearPrinter } from '@zoltpos/escpos/k3f/left-open'
import type { Exec, K3fLink } from '@zoltpos/escpos/k3f/link'
import { type Errand, noteTold } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { DeviceLog } from '@zoltpos/runtime/device-log'
import type { RtSale, RtSignResult } from '../client'
import type { RtTill } from '../service'
import { sayOnce } from '../unknown-outcome'
import { maskLotteryCode, open7101, payment3007, type TakesBack } from './document-commands'
import { failureOf } from './failure'
import { buildItemLines, type ItemPlan, k3fRoundingTolerance } from './item-lines'
import { type LastDocument, readLastDoc } from './last-document'
import type { DocumentRun } from './settle'
import { issuedBefore, noteIssued, noteRun, refuseSecond, settle, settleOpen } from './unsettled'
import { cachedVatTable, programDepartment } from './vat-table'

export interface K3fPrinter {
  link: K3fLink
  descCols: number
  till: RtTill
}

/** The document as far as it is known before anybody talks to the printer. */
interface Prepared {
  type: 'sale' | TakesBack
  sale: RtSale
  /**
   * Null for a sale, which sends no opening command; otherwise the 7101 command, whose reply
   * decides whether the document may go on.
   */
  opening: string | null
  payments: string[]
}

/** Prints one fiscal document, and finds out what became of it when an answer is missing. */
export async function printDocument(
  printer: K3fPrinter,
  type: Prepared['type'],
  sale: RtSale,
  errand: Errand,
) {
  const document = prepare(type, sale)
  return printer.link.alone(() => print(printer, document, errand))
}

function prepare(type: Prepared['type'], sale: RtSale): Prepared {
  const { refundRef, payments } = sale
  // Checked before the link is taken, so a missing reference fails without a command sent, and
  // `refundRef!` below holds.
  if (type !== 'sale' && !refundRef) {
    const name = type === 'void' ? 'annullo' : 'reso'
    throw new RtError(
      `K3F ${name} requires refundRef (Z number, document number, date of the original document)`,
      { code: 'MISSING_REFUND_REF', kind: 'fiscal' },
    )
  }
  const opening = type === 'sale' ? null : open7101(type, refundRef!)
  return { type, sale, opening, payments: payments.map(payment3007) }
}

/**
 * The order matters: settling open runs may write the answer for this very errand, which
 * `issuedBefore` then returns instead of printing a second document.
 */
async function print(printer: K3fPrinter, document: Prepared, errand: Errand): Promise<RtSignResult> {
  await settleOpen(printer, errand)
  const earlier = issuedBefore(printer, errand)
  if (earlier) return earlier
  refuseSecond(printer, errand)
  // A second void is refused by the printer itself.
  if (document.type !== 'void') sayOnce(printer.till, errand)

  const run = await runDocument(printer, document, errand)
  // Tests for the key, not its value, so even a thrown `undefined` counts as a failure.
  if (!('error' in run)) {
    noteIssued(printer, errand, run.issued ?? null)
    compareTotal(printer, run)
    return answerOf(document, run.issued)
  }
  // Nothing was begun, or the printer refused the opening, so there is nothing to settle and the
  // original error goes out unchanged.
  if (run.phase === 'pre') throw run.error
  const settled = await settle(printer, errand, run)
  if (settled.state === 'closed') return answerOf(document, settled.document)
  printer.link.log.warn(`documento non completato: ${settled.state}`, settled)
  const failure = failureOf(run, settled)
  if (failure.code === 'OUTCOME_UNKNOWN') printer.till.db.write((tx) => noteTold(tx, errand.id))
  throw failure
}

/** The paper is out and counts, so whoever sold must hear that it says something else. */
function compareTotal(
  { till: { events }, link: { log } }: K3fPrinter,
  { issued, docCents, tolCents }: DocumentRun,
) {
  // With 1000 cents expected and a tolerance of 2, a printed 1002 passes and 1003 is reported.
  // Without a readable last document there is nothing to compare.
  if (!issued || Math.abs(issued.totalCents - docCents) <= tolCents) return
  const [onPaper, charged] = [issued.totalCents, docCents].map((cents) => `${(cents / 100).toFixed(2)} EUR`)
  const message = `documento n. ${issued.number}: stampati ${onPaper}, incassati ${charged}`
  log.error(message)
  const params = { number: issued.number, issued: onPaper, charged }
  events.emit('fdm:messages', [{ code: 'ZOLT_RT_TOTAL', level: 'warning', message, params }])
}

/**
 * A null document still gives `ok: true`, only without number, date and time.
 */
const answerOf = ({ type }: Prepared, issued: LastDocument | null | undefined): RtSignResult => ({
  ok: true,
  receiptType: type,
  ...(issued && {
    fiscalReceiptNumber: issued.number,
    fiscalReceiptDate: issued.date,
    fiscalReceiptTime: issued.time,
  }),
})

/**
 * Errors from the session don't reject: they end up in `run.error`, next to the phase they struck
 * in, because the caller needs both.
 */
async function runDocument(printer: K3fPrinter, document: Prepared, errand: Errand): Promise<DocumentRun> {
  const run: DocumentRun = {
    phase: 'pre',
    startedAt: printer.till.clock.now(),
    docCents: 0,
    tolCents: 0,
    baseline: null,
  }
  try {
    await printer.link.rawSession(async (exec, renew) => {
      await clearPrinter(exec, renew, printer.link)
      const table = await cachedVatTable(exec, printer.link.key, printer.till)
      const plans = document.sale.items.map((item, at) =>
        buildItemLines(item, { table, isFirst: at === 0, descCols: printer.descCols }),
      )
      // Two pieces at 3.50 with a discount of 1.00 add 600 cents, and a credit line of 0.50 takes
      // 50 away. Plans are built while the phase is still 'pre', so a refused item leaves no
      // document open.
      run.docCents = plans.reduce((sum, { cents }) => sum + cents, 0)
      run.tolCents = k3fRoundingTolerance(plans)
      await renew()
      // Must be read before anything opens: settling recognises this document by its number being
      // one above the baseline's, or 1 after a closure.
      run.baseline = await readLastDoc(exec)
      await renew()
      await send(exec, run, document, plans, { printer, errand })
      // The document is closed by now, so a failed cut must not become `run.error` and send a
      // finished document into settling.
      await exec('3013').catch(() =>
        printer.link.log.warn('taglio (3013) fallito dopo la chiusura: documento comunque emesso'),
      )
      // Failing to read the number back gives null rather than an error, for the same reason.
      run.issued = await renew().then(
        () => readLastDoc(exec),
        () => null,
      )
    })
  } catch (error) {
    run.error = error
  }
  return run
}

async function send(
  exec: Exec,
  run: DocumentRun,
  document: Prepared,
  plans: ItemPlan[],
  { printer, errand }: { printer: K3fPrinter; errand: Errand },
) {
  // Set before the first command goes out: if its answer is lost, the printer may hold an open
  // document and has to be asked.
  run.phase = 'open'
  if (document.opening) await openTakingBack(exec, run, document)
  noteRun(printer, errand, run)
  if (document.sale.lotteryCode) await sendLotteryCode(exec, document.sale.lotteryCode, printer.link.log)
  for (const plan of plans) for (const line of plan.lines) await sendLine(exec, plan, line)
  await exec('3003')
  for (const payment of document.payments) await exec(payment)
  // Stored before 3011 is sent. Were the trail still at 'open' when the answer got lost, settling
  // would not accept the printed document as this one and could report that none was issued.
  run.phase = 'closing'
  noteRun(printer, errand, run)
  await exec('3011')
}

/**
 * "71011" lets the document go on, "71012" means that it isn't permitted, and any other reply
 * counts as not found. Both refusals put the phase back to 'pre', so `print` throws them without
 * settling.
 */
async function openTakingBack(exec: Exec, run: DocumentRun, { type, opening }: Prepared) {
  const [, verdict] = /^7101(\d)/.exec(await exec(opening!)) ?? []
  if (verdict === '1') return
  run.phase = 'pre'
  if (verdict !== '2') {
    throw new RtError('K3F: documento originale non trovato', {
      code: 'REFUND_DOC_NOT_FOUND',
      kind: 'fiscal',
    })
  }
  const name = type === 'void' ? 'annullo' : 'reso'
  throw new RtError(`K3F: ${name} non permesso su questo documento`, {
    code: 'REFUND_NOT_ALLOWED',
    kind: 'fiscal',
  })
}

const hasCode = (error: unknown, beginning: string) =>
  error instanceof RtError && error.code.startsWith(beginning)

async function sendLotteryCode(exec: Exec, code: string, log: DeviceLog) {
  try {
    await exec(`3019${lun(k3fSanitize(code, 22))}`)
  } catch (error) {
    // Only a refusal by code lets the sale go on without the lottery code. Anything else, such as
    // a timeout, ends the run, since the printer's state is then in doubt.
    if (!hasCode(error, 'ERR_')) throw error
    const data = { code: maskLotteryCode(code), error: messageOf(error) }
    log.warn('codice lotteria rifiutato dal RT, vendita proseguita', data)
  }
}

async function sendLine(exec: Exec, { autoProgrammable, dept, rate }: ItemPlan, line: string) {
  try {
    await exec(line)
  } catch (error) {
    // One repeat, and only where the department was taken from the printer's own table; a
    // department set on the item is never reprogrammed. A second refusal ends the run.
    if (!autoProgrammable || !hasCode(error, 'ERR_03')) throw error
    await programDepartment(exec, dept, rate)
    await exec(line)
  }
}
