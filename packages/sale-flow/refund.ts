import { scheduleCustomersPush } from '@zoltpos/cloud-sync/people/customers'
import { queueLoyaltyAdjust } from '@zoltpos/cloud-sync/people/loyalty'
import { uploadReceiptAsync } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { logActivity } from '@zoltpos/local-db/activity'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { r2 } from '@zoltpos/pos-core/money'
import { localDateISO, readStamp } from '@zoltpos/pos-core/time'
import { type VatBreakdown, vatBreakdown } from '@zoltpos/pos-core/vat'
import { applyRefundLoyalty } from '@zoltpos/pos-services/customers/loyalty'
import { comandaPrinter } from '@zoltpos/pos-services/kitchen/paper'
import type { ReceiptRow } from '@zoltpos/receipt/receipt-row'
import { perTill } from '@zoltpos/runtime/memory'
import { type FdmOutcome, fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import { linkFdmEvent } from './fiscal-links'
import {
  findSale,
  type PreparedRefund,
  prepareRefund,
  type RefundRequest,
  refundedTotal,
  soldItems,
} from './prepare-refund'
import { refundSlip } from './refund-slip'
import { putBack, type RefundedLine, refundedQtyByItem } from './refund-stock'
import { type WrittenReceipt, writeReceipt } from './write-receipt'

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
type Method = (typeof METHODS)[number]

/** Source receipts whose refund is at a fiscal device now. */
export const refundsInProgress = perTill(() => new Set<string>())

export async function refundReceipt(till: Till, request: RefundRequest) {
  const refund = prepareRefund(till.db, request, till.clock.now())
  if (!refund.ok) return refund
  const method = METHODS.find((known) => known === request.method)
  if (!method) return { ok: false, reason: 'invalid_method' } as const
  const running = refundsInProgress(till)
  if (running.has(refund.source.id)) return { ok: false, reason: 'refund_in_progress' } as const
  running.add(refund.source.id)
  try {
    return await performRefund(till, refund, { ...request, method })
  } finally {
    running.delete(refund.source.id)
  }
}

type Asked = RefundRequest & { method: Method }

async function performRefund(till: Till, refund: PreparedRefund, request: Asked) {
  const { source, lines, total } = refund
  const { staffId = null, method } = request
  const soldAt = readStamp(source.created_at)
  const printed = await till.fiscal.italian.refund({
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

  let fdm: FdmOutcome | null
  try {
    fdm = await till.fiscal.belgian.signRefund({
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
  } catch (error) {
    return fdmFailure(error)
  }

  const written = write(till, refund, request, fdm)
  till.cloud.flush('loyalty')
  scheduleCustomersPush(till)
  if (till.cloud.token()) void uploadReceiptAsync(till, written.id)
  const footer = fdm?.footer ?? []
  comandaPrinter(till, refundSlip(refund, written, method, footer), 'receipt')
  return {
    ok: true,
    ...written,
    total: -total,
    fdm: fdm && { footer, qr: fdm.qr, messages: fdm.messages },
  } as const
}

function write(till: Till, refund: PreparedRefund, request: Asked, fdm: FdmOutcome | null): WrittenReceipt {
  const { source, total } = refund
  const { method, reason, staffId } = request
  const now = till.clock.now()
  const fiscal_footer = fdm?.footer ?? []
  try {
    return till.db.write((tx) => {
      const written = writeReceipt(
        tx,
        {
          order_id: source.order_id,
          payment_method: method,
          amount_cash: method === 'cash' ? -total : 0,
          amount_card: method === 'card' ? -total : 0,
          amount_change: 0,
          total: -total,
          vat_breakdown: vatGivenBack(refund),
          notes: `RESO scontrino ${source.receipt_number}/${source.receipt_year}${reason ? ` — ${reason}` : ''}`,
          fiscal_footer,
          rt_ref: null,
          lottery_code: null,
          refund_of: source.id,
          split_lines: putBack(tx, source.order_id, storedLines(refund)),
          split_mode: 'refund',
          training: false,
          cloud_status: 'pending',
        },
        [{ media: method === 'cash' ? 'cash' : 'card', amount: -total }],
        { now, log: till.log },
      )
      linkFdmEvent(tx, till.log, fdm?.eventId, written.id, 'refund')
      takeLoyaltyBack(tx, till, source, written.id, total)
      logActivity(till, {
        staff_id: staffId,
        action: 'receipt.refund',
        entity: 'receipt',
        entity_id: written.id,
        details: {
          refund_of: source.id,
          original_number: source.receipt_number,
          total: -total,
          method,
          reason,
        },
      })
      return written
    })
  } catch (error) {
    logActivity(till, {
      staff_id: staffId,
      action: 'receipt.write_failed',
      entity: 'order',
      entity_id: source.order_id,
      details: { total: -total, fiscal_footer, rt_ref: null, error: messageOf(error) },
    })
    throw error
  }
}

const storedLines = ({ lines }: PreparedRefund): RefundedLine[] =>
  lines.map(({ src, qty, unitEff }) => ({
    order_item_id: src.id,
    product_id: src.product_id,
    product_name: `RESO ${src.product_name}`,
    qty: -qty,
    unit_price: r2(unitEff),
    vat_rate: src.vat_rate,
    notes: null,
  }))

/**
 * Computed as the bill of what comes back, then turned round: a credit line among the goods would otherwise end up
 * at the wrong rate.
 */
function vatGivenBack({ lines, total }: PreparedRefund): VatBreakdown {
  const bill = vatBreakdown(
    lines.map(({ src, qty, unitEff }) => ({ qty, unit_price: unitEff, vat_rate: src.vat_rate })),
    total,
  )
  return Object.fromEntries(
    Object.entries(bill).map(([rate, { base, vat }]) => [rate, { base: 0 - base, vat: 0 - vat }]),
  )
}

function takeLoyaltyBack(tx: Tx, till: Till, source: ReceiptRow, refundId: string, refundTotal: number) {
  const taken = tx.attempt(() => {
    const points = applyRefundLoyalty(tx, {
      origReceiptId: source.id,
      refundReceiptId: refundId,
      refundTotal,
    })
    if (points > 0) queueLoyaltyAdjust(tx, source.loyalty_customer_id, -points, 'refund')
  })
  if (!taken.ok) till.log.error('[loyalty] refund reversal failed:', taken.error)
}
