import type { Media, PaymentLine } from '@zoltpos/pos-core/payments'
import type { TextKey } from '../shell/i18n/keys'
import type { PendingCardAuth } from './card-auths'

/** What has to be paid, as it stands now. */
export interface PayableBill {
  /** Less what earlier receipts took in, and before the payments of this one. */
  total: number
  /** What the customer gets whatever was paid: bottles that came back. */
  owed?: number
  /** Payments that the order has already; they can't be taken back here. */
  prepaid: readonly PaymentLine[]
  /** The most that meal vouchers may pay; without it, whatever is left. */
  mealCap?: number
  /** The smallest coin; 0 for no cash rounding. */
  roundingStep: number
  /** The ticket is being closed. */
  busy: boolean
  /** Debit or credit. */
  askCardType?: boolean
  /** Italy's lottery of receipts. */
  lotteryOn?: boolean
  items: readonly { id: string; name: string; qty: number; total: number; ordered_as?: string | null }[]
  /** What comes off the lines before the total. */
  reductions?: readonly { name: TextKey; amount: number }[]
}

/** How the customer paid, for whoever writes the receipt. */
export interface CloseRecord {
  /** The same as long as the same dialog asks. */
  paymentId?: string
  method: 'cash' | 'card' | 'mixed'
  /** Cash handed over, change included. */
  cash: number
  card: number
  cardMedia: Media
  cardLabel?: string
  cardId?: string
  /** A connected terminal approved the card. */
  cardAutomatic: boolean
  /** What was paid otherwise in this dialog; the order's own payments are not in it. */
  extra: PaymentLine[]
  lotteryCode?: string
}

/** Something that can be paid: the register's order, or one part of a split bill. */
export interface Payable {
  orderId: string | null
  /** Read at every step, for vouchers and other tills change it meanwhile. The same object until it changes. */
  bill(): PayableBill
  watch(changed: () => void): () => void
  /** Another system took the money already: this names it. */
  presetMediaLabel?: string
  /** The most that it took; without it, all that is left to pay. */
  presetMost?: number
  /** Of a guest who pays for his own. */
  dishes?: PaymentLine['dishes']
  /** By default where a part can be recorded at once. */
  allowPartialCard?: boolean

  onClose(): void
  /** True: the ticket is closed. */
  onPaid(close: CloseRecord): Promise<boolean>
  /** Records a payment on the order at once: a card was charged. */
  onPrepaidLine?(line: PaymentLine): Promise<unknown>
  /** A card was charged and no ticket closed with it. True: it counts as a payment of the order now. */
  onCardCharged?(card: PendingCardAuth): Promise<boolean>
  onSplit?(): void
  /** `left`: what this dialog still asks for; a card pays no more than that. */
  onGiftCard?(left: number): void
  /** True: the voucher is taken, and the bill is lower now. "told": it isn't, and the cashier knows why. */
  onScanVoucher?(media: 'avoir' | 'vidange', code: string, left: number): Promise<boolean | 'told'>
  /** For the customer's display. */
  onCashShown?(cash: { given: number; change: number } | null): void
}
