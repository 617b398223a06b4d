import type { MediaRow } from '@zoltpos/closure/media-report'
import type { ReceiptRow } from '@zoltpos/sale-flow/receipt-row'
import type { CreatedReceipt, SaleRefusal, SaleRequest, SentPayment } from '@zoltpos/sale-flow/sale'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'

const notBuilt = (name: string): never => {
  throw new Error(`not built: ${name}`)
}

type Refused<R extends string = string> = { ok: false; reason: R; message?: string }

type FiscalRefusal = {
  ok: false
  fiscal_error: true
  reason?: string
  code?: string
  retryable?: boolean
  message?: string
  need?: { z: boolean; doc: boolean }
  known?: { z?: string | number | null; doc?: string | number | null }
}

export interface RefundRequest {
  number: number
  /** The running year when absent. */
  year?: number
  items: { order_item_id: string; qty: number }[]
  method?: 'cash' | 'card'
  reason?: string | null
  staffId?: string | null
  /** Closure and document number, read off the customer's paper. */
  rtZ?: number | null
  rtDoc?: number | null
}

interface SoldLine {
  id: string
  product_id: string | null
  product_name: string
  qty: number
  unit_price: number
  vat_rate: number
  discount_value: number
  discount_type: string | null
}

type WithOrder = ReceiptRow & { type: string | null; table_id: string | null }

export const receiptChannels = (_till: Till) => ({
  'db:receipts:create': async (_sale: SaleRequest): Promise<CreatedReceipt | SaleRefusal> =>
    notBuilt('db:receipts:create'),

  'db:receipts:refund-lookup': (_receipt: {
    number: number
    year?: number
  }):
    | Refused
    | {
        ok: true
        receipt: Pick<
          ReceiptRow,
          'id' | 'order_id' | 'receipt_number' | 'receipt_year' | 'total' | 'payment_method'
        > & { refunded_total: number }
        items: SoldLine[]
        refunded_qty: Record<string, number>
      } => notBuilt('db:receipts:refund-lookup'),
  'db:receipts:refund-preview': (
    _refund?: RefundRequest,
  ):
    | Refused
    | {
        ok: true
        total: number
        lines: { order_item_id: string; qty: number; unit: number; total: number }[]
      } => notBuilt('db:receipts:refund-preview'),
  'db:receipts:refund': async (
    _refund: RefundRequest,
  ): Promise<
    | Refused
    | FiscalRefusal
    | {
        ok: true
        id: string
        receipt_number: number
        receipt_year: number
        total: number
        fdm: { footer: string[]; qr: string | null; messages?: string[] } | null
      }
  > => notBuilt('db:receipts:refund'),

  'db:receipts:void': (
    _receiptId: string,
    _reason?: string | null,
    _staffId?: string | null,
  ): { ok: true } | Refused | FiscalRefusal => notBuilt('db:receipts:void'),
  'db:receipts:correct-payment': async (_correction: {
    receiptId: string
    payments: SentPayment[]
    staffId?: string | null
  }): Promise<{ ok: true; correction_id: string } | Refused | FiscalRefusal> =>
    notBuilt('db:receipts:correct-payment'),

  'db:receipts:count-for-order': (_orderId: string): number => notBuilt('db:receipts:count-for-order'),
  'db:receipts:next-number': (): { number: number; year: number } => notBuilt('db:receipts:next-number'),
  'db:receipts:list': (_filter?: { date?: string }): WithOrder[] => notBuilt('db:receipts:list'),
  'db:receipts:get': (_receiptId: string): ReceiptRow | undefined => notBuilt('db:receipts:get'),
  'db:receipts:history': (_filter?: {
    number?: number
    date?: string
    limit?: number
  }): (Pick<
    WithOrder,
    | 'id'
    | 'order_id'
    | 'receipt_number'
    | 'receipt_year'
    | 'total'
    | 'payment_method'
    | 'voided'
    | 'created_at'
    | 'refund_of'
    | 'type'
    | 'table_id'
  > & { order_status: string | null; table_name: string | null; item_count: number })[] =>
    notBuilt('db:receipts:history'),
  'db:receipts:detail': (
    _receiptId: string,
  ):
    | Refused<'not_found'>
    | {
        ok: true
        receipt: WithOrder & {
          order_status: string | null
          guests: number | null
          price_list: number | null
          discount_type: string | null
          discount_value: number | null
          prepaid_total: number | null
          order_notes: string | null
          customer_id: string | null
          table_name: string | null
        }
        items: (SoldLine & {
          order_id: string
          notes: string | null
          course: number | null
          status: string
          created_at: string
        })[]
        receipts_on_order: number
      } => notBuilt('db:receipts:detail'),
  'db:receipts:paper': async (
    _receiptId: string,
  ): Promise<(TicketLine | (TicketLine & { png: string }))[] | null> => notBuilt('db:receipts:paper'),
  'db:day:list': (_limit?: number): { date: string; revenue: number; receipts_count: number }[] =>
    notBuilt('db:day:list'),

  'pdf:preconto': async (_orderId: string): Promise<{ url: string; qr: string }> => notBuilt('pdf:preconto'),
  'pdf:receipt': async (_receiptId: string): Promise<{ url: string; qr: string; source: 'cloud' | 'lan' }> =>
    notBuilt('pdf:receipt'),

  'db:cash:add': async (_movement: {
    type: 'opening' | 'in' | 'out'
    amount: number
    reason?: string | null
    staffId?: string | null
  }): Promise<{ ok: true } | Refused | FiscalRefusal> => notBuilt('db:cash:add'),
  'db:cash:summary': (): {
    date: string
    opening: number
    cash_in: number
    cash_out: number
    cash_sales: number
    expected: number
    movements: {
      id: string
      type: 'opening' | 'in' | 'out'
      amount: number
      reason: string | null
      created_at: string
      staff_name: string | null
      training: number
    }[]
    media: MediaRow[]
  } => notBuilt('db:cash:summary'),

  'db:invoices:create-from-receipt': (_invoice: {
    receipt_id: string
    customer: Record<string, string | null | undefined>
    customer_id?: string | null
    notes?: string | null
    staff_id?: string | null
  }):
    | { ok: true; id: string; number: number; year: number }
    | (Refused & { id?: string; missing?: string[] }) => notBuilt('db:invoices:create-from-receipt'),
  'db:invoices:list': (_filter?: {
    from?: string
    to?: string
    limit?: number
  }): {
    id: string
    invoice_number: number
    invoice_year: number
    customer_name: string
    customer_vat: string | null
    total: number
    sdi_status: string
    created_at: string
    receipt_id: string | null
  }[] => notBuilt('db:invoices:list'),
})
