import type { BelgianPayment } from '@zoltpos/pos-core/fiscal-belgium/payment-types'
import type { Operation } from './operations'
import type { FdmDevice, PosDevice, Turnover, UserTotals } from './reports/report-totals'

// What the module takes and answers. The order of the members is the order in which they are sent.

export const LANGUAGES = ['FR', 'NL', 'EN', 'DE'] as const
export type Language = (typeof LANGUAGES)[number]
export type TicketMedium = 'PAPER' | 'DIGITAL' | 'PAPER_DIGITAL' | 'NONE'
export type VatLabel = 'A' | 'B' | 'C' | 'D' | 'X'
export interface Header {
  language: Language
  vatNo: string
  estNo: string
  posId: string
  posFiscalTicketNo: number
  posDateTime: string
  posSwVersion: string
  terminalId: string
  deviceId: string
  bookingPeriodId: string
  bookingDate: string
  ticketMedium: TicketMedium
  /** The operator's national number. */
  employeeId: string
}

export interface PriceChange {
  groupingId: number
  id: string
  name: string
  /** An "EVENT" change was made on the whole ticket and keeps one grouping id on every line. */
  scope: 'LINE' | 'EVENT'
  type: 'PUBLIC' | 'INTERNAL'
  amount: number
}

export interface VatEntry {
  label: VatLabel
  /** Before the price changes. */
  price: number
  priceChanges?: PriceChange[]
}

export interface Product {
  gtin?: string
  productId: string
  productName: string
  departmentId: string
  departmentName: string
  quantity: number
  quantityType: string
  negQuantityReason?: string
  unitPrice: number
  vats: VatEntry[]
}

export interface TransactionLine {
  lineType: 'SINGLE_PRODUCT' | 'COMPOSITE_PRODUCT'
  mainProduct: Product
  subProducts?: Product[]
  lineTotal: number
}

export interface Transaction {
  transactionLines: TransactionLine[]
  transactionTotal: number
}

export interface CostCenter {
  id: string
  type: string
  reference: string
}

export interface Drawer {
  id: string
  name: string
}

export type AmountType = 'PAYMENT' | 'TIP' | 'ROUNDING' | 'DRAWER_DECLARATION' | 'MONEY_IN_OUT'

export interface Financial {
  id: string
  name: string
  type: BelgianPayment
  provider?: string
  inputMethod: 'AUTOMATIC' | 'MANUAL'
  amount: number
  amountType: AmountType
  reference?: string
  drawer?: Drawer
}

/** Where the module filed an event; refunds and copies name it. */
export interface FdmRef {
  fdmId: string
  fdmDateTime: string
  eventLabel: string
  eventCounter: number
  totalCounter: number
}

export interface EventBody {
  costCenter?: CostCenter
  fdmRef?: FdmRef
  transaction?: Transaction
  financials?: Financial[]
  drawer?: Drawer
  transfer?: Record<'from' | 'to', { costCenter: CostCenter; transaction: Transaction }[]>
  /** Reports only, as the following; X reports have no number and no day. */
  reportNo?: number
  reportBookingDate?: string
  posDevices?: PosDevice[]
  fdmDevices?: FdmDevice[]
  turnover?: Turnover
  users?: UserTotals
}

export type EventInput = Header & EventBody

export interface MessageItem {
  message: string
  extensions?: { code?: string | null; showPos?: string | null } | null
}

export interface VatCalc {
  label: string
  rate: number
  taxableAmount: number
  vatAmount: number
  totalAmount: number
  outOfScope?: boolean
}

export interface SignResult {
  posId: string
  posFiscalTicketNo: number
  posDateTime: string
  terminalId: string | null
  deviceId: string | null
  eventOperation: string
  fdmRef: FdmRef
  fdmSwVersion: string
  digitalSignature: string
  /** Only sales have these three. */
  shortSignature?: string | null
  verificationUrl?: string | null
  vatCalc?: VatCalc[] | null
  bufferCapacityUsed: number
  warnings?: MessageItem[] | null
  informations?: MessageItem[] | null
  footer?: string[] | null
}

export interface FdmStatus {
  device: { fdmId: string; fdmSwVersion: string; fdmDateTime: string; bufferCapacityUsed: number }
  initialized: boolean
  informations: MessageItem[]
  warnings: MessageItem[]
  errors: MessageItem[]
}

/** The module itself, or the simulator in its place. */
export interface FdmClient {
  status(language?: Language): Promise<FdmStatus>
  sign(operation: Operation, input: EventInput, isTraining: boolean): Promise<SignResult>
}
