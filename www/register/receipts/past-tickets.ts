/*
 * Keeps the state behind a list of past receipts: what was found for a day or a number, the one
 * ticket that is opened, and what is being done with it. Searching, opening, printing and loading
 * run through during(), which marks the store busy, clears the message and applies the newest
 * answer alone. Reprinting and loading work on the ticket in shown, so open() has to succeed
 * before they do anything; a report is printed by its id. The functions at the end stand outside
 * the store, so other code can use the same refusal texts and conditions.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { createStore } from 'zustand'
import { listPayments } from '../../payment/payment-list'
import { type Answer, api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiAlert, uiConfirm } from '../../state/dialogs'
import { requireSupervisor } from '../../state/supervisor'
import type { Outcome } from '../../ui/notice'
import { useCartStore } from '../cart/cart'
import { tell } from '../message'
import { staff } from '../sale'
import { deviceOutcome } from '../special/outcome'
import { type LoadMode, loadOldTicket } from './load-old-ticket'

export type ListedTicket = Answer<'db:receipts:history'>[number]
/**
 * Just the successful shape of the answer, so whoever holds a ticket need not check ok again.
 */
export type Ticket = Extract<Answer<'db:receipts:detail'>, { ok: true }>

export type PastReport = Answer<'closure:reports'>[number]

export interface PastTickets {
  /** A business day; none before the till has said which one it is. */
  day: string
  today: string
  /**
   * As typed. search() parses it, and a number above zero wins over the day.
   */
  number: string
  list: ListedTicket[]
  /** The Z reports of the day; none while a number is looked for. */
  reports: PastReport[]
  shown: Ticket | null
  /** The payment of the shown one is being corrected. */
  fixing: boolean
  busy: boolean
  message: Outcome | null

  chooseDay(day: string): void
  typeNumber(number: string): void
  search(): Promise<void>
  open(id: string): Promise<void>
  back(): void
  reprint(): Promise<void>
  printReport(id: string): Promise<void>
  load(mode: LoadMode): Promise<void>
  fix(fixing: boolean): void
  fixed(): Promise<void>
}

/**
 * Keys must match the reasons letter for letter, spaces included; a reason without an entry gets
 * the general text of loadRefusalText().
 */
const REFUSALS = {
  cart_not_empty: 'pos.special.old_ticket_cart_busy',
  reopen_in_progress: 'pos.special.old_ticket_reopen_in_progress',
  'order is not closed': 'pos.special.old_ticket_is_open',
  has_refunds: 'pos.special.old_ticket_has_refunds',
  gift_card_used: 'pos.special.old_ticket_gift_card_used',
  gift_card_unknown: 'cloud_check.offline',
  supervisor_needed: 'supervisor.title',
} as const

const isCartBusy = () => useCartStore.getState().items.length > 0

/** The receipts of a day, and what can still be done with one of them. */
export const createPastTickets = (onLoaded: () => void) =>
  createStore<PastTickets>((set, get) => {
    const { t } = translator
    const fault = (text: string): Outcome => ({ ok: false, text })
    /** Only the latest answer counts: a day may be chosen while another one is being read. */
    let asked = 0

    // Merges what the step returns into the store and turns a throw into a message, so callers may
    // drop the promise. Suppose day A is asked as 1 and day B as 2: when A answers late, 1 is no
    // longer the value of asked, so neither its list nor its busy: false is applied, and the store
    // stays busy until B is in.
    async function during(step: () => Promise<Partial<PastTickets> | undefined>) {
      const own = ++asked
      set({ busy: true, message: null })
      const answer = await step().catch((error) => ({ message: fault(messageOf(error) || '?') }))
      if (own === asked) set({ ...answer, busy: false })
    }

    const search = () =>
      during(async () => {
        // An empty field parses to NaN, and NaN > 0 is false, so the day is searched; "12a" counts
        // as 12.
        const wanted = Number.parseInt(get().number, 10)
        const today = await api.invoke('closure:today')
        const day = get().day || today
        const by = wanted > 0 ? { number: wanted } : { date: day }
        const reports = wanted > 0 ? [] : await api.invoke('closure:reports', day)
        return { today, day, reports, list: await api.invoke('db:receipts:history', by) }
      })

    async function read(id: string) {
      const answer = await api.invoke('db:receipts:detail', id)
      return answer.ok ? answer : null
    }

    return {
      day: '',
      today: '',
      number: '',
      list: [],
      reports: [],
      shown: null,
      fixing: false,
      busy: false,
      message: null,

      chooseDay(day) {
        // The number has to go, or search() would prefer it to the day just chosen.
        set({ day, number: '' })
        void search()
      },
      typeNumber: (number) => set({ number }),
      search,
      open: (id) =>
        during(async () => {
          const shown = await read(id)
          return shown ? { shown } : { message: fault(t('pos.special.old_ticket_none')) }
        }),
      back: () => set({ shown: null, fixing: false, message: null }),
      async reprint() {
        // The ticket is taken before the supervisor is asked, so the one printed is the one that
        // was shown at the tap.
        const { shown, busy } = get()
        if (!shown || busy || !(await requireSupervisor('reprint'))) return
        await during(async () => {
          const options = { duplicate: true, staffId: staff()?.id }
          const answer = await api.invoke('print:receipt', shown.receipt.id, options)
          return { message: deviceOutcome(answer, t('pos.special.receipt_sent_printer')) }
        })
      },
      async printReport(id) {
        if (get().busy || !(await requireSupervisor('reprint'))) return
        await during(async () => {
          const answer = await api.invoke('closure:print-report', id)
          return { message: deviceOutcome(answer, t('pos.special.report_sent_printer')) }
        })
      },
      async load(mode) {
        const { shown, busy } = get()
        if (!shown || busy) return
        // A filled cart ends it here, before any question or request.
        if (isCartBusy()) return set({ message: fault(t('pos.special.old_ticket_cart_busy')) })
        const { id, order_id, receipt_number } = shown.receipt
        const n = receipt_number
        if (mode === 'reopen' && !(await uiConfirm(t('pos.special.old_ticket_reopen_confirm', { n })))) return
        await during(async () => {
          const answer = await loadOldTicket(mode, { id, order_id, receipt_number })
          if (answer.ok) {
            onLoaded()
            const { paid } = answer
            if (paid) void uiAlert(t('pos.special.old_ticket_paid', { n, payments: listPayments(paid) }))
            else
              tell(
                'ok',
                t(`pos.special.old_ticket_${mode === 'reopen' ? 'reopened' : 'duplicated'}`, { n }),
                3500,
              )
            // With nothing returned, during() only ends busy.
            return
          }
          // The general wording steps in only when the answer brings no text of its own.
          // Cancelling is no fault and shows no message.
          const { reason, text = loadRefusalText(reason) } = answer
          return reason === 'cancelled' ? {} : { message: fault(text) }
        })
      },
      fix: (fixing) => set({ fixing, message: null }),
      async fixed() {
        const { shown } = get()
        const message = { ok: true, text: t('pos.special.payment_fix_done') }
        // Set before the ticket is read again, so the success stays on screen even if that reading
        // fails. Going through during() would clear it.
        set({ fixing: false, message })
        const fresh = shown && (await read(shown.receipt.id).catch(() => null))
        // Another ticket may have been opened meanwhile; the fresh copy replaces only the same
        // receipt.
        if (fresh && get().shown?.receipt.id === fresh.receipt.id) set({ shown: fresh })
      },
    }
  })

/**
 * Object.hasOwn keeps inherited names such as "toString" from passing as known reasons. A missing
 * reason is shown as "?".
 */
export const loadRefusalText = (reason?: string): string =>
  reason && Object.hasOwn(REFUSALS, reason)
    ? translator.t(REFUSALS[reason as keyof typeof REFUSALS])
    : translator.t('pos.special.old_ticket_failed', { reason: reason || '?' })

/** Not a refund, a voided one, one that was taken up again already, or an order that another till closed. */
export const canReopen = ({ receipt }: Ticket) =>
  !receipt.voided && !receipt.refund_of && receipt.order_status === 'closed'

/**
 * Unlike canReopen(), the state of the order does not matter here, but there must be an amount to
 * spread over media.
 */
export const canFixPayment = ({ receipt }: Ticket) =>
  !receipt.voided && !receipt.refund_of && receipt.total > 0
