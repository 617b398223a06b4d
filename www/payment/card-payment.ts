import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { formatMoney } from '../format/money'
import { api } from '../shell/api'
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
  approved?: CardDetails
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
  /** Keeps the dialog still meanwhile, and shows what goes wrong. */
  working(step: () => Promise<unknown>): Promise<void>
}

type Amount = Pick<CardCharge, 'kind' | 'cents'>

/** Has a card charged and takes what it paid for the bill: once, whatever comes in between. */
export function cardPayment({ payable, card, show, media, record, finish, working }: Desk) {
  const { orderId } = payable

  const settle = async (paid: boolean) => {
    if (orderId) await api.invoke('payterm:settled', orderId, paid).catch(() => {})
  }

  const openCharge = () => (orderId ? api.invoke('payterm:open', orderId).catch(() => null) : null)

  /** A page that was loaded again asked for this already, and its answer came when nobody was there. */
  async function earlierAnswer(cents: number): Promise<CardAnswer | null> {
    const open = await openCharge()
    if (open?.running) return { step: 'manual', fault: translator.t('pos.viva_busy'), refused: true }
    return open?.approved && open.cents === cents
      ? { step: 'approved', details: cardAuthDetails(open) }
      : null
  }

  async function charge({ kind, cents }: Amount) {
    if (!hasTerminal()) return show({ kind, cents, step: 'manual' })
    if (card()?.step === 'waiting') return
    await take({ kind, cents }, async () => {
      return (await earlierAnswer(cents)) ?? chargeOnTerminal(cents, orderId)
    })
  }

  async function take({ kind, cents }: Amount, ask: () => Promise<CardAnswer>) {
    show({ kind, cents, step: 'waiting' })
    const answer = await ask()
    if (answer.step !== 'approved') return show({ kind, cents, ...answer })
    const approved = answer.details
    show({ kind, cents, step: 'manual', approved })
    await working(() => paid({ kind, cents }, approved, true))
  }

  async function paid({ kind, cents }: Amount, { label, media: seen }: CardDetails, automatic: boolean) {
    if (kind === 'final') {
      // Before anything else can fail: neither a reload nor a refused closing charges the card again.
      rememberCardAuth(orderId, cents, Date.now(), {
        label,
        media: seen,
        ...(!automatic && { byHand: true }),
      })
      await finish(cents)
      return show(null)
    }
    const amount = cents / 100
    const named = label && { label }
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
    await settle(true)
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
    /** What a till that stopped had charged, or may have. */
    async recall() {
      const open = await openCharge()
      if (!orderId || !open || open.running || card() || getCardAuth(orderId)) return
      const { cents, at, approved } = open
      if (!approved) return take({ kind: 'final', cents }, () => resumeOnTerminal(orderId))
      const isHeld = payable
        .bill()
        .prepaid.some((line) => line.automatic && Math.round(line.amount * 100) === cents)
      if (isHeld) return settle(true)
      rememberCardAuth(orderId, cents, at, cardAuthDetails(open))
      show(null)
    },
    /** The cashier saw the card accepted. */
    accept() {
      const now = card()
      if (now?.step !== 'manual' || now.refused) return
      const byHand: CardDetails = now.kind === 'meal' ? { media: 'meal_voucher' } : {}
      void working(() => paid(now, now.approved ?? byHand, Boolean(now.approved)))
    },
    /** Nothing was paid: back to the bill. */
    leave() {
      const now = card()
      if (!now || now.step === 'waiting') return
      show(null)
      if (now.approved) rememberCardAuth(orderId, now.cents, Date.now(), now.approved)
      else void settle(false)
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
