/*
 * Prints tickets and raw bytes, opens the drawer and asks for the state of an OPOS printer, with
 * one PowerShell script for each call. The printer's methods give run a device class and script
 * lines; run wraps them with deviceScript and makes a PrintAnswer from the output and the way the
 * process ended. For receipts, ticketBody first turns the lines into printer calls. Nothing is
 * remembered between calls.
 */
import type { OposConfig, PrintAnswer } from '@zoltpos/till/printer'
import type { TextLine, TicketLine } from '@zoltpos/till/ticket-line'
import type { PrinterFamily } from '../adapter'
import { escposSafe, twoColumnLines } from '../text-layout'
import { psText, runPowerShell } from './powershell'
import { deviceScript, marked } from './script'

const LIMIT_MS = 20_000
const CLAIM_MS = 2000
/**
 * Characters in a row, for separators and two-column lines; plain text isn't wrapped to it here.
 */
const WIDTH = 42
const RECEIPT = 2
const STATUS_CLASSES = ['POSPrinter', 'CashDrawer', 'Scanner']
/** ISO 8859-1, where every byte is a letter. */
const LATIN_1 = 28_591
/** Its driver has it, and it is busy or has a fault of its own, such as no paper. */
const SAID_BY_PRINTER = /=11[34]\b/
const QR_CODE = 501
const CODE_128 = 110
const EAN_13 = 104

/** A printer whose maker's driver does the work; Windows only. */
export const oposPrinter: PrinterFamily<OposConfig> = ({ deviceClass, deviceName }, { programs }) => {
  async function run(usedClass: string, body: string, message?: string): Promise<PrintAnswer> {
    if (programs.platform !== 'win32') {
      return {
        ok: false,
        reason: 'opos_windows_only',
        message: 'OPOS (COM) disponible uniquement sous Windows',
      }
    }
    // Without this a print error would come as an event, after everything has been closed.
    const script = deviceScript(
      usedClass,
      deviceName,
      CLAIM_MS,
      `  try { $o.AsyncMode = $false } catch {}\n${body}`,
    )
    const { output, error } = await runPowerShell(programs, script, { limitMs: LIMIT_MS })
    const failure = marked(output, 'OPOS_ERR:')
    // "PrintNormal=114 ext=203" adds answered to the result, "ClaimDevice=106" doesn't. Spreading
    // an empty or false value adds nothing.
    const said = failure && SAID_BY_PRINTER.test(failure) && ({ answered: true } as const)
    // Comes before the look for OPOS_OK, so a script that printed it but then ended with an error
    // still counts as failed.
    if (error !== null)
      return { ok: false, reason: 'opos_error', message: failure || error || 'OPOS injoignable', ...said }
    if (output.includes('OPOS_OK')) return { ok: true, ...(message && { message }) }
    return { ok: false, reason: 'opos_error', message: failure || output.trim() || 'OPOS échec inconnu' }
  }

  // Any other class, such as Scale, is asked about as a POSPrinter.
  const statusClass = STATUS_CLASSES.includes(deviceClass) ? deviceClass : 'POSPrinter'
  return {
    status: () => run(statusClass, '', `OPOS ${statusClass}/${deviceName}`),
    printRaw(bytes) {
      const base64 = Buffer.from(bytes).toString('base64')
      // Turns each byte into the one character with the same number, 0xe9 into U+00E9 for
      // instance. UTF-8 would join or replace bytes above 0x7f.
      const text = `[Text.Encoding]::GetEncoding(${LATIN_1}).GetString([Convert]::FromBase64String('${base64}'))`
      return run('POSPrinter', printNormal(`(${text})`))
    },
    printReceipt: (lines) => run('POSPrinter', ticketBody(lines)),
    openDrawer: () => run('CashDrawer', "  Check ($o.OpenDrawer()) 'OpenDrawer'"),
    reset: () => run('POSPrinter', '  try { [void]$o.ClearOutput() } catch {}'),
  }
}

const printNormal = (text: string) => `  Check ($o.PrintNormal(${RECEIPT}, ${text})) 'PrintNormal'`
/**
 * In a try without Check, so a printer that can't cut doesn't make a finished ticket fail.
 */
const CUT = '  try { [void]$o.CutPaper(90) } catch {}'

const CENTRE = -2
const NO_TEXT = -13
const barCode = (data: string, symbology: number, height: number) =>
  `  try { [void]$o.PrintBarCode(${RECEIPT}, ${psText(data)}, ${symbology}, ${height}, 0, ${CENTRE}, ${NO_TEXT}) } catch {}`

/** The ticket as calls of the printer; text goes to it in as few as possible. */
export function ticketBody(lines: readonly TicketLine[]): string {
  const calls: string[] = []
  let text = ''
  // Text gathered so far goes out first, which keeps the order of the ticket.
  const call = (next: string) => {
    if (text) calls.push(printNormal(psText(text)))
    text = ''
    calls.push(next)
  }
  for (const line of lines) {
    if (line.kind === 'text') text += `${escapes(line)}${escposSafe(line.text)}\n`
    else if (line.kind === 'separator') text += `${(line.char || '-').repeat(WIDTH)}\n`
    else if (line.kind === 'feed') text += '\n'.repeat(Math.max(1, Math.trunc(line.lines ?? 1)))
    else if (line.kind === 'two-col') {
      for (const row of twoColumnLines(escposSafe(line.left), escposSafe(line.right), WIDTH))
        text += `${row}\n`
    } else if (line.kind === 'qrcode') call(barCode(line.data, QR_CODE, 200))
    else if (line.kind === 'barcode') call(barCode(line.data, line.type === 'EAN13' ? EAN_13 : CODE_128, 120))
    else if (line.kind === 'cut') call(CUT)
  }
  // Also sends the text still waiting. A ticket that ends with a cut line of its own has this call
  // twice.
  call(CUT)
  return calls.join('\n')
}

const ALIGN = { L: '', C: '|cA', R: '|rA' }
const SIZE = { normal: '', large: '|3C', xlarge: '|4C' }

function escapes({ align = 'L', underline, bold, invert, size = 'normal' }: TextLine): string {
  // Empty and false entries give no code, so a plain line has none. Centred, bold and large gives
  // ESC|cA, ESC|bC and ESC|3C, in that order.
  const codes = [ALIGN[align], underline && '|uC', bold && '|bC', invert && '|rvC', SIZE[size]]
  return codes.map((code) => (code ? `\u001b${code}` : '')).join('')
}
