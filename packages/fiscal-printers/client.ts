import type { Errand } from '@zoltpos/local-db/errands'

/** What every Italian fiscal printer does, whatever it speaks. */
export interface RtClient {
  testConnection(): Promise<{ ok: boolean; message: string; code?: string }>
  status(): Promise<RtStatus>
  signSale(sale: RtSale, errand: Errand, isRefund?: boolean): Promise<RtSignResult>
  /** Not every protocol can void a document. */
  signVoid?(sale: RtSale, errand: Errand): Promise<RtSignResult>
  /** Finds out what became of documents whose end nobody saw, where the printer can tell. */
  settle?(): Promise<unknown>
  printXReport(): Promise<RtSignResult>
  printZReport(): Promise<RtSignResult>
  openDrawer(): Promise<{ ok: boolean; message?: string }>
}

interface RtStatus {
  ok: boolean
  online: boolean
  printerStatus?: string
  serial?: string
  zRepNumber?: number
  message?: string
  raw?: string
}

/** One fiscal document. */
export interface RtSale {
  items: RtSaleItem[]
  payments: RtPayment[]
  lotteryCode?: string
  /** The document that a refund or a void takes back. */
  refundRef?: RtRefundRef
  operator?: string
}

export interface RtSaleItem {
  name: string
  qty: number
  /** Euros, VAT included; negative for a credit line. */
  unitPrice: number
  vatRate: number
  /** Euros off the whole line. */
  discount?: number
  /** Taken as it stands, in place of the one for the VAT rate. */
  department?: number
}

export interface RtPayment {
  type: string
  amount: number
  description?: string
  /** Number of vouchers. */
  qty?: number | null
}

export interface RtRefundRef {
  zNumber: number | string
  docNumber: number | string
  date: string
  serial?: string
}

export interface RtSignResult {
  ok: boolean
  fiscalReceiptNumber?: number
  fiscalReceiptDate?: string
  fiscalReceiptTime?: string
  zRepNumber?: number
  receiptType?: string
  serial?: string
  raw?: string
  /** It came out when it was asked for before, and only its answer was lost. */
  wasFound?: true
}
