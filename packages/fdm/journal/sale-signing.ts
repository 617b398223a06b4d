/*
 * Builds the fiscal event of a sale and signs it in one turn of the module. The order is fixed: a
 * trial draft checks the payments, settle finishes what earlier events left open, signChanges
 * signs what changed on the order, and sign comes last. The draft is passed on as a function, so
 * each call reads the cost centre and sale context of that moment.
 */
import { sanitizePaymentLines } from '@zoltpos/fiscal-engine/payment-lines'
import type { Errand } from '@zoltpos/local-db/errands'
import { fdmDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { keptPayments, ownName } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { round2 } from '../amounts'
import type { FdmConfig } from '../device/config'
import type { TicketMedium } from '../event'
import { balancePayments, financialLine, type Payment, payName } from '../lines/financials'
import { fdmSaleLines } from '../lines/sale-lines'
import { buildTransaction } from '../lines/transaction'
import type { FdmTill } from '../till'
import { inModuleTurn, sign } from '../turn'
import { orderCostCenter, orderRow, saleContext, signChanges } from './order-signing'
import { settle } from './settling'

/** Signs a sale, and before it what changed on its table since the kitchen was told. */
export function fdmSignSale(till: FdmTill, sale: SaleRequest, { id: errand }: Errand) {
  const { db } = till
  const { order_id: orderId } = sale
  return inModuleTurn(till, async (turn) => {
    const order = orderRow(db, orderId)
    const staffId = sale.staff_id || sale.clock_staff_id || order?.staff_id || null
    const draft = () => {
      const costCenter = orderCostCenter(db, orderId)
      const context = saleContext(turn, orderId)
      const lines = fdmSaleLines({ ...context, now: sale.priced_at ?? context.now }, sale)
      const transaction = buildTransaction(lines)
      const financials = salePayments(sale, turn.config).map(financialLine)
      return {
        operation: 'SALE' as const,
        errand,
        staffId,
        orderId,
        ticketMedium: mediumOf(sale.ticket_medium),
        deviceId: fdmDeviceId(order?.origin_device),
        body: {
          ...(costCenter && { costCenter }),
          transaction,
          financials: balancePayments(financials, transaction.transactionTotal),
        },
      }
    }
    // Lines that don't add up must be refused before anything else is signed.
    draft()
    // An answer here means this very sale was signed before and only its answer got lost. Going on
    // would sign it a second time.
    const { answer } = await settle(turn, draft)
    if (answer) return answer
    await signChanges(turn, orderId, staffId)
    return sign(turn, draft)
  })
}

/**
 * Null and any unknown wish end as PAPER.
 */
const mediumOf = (asked: string | null | undefined): TicketMedium =>
  asked === 'DIGITAL' || asked === 'PAPER_DIGITAL' ? asked : 'PAPER'

/** Cash lines hold what the shop kept; the change was never in them. */
function salePayments(sale: SaleRequest, { language, drawer }: FdmConfig): Payment[] {
  const lines = keptPayments(sanitizePaymentLines(sale.payments, sale))
  const paid: Payment[] = lines.map(({ media, label, amount, automatic }) => ({
    media,
    name: ownName({ media, label }) ?? payName(media, language),
    amount,
    automatic,
    ...(media === 'cash' && { drawer }),
  }))
  // Without usable lines the whole total counts as one payment. A missing total becomes 0, which
  // balancePayments refuses if the goods cost more than a few cents.
  if (paid.length === 0) {
    const media = sale.payment_method || 'cash'
    paid.push({ media, name: payName(media, language), amount: sale.total ?? 0 })
  }
  // A missing or unreadable tip becomes 0 and gets no line. The tip is marked TIP because
  // balancePayments compares only PAYMENT lines with the total: 20.00 paid with 2.00 tip still
  // balances against 20.00.
  const tip = round2(Number(sale.tip) || 0)
  if (tip > 0) {
    const media = sale.tip_media || 'cash'
    paid.push({ media, name: payName(media, language), amount: tip, amountType: 'TIP' })
  }
  return paid
}
