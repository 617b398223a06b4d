/*
 * Ties the names of channels to the functions that do the work for receipts, cash, invoices, days
 * and PDFs. No rule of a sale is decided here: a handler adds the till, or only its database, to
 * what the caller sent and gives the answer back as it comes, promise or not. Arguments go on
 * unchecked, so a refusal has to come from the function behind the channel.
 */
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { receiptById } from '@zoltpos/receipt/receipt-row'
import { addCashMovement, cashSummary, type NewMovement } from '@zoltpos/sale-flow/cash'
import { createReceipt } from '@zoltpos/sale-flow/create-receipt'
import {
  createInvoice,
  type InvoiceFilter,
  type InvoiceRequest,
  listInvoices,
} from '@zoltpos/sale-flow/invoice'
import { correctPayment, type PaymentCorrection } from '@zoltpos/sale-flow/payment-correction'
import type { RefundRequest } from '@zoltpos/sale-flow/prepare-refund'
import { nextReceiptNumber } from '@zoltpos/sale-flow/receipt-numbers'
import {
  countForOrder,
  type HistoryFilter,
  listDays,
  listReceipts,
  receiptDetail,
  receiptHistory,
} from '@zoltpos/sale-flow/receipt-queries'
import { lookUpRefund, previewRefund, refundReceipt } from '@zoltpos/sale-flow/refund'
import { voidReceipt } from '@zoltpos/sale-flow/void-receipt'
import type { Till } from '@zoltpos/till/till'
import { precontoPdf, receiptDocument, receiptPaper } from './documents'
import { type EmailRequest, emailReceipt } from './email'

/**
 * Handlers read the till when they are called, not when this map is built, so a cloud or a clock
 * that is exchanged on the same till later takes effect without building it again. Callers look
 * handlers up by these strings, and a renamed one is no longer found. The next number is asked for
 * with the year of the till's clock in local time, so the numbering turns with the local new year.
 */
export const receiptChannels = (till: Till) => ({
  'db:receipts:create': (sale: SaleRequest) => createReceipt(till, sale),

  'db:receipts:refund-lookup': (receipt: { number: number; year?: number }) => lookUpRefund(till, receipt),
  'db:receipts:refund-preview': (refund?: RefundRequest | null) => previewRefund(till, refund),
  'db:receipts:refund': (refund: RefundRequest) => refundReceipt(till, refund),
  'db:receipts:void': (receiptId: string, reason?: string | null, staffId?: string | null) =>
    voidReceipt(till, receiptId, reason, staffId),
  'db:receipts:correct-payment': (correction: PaymentCorrection) => correctPayment(till, correction),

  'db:receipts:count-for-order': (orderId: string) => countForOrder(till.db, orderId),
  'db:receipts:next-number': () => nextReceiptNumber(till.db, new Date(till.clock.now()).getFullYear()),
  'db:receipts:list': (filter?: { date?: string } | null) => listReceipts(till.db, filter),
  'db:receipts:get': (receiptId: string) => receiptById(till.db, receiptId),
  'db:receipts:history': (filter?: HistoryFilter | null) => receiptHistory(till.db, filter),
  'db:receipts:detail': (receiptId: string) => receiptDetail(till.db, receiptId),
  'db:receipts:paper': (receiptId: string) => receiptPaper(till, receiptId),
  'db:day:list': (limit?: number | null) => listDays(till.db, limit),
  'pdf:preconto': (orderId: string) => precontoPdf(till, orderId),
  'receipt:email': (request: EmailRequest) => emailReceipt(till, request),
  'pdf:receipt': (receiptId: string) => receiptDocument(till, receiptId),

  'db:cash:add': (movement: NewMovement) => addCashMovement(till, movement),
  'db:cash:summary': () => cashSummary(till),

  'db:invoices:create-from-receipt': (invoice: InvoiceRequest) => createInvoice(till, invoice),
  'db:invoices:list': (filter?: InvoiceFilter | null) => listInvoices(till.db, filter),
})
