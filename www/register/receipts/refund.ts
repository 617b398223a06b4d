import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { chosenOf } from '@zoltpos/pos-core/weight'
import { createStore } from 'zustand'
import { type Answer, api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { formatFiscalError, isFiscalErrorCode, type Refusal } from '../../state/fiscal-texts'
import { requireSupervisor } from '../../state/supervisor'
import { openDrawer } from '../closing/drawer'
import { readOrder } from '../order'
import { staff } from '../sale'
import { readReceiptNumber } from './receipt-number'

type Sale = Extract<Answer<'db:receipts:refund-lookup'>, { ok: true }>

type Way = Extract<Answer<'db:receipts:refund-preview'>, { ok: true }>['ways'][number]

/** Cash, or a card at the terminal: the cashier chooses. */
export const isMoney = ({ media }: Way) => media === 'cash' || media === 'card'

/** The till has said what its customer gets: nothing, for what was free. */
export const isPriced = ({ computing, total }: Refund) => !computing && total !== null

export interface Refund {
  number: string
  sale: Sale | null
  /** Order line id → quantity that comes back. */
  chosen: Record<string, number>
  method: 'cash' | 'card'
  reason: string
  /** What the till gives back for it; null until it has said so. */
  total: number | null
  /** How that goes back: over the counter, and to whatever had paid the rest. */
  ways: Way[]
  /** What else its customer gets back. */
  points: number
  computing: boolean
  submitting: boolean
  error: string | null
  /** What the fiscal printer asks of the customer's paper, and what was typed. */
  need: { z: boolean; doc: boolean } | null
  rtZ: string
  rtDoc: string

  write(fields: Partial<Pick<Refund, 'number' | 'method' | 'reason' | 'rtZ' | 'rtDoc'>>): void
  find(): Promise<void>
  take(lineId: string, qty: number): void
  issue(): Promise<void>
}

const wholeNumber = (text: string) => Number.parseInt(text, 10) || 0

export const leftOf = ({ refunded_qty }: Sale, { id, qty }: Sale['items'][number]) =>
  toThousandths(Math.max(0, qty - (refunded_qty[id] ?? 0)))

/** Takes back what a receipt sold. What it comes to, only the till says. */
export const createRefund = (onDone: (text: string) => void) =>
  createStore<Refund>((set, get) => {
    const { t } = translator
    /** Counts the questions for an amount: only the latest one is answered. */
    let asked = 0

    function request() {
      const { sale, chosen } = get()
      if (!sale) return null
      const items = sale.items.flatMap(({ id }) => (chosen[id] ? { order_item_id: id, qty: chosen[id] } : []))
      const { receipt_number: number, receipt_year: year } = sale.receipt
      return items.length ? { number, year: year ?? undefined, items } : null
    }

    async function compute() {
      const own = ++asked
      const refund = request()
      if (!refund) return set({ total: null, ways: [], points: 0, computing: false })
      set({ computing: true, error: null })
      try {
        const answer = await api.invoke('db:receipts:refund-preview', refund)
        if (own !== asked) return
        if (!answer.ok) return set({ total: null, ways: [], points: 0, error: refundRefusalText(answer) })
        const { ways, points } = answer
        set({ ways, points, total: r2(ways.reduce((sum, { amount }) => sum + amount, 0)) })
      } catch (error) {
        if (own === asked) set({ total: null, ways: [], points: 0, error: messageOf(error) })
      } finally {
        if (own === asked) set({ computing: false })
      }
    }

    async function find() {
      const { number } = get()
      set({ error: null })
      if (!/[1-9]/.test(number)) return
      const asked = readReceiptNumber(number)
      const sale = asked && (await api.invoke('db:receipts:refund-lookup', asked).catch(() => null))
      if (!sale?.ok) {
        const elsewhere = sale?.till ? [t('pos.refund.other_till', { till: sale.till })] : []
        return set({ error: [t('pos.refund.not_found'), ...elsewhere].join('. ') })
      }
      set({ sale, chosen: {} })
      await compute()
    }

    async function issue() {
      const { ways, submitting, method, reason, need, rtZ, rtDoc } = get()
      const refund = request()
      if (!refund || !isPriced(get()) || submitting) return
      set({ submitting: true })
      try {
        if (!(await requireSupervisor('refund'))) return
        const answer = await api.invoke('db:receipts:refund', {
          ...refund,
          method,
          reason: reason.trim() || undefined,
          staffId: staff()?.id,
          ...(need?.z && wholeNumber(rtZ) > 0 && { rtZ: wholeNumber(rtZ) }),
          ...(need?.doc && wholeNumber(rtDoc) > 0 && { rtDoc: wholeNumber(rtDoc) }),
        })
        if (answer.ok) {
          if (method === 'cash' && ways.some(isMoney)) void openDrawer()
          // The open bill may be the one that owes the dishes again.
          readOrder().catch((error) => console.error('[pos] bill after a refund:', error))
          return onDone(t('pos.refund.done', { n: answer.paper_number }))
        }
        if (answer.reason === 'rt_ref_required') {
          const asks = 'need' in answer ? answer.need : null
          return set({ need: asks ?? { z: true, doc: true }, error: t('pos.refund.rt_ref_needed') })
        }
        set({ error: refundRefusalText(answer) })
      } catch (error) {
        // It may stand all the same: the receipt says what can still come back.
        await find()
        set({ error: messageOf(error) })
      } finally {
        set({ submitting: false })
      }
    }

    return {
      number: '',
      sale: null,
      chosen: {},
      method: 'cash',
      reason: '',
      total: null,
      ways: [],
      points: 0,
      computing: false,
      submitting: false,
      error: null,
      need: null,
      rtZ: '',
      rtDoc: '',

      write: set,
      find,
      take(lineId, qty) {
        const { sale, chosen } = get()
        const line = sale?.items.find(({ id }) => id === lineId)
        if (!line) return
        const tap = { left: leftOf(sale!, line), chosen: chosen[lineId] ?? 0, asked: qty }
        set({ chosen: { ...chosen, [lineId]: chosenOf(line, tap) } })
        void compute()
      },
      issue,
    }
  })

const REASONS = {
  exceeds_original: 'pos.refund.exceeds',
  qty_exceeds_sold: 'pos.refund.qty_exceeds',
  refund_in_progress: 'pos.refund.in_progress',
  no_items: 'pos.refund.no_items',
  not_found: 'pos.refund.not_found',
  gift_card_empty: 'pos.gift_card_empty',
  gift_card_unknown: 'cloud_check.offline',
} as const

function refundRefusalText({ code, reason, message }: Refusal): string {
  if (reason && Object.hasOwn(REASONS, reason)) return translator.t(REASONS[reason as keyof typeof REASONS])
  return isFiscalErrorCode(code) || message
    ? formatFiscalError(code, message)
    : reason || translator.t('common.error')
}
