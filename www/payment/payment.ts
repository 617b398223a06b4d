import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { numpadAddAmount, numpadAppend, numpadBackspace } from '@zoltpos/pos-core/numpad'
import {
  chargeId,
  type ExtraMedia,
  type Media,
  PAYMENT_MEDIA,
  type PaymentLine,
} from '@zoltpos/pos-core/payments'
import { createStore } from 'zustand'
import { formatMoney } from '../format/money'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiAlert, uiConfirm, uiError, uiPrompt } from '../state/dialogs'
import { requireSupervisorAlways } from '../state/supervisor'
import { newUuid } from '../state/uuid'
import { type Amounts, allowsPartialCard, amountsOf, type Entered } from './amounts'
import { forgetCardAuth, getCardAuth, matchCardAuth } from './card-auths'
import { type CardCharge, cardPayment } from './card-payment'
import { hasViva } from './card-terminal'
import { askMealVoucherAmount, leftForMealVouchers } from './meal-vouchers'
import type { CloseRecord, Payable } from './payable'
import { listPayments } from './payment-list'

export interface Payment extends Entered {
  cardType: 'card_debit' | 'card_credit'
  othersOpen: boolean
  /** An "other" payment waits for its name. */
  naming: boolean
  lotteryCode: string
  /** An answer is awaited: of a supervisor, of a voucher, of the closing. */
  busy: boolean
  card: CardCharge | null

  /** Begins to follow the bill; answers the function that ends it. */
  open(): () => void
  choose(method: Entered['method']): void
  chooseCardType(type: Payment['cardType']): void
  toggleOthers(): void
  press(digits: string): void
  erase(): void
  /** Back to the exact amount. */
  clear(): void
  /** One more note of this value from the customer. */
  addNote(euros: number): void
  pay(media: ExtraMedia): void
  name(label: string | null): void
  setVouchers(at: number, qty: number): void
  takeBack(at: number): void
  takeBackCash(): void
  setLotteryCode(text: string): void
  validate(): void
  /** Nobody knows any more what only this dialog took: it goes back to the customer before `next`. */
  leave(next?: () => void): void
  /** The cashier saw the card accepted. */
  cardAccepted(): void
  /** It paid nothing: back to the bill. */
  leaveCard(): void
  retryCard(): void
  /** Asks the terminal to stop; what it says then still counts. */
  stopCard(): void
}

const LABEL_LENGTH = 40

/** Collects the money for one bill. It writes nothing: a complete payment goes to `onPaid`. */
export const createPayment = (payable: Payable) =>
  createStore<Payment>((set, get, store) => {
    const { orderId } = payable
    const paymentId = newUuid()
    const { t } = translator
    const amounts = (): Amounts => amountsOf(get(), payable.bill(), allowsPartialCard(payable))
    let presetTaken = false
    let paid = false
    /** What the guest was asked for. */
    let asked = payable.bill().total
    /** Cash that the customer handed over for a ticket that didn't close. */
    let handedOver = 0

    async function working(step: () => Promise<unknown>) {
      set({ busy: true })
      try {
        await step()
      } catch (error) {
        void uiError(messageOf(error))
      } finally {
        set({ busy: false })
        // Whoever comes back to it looks at it again.
        asked = payable.bill().total
      }
    }

    /** One answer at a time: a second tap on the same button finds the first at work. */
    async function during(step: () => Promise<unknown>) {
      if (!get().busy && !payable.bill().busy) await working(step)
    }

    /** Others may add to the bill while he looks for his money: whoever takes it reads that first. */
    function hasChanged(): boolean {
      const { total } = payable.bill()
      if (toCents(total) === toCents(asked)) return false
      asked = total
      void uiAlert(t('pos.total_realigned', { amount: formatMoney(total) }))
      return true
    }

    /** The typed amount, or all that is left. */
    function wanted() {
      const { rest, typed } = amounts()
      return typed === null ? rest : Math.min(typed, rest)
    }

    function add(media: Media, amount?: number, label?: string) {
      const paying = r2(amount ?? wanted())
      if (!(paying > 0)) return
      const line: PaymentLine = {
        media,
        amount: paying,
        ...(PAYMENT_MEDIA[media].needsQty && { qty: 1 }),
        ...(label?.trim() && { label: label.trim().slice(0, LABEL_LENGTH) }),
      }
      set(({ extra }) => ({ extra: [...extra, line], entry: null, othersOpen: false, naming: false }))
    }

    function takenHere(): PaymentLine[] {
      const { cashPart, extra } = get()
      const cash = Math.max(cashPart, handedOver)
      const preset = payable.presetMediaLabel?.trim().slice(0, LABEL_LENGTH)
      const others = extra.filter(({ label }) => !preset || label !== preset)
      return cash > 0 ? [{ media: 'cash', amount: cash }, ...others] : others
    }

    async function record(line: PaymentLine) {
      if (!payable.onPrepaidLine) return set(({ extra }) => ({ extra: [...extra, line] }))
      try {
        await payable.onPrepaidLine(line)
      } catch (error) {
        throw new Error(t('pos.close_check_failed', { reason: messageOf(error) }))
      }
    }

    const collect: Record<ExtraMedia, () => Promise<unknown>> = {
      meal_voucher: payByMealVoucher,
      check: async () => (await requireSupervisorAlways('payment_check')) && add('check'),
      gift_card: async () => {
        if (!payable.onGiftCard) return add('gift_card')
        const most = wanted()
        set({ othersOpen: false, entry: null })
        payable.onGiftCard(most)
      },
      avoir: () => payByVoucher('avoir'),
      vidange: () => payByVoucher('vidange'),
      other: async () => (await requireSupervisorAlways('payment_other')) && set({ naming: true }),
    }

    async function payByVoucher(media: 'avoir' | 'vidange') {
      if (!payable.onScanVoucher) return add(media)
      const code = await uiPrompt({ title: t(`pos.media.${media}`), message: t(`pos.media_scan_${media}`) })
      if (!code?.trim()) return
      const taken = await payable.onScanVoucher(media, code.trim(), wanted())
      set({ othersOpen: false, entry: null })
      if (!taken) void uiError(t('pos.media_voucher_invalid'))
    }

    async function payByMealVoucher() {
      const limit = () => leftForMealVouchers(amounts(), payable.bill(), get().extra)
      const amount = await askMealVoucherAmount(limit, amounts())
      if (amount === null) return
      set({ entry: null, othersOpen: false })
      if (hasViva()) void card.charge({ kind: 'meal', cents: toCents(amount) })
      else add('meal_voucher', amount)
    }

    const card = cardPayment({
      payable,
      card: () => get().card,
      show: (shown) => set({ card: shown }),
      media: () => cardMedia(),
      async record(line) {
        await record(line)
        set({ entry: null })
      },
      // The bill may have changed under the card.
      finish: async (cents) => {
        if (toCents(amounts().close.card) === cents) await handOver()
        await keepCharge()
      },
      keep: () => during(keepCharge),
      working,
    })

    const cardMedia = () => (payable.bill().askCardType ? get().cardType : 'card')

    function closeRecord(): CloseRecord {
      const { extra, lotteryCode } = get()
      const auth = getCardAuth(orderId)
      const isMeal = auth?.media === 'meal_voucher'
      return {
        ...amounts().close,
        paymentId,
        cardMedia: isMeal || payable.bill().askCardType ? (auth?.media ?? cardMedia()) : 'card',
        cardLabel: auth?.label,
        cardId: auth ? chargeId(auth) : undefined,
        cardAutomatic: Boolean(auth && !auth.byHand),
        extra,
        lotteryCode: lotteryCode || undefined,
      }
    }

    async function handOver() {
      const close = closeRecord()
      handedOver = close.cash
      paid = await payable.onPaid(close)
      if (paid) forgetCardAuth(orderId)
    }

    /** What the card paid counts for the next try, whatever that costs then. */
    async function keepCharge() {
      const auth = getCardAuth(orderId)
      if (auth && (await payable.onCardCharged?.(auth).catch(() => false))) forgetCardAuth(orderId)
    }

    /** A card that was charged for this order pays exactly that, or the cashier knows that it doesn't. */
    async function complete() {
      const cents = toCents(amounts().close.card)
      const match = matchCardAuth(orderId, cents)
      if (match.kind === 'mismatch') {
        const message = t('pos.card_auth_mismatch', {
          authorized: formatMoney(match.authorizedCents / 100),
          amount: formatMoney(cents / 100),
        })
        if (!(await uiConfirm(message, t('pos.card_auth_exists_title')))) return
        if (toCents(amounts().close.card) !== cents) return
        forgetCardAuth(orderId)
      }
      if (cents > 0 && match.kind !== 'reuse') void card.charge({ kind: 'final', cents })
      else await handOver()
    }

    let shown = ''
    function showCash() {
      // While the ticket closes its bill comes apart; the customer keeps seeing the change.
      if (paid || get().busy || payable.bill().busy) return
      const { method, cashPart } = get()
      const { typed, amount, change } = amounts()
      const cash = method === 'cash' && typed !== null ? { given: r2(cashPart + amount), change } : null
      if (JSON.stringify(cash) === shown) return
      shown = JSON.stringify(cash)
      payable.onCashShown?.(cash)
    }

    return {
      method: 'card',
      cardType: 'card_debit',
      entry: null,
      cashPart: 0,
      extra: [],
      othersOpen: false,
      naming: false,
      lotteryCode: '',
      busy: false,
      card: null,

      open() {
        api.printerHealthCheck().catch(() => {})
        // Not while a card is paying: its receipt may be on its way.
        void card.recall()
        const { presetMediaLabel, presetMost = Infinity } = payable
        if (presetMediaLabel && !presetTaken) add('other', Math.min(wanted(), presetMost), presetMediaLabel)
        presetTaken = true
        const ends = [payable.watch(showCash), store.subscribe(showCash)]
        showCash()
        return () => {
          for (const end of ends) end()
        }
      },
      choose: (method) => set({ method, othersOpen: false }),
      chooseCardType: (cardType) => set({ cardType }),
      toggleOthers: () => set(({ othersOpen }) => ({ othersOpen: !othersOpen })),
      press: (digits) => set(({ entry }) => ({ entry: numpadAppend(entry, digits) })),
      erase: () => set(({ entry }) => ({ entry: numpadBackspace(entry) })),
      clear: () => set({ entry: null }),
      addNote: (euros) => set(({ entry }) => ({ method: 'cash', entry: numpadAddAmount(entry, euros) })),
      pay: (media) => void during(collect[media]),
      name: (label) => (label?.trim() ? add('other', undefined, label) : set({ naming: false })),
      setVouchers: (at, qty) =>
        set(({ extra }) => ({
          extra: extra.map((line, place) =>
            place === at ? { ...line, qty: Math.min(99, Math.max(1, qty)) } : line,
          ),
        })),
      takeBack: (at) => set(({ extra }) => ({ extra: extra.filter((_, place) => place !== at) })),
      takeBackCash() {
        handedOver = 0
        set({ cashPart: 0 })
      },
      setLotteryCode: (text) =>
        set({
          lotteryCode: text
            .toUpperCase()
            .replace(/[^A-Z0-9]/g, '')
            .slice(0, 16),
        }),
      validate() {
        const { canValidate, partial, amount } = amounts()
        const { busy, method, card: charging } = get()
        if (!canValidate || busy || charging || payable.bill().busy || hasChanged()) return
        if (!partial) void during(complete)
        else if (method === 'card') void card.charge({ kind: 'part', cents: toCents(amount) })
        else set(({ cashPart }) => ({ cashPart: r2(cashPart + amount), entry: null }))
      },
      leave(next = payable.onClose) {
        const taken = takenHere()
        if (!taken.length) return next()
        void during(async () => {
          if (await uiConfirm(t('pos.pay_now.give_back', { payments: listPayments(taken) }))) next()
        })
      },
      cardAccepted() {
        if (!get().busy && !payable.bill().busy) card.accept()
      },
      leaveCard() {
        if (!get().busy) card.leave()
      },
      retryCard: () => card.retry(),
      stopCard: () => card.stop(),
    }
  })
