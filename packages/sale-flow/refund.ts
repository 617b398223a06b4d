import { scheduleCustomersPush } from '@zoltpos/cloud-sync/people/customers'
import { uploadReceiptAsync } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { r2 } from '@zoltpos/pos-core/money'
import { localDateISO, readStamp } from '@zoltpos/pos-core/time'
import { comandaPrinter } from '@zoltpos/pos-services/kitchen/paper'
import { perTill } from '@zoltpos/runtime/memory'
import { type FdmOutcome, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { findSale, prepareRefund, type RefundRequest, refundedTotal, soldItems } from './prepare-refund'
import { refundSlip } from './refund-slip'
import { refundedQtyByItem } from './refund-stock'
import { lateChange, signThenWrite } from './signed-changes'
import type { WrittenReceipt } from './write-receipt'
import { type AskedRefund, REFUND } from './write-refund'

export function lookUpRefund({ db, clock }: Till, asked: { number: number; year?: number }) {
  const receipt = findSale(db, asked, clock.now())
  if (!receipt) return { ok: false, reason: 'not_found' } as const
  const { id, order_id, receipt_number, receipt_year, total, payment_method } = receipt
  return {
    ok: true,
    receipt: {
      id,
      order_id,
      receipt_number,
      receipt_year,
      total,
      payment_method,
      refunded_total: refundedTotal(db, id),
    },
    items: soldItems(db, order_id),
    refunded_qty: refundedQtyByItem(db, id),
  } as const
}

export function previewRefund({ db, clock }: Till, request?: RefundRequest | null) {
  const refund = prepareRefund(db, request ?? { number: 0, items: [] }, clock.now())
  if (!refund.ok) return refund
  return {
    ok: true,
    total: refund.total,
    lines: refund.lines.map(({ src, qty, unitEff }) => ({
      order_item_id: src.id,
      qty,
      unit: unitEff,
      total: r2(qty * unitEff),
    })),
  } as const
}

const METHODS = ['cash', 'card', 'mixed', 'voucher'] as const

/** Source receipts whose refund is at a fiscal device now. */
export const refundsInProgress = perTill(() => new Set<string>())

export async function refundReceipt(till: Till, request: RefundRequest) {
  const late = lateRefund(till, request)
  if (late) return answerOf(till, late)
  const refund = prepareRefund(till.db, request, till.clock.now())
  if (!refund.ok) return refund
  const method = METHODS.find((known) => known === request.method)
  if (!method) return { ok: false, reason: 'invalid_method' } as const
  const { id } = refund.source
  const running = refundsInProgress(till)
  if (running.has(id)) return { ok: false, reason: 'refund_in_progress' } as const
  running.add(id)
  try {
    const asked = { refund, request: { ...request, method } }
    const done = await signThenWrite(till, REFUND, { id, asked }, () => sign(till, asked))
    return done.ok ? answerOf(till, { ...done, asked }) : done
  } finally {
    running.delete(id)
  }
}

/** The same refund, asked again because it was signed but could not be written. */
function lateRefund(till: Till, request: RefundRequest) {
  const source = findSale(till.db, request, till.clock.now())
  const late = source && lateChange(till, REFUND, source.id)
  return late && JSON.stringify(late.asked.request) === JSON.stringify(request) ? late : null
}

async function sign({ fiscal }: Till, { refund: { source, lines, total }, request }: AskedRefund) {
  const { staffId = null, method } = request
  const soldAt = readStamp(source.created_at)
  const printed = await fiscal.italian.refund({
    receiptId: source.id,
    rtRef: source.rt_ref,
    createdAt: soldAt === null ? '' : localDateISO(soldAt),
    rtZ: request.rtZ ?? null,
    rtDoc: request.rtDoc ?? null,
    items: lines.map(({ src, qty, unitEff }) => ({
      name: src.product_name,
      qty,
      unitPrice: unitEff,
      vatRate: src.vat_rate,
    })),
    method,
    refundTotal: total,
  })
  if (!printed.ok) return printed

  try {
    const signed = await fiscal.belgian.signRefund({
      originalReceiptId: source.id,
      lines: lines.map(({ src, qty, unitEff }) => ({
        productId: src.product_id,
        name: src.product_name,
        qty,
        unitPrice: r2(unitEff),
        vatRate: src.vat_rate,
      })),
      payments: [{ media: method, amount: total }],
      full: Math.abs(total - source.total) <= 0.005,
      staffId,
    })
    return { ok: true, signed } as const
  } catch (error) {
    return fdmFailure(error)
  }
}

interface WrittenRefund {
  asked: AskedRefund
  signed: FdmOutcome | null
  written: WrittenReceipt
}

/** What follows a refund that stands, and what the cashier is told. */
function answerOf(till: Till, { asked: { refund, request }, signed, written }: WrittenRefund) {
  till.cloud.flush('loyalty')
  scheduleCustomersPush(till)
  if (till.cloud.token()) void uploadReceiptAsync(till, written.id)
  const footer = signed?.footer ?? []
  comandaPrinter(till, refundSlip(refund, written, request.method, footer), 'receipt')
  return {
    ok: true,
    ...written,
    total: -refund.total,
    fdm: signed && { footer, qr: signed.qr, messages: signed.messages },
  } as const
}
