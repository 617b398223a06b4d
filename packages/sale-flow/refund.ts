import { scheduleCustomersPush } from '@zoltpos/cloud-sync/people/customers'
import { uploadReceiptAsync } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { finishEarlier, madeUnattended, signThenWrite } from '@zoltpos/fiscal-engine/signed-record'
import { type Errand, errandsOf } from '@zoltpos/local-db/errands'
import { r2 } from '@zoltpos/pos-core/money'
import { localDateISO, readStamp } from '@zoltpos/pos-core/time'
import { comandaPrinter } from '@zoltpos/pos-services/kitchen/paper'
import { perTill } from '@zoltpos/runtime/memory'
import { type FiscalAnswer, type FiscalFailure, type RtRefusal, signedBy } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { findSale, prepareRefund, type RefundRequest, refundedTotal, soldItems } from './prepare-refund'
import { refundSlip } from './refund-slip'
import { refundedQtyByItem } from './refund-stock'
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
  const made = await madeBefore(till, request)
  if (made) return answerOf(till, made)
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
    const done = await signThenWrite(till, REFUND, { subject: id, asked }, (errand) =>
      sign(till, asked, errand),
    )
    return done.ok ? answerOf(till, { ...done, asked }) : done
  } finally {
    running.delete(id)
  }
}

/** The record of the same refund, when it was made without the cashier: its answer got lost. */
async function madeBefore(till: Till, request: RefundRequest) {
  const source = findSale(till.db, request, till.clock.now())
  if (!source || errandsOf(till.db, REFUND.kind, source.id).length === 0) return null
  const isSame = (asked: AskedRefund) => JSON.stringify(asked.request) === JSON.stringify(request)
  await finishEarlier(till, REFUND, source.id, isSame)
  return madeUnattended(till, REFUND, source.id, isSame)
}

async function sign(
  { fiscal }: Till,
  { refund: { source, lines, total }, request }: AskedRefund,
  errand: Errand,
): Promise<FiscalAnswer | RtRefusal | FiscalFailure> {
  const { staffId = null, method } = request
  const soldAt = readStamp(source.created_at)
  const printed = await fiscal.italian.refund(
    {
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
    },
    errand,
  )
  if (!printed.ok) return printed

  const refund = {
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
  }
  return signedBy(fiscal.belgian.signRefund(refund, errand))
}

interface WrittenRefund {
  asked: AskedRefund
  answer: FiscalAnswer
  written: WrittenReceipt
}

/** What follows a refund that stands, and what the cashier is told. */
function answerOf(till: Till, { asked: { refund, request }, answer: { fdm }, written }: WrittenRefund) {
  till.cloud.flush('loyalty')
  scheduleCustomersPush(till)
  if (till.cloud.token()) void uploadReceiptAsync(till, written.id)
  const footer = fdm?.footer ?? []
  const slip = refundSlip(refund, written, request.method, footer)
  comandaPrinter(till, slip, 'receipt', `n° ${written.receipt_number}`)
  return {
    ok: true,
    ...written,
    total: -refund.total,
    fdm: fdm && { footer, qr: fdm.qr, messages: fdm.messages },
  } as const
}
