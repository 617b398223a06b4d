/*
 * Turns a raw terminal reply into an outcome: paid with card details, failed with a code, or null
 * while there is no end to report. Only a reply with status 200 has its state read, so an error
 * page counts neither as a known session nor as an end. A successful sale also gets its card
 * named, from the network code and the printed label together.
 */
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'

interface CardInfo {
  cardLabel?: string
  cardType?: 'debit' | 'credit' | 'meal'
}

type VivaCode =
  | 'NOT_CONFIGURED'
  | 'BUSY'
  | 'UNREACHABLE'
  | 'TERMINAL_ERROR'
  | 'AMOUNT_MISMATCH'
  | 'CANCELLED'
  | 'DECLINED'
  | 'OUTCOME_UNKNOWN'

export type VivaOutcome =
  ({ ok: true; transactionId?: string } & CardInfo) | { ok: false; code: VivaCode; eventId?: number }

export interface Reply {
  status: number
  body: unknown
}

const NETWORKS: Record<string, string> = {
  NET_BNCT: 'Bancontact',
  NET_MASTER: 'Mastercard',
  NET_VISA: 'Visa',
  NET_AMEX: 'American Express',
  NET_CBNC: 'Cartes Bancaires',
  NET_PAYCON: 'Payconiq',
  NET_DINERS: 'Diners',
  NET_JCB: 'JCB',
  NET_CUP: 'UnionPay',
  NET_EDND: 'Edenred',
  NET_MNZZ: 'Monizze',
  NET_SODX: 'Sodexo',
}
const MEAL_NETWORKS = ['NET_EDND', 'NET_MNZZ', 'NET_SODX']
const CANCEL_EVENTS = [1000, 1016]
const BUSY_EVENTS = [1001, 1100]
const LONGEST_LABEL = 40

const stateOf = ({ status, body }: Reply): string => (status === 200 ? textOf(fieldsOf(body).state) : '')

/** The terminal has taken the session, whatever became of it since. */
export const isKnown = (reply: Reply) => ['PROCESSING', 'SUCCESS', 'FAILURE'].includes(stateOf(reply))

/** How the session ended; null while the card holder is still busy. */
export function outcomeOf(reply: Reply, cents: number): VivaOutcome | null {
  const state = stateOf(reply)
  const sale = fieldsOf(fieldsOf(fieldsOf(reply.body).payloadData).saleResponse)
  if (state === 'SUCCESS') {
    // A missing isSuccess passes, but a missing or textual amount doesn't. With 1250 asked, 1250
    // or more is paid and 1000 is a mismatch.
    const isPaid = sale.isSuccess !== false && typeof sale.amount === 'number' && sale.amount >= cents
    if (!isPaid) return { ok: false, code: 'AMOUNT_MISMATCH' }
    const transactionId = textOf(sale.transactionId)
    return { ok: true, ...(transactionId && { transactionId }), ...cardInfo(sale) }
  }
  if (state !== 'FAILURE') return null
  // Number(null) would be 0 and pass for a real event. NaN is in neither list, so the failure
  // becomes DECLINED without an eventId.
  const eventId = Number(sale.eventId ?? Number.NaN)
  const code = CANCEL_EVENTS.includes(eventId)
    ? 'CANCELLED'
    : BUSY_EVENTS.includes(eventId)
      ? 'BUSY'
      : 'DECLINED'
  return { ok: false, code, ...(Number.isFinite(eventId) && { eventId }) }
}

/** What the ticket calls the card, and which medium it is. */
function cardInfo({ applicationLabel, bankId }: Record<string, unknown>): CardInfo {
  const label = textOf(applicationLabel).trim().slice(0, LONGEST_LABEL)
  const cardType = kindIn(label)
  const network = textOf(bankId)
  // hasOwn keeps a bankId such as 'constructor' from finding something on the prototype.
  const name = Object.hasOwn(NETWORKS, network) ? NETWORKS[network] : undefined
  if (MEAL_NETWORKS.includes(network)) return { cardLabel: name, cardType: 'meal' }
  if (network === 'NET_BNCT') return { cardLabel: name, cardType: 'debit' }
  if (!cardType) return name || label ? { cardLabel: name ?? label } : {}
  // NET_VISA with 'VISA DEBIT' becomes 'Visa Debit'; an unlisted network keeps its trimmed label.
  return { cardLabel: name ? `${name} ${cardType === 'debit' ? 'Debit' : 'Credit'}` : label, cardType }
}

function kindIn(label: string): 'debit' | 'credit' | undefined {
  // Splits at everything but letters, accented ones included, so only whole words count:
  // 'VISA-DÉBIT' gives 'visa' and 'débit'.
  const words = label.toLowerCase().split(/[^\p{L}]+/u)
  if (words.includes('debit') || words.includes('débit')) return 'debit'
  return words.includes('credit') || words.includes('crédit') ? 'credit' : undefined
}
