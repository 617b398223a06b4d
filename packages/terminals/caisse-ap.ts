/*
 * Asks a payment terminal over TCP to debit or refund an amount and reads its verdict. The amount
 * and protocol are checked before a connection is opened; then the request goes out as one string
 * of tagged fields, the answer is gathered until it rests, and its fields are searched for a
 * verdict. Failures along the way come back as a result with ok false, so callers needn't catch
 * them.
 */
import { connect } from 'node:net'
import type { Settings } from '@zoltpos/local-db/settings'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Clock } from '@zoltpos/runtime/clock'
import { LONGEST_ANSWER } from '@zoltpos/runtime/requests'

interface PaymentResult {
  ok: boolean
  code?: 'NOT_CONFIGURED'
  /** What the terminal decided; "0" is yes. */
  result?: string
  message?: string
  raw?: string
}

export interface TerminalConfig {
  protocol: string
  host: string
  port: number
  caisse: string
  currency: string
  ipcId: string
}

/**
 * How long the socket may stay silent, which includes the time a customer takes at the terminal.
 */
const TIMEOUT_MS = 120_000
const REST_MS = 300
const USUAL_PORT = 8888
const LAST_PORT = 65_535
/**
 * The largest amount of twelve digits, in cents.
 */
const LARGEST_AMOUNT = 999_999_999_999
/** Tag and length. */
const FIELD_HEAD = 5
/**
 * In order of precedence: the first tag present decides, wherever it stands in the answer.
 */
const VERDICT_TAGS = ['AE', 'CR', 'RP', 'BC']

export function terminalConfig(settings: Settings): TerminalConfig {
  // Text that is no number, or a port out of range such as 70000, falls back to 8888.
  const port = Number(settings.text('payterm.port'))
  return {
    protocol: settings.text('payterm.protocol'),
    host: settings.text('payterm.host') || '127.0.0.1',
    port: Number.isInteger(port) && port > 0 && port <= LAST_PORT ? port : USUAL_PORT,
    caisse: settings.text('payterm.caisse'),
    currency: settings.text('payterm.currency'),
    ipcId: settings.text('payterm.ipc_id'),
  }
}

/**
 * The length takes three digits, so a value may have 999 characters at most. CB with 1250 becomes
 * CB0041250.
 */
const field = (tag: string, value: string) => `${tag}${String(value.length).padStart(3, '0')}${value}`

/**
 * Any kind other than refund goes out as a debit. The caller has already checked cents.
 */
const buildRequest = ({ ipcId, caisse, currency }: TerminalConfig, cents: number, kind: string) =>
  [
    field('CZ', '0300'),
    field('CJ', ipcId || '0'.repeat(12)),
    field('CA', (caisse || '01').slice(0, 2)),
    field('CE', currency || '978'),
    field('BA', '1'),
    field('CD', kind === 'refund' ? '1' : '0'),
    field('CB', String(cents)),
  ].join('')

/** The fields up to the first that can't be read or hasn't arrived whole: half an answer decides nothing. */
function parseTlv(text: string): Map<string, string> {
  const fields = new Map<string, string>()
  let at = 0
  while (text.length - at >= FIELD_HEAD) {
    const tag = text.slice(at, at + 2)
    const length = Number.parseInt(text.slice(at + 2, at + FIELD_HEAD), 10)
    const end = at + FIELD_HEAD + length
    // The negated comparison also catches a length that isn't a number. For AE0010 the length is 1
    // and the end 6, just the size of the text, so the field counts; AE0020 would end at 7 and is
    // dropped.
    if (!/^[A-Z0-9]{2}$/i.test(tag) || !(length >= 0) || end > text.length) break
    fields.set(tag, text.slice(at + FIELD_HEAD, end))
    at = end
  }
  return fields
}

/** Has the terminal debit or refund an amount, and answers what it decided. */
export async function payOnTerminal(
  config: TerminalConfig,
  amount: unknown,
  kind: string,
  clock: Clock,
): Promise<PaymentResult> {
  // Fractions of a cent are cut off: 1250.9 becomes 1250. What isn't a number fails the comparison
  // below, and the simulator refuses bad amounts too.
  const cents = Math.trunc(Number(amount))
  if (!(cents > 0 && cents <= LARGEST_AMOUNT)) {
    return { ok: false, message: 'Montant invalide : rien n’a été envoyé au TPE' }
  }
  if (config.protocol === 'simulator') {
    return { ok: true, result: '0', message: 'Paiement simulé accepté', raw: 'SIM' }
  }
  if (config.protocol !== 'caisse_ap_ip') return { ok: false, code: 'NOT_CONFIGURED' }
  try {
    return verdictOf(await exchange(config, buildRequest(config, cents, kind), clock))
  } catch (error) {
    return { ok: false, message: `Erreur communication TPE : ${messageOf(error) || 'inconnue'}` }
  }
}

function verdictOf(raw: string): PaymentResult {
  if (!raw) return { ok: false, message: 'Aucune réponse du TPE' }
  const fields = parseTlv(raw)
  const result = VERDICT_TAGS.map((tag) => fields.get(tag)).find((value) => value !== undefined)
  if (result === undefined) {
    const message = 'Réponse TPE reçue, résultat non interprété (caler le tag résultat au banc).'
    return { ok: false, message, raw }
  }
  // Only exactly "0" is a yes; "00" would be a refusal.
  const ok = result === '0'
  return { ok, result, message: ok ? 'Paiement accepté' : `Paiement refusé/annulé (code ${result})`, raw }
}

function exchange({ host, port }: TerminalConfig, request: string, clock: Clock): Promise<string> {
  return new Promise((answered, failed) => {
    const socket = connect({ host, port })
    let text = ''
    let stopTimer: (() => void) | null = null
    // Destroying the socket fires close, which calls this again. That does no harm, since a
    // promise keeps its first outcome.
    const end = (settle: () => void) => {
      stopTimer?.()
      socket.destroy()
      settle()
    }
    socket.setTimeout(TIMEOUT_MS, () => end(() => failed(new Error('timeout TPE'))))
    socket.once('connect', () => socket.write(request, 'latin1'))
    socket.on('data', (chunk) => {
      // Latin1 makes one character of each byte, so an answer may be split anywhere between
      // chunks.
      text += chunk.toString('latin1')
      if (text.length > LONGEST_ANSWER) return end(() => failed(new Error('réponse trop longue')))
      // Nothing marks the end of an answer; what belongs to it comes in one go.
      if (text.length >= FIELD_HEAD) stopTimer ??= clock.after(REST_MS, () => end(() => answered(text)))
    })
    socket.on('error', (error) => end(() => failed(error)))
    // If the terminal hangs up first, what has arrived is the answer; with nothing received,
    // verdictOf reports that there was none.
    socket.once('close', () => end(() => answered(text)))
  })
}
