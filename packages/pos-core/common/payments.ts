import type { BelgianPayment } from '../fiscal-belgium/payment-types'
import type { EachLanguage } from './languages'
import { numberOf, r2 } from './money'

interface MediumRules {
  /** What Belgium's fiscal module calls it. */
  belgian: BelgianPayment
  /** Moves money in the cash drawer. */
  affectsDrawer: boolean
  /** False for an amount that the sale records but does not collect. */
  collected: boolean
  allowsChange: boolean
  needsQty: boolean
  needsLabel: boolean
  /** Its place among what the payment dialog offers besides cash and card. */
  offered: number | false
  /** A recorded payment may be corrected to it. */
  correctable: boolean
  /** A refund is no reason to give money for it: it goes back as what it was. */
  backAsPaid: boolean
}

const USUAL: MediumRules = {
  belgian: 'OTHER',
  affectsDrawer: false,
  collected: true,
  allowsChange: false,
  needsQty: false,
  needsLabel: false,
  offered: false,
  correctable: false,
  backAsPaid: false,
}

const medium = <M extends string, const R extends Partial<MediumRules>>(
  media: M,
  rt3007: string,
  epsonPaymentType: 0 | 1 | 2 | 3,
  names: EachLanguage,
  rules: R,
) => ({
  media,
  i18nKey: `pos.media.${media}` as const,
  rt3007,
  epsonPaymentType,
  /** On paper. */
  names,
  ...USUAL,
  ...rules,
})

/** Every medium: its codes on the fiscal devices, its names and its rules, in the order of reports. */
export const PAYMENT_MEDIA = {
  cash: medium('cash', '01', 0, ['Espèces', 'Contanti', 'Cash', 'Contant'], {
    belgian: 'CASH',
    affectsDrawer: true,
    allowsChange: true,
    correctable: true,
  }),
  card: medium('card', '08', 2, ['Carte', 'Carta', 'Card', 'Kaart'], {
    belgian: 'CARD_UNKNOWN',
    correctable: true,
  }),
  card_debit: medium(
    'card_debit',
    '08',
    2,
    ['Carte de débit', 'Carta di debito', 'Debit card', 'Debetkaart'],
    { belgian: 'CARD_DEBIT', correctable: true },
  ),
  card_credit: medium(
    'card_credit',
    '03',
    2,
    ['Carte de crédit', 'Carta di credito', 'Credit card', 'Kredietkaart'],
    { belgian: 'CARD_CREDIT', correctable: true },
  ),
  check: medium('check', '02', 1, ['Chèque', 'Assegno', 'Cheque', 'Cheque'], {
    belgian: 'CHEQUE_OTHER',
    offered: 2,
    correctable: true,
  }),
  meal_voucher: medium(
    'meal_voucher',
    '05',
    3,
    ['Titre-repas', 'Buono pasto', 'Meal voucher', 'Maaltijdcheque'],
    { belgian: 'CHEQUE_MEAL', needsQty: true, offered: 1, correctable: true, backAsPaid: true },
  ),
  gift_card: medium('gift_card', '04', 3, ['Carte cadeau', 'Buono regalo', 'Gift card', 'Cadeaubon'], {
    belgian: 'VOUCHER_STORE',
    offered: 3,
    correctable: true,
  }),
  avoir: medium('avoir', '04', 3, ['Bon avoir', 'Buono reso', 'Credit note', 'Tegoedbon'], {
    belgian: 'VOUCHER_STORE',
    offered: 4,
  }),
  vidange: medium('vidange', '04', 3, ['Bon vidange', 'Buono vuoti', 'Deposit voucher', 'Statiegeldbon'], {
    offered: 5,
  }),
  suspended: medium('suspended', '06', 3, ['En suspens', 'Sospeso', 'On account', 'Op rekening'], {
    collected: false,
    backAsPaid: true,
  }),
  unpaid_goods: medium(
    'unpaid_goods',
    '07',
    3,
    ['Non encaissé (biens)', 'Non riscosso (beni)', 'Unpaid (goods)', 'Onbetaald (goederen)'],
    { collected: false },
  ),
  unpaid_services: medium(
    'unpaid_services',
    '50',
    3,
    ['Non encaissé (services)', 'Non riscosso (servizi)', 'Unpaid (services)', 'Onbetaald (diensten)'],
    { collected: false },
  ),
  unpaid_invoice: medium(
    'unpaid_invoice',
    '51',
    3,
    ['Non encaissé (facture)', 'Non riscosso (fattura)', 'Unpaid (invoice)', 'Onbetaald (factuur)'],
    { collected: false },
  ),
  other: medium('other', '04', 0, ['Autre', 'Altro', 'Other', 'Overig'], {
    needsLabel: true,
    offered: 6,
    correctable: true,
    backAsPaid: true,
  }),
}

export type Media = keyof typeof PAYMENT_MEDIA

export type ExtraMedia = {
  [M in Media]: (typeof PAYMENT_MEDIA)[M] extends { offered: number } ? M : never
}[Media]

/** In the order of buttons: cash and cards come first. */
const ON_SCREEN = (Object.keys(PAYMENT_MEDIA) as Media[]).sort(
  (a, b) => Number(PAYMENT_MEDIA[a].offered) - Number(PAYMENT_MEDIA[b].offered),
)

/** What the payment dialog offers besides cash and card. */
export const EXTRA_MEDIA = ON_SCREEN.filter(
  (media): media is ExtraMedia => PAYMENT_MEDIA[media].offered !== false,
)

/** What a recorded payment may be corrected to. */
export const CORRECTION_MEDIA = ON_SCREEN.filter((media) => PAYMENT_MEDIA[media].correctable)

export interface PaymentLine {
  /** Names a payment that waits on its order, so that it counts once. */
  id?: string
  media: Media
  /** Euros that stay with the shop; on a change line, what went back to the customer. */
  amount: number
  label?: string | null
  /** Number of vouchers. */
  qty?: number | null
  is_change?: boolean
  /** Approved by a connected card terminal. */
  automatic?: boolean
  /** Order line id → quantity: what its guest pays for, of a bill that is split by dishes. */
  dishes?: Readonly<Record<string, number>>
  redeem_id?: string
  hold_id?: string
  code?: string
}

/** A payment line whose medium nobody has checked yet. */
export type RawPaymentLine = Omit<PaymentLine, 'media'> & { media: string }

/** A payment named by its own label; the others have the name of their medium, whatever card the customer had. */
export const ownName = ({ media, label }: { media: string; label?: string | null }): string | null =>
  isMedia(media) && PAYMENT_MEDIA[media].needsLabel ? label || null : null

const SPENT_BY_CODE = ['gift_card', 'avoir', 'vidange']

/** What paper says of a payment beside its medium. Whoever finds a whole code could spend what is left on the card. */
export const labelOnPaper = ({ media, label }: { media: string; label?: string | null }): string =>
  label && SPENT_BY_CODE.includes(media) ? `****${label.slice(-4)}` : label || ''

export const isMedia = (name: string): name is Media => Object.hasOwn(PAYMENT_MEDIA, name)

const OTHER_NAMES: [media: Media, names: string[]][] = [
  ['cash', ['contanti', 'contante', 'especes', 'espece', 'mixed', 'misto']],
  ['card_debit', ['carta', 'carte', 'cb', 'bancomat', 'debit']],
  ['card_credit', ['credit', 'credito_carta']],
  ['check', ['assegno', 'cheque']],
  ['meal_voucher', ['ticket', 'ticket_restaurant', 'buono_pasto', 'voucher', 'buono']],
  ['gift_card', ['giftcard', 'buono_regalo']],
]

export function normalizeMedia(name: unknown): Media {
  const key = String(name ?? '')
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_')
  if (isMedia(key)) return key
  return OTHER_NAMES.find(([, names]) => names.includes(key))?.[0] ?? 'other'
}

export const isCard = (media: string): boolean =>
  media === 'card' || media === 'card_debit' || media === 'card_credit'

/** The card types that terminals name. */
const CARD_TYPE_MEDIA: Record<string, Media> = {
  debit: 'card_debit',
  credit: 'card_credit',
  meal: 'meal_voucher',
}

export const mediaOfCard = (type: string | null | undefined): Media | undefined =>
  type ? CARD_TYPE_MEDIA[type] : undefined

/** Names what a card paid, on the order and on the receipt: it counts once. */
export const chargeId = ({ orderId, at }: { orderId: string; at: number }) => `${orderId}:${at}`

export const rt3007Code = (media: string): string => (isMedia(media) ? PAYMENT_MEDIA[media].rt3007 : '04')

export const epsonPaymentType = (media: string): number =>
  isMedia(media) ? PAYMENT_MEDIA[media].epsonPaymentType : 0

type Paid = Pick<RawPaymentLine, 'amount' | 'is_change'>

const total = (lines: readonly Paid[]) => r2(lines.reduce((sum, line) => sum + numberOf(line.amount), 0))

/**
 * The lines that paid the sale. Their cash is already what stayed in the drawer: a change line only tells what
 * was handed back, so whoever subtracts it counts the change twice.
 */
export const keptPayments = <L extends { is_change?: boolean | number | null }>(lines: readonly L[]): L[] =>
  lines.filter((line) => !line.is_change)

export const sumPayments = (lines: readonly Paid[]): number => total(keptPayments(lines))

export const sumChange = (lines: readonly Paid[]): number => total(lines.filter((line) => line.is_change))

/** What of payments others of the same medium stand for, and the rest. One card is as good as another. */
export function comparePayments<L extends Pick<RawPaymentLine, 'media' | 'amount'>>(
  lines: readonly L[],
  others: readonly Pick<RawPaymentLine, 'media' | 'amount'>[],
): { same: L[]; rest: L[] } {
  const open = new Map<string, number>()
  const kindOf = (media: string) => (isCard(media) ? 'card' : media)
  for (const { media, amount } of others) open.set(kindOf(media), r2((open.get(kindOf(media)) ?? 0) + amount))
  const [same, rest]: [L[], L[]] = [[], []]
  for (const line of lines) {
    const known = open.get(kindOf(line.media)) ?? 0
    const amount = Math.min(line.amount, known)
    open.set(kindOf(line.media), r2(known - amount))
    if (amount > 0) same.push({ ...line, amount })
    if (line.amount > amount) rest.push({ ...line, amount: r2(line.amount - amount) })
  }
  return { same, rest }
}

/**
 * What payments exceed a bill by, as money over the counter. Gift cards give back first: of what they only reserved, less
 * is taken.
 */
export function moneyToHandBack(lines: readonly PaymentLine[], due: number): number {
  const others = lines.filter(({ hold_id, redeem_id }) => !hold_id && !redeem_id)
  return r2(Math.max(0, sumPayments(others) - Math.max(0, due)))
}

type PaymentFault =
  | 'no_lines'
  | 'unknown_media'
  | 'invalid_amount'
  | 'change_not_allowed'
  | 'qty_required'
  | 'label_required'
  | 'insufficient'
  | 'overpaid'

function lineFault(line: RawPaymentLine): PaymentFault | null {
  if (!isMedia(line.media)) return 'unknown_media'
  if (!Number.isFinite(line.amount) || line.amount < 0) return 'invalid_amount'
  const rules = PAYMENT_MEDIA[line.media]
  if (line.is_change) return rules.allowsChange ? null : 'change_not_allowed'
  if (rules.needsQty && !(numberOf(line.qty) > 0)) return 'qty_required'
  if (rules.needsLabel && !line.label?.trim()) return 'label_required'
  return null
}

export function validatePaymentLines(
  toPay: number,
  lines: readonly RawPaymentLine[],
): { ok: true } | { ok: false; reason: PaymentFault } {
  const due = numberOf(toPay)
  if (lines.length === 0) return Math.abs(due) < 0.005 ? { ok: true } : { ok: false, reason: 'no_lines' }
  for (const line of lines) {
    const reason = lineFault(line)
    if (reason) return { ok: false, reason }
  }
  const paid = sumPayments(lines)
  if (Math.abs(paid - due) <= 0.011) return { ok: true }
  return { ok: false, reason: paid < due ? 'insufficient' : 'overpaid' }
}

/** The older form of a payment, which receipts keep beside their lines. */
interface LegacyTotals {
  payment_method: 'cash' | 'card' | 'voucher' | 'mixed'
  /** Cash handed over, change included. */
  amount_cash: number
  amount_card: number
  amount_change: number
}

export function legacyTotalsFromLines(lines: readonly RawPaymentLine[]): LegacyTotals {
  const change = sumChange(lines)
  const cash = sumPayments(lines.filter((line) => line.media === 'cash'))
  const card = sumPayments(lines.filter((line) => isCard(line.media)))
  const others = r2(sumPayments(lines) - cash - card)
  return {
    payment_method: lines.length === 0 ? 'cash' : methodOf(cash, card, others),
    amount_cash: r2(cash + change),
    amount_card: card,
    amount_change: change,
  }
}

function methodOf(cash: number, card: number, others: number): LegacyTotals['payment_method'] {
  if (cash > 0 && card === 0 && others === 0) return 'cash'
  if (card > 0 && cash === 0 && others === 0) return 'card'
  if (others > 0 && cash === 0 && card === 0) return 'voucher'
  return 'mixed'
}

export function linesFromLegacyTotals(
  totals: Partial<Record<'amount_cash' | 'amount_card' | 'amount_change', number | null>>,
): PaymentLine[] {
  const change = r2(Math.max(0, numberOf(totals.amount_change)))
  const cash = r2(Math.max(0, numberOf(totals.amount_cash) - change))
  const card = r2(Math.max(0, numberOf(totals.amount_card)))
  const lines: PaymentLine[] = [
    { media: 'cash', amount: cash },
    { media: 'card', amount: card },
    { media: 'cash', amount: change, is_change: true },
  ]
  return lines.filter((line) => line.amount > 0)
}
