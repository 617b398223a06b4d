import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2, toCents } from '@zoltpos/pos-core/money'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { chargeId, sumChange, sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { chosenOf } from '@zoltpos/pos-core/weight'
import { createStore } from 'zustand'
import { formatMoney } from '../../format/money'
import type { PendingCardAuth } from '../../payment/card-auths'
import type { CloseRecord } from '../../payment/payable'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { createReceiptWithIntegrity } from '../../state/create-receipt'
import { uiConfirm, uiError } from '../../state/dialogs'
import { printerFaultText, refusalReason } from '../../state/fiscal-texts'
import { holdIdle } from '../../state/idle-holds'
import { shouldPrintPaperReceipt } from '../../state/receipt-delivery'
import { requireSupervisor } from '../../state/supervisor'
import { newUuid } from '../../state/uuid'
import { currentBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { closeTicket } from '../closing/close-ticket'
import { openDrawer } from '../closing/drawer'
import { watchReceipts } from '../closing/lost-answer'
import { keepCharge } from '../closing/money-taken'
import { refusalText } from '../closing/sale-refusal'
import { closeDialog, dialogData } from '../dialogs/open'
import { registerFlags } from '../flags'
import { finishSale } from '../leaving'
import { tell } from '../message'
import { openSplit, readOrder } from '../order'
import { tellOtherMode } from '../other-mode'
import { isAvoirLine, staff } from '../sale'
import { usePosScreenStore } from '../screen'
import { notCancelledText, tellGivenUp } from '../special/cancel'
import { type Choice, charge, type Part, paymentsFor, sharesOf } from './shares'

const screen = usePosScreenStore
const { t } = translator

/** Amounts below half a cent are nothing. */
const NOTHING = 0.005

export interface Split extends Omit<Choice, 'people'> {
  /** Null: as many as have shared the bill so far, at whatever till, or as sit there. */
  people: number | null
  busy: boolean
  /** Its payment is open. */
  part: Part | null

  choose(mode: Choice['mode']): void
  setPeople(people: number): void
  /** The quantity of a line that the next part pays. */
  take(lineId: string, qty: number): void
  /** Opens the payment of the next part, or records it when it is paid already. */
  proceed(): Promise<void>
  leavePart(): void
  /** True: the part has its receipt. */
  pay(close: CloseRecord): Promise<boolean>
  /** A card was charged for a part that has no receipt. True: it waits on the order for the next try. */
  keepCard(card: PendingCardAuth): Promise<boolean>
  /** Ends the bill although something is left. */
  closeBill(): Promise<void>
}

export function currentShares({ people, ...choice }: Pick<Split, keyof Choice>) {
  const { orderMeta, prepaidLines } = screen.getState()
  const { items, guests } = useCartStore.getState()
  const sharing = people ?? Math.max(2, orderMeta.split_people || guests)
  return sharesOf({ ...choice, people: sharing }, items, currentBill().bill, orderMeta, prepaidLines)
}

/** Whoever has paid for them gets his receipt next. */
const paidDishes = () => screen.getState().prepaidLines.find(({ dishes }) => dishes)?.dishes

/** A table pays in parts, each with a receipt of its own. The order knows them, so that a split can be left and resumed. */
export const createSplit = () =>
  createStore<Split>((set, get) => {
    const { orderId } = useCartStore.getState()

    /** One step at a time. False: another one runs, or it failed. */
    async function once(step: () => Promise<boolean>): Promise<boolean> {
      if (get().busy || !orderId) return false
      set({ busy: true })
      try {
        return await step()
      } catch (error) {
        console.error('[pos] split:', error)
        return refuse(t('pos.close_check_failed', { reason: messageOf(error) }))
      } finally {
        set({ busy: false })
      }
    }

    async function record(asked: Part, close?: CloseRecord): Promise<boolean> {
      const release = holdIdle('receipt')
      screen.setState({ closingTicket: true })
      try {
        await fireUnsent(asked)
        const part = (await readOrder()) ? partNow(asked) : asked
        if (!part) return await lookAgain(t('tables.changed_elsewhere'))
        const { prepaidLines, cashRounding } = screen.getState()
        const { used, left } = paymentsFor(part, prepaidLines)
        const charged = charge(part, close, used, cashRounding)
        if (close && close.cash > 0) void openDrawer()
        const answer = await askForReceipt({
          ...requestOf(get(), part),
          ...charged,
          order_id: orderId!,
          payment_id: close?.paymentId ?? newUuid(),
          lottery_code: close?.lotteryCode ?? null,
        })
        if (answer.ok === false) return await explain(answer, close)
        await noteReceipt({ ...part, amount: charged.total })
        screen.setState({ prepaidLines: left })
        if (part.mode === 'items') set({ chosen: paidDishes() ?? {} })
        void print(answer)
        const change = sumChange(charged.payments)
        if (change > 0) tell('ok', `${t('pos.change')}: ${formatMoney(change)}`, 8000)
        const { due, isCovered } = currentBill().bill
        if (due > 0) return true
        if (!isCovered) return await endPaid()
        // The till has closed a paid order itself. One to which somebody else has added stays on its table.
        await api.updateOrder(orderId!, { status: 'closed' }).catch((error) => console.error('[pos]', error))
        finish()
        return true
      } finally {
        screen.setState({ closingTicket: false })
        release()
      }
    }

    /** Others may have paid while the guest looked for money. Null: something was taken off, and he has to give less. */
    function partNow(asked: Part): Part | null {
      const { left, next, byAmount } = currentShares(get())
      if (left >= asked.left - NOTHING) return asked
      const more = toCents(next.amount) - toCents(asked.amount)
      if (more === 0) return next
      // Not every bill can be shared to the cent: whoever pays last makes up for it.
      const isShare = asked.mode === 'equal' && Math.abs(more) === 1 && next.amount < left - NOTHING
      return isShare ? byAmount(asked.amount) : null
    }

    /** What it settled stands with the order. */
    async function noteReceipt(part: Part) {
      const { people } = currentShares(get())
      set({ part: null })
      const order = await readOrder().catch((error) => void console.error('[pos]', error))
      if (order) return
      // Until somebody can read it.
      screen.setState(({ orderMeta }) => ({
        orderMeta: {
          ...orderMeta,
          paid_amount: r2(orderMeta.paid_amount + part.amount),
          split_people: people,
          split_paid_slices: part.slice,
        },
      }))
    }

    /** A card may pay the share while the page is loaded anew: the next one must be as large. */
    async function rememberPeople() {
      const { people } = currentShares(get())
      if (get().mode === 'equal' && people !== screen.getState().orderMeta.split_people)
        await api.updateOrder(orderId!, { split_people: people })
    }

    /** The kitchen gets what it lacks: of a counter sale with its first part, of a table's with the last. */
    async function fireUnsent({ amount }: Part) {
      const isLast = currentShares(get()).left - amount <= NOTHING
      if (registerFlags().kitchenOn && (isLast || !useCartStore.getState().tableId))
        await api
          .fireAll(orderId!, staff()?.id ?? null)
          .catch((error) => console.error('[pos] kitchen:', error))
    }

    /** By a guest at another till, or its answer got lost. */
    async function isPaid({ slice }: Pick<Part, 'slice'>) {
      const order = await readOrder()
      return order !== null && order.split_paid_slices >= slice
    }

    return {
      mode: paidDishes() ? 'items' : 'equal',
      people: null,
      chosen: paidDishes() ?? {},
      busy: false,
      part: null,

      choose: (mode) => set({ mode }),
      setPeople: (people) => set({ people: Math.max(2, people) }),
      take(lineId, asked) {
        const row = currentShares(get()).rows.find(({ line }) => line.id === lineId)
        const qty = row ? chosenOf(row.line, { ...row, asked }) : 0
        const { [lineId]: _, ...others } = get().chosen
        set({ chosen: qty > 0 ? { ...others, [lineId]: qty } : others })
      },
      async proceed() {
        await once(async () => {
          const shown = currentShares(get())
          await persistAllNewItems()
          if (await isPaid(shown)) {
            await openSplit()
            tell('err', t('pos.total_realigned', { amount: formatMoney(currentBill().amountDue) }), 6000)
            return false
          }
          if (useCartStore.getState().items.some(isAvoirLine)) return refuse(t('pos.avoir.close_first'))
          const { next, left } = currentShares(get())
          if (next.amount <= 0 || next.amount - left > NOTHING) return false
          const { used } = paymentsFor(next, screen.getState().prepaidLines)
          if (sumPayments(used) >= next.amount) return record(next)
          await rememberPeople()
          set({ part: next })
          return true
        })
      },
      leavePart() {
        if (!get().busy) set({ part: null })
      },
      pay: (close) =>
        once(async () => {
          const { part } = get()
          return part !== null && record(part, close)
        }),
      async keepCard(card) {
        const place = await keepCharge(card)
        const waits = screen.getState().prepaidLines.some(({ id }) => id === chargeId(card))
        // The charge is on a receipt that this register didn't hear of.
        if (place !== 'refused' && !waits) await lookAgain(writtenAlready(t('common.error')))
        return place !== 'refused'
      },
      async closeBill() {
        const { left, prepaid, byAmount } = currentShares(get())
        const lost = r2(left - prepaid)
        const question = t('pos.split_close_unpaid_confirm', { amount: formatMoney(lost) })
        if (lost > NOTHING && !((await uiConfirm(question)) && (await requireSupervisor('ticket_cancel'))))
          return
        await once(async () => {
          // What was taken already gets its receipt.
          if (prepaid > 0 && !(await record(byAmount(prepaid)))) return false
          if (!dialogData('split')) return true
          if (lost <= NOTHING) return await endPaid()
          // Somebody may have paid or ordered while the cashier was asked.
          if ((await readOrder()) && Math.abs(currentShares(get()).left - lost) > NOTHING)
            return await lookAgain(t('tables.changed_elsewhere'))
          const givenUp = restOf(get(), lost)
          const answer = await api.updateOrder(orderId!, {
            status: 'closed',
            give_up_rest: true,
            given_up_by: staff()?.id,
          })
          if (!answer.ok) return await explainOpen(answer)
          finish()
          void tellGivenUp(givenUp)
          return true
        })
      },
    }
  })

/** What nobody pays for. */
function restOf(choice: Split, total: number) {
  const { orderId, tableName } = useCartStore.getState()
  const { rows } = currentShares(choice)
  return {
    order_id: orderId!,
    customer_name: screen.getState().orderMeta.customer?.name ?? null,
    table_name: tableName,
    total,
    items: rows
      .filter(({ left }) => left > 0)
      .map(({ line, left }) => ({
        product_name: line.product_name,
        qty: left,
        unit_price: line.unit_price,
      })),
  }
}

function requestOf(choice: Split, { mode, slice }: Part): Omit<SaleRequest, 'order_id'> {
  const { people } = currentShares(choice)
  const { bill } = currentBill()
  const note = { slice, total: people }
  return {
    clock_staff_id: staff()?.id,
    split_mode: mode,
    split_people: people,
    split_paid_slices: slice,
    notes: mode === 'equal' ? t('pos.split_equal_note', note) : t('pos.split_items_note'),
    promo_total: bill.promo,
    discount_total: bill.orderDiscount,
    cash_rounding: screen.getState().cashRounding,
    coupon_code: screen.getState().orderMeta.coupon_code,
  }
}

async function askForReceipt(sale: SaleRequest) {
  const wasWritten = await watchReceipts(sale.order_id)
  try {
    return await createReceiptWithIntegrity(sale)
  } catch (error) {
    if (!(await wasWritten())) throw error
    // Only the answer got lost: asked again, the till gives the same one.
    return createReceiptWithIntegrity(sale)
  }
}

/** Another till was faster, or an earlier answer got lost: what the order says counts. */
const writtenAlready = (reason: string) => t('pos.receipt_written_despite_error', { reason })

/** Why a part got no receipt. */
function explain(
  answer: Extract<Awaited<ReturnType<typeof askForReceipt>>, { ok: false }>,
  close?: CloseRecord,
) {
  if (answer.reason === 'already_paid') return lookAgain(writtenAlready(answer.message ?? answer.reason))
  if ('integrity_cancelled' in answer) return false
  const text = refusalText(answer, 'slice', close)
  return answer.reason === 'order_changed' ? lookAgain(text) : refuse(text)
}

/** Why a bill that somebody gives up stays open. */
function explainOpen(answer: Extract<Awaited<ReturnType<typeof api.updateOrder>>, { ok: false }>) {
  if (tellOtherMode(answer)) return false
  // The cashier may have been a supervisor until a moment ago.
  const needsLeave = answer.reason === 'supervisor_needed'
  if (!needsLeave && answer.reason !== 'fiscal_error') return lookAgain(notCancelledText(answer))
  const reason = needsLeave ? t('supervisor.needed') : refusalReason(answer)
  return refuse(t('pos.close_check_failed', { reason }))
}

async function lookAgain(text: string) {
  void uiError(text)
  const order = await readOrder()
  if (order && hasEnded(order.status)) finish()
  else await openSplit()
  return false
}

/** Nobody waits for the paper; the part is paid without it. */
async function print({ id, rt }: { id: string; rt?: object | null }) {
  const { rtOn, courtesyOn } = screen.getState()
  if (!shouldPrintPaperReceipt({ rtPrinted: Boolean(rt) && rtOn, courtesyEnabled: courtesyOn })) return
  const answer = await api
    .invoke('print:receipt', id)
    .catch((error) => ({ ok: false, reason: 'unknown', message: messageOf(error) }) as const)
  if (!answer.ok) void uiError(printerFaultText(t, answer.reason ?? 'unknown', answer.message))
}

/** As the payment does it: where a credit pays for what the others had, with a receipt of nothing. */
async function endPaid() {
  closeDialog('split')
  await closeTicket({
    paymentId: newUuid(),
    method: 'cash',
    cash: 0,
    card: 0,
    cardMedia: 'card',
    cardAutomatic: false,
    extra: [],
  })
  return true
}

function finish() {
  closeDialog('split')
  finishSale()
}

function refuse(text: string) {
  void uiError(text)
  return false
}
