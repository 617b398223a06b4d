import { sanitizePaymentLines } from '@zoltpos/fiscal-engine/payment-lines'
import { fdmDeviceId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import { keptPayments, ownName } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import type { FdmOutcome } from '@zoltpos/till/fiscal'
import { round2 } from '../amounts'
import type { FdmConfig } from '../device/config'
import { mandatoryMessages } from '../device/screen-messages'
import type { TicketMedium } from '../event'
import { balancePayments, financialLine, type Payment, payName } from '../lines/financials'
import { fdmSaleLines } from '../lines/sale-lines'
import { buildTransaction } from '../lines/transaction'
import type { FdmTill } from '../till'
import { inModuleTurn, sign } from '../turn'
import { settle } from './emission'
import type { Journalled } from './journal'
import { orderCostCenter, orderRow, saleContext, signChanges } from './order-signing'

/** Signs a sale, and before it what changed on its table since the kitchen was told. */
export async function fdmSignSale(till: FdmTill, sale: SaleRequest): Promise<FdmOutcome | null> {
  const { db } = till
  const { order_id: orderId } = sale
  const signed = await inModuleTurn(till, async (turn) => {
    const order = orderRow(db, orderId)
    const staffId = sale.staff_id || sale.clock_staff_id || order?.staff_id || null
    const draft = () => {
      const costCenter = orderCostCenter(db, orderId)
      const transaction = buildTransaction(fdmSaleLines(saleContext(turn, orderId), sale))
      const financials = salePayments(sale, turn.config).map(financialLine)
      return {
        operation: 'SALE' as const,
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
    const { answer } = await settle(turn, draft)
    if (answer) return answer
    await signChanges(turn, orderId, staffId)
    return sign(turn, draft)
  })
  return signed && saleOutcome(signed)
}

const mediumOf = (asked: string | null | undefined): TicketMedium =>
  asked === 'DIGITAL' || asked === 'PAPER_DIGITAL' ? asked : 'PAPER'

export function saleOutcome(signed: Journalled): FdmOutcome {
  const { result, eventId, simulated, training } = signed
  return {
    footer: [...(result.footer ?? [])],
    qr: result.verificationUrl || null,
    ...(result.shortSignature && { shortSignature: result.shortSignature }),
    eventId,
    messages: mandatoryMessages(result),
    ...(simulated && { simulated }),
    ...(training && { training }),
  }
}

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
  if (paid.length === 0) {
    const media = sale.payment_method || 'cash'
    paid.push({ media, name: payName(media, language), amount: sale.total ?? 0 })
  }
  const tip = round2(Number(sale.tip) || 0)
  if (tip > 0) {
    const media = sale.tip_media || 'cash'
    paid.push({ media, name: payName(media, language), amount: tip, amountType: 'TIP' })
  }
  return paid
}
