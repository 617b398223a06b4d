import type { TicketLine } from '@zoltpos/till/ticket-line'

interface DocumentData {
  lang?: string | null
  restaurantName: string
  restaurantAddress?: string
  restaurantVat?: string
  /** ISO 8601. */
  createdAt: string
  tableName?: string | null
  customerName?: string | null
  items: { product_name: string; qty: number; unit_price: number; vat_rate: number }[]
  subtotal: number
  vat: number
  total: number
  grossTotal?: number
  discount?: number
  promoTotal?: number
  prepaid?: number
}

export type PrecontoData = DocumentData

export interface ReceiptData extends DocumentData {
  receiptNumber: number
  vatBreakdown: Record<string, { base: number; vat: number }>
  paymentMethod: string
  amountCash: number
  amountCard: number
  amountChange: number
  receiptFooter?: string | null
}

export async function renderTicketPDF(_lines: TicketLine[]): Promise<Buffer> {
  throw new Error('not built: renderTicketPDF')
}

export async function renderReceiptPDF(_receipt: ReceiptData): Promise<Buffer> {
  throw new Error('not built: renderReceiptPDF')
}

export async function renderPrecontoPDF(_bill: PrecontoData): Promise<Buffer> {
  throw new Error('not built: renderPrecontoPDF')
}
