import { isTextKey, type Translate, translator } from '../shell/i18n/translator'
import { uiError } from './dialogs'

/** What a refusal of the fiscal device or the printer carries. */
export interface Refusal {
  fiscal_error?: boolean
  code?: unknown
  reason?: string | null
  message?: string | null
  later?: boolean
}

/** Codes with a text of their own. */
const FISCAL_ERROR_CODES = [
  'DOCUMENT_LEFT_OPEN',
  'DOCUMENT_ISSUED',
  'DOCUMENT_UNCONFIRMED',
  'OUTCOME_UNKNOWN',
  'VOID_OUTCOME_UNKNOWN',
  'PAPER_OUT',
  'COVER_OPEN',
  'REFUND_UNSUPPORTED',
  'VOID_UNSUPPORTED',
  'SALE_INCONSISTENT',
  'DAY_NOT_OPEN',
  'FISCAL_MEMORY_FULL',
  'FDM_MISSING_INSZ',
  'FDM_CONFIG_INCOMPLETE',
  'FDM_SDK_IN_PROD',
  'FDM_NO_ORIGINAL',
  'FDM_INSECURE_AUTH',
  'FDM_DAY_CLOSED',
  'FDM_TERMINAL_NO_REPORT',
  'FDM_TERMINALS_MISSING',
  'FDM_USE_REFUND',
  'FDM_TRAINING',
  'FDM_ORDER_IS_REAL',
  'FDM_ORDER_IS_TRAINING',
  'BE_VAT_RATE_INVALID',
] as const
type FiscalErrorCode = (typeof FISCAL_ERROR_CODES)[number]

/** The Belgian module itself said no. */
const FDM_REFUSAL_CODES = [
  'BUFFER_FULL',
  'FDM_LOCKED',
  'UNAUTHORIZED',
  'INVALID_REQUEST',
  'INTERNAL_ERROR',
  'UNDEFINED_ERROR',
  'UNDEFINED_OTHER',
  'FDM_NOT_OPERATIONAL',
  'UNKNOWN_POS',
  'TOO_MANY_MEMORY_ERRORS',
  'TRANSACTION_UPLOAD_FAILED',
]

const CONFIG_FIELDS = ['vatNo', 'estNo', 'posId', 'url'] as const

export const isFiscalErrorCode = (code: unknown): code is FiscalErrorCode =>
  FISCAL_ERROR_CODES.includes(code as FiscalErrorCode)

export function formatFiscalError(code: unknown, message?: string | null): string {
  if (isFiscalErrorCode(code)) return knownFiscalErrorText(code, message)
  const trouble = troubleOf(message)
  if (trouble === 'no_answer') return translator.t('fiscal_errors.module_silent')
  const text = readable(message)
  return trouble ? asSentence(text) : text || translator.t('fiscal_errors.generic')
}

/** The same words are the end of other sentences. */
const asSentence = (text: string) => `${text.charAt(0).toUpperCase()}${text.slice(1)}.`

/** What the main process says of a dead line is for its log. */
const DEVICE_TROUBLES = [
  [/^(Network error contacting FDM|FDM request timed out)/, 'no_answer'],
  [
    /^(K3F (connect|timeout|connessione chiusa)|Network error contacting RT|RT request timed out|RT injoignable|Erreur réseau|Délai dépassé|L'imprimante RT est hors ligne)/,
    'printer_no_answer',
  ],
  [/^(K3F error ERR213|L'imprimante RT n'est pas prête)/, 'printer_busy'],
] as const

const troubleOf = (message: string | null | undefined) =>
  DEVICE_TROUBLES.find(([words]) => words.test(message?.trim() ?? ''))?.[1]

/** Its words for a wrong clock are a key. */
function readable(message: string | null | undefined): string {
  const text = message?.trim() ?? ''
  const trouble = troubleOf(text)
  if (trouble) return translator.t(`fiscal_errors.${trouble}`)
  const key = `fiscal_errors.${text}`
  return text.startsWith('clock_') && isTextKey(key) ? translator.t(key) : text
}

const knownFiscalErrorText = (code: FiscalErrorCode, message?: string | null): string =>
  fiscalVatDetail(code, message, fiscalConfigDetail(code, message, translator.t(`fiscal_errors.${code}`)))

/** The message ends with the settings that are missing: "…: url, vatNo". */
function fiscalConfigDetail(code: string, message: string | null | undefined, text: string): string {
  if (code !== 'FDM_CONFIG_INCOMPLETE') return text
  const names = /:\s*([a-z, ]+)$/i.exec(message?.trim() ?? '')?.[1]?.split(',') ?? []
  const fields = names
    .map((name) => CONFIG_FIELDS.find((field) => field === name.trim()))
    .flatMap((field) => (field ? [translator.t(`fiscal_errors.field_${field}`)] : []))
  return fields.length
    ? `${text} ${translator.t('fiscal_errors.config_detail', { fields: fields.join(', ') })}`
    : text
}

/** The message ends with the rate and the article: "…: 7 % · Soup". */
function fiscalVatDetail(code: string, message: string | null | undefined, text: string): string {
  if (code !== 'BE_VAT_RATE_INVALID') return text
  const [, rate, product] = /:\s*(-?[\d.,]+)\s*%\s*·\s*(.+)$/.exec(message?.trim() ?? '') ?? []
  return rate && product ? `${text} ${translator.t('fiscal_errors.vat_detail', { product, rate })}` : text
}

const isFdmRefusal = (result: Refusal | null | undefined): boolean =>
  Boolean(result) && (result?.reason === 'fdm_refused' || FDM_REFUSAL_CODES.includes(String(result?.code)))

/** Why a sale, a part of a split bill or an order was refused. `paid`: it holds money already, for this or the next try. */
export function fiscalRefusalText(result: Refusal, context: 'sale' | 'slice' | 'order', paid = ''): string {
  if (paid)
    return `${refusedThoughPaid(result)}\n\n${translator.t('fiscal_errors.paid_stays', { amount: paid })}`
  if (isFiscalErrorCode(result.code)) return knownFiscalErrorText(result.code, result.message)
  const reason = reasonOf(result)
  if (isFdmRefusal(result)) {
    return translator.t(`fiscal_errors.fdm_refused_${context}`, { reason, code: codeOf(result) })
  }
  return translator.t(context === 'slice' ? 'pos.fiscal_blocked_slice' : 'pos.fiscal_blocked', { reason })
}

/** Why something was refused, within a sentence. */
export const refusalReason = ({ code, message, reason }: Refusal): string =>
  (isFiscalErrorCode(code)
    ? knownFiscalErrorText(code, message)
    : readable(message) || String(reason)
  ).replace(/\.+$/, '')

const reasonOf = ({ message }: Refusal) =>
  readable(message).replace(/\.+$/, '') || translator.t('common.error')
const codeOf = ({ code }: Refusal) => String(code ?? 'UNDEFINED_ERROR')

/** The other texts say that nothing was taken. */
function refusedThoughPaid(result: Refusal): string {
  const { code, message } = result
  if (isFiscalErrorCode(code) && code !== 'BE_VAT_RATE_INVALID') return knownFiscalErrorText(code, message)
  const reason = isFdmRefusal(result) ? `${reasonOf(result)} (${codeOf(result)})` : reasonOf(result)
  return translator.t('fiscal_errors.refused_paid', { reason })
}

/** Why the kitchen got nothing. */
export const unsentText = ({ reason, code, message }: Refusal): string =>
  reason === 'paid_elsewhere'
    ? translator.t('tables.unsent_paid_elsewhere')
    : formatFiscalError(code, message)

/** Whoever reads that it failed enters it again, or gives it up: some of it is done all the same. */
export const fiscalFailureText = ({ code, message, later }: Refusal): string =>
  later ? translator.t('fiscal_errors.done_later') : formatFiscalError(code, message)

/** Shows a fiscal refusal and waits until it is read. True: whoever asked must stop. */
export async function reportFiscalError(result: object | null | undefined): Promise<boolean> {
  const refusal = result as Refusal | null | undefined
  if (refusal?.fiscal_error !== true) return false
  await uiError(fiscalFailureText(refusal))
  return true
}

export const PRINTER_FAULTS = ['paper_end', 'paper_jam', 'cover_open', 'printer_error', 'offline']

export function printerFaultText(t: Translate, code: unknown, detail?: string | null): string {
  const fault = String(code ?? '')
  const key = `pos.printer_fault.${fault}`
  if (PRINTER_FAULTS.includes(fault) && isTextKey(key)) return t(key)
  if (fault === 'no_printer_configured') return t('pos.receipt.printer_not_configured')
  if (!fault) return t('pos.receipt.printer_unavailable')
  if (detail === 'bad_tcp_address') return t('printer.bad_address')
  return detail ? `${fault} — ${detail}` : fault
}
