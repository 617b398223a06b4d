/*
 * Turns payments into the financial lines of an event and makes them agree with the goods.
 * financialLine translates one payment, finding its type by the name of its media. balancePayments
 * then looks at all lines together and either splits off a small rounding or throws. It relies on
 * the types and amount types that financialLine has set.
 */
import type { BelgianPayment } from '@zoltpos/pos-core/fiscal-belgium/payment-types'
import { isMedia, PAYMENT_MEDIA } from '@zoltpos/pos-core/payments'
import { paymentMediaLabel } from '@zoltpos/receipt/labels'
import { round2, sumOf } from '../amounts'
import type { AmountType, Drawer, Financial, Language } from '../event'
import { fdmText } from '../text'

/** Media that others name in their own way. */
const OTHER_NAMES: Record<Exclude<BelgianPayment, 'OTHER'>, string[]> = {
  CASH: ['especes', 'contant'],
  CARD_UNKNOWN: ['carte', 'eft'],
  CARD_DEBIT: ['debit', 'bancontact', 'maestro'],
  CARD_CREDIT: ['credit', 'visa', 'mastercard', 'amex'],
  CHEQUE_MEAL: ['meal', 'ticket_resto', 'edenred', 'sodexo', 'pluxee'],
  CHEQUE_OTHER: ['cheque'],
  APP: ['app', 'payconiq'],
  ONLINE: ['online'],
  VOUCHER_STORE: ['giftcard', 'voucher', 'voucher_store'],
  VOUCHER_SUPPLIER: ['voucher_supplier'],
  VOUCHER_OTHER: ['voucher_other'],
  LOYALTY_REWARDS: ['loyalty', 'points'],
  CUSTOMER_CREDIT: ['customer_credit', 'account'],
  ROOM_CREDIT: ['room', 'room_credit'],
}

/**
 * Both the type and the id go through this, so " Visa" and "visa" are the same means of payment.
 */
const keyOf = (media: string) => media.trim().toLowerCase()

/**
 * The till's own media go first, then the first type that lists the name. The whole name must
 * match, not a part of it; what nobody lists is OTHER.
 */
function paymentTypeFor(media: string): BelgianPayment {
  const key = keyOf(media)
  if (isMedia(key)) return PAYMENT_MEDIA[key].belgian
  const types = Object.keys(OTHER_NAMES) as (keyof typeof OTHER_NAMES)[]
  return types.find((type) => OTHER_NAMES[type].includes(key)) ?? 'OTHER'
}

/**
 * Media that is blank after trimming still gets an id.
 */
const paymentIdFor = (media: string): string => keyOf(media).slice(0, 600) || 'other'

export interface Payment {
  media: string
  name?: string | null
  amount: number
  /** Approved by a card terminal. */
  automatic?: boolean
  /**
   * Counts as PAYMENT when left out.
   */
  amountType?: AmountType
  reference?: string | null
  drawer?: Drawer
}

export const financialLine = (payment: Payment): Financial => {
  const { media, name, amount, automatic, amountType = 'PAYMENT', reference, drawer } = payment
  return {
    id: paymentIdFor(media),
    name: fdmText(name, media || 'Payment'),
    type: paymentTypeFor(media),
    inputMethod: automatic ? 'AUTOMATIC' : 'MANUAL',
    amount: round2(amount),
    amountType,
    ...(reference && { reference: fdmText(reference, '') }),
    ...(drawer && { drawer }),
  }
}

/**
 * In euros, either way. A larger gap is taken for a mistake in the payments and stops the signing.
 */
const LARGEST_ROUNDING = 0.02

/** Lines that pay the total to the cent: what rounding gave or took becomes a line of its own. */
export function balancePayments(lines: readonly Financial[], total: number): Financial[] {
  const isPayment = ({ amountType }: Financial) => amountType === 'PAYMENT'
  const paid = round2(sumOf(lines.filter(isPayment), ({ amount }) => amount))
  // Above zero when more was paid than the goods cost. With 10.00 paid for 10.02 it is -0.02: the
  // payment becomes 10.02, a ROUNDING line of -0.02 follows, and together they are still 10.00.
  const rounding = round2(paid - total)
  if (rounding === 0) return [...lines]
  // The margin lets a gap of exactly two cents through despite floating point.
  if (Math.abs(rounding) > LARGEST_ROUNDING + 1e-9) {
    throw new Error(`FDM: paiements ${paid.toFixed(2)} ≠ total ${total.toFixed(2)}`)
  }
  // Cash takes the rounding if there is any, otherwise the first payment. A tip can't carry it.
  const rounded = lines.find((line) => isPayment(line) && line.type === 'CASH') ?? lines.find(isPayment)
  if (!rounded) throw new Error('FDM: aucune ligne de paiement à arrondir')
  const { id, name, type, inputMethod, drawer } = rounded
  return lines.flatMap((line): Financial[] =>
    line === rounded
      ? [
          { ...line, amount: round2(line.amount - rounding) },
          {
            id,
            name,
            type,
            inputMethod,
            amount: rounding,
            amountType: 'ROUNDING',
            ...(drawer && { drawer }),
          },
        ]
      : [line],
  )
}

/** What a payment is called on paper; there are no German texts for it. */
export const payName = (media: string, language: Language): string =>
  paymentMediaLabel(media, language === 'DE' ? 'fr' : language.toLowerCase())
