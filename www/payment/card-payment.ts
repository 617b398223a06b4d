import { chargeId, type PaymentLine } from '@zoltpos/pos-core/payments'
import { formatMoney } from '../format/money'
import { type Answer, api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiAlert } from '../state/dialogs'
import { cardAuthDetails, forgetCardAuth, getCardAuth, matchCardAuth, rememberCardAuth } from './card-auths'
import {
  type CardAnswer,
  type CardDetails,
  chargeOnTerminal,
  hasTerminal,
  resumeOnTerminal,
  stopTerminal,
} from './card-terminal'
import type { Payable } from './payable'

type Charged = CardDetails & { at: number }

/** An amount that a card has to pay now. */
export interface CardCharge {
  /** "final" closes the ticket; the others are recorded as payments. */
  kind: 'final' | 'part' | 'meal'
  cents: number
  /** The terminal has it, or it was stopped there, or the cashier says what became of it. */
  step: 'waiting' | 'cancelled' | 'manual'
  /** Why the cashier is asked. */
  fault?: string
  /** The terminal took no money: there is nothing to confirm. */
  refused?: boolean
  /** The terminal was told to stop. */
  stopping?: boolean
  /** The terminal approved this card, but the order couldn't take the payment yet. */
  approved?: Charged
}

interface Desk {
  payable: Payable
  card(): CardCharge | null
  show(card: CardCharge | null): void
  /** The medium of a card that nobody identified. */
  media(): PaymentLine['media']
  record(line: PaymentLine): Promise<void>
  /** Closes the ticket, if the card has to pay exactly this. */
  finish(cents: number): Promise<void>
  /** Puts what was charged on the order: it counts for the next try, whatever that costs then. */
  keep(): Promise<void>
  /** Keeps the dialog still meanwhile, and shows what goes wrong. */
  working(step: () => Promise<unknown>): Promise<void>
}

type Amount = Pick<CardCharge, 'kind' | 'cents'>
type OpenCharge = NonNullable<Answer<'payterm:open'>>

/** Has a card charged and takes what it paid for the bill: once, whatever comes in between. */
export function cardPayment({ payable, card, show, media, record, finish, keep, working }: Desk) {
  const { orderId, dishes } = payable

  /** What a card pays, or may have paid, for this order; null for nothing. */
  const openCharge = async () => (orderId ? api.invoke('payterm:open', orderId).catch(() => null) : null)

  /** As the main process names the charge, so that it counts once, whoever records it. */
  async function chargedAt(cents: number) {
    const open = await openCharge()
    return open?.cents === cents ? open.at : Date.now()
  }

  async function charge({ kind, cents }: Amount) {
    if (card()?.step === 'waiting') return
    if (!hasTerminal()) return show({ kind, cents, step: 'manual' })
    show({ kind, cents, step: 'waiting' })
    const open = await openCharge()
    // Before another card is charged, the cashier knows what became of the first one.
    if (open && open.cents !== cents) return takeUp(open)
    await take({ kind, cents }, () => chargeOnTerminal(cents, orderId))
  }

  /** What a page that was loaded again or a till that stopped had a card charged for. */
  async function takeUp({ cents, at, approved, running, ...seen }: OpenCharge) {
    if (!approved) {
      const ask = () => (running ? chargeOnTerminal(cents, orderId) : resumeOnTerminal(orderId!))
      return take({ kind: 'final', cents }, ask)
    }
    rememberCardAuth(orderId, cents, at, cardAuthDetails(seen))
    show(null)
    await keep()
  }

  async function take({ kind, cents }: Amount, ask: () => Promise<CardAnswer>) {
    show({ kind, cents, step: 'waiting' })
    const answer = await ask()
    if (answer.step !== 'approved') return show({ kind, cents, ...answer })
    const approved = { ...answer.details, at: await chargedAt(cents) }
    show({ kind, cents, step: 'manual', approved })
    await working(() => paid({ kind, cents }, approved, true))
  }

  async function paid({ kind, cents }: Amount, { label, media: seen, at }: Charged, automatic: boolean) {
    if (kind === 'final') {
      // Before anything else can fail: neither a reload nor a refused closing charges the card again.
      rememberCardAuth(orderId, cents, at, {
        label,
        media: seen,
        dishes,
        ...(!automatic && { byHand: true }),
      })
      await finish(cents)
      return show(null)
    }
    const amount = cents / 100
    const named = { ...(orderId && { id: chargeId({ orderId, at }) }), ...(label && { label }) }
    if (kind === 'meal' && seen === 'meal_voucher') {
      await record({ media: 'meal_voucher', amount, qty: 1, ...named })
    } else {
      const by = seen ?? (kind === 'meal' ? 'card' : media())
      await record({ media: by, amount, ...named, ...(automatic && { automatic }) })
      if (kind === 'meal') {
        const { t } = translator
        void uiAlert(
          t('pos.viva_not_meal', { card: label ?? t(`pos.media.${by}`), amount: formatMoney(amount) }),
        )
      }
    }
    show(null)
  }

  return {
    charge(amount: Amount) {
      const auth = getCardAuth(orderId)
      // The till stopped before the order held this part.
      if (amount.kind === 'part' && auth && matchCardAuth(orderId, amount.cents).kind === 'reuse') {
        return working(async () => {
          await paid(amount, auth, !auth.byHand)
          forgetCardAuth(orderId)
        })
      }
      return charge(amount)
    },
    /** What was charged for this bill before the payment was opened. */
    async recall() {
      const open = await openCharge()
      if (card()) return
      if (getCardAuth(orderId)) await keep()
      else if (open) await takeUp(open)
    },
    /** The cashier saw the card accepted. */
    accept() {
      const now = card()
      if (now?.step !== 'manual' || now.refused) return
      const { approved, kind, cents } = now
      void working(async () => {
        if (approved) return paid(now, approved, true)
        const at = await chargedAt(cents)
        return paid(now, kind === 'meal' ? { at, media: 'meal_voucher' } : { at }, false)
      })
    },
    /** Nothing was paid: back to the bill. */
    leave() {
      const now = card()
      if (!now || now.step === 'waiting') return
      show(null)
      if (now.approved) rememberCardAuth(orderId, now.cents, now.approved.at, { ...now.approved, dishes })
      else if (orderId) void api.invoke('payterm:declined', orderId).catch(() => {})
    },
    retry() {
      const now = card()
      if (now?.step === 'cancelled') void charge(now)
    },
    stop() {
      const now = card()
      if (now?.step !== 'waiting' || now.stopping) return
      show({ ...now, stopping: true })
      void stopTerminal()
    },
  }
}
