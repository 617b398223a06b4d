/*
 * Holds the state of one receipt's delivery in a store and talks to the shell to print it, mail it
 * or fetch a link for the code. Opening it turns the customer's preference into a first view and
 * starts the matching actions; later choices go through the same functions. Printing and mailing
 * share one message, so starting either clears what the other left. The link is polled in a loop
 * that a counter makes obsolete as soon as the code is no longer on view.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { createStore } from 'zustand'
import { type Answer, api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiError } from '../../state/dialogs'
import { PRINTER_FAULTS, printerFaultText } from '../../state/fiscal-texts'
import { parseReceiptPref, receiptActionsFor } from '../../state/receipt-delivery'
import type { Customer } from '../screen'

export type ReceiptView = 'qr' | 'paper' | 'both' | 'email'

interface Receipt {
  id: string
  customer: Pick<Customer, 'email' | 'language' | 'receipt_pref'> | null
  /** The customer can scan it. */
  onQr(qr: string, url: string): void
}

export interface ReceiptActions {
  view: ReceiptView | null
  /**
   * Stays once it is found, so coming back to the code needs no new request.
   */
  link: Answer<'pdf:receipt'> | null
  linkLoading: boolean
  /** How often the link was asked for. */
  linkTries: number
  printing: boolean
  printed: boolean
  /** The printer never says whether it printed. */
  unconfirmed: boolean
  printFault: string | null
  /**
   * As typed, blanks included; send() and finish() trim it.
   */
  email: string
  sending: boolean
  message: { kind: 'ok' | 'err'; text: string } | null

  /** Does what the customer always wants. Answers the function that ends it. */
  open(): () => void
  choose(view: ReceiptView): void
  print(): Promise<void>
  typeEmail(email: string): void
  send(): Promise<void>
  /** Whether the next customer may come. An address that was only typed gets its receipt meanwhile. */
  finish(): boolean
}

/**
 * With a retry each 600 ms that makes ten waits, if the answers come at once. Then the till's own
 * link has to do.
 */
const UPLOAD_MS = 6000
const RETRY_MS = 600
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

const showsQr = (view: ReceiptView | null) => view === 'qr' || view === 'both'

/** Gives the customer the receipt of a sale: on paper, by e-mail, or as a code to scan. */
export const createReceiptActions = ({ id, customer, onQr }: Receipt) =>
  createStore<ReceiptActions>((set, get) => {
    const { t } = translator
    // Set by the first open(), so that a second one doesn't print or send again.
    let begun = false
    /** Counts the times that the code was wanted: only the latest one may still ask. */
    let wanted = 0
    // The address that send() last took up, valid or not. finish() compares with it, to neither
    // send twice nor refuse twice.
    let tried = ''

    // Sets the view and brings the search for the link in line with it. Changing from 'qr' to
    // 'both' while a search runs keeps that search, and a link already found starts none.
    function show(view: ReceiptView | null) {
      set({ view })
      if (!showsQr(view)) stopLoading()
      else if (!get().link && !get().linkLoading) void loadLink(++wanted)
    }

    function stopLoading() {
      // Makes the number of a running loop stale. The loop notices after its current wait or
      // request and ends without touching the state.
      wanted++
      set({ linkLoading: false })
    }

    /** The back office's link works everywhere, so a fresh receipt gets a few seconds to arrive there. */
    async function loadLink(own: number) {
      set({ linkLoading: true, linkTries: 0 })
      // A status that can't be had counts as offline, so the customer isn't kept waiting for an
      // upload that may not come.
      const online = await api.cloudOnlineStatus().catch(() => false)
      const deadline = Date.now() + (online ? UPLOAD_MS : 0)
      try {
        while (own === wanted) {
          const link = await api.getReceiptPdf(id)
          // The view may have changed during the request; a late link must not be handed to the
          // customer then.
          if (own !== wanted) return
          set(({ linkTries }) => ({ linkTries: linkTries + 1 }))
          // A till link before the deadline is thrown away and asked for again. Tested after the
          // request, so even offline there is one try.
          if (link.source === 'cloud' || Date.now() >= deadline) {
            set({ link, linkLoading: false })
            return onQr(link.qr, link.url)
          }
          await new Promise((waited) => setTimeout(waited, RETRY_MS))
        }
      } catch (error) {
        console.error('[receipt] no link:', error)
        // An outdated loop must leave the flag alone, as it may belong to a newer search by now.
        if (own === wanted) set({ linkLoading: false })
      }
    }

    async function print() {
      // A second tap while the printer works must not give a second paper.
      if (get().printing) return
      set({ message: null, printFault: null, printing: true })
      const unavailable = t('pos.receipt.printer_unavailable')
      // The fault and the message can differ: the message may carry a general sentence around the
      // fault.
      const fail = (printFault: string, text: string) => set({ printFault, message: { kind: 'err', text } })
      try {
        const answer = await api.invoke('print:receipt', id)
        // The finally below still runs after this return and frees the button.
        if (answer.ok) return set({ printed: true, unconfirmed: Boolean(answer.unconfirmed) })
        const reason = answer.reason ?? 'unknown'
        const text = printerFaultText(t, reason, answer.message)
        // A known fault speaks for itself; any other reason goes in brackets behind the text for
        // an unavailable printer.
        fail(text, PRINTER_FAULTS.includes(reason) ? text : `${unavailable} (${text})`)
      } catch (error) {
        fail(messageOf(error), unavailable)
      } finally {
        set({ printing: false })
      }
    }

    async function send() {
      const to = get().email.trim()
      if (get().sending) return
      // Recorded before the check and before the first await, so that finish() sees it at once,
      // also for an address that is refused.
      tried = to
      if (!EMAIL.test(to)) return set({ message: { kind: 'err', text: t('pos.receipt.email_invalid') } })
      set({ message: null, sending: true })
      try {
        // An empty language is sent as undefined rather than as an empty string.
        const lang = customer?.language || undefined
        const answer: MailAnswer = await api.invoke('receipt:email', { receiptId: id, to, lang })
        set({ message: mailMessage(answer, to) })
      } catch (error) {
        set({
          message: { kind: 'err', text: t('pos.receipt.js_exception', { msg: messageOf(error) }) },
        })
      } finally {
        set({ sending: false })
      }
    }

    // Answers true when no unsent address is on view. Otherwise it starts the mail and lets a
    // valid address go without waiting, while an invalid one answers false once: its error is in
    // the message, and the next call finds it tried.
    function finish() {
      const { view, email } = get()
      const to = email.trim()
      if (view !== 'email' || !to || to === tried) return true
      void send().then(() => {
        const { message } = get()
        // The cashier may have left the dialog by now, so a failure is raised on its own with the
        // address. An invalid address is left out, as its message is still on view.
        if (EMAIL.test(to) && message?.kind === 'err') void uiError(`${to}\n\n${message.text}`)
      })
      return EMAIL.test(to)
    }

    return {
      view: null,
      link: null,
      linkLoading: false,
      linkTries: 0,
      printing: false,
      printed: false,
      unconfirmed: false,
      printFault: null,
      email: customer?.email ?? '',
      sending: false,
      message: null,

      open() {
        const channels = parseReceiptPref(customer?.receipt_pref)
        // Blanks don't count as an address.
        const wish = receiptActionsFor({ channels, hasEmail: Boolean(customer?.email?.trim()) })
        // Drawn twice, it is still one paper.
        if (!begun && !wish.ask) {
          if (wish.print) void print()
          if (wish.email) void send()
          // Paper and code give 'both'. If a mail goes out and no code is wanted, the e-mail view
          // wins even when paper is printed too.
          show(wish.showQr ? (wish.print ? 'both' : 'qr') : wish.email ? 'email' : 'paper')
        } else if (begun) show(get().view)
        // Also set when the cashier has to be asked, so a later open() just restores the view
        // chosen meanwhile.
        begun = true
        return stopLoading
      },
      choose(view) {
        show(view)
        // Prints on the first choice of paper, and again after a failure. Another copy of a
        // printed receipt takes print() itself.
        if ((view === 'paper' || view === 'both') && !get().printed) void print()
      },
      print,
      typeEmail: (email) => set({ email }),
      send,
      finish,
    }
  })

/**
 * Null is an answer too and gets a message of its own.
 */
type MailAnswer =
  { ok: true; delivered?: boolean; pdf_attached?: boolean } | { ok: false; reason?: string } | null

function mailMessage(answer: MailAnswer, to: string): NonNullable<ReceiptActions['message']> {
  const { t } = translator
  if (answer?.ok && answer.delivered) {
    // Only an explicit false says that the PDF is missing; an answer that doesn't mention it
    // counts as attached.
    const missing = answer.pdf_attached === false
    const pdfMsg = t(missing ? 'pos.receipt.email_pdf_missing' : 'pos.receipt.email_pdf_attached')
    return { kind: 'ok', text: t('pos.receipt.email_ok', { to, pdfMsg, queueMsg: '' }) }
  }
  // Accepted but not delivered means that the mail is queued, which is no error for the cashier.
  if (answer?.ok) return { kind: 'ok', text: t('pos.receipt.email_deferred', { to }) }
  return { kind: 'err', text: mailFault(answer?.reason, answer === null) }
}

function mailFault(reason: string | undefined, noAnswer: boolean) {
  const { t } = translator
  if (noAnswer) return t('pos.receipt.ipc_unavailable')
  if (reason === 'rate_limited') return t('pos.receipt.rate_limited')
  if (reason === 'not_activated') return t('pos.receipt.not_activated')
  if (reason === 'network_error') return t('pos.receipt.offline')
  if (reason === 'receipt_not_found') return t('pos.receipt.not_found')
  // A reason without a text is shown as it came, so 'odd' gives 'Failed: odd', and a missing one
  // gives a question mark.
  return t('pos.receipt.unknown_error', { reason: reason || '?' })
}
