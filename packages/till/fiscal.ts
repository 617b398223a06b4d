import type { Errand } from '@zoltpos/local-db/errands'
import { FdmError, fdmErrorDetail } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import type { VatBreakdown } from '@zoltpos/pos-core/vat'
import type { TicketLine } from './ticket-line'

/**
 * The fiscal devices of the shop's country. Every operation answers null when its device is off,
 * the signed outcome when it signed, and throws when the device refused or could not be reached.
 *
 * What gets an errand leaves its trail there before the device can have acted. Asked again with that trail, a door
 * finds out before it asks the device once more.
 */
export interface FiscalDoor {
  belgian: BelgianModule
  italian: ItalianPrinter
}

interface Device {
  /**
   * Finds out about every errand that left a trail, and answers them with a `FiscalAnswer`. What can't be found out now
   * stays as it is.
   */
  settle(): Promise<unknown>
}

/** What the devices answered for an errand, as its row keeps it; null for a device that is off. */
export interface FiscalAnswer<Fdm = FdmOutcome> {
  ok: true
  fdm: Fdm | null
  rt: RtOutcome | null
  /**
   * The printer only said that its last document fits this sale. For an order that another till has cashed, it is that
   * till's.
   */
  found?: true
}

export interface FdmOutcome {
  footer: string[]
  qr: string | null
  shortSignature?: string
  simulated?: true
  training?: true
  eventId?: string
  messages?: string[]
  /** As the module computed it: a menu's articles have rates of their own. */
  vat?: VatBreakdown
}

export interface FdmReports {
  turnover: { eventId: string }
  user: { eventId: string }
  bookingDate: string
  bookingPeriodId: string
  reportNo: number | null
  missingTerminals?: string[]
}

export interface FdmRefund {
  originalReceiptId: string
  lines: {
    productId: string | null
    /** JSON of `OrderedAs`. */
    orderedAs: string | null
    name: string
    /** Of a dish that guests shared, the part that this one had. */
    qty: number
    unitPrice: number
    vatRate: number
    /** What one cost on the bill: an article may have been sold at two prices. */
    soldAt: number
  }[]
  payments: { media: string; amount: number; label?: string | null }[]
  full: boolean
  staffId: string | null
}

/** One line of a receipt. */
export type FdmSoldLine = Omit<FdmRefund['lines'][number], 'unitPrice'>

/** In euros. */
export interface FdmWorth {
  worth: number
  /** What promotions have taken off that. */
  offers: number
}

export interface FdmPaymentCorrection {
  receiptId: string
  before: { media: string; name: string; amount: number }[]
  after: { media: string; name: string; amount: number }[]
  staffId: string | null
}

export interface FdmCashMovement {
  type: 'opening' | 'in' | 'out'
  amount: number
  reason: string | null
  staffId: string | null
  /** The order that owes the money. What the till has no movement of in the end is taken back. */
  orderId?: string
}

export interface FdmTableMove {
  srcOrderIds: string[]
  targetTableId: string
  tgtOrderId: string | null
  staffId: string | null
}

export interface FdmWorkEvent {
  eventId: string
  simulated: boolean
  result: {
    fdmRef: { fdmId: string; fdmDateTime: string; eventCounter: number; totalCounter: number }
    eventOperation: string
  }
}

type Signed<T = FdmOutcome> = Promise<T | null>

export interface BelgianModule extends Device {
  /**
   * `total` and the amounts are checked; the lines are those of the order, or of a part of a split bill. A till that
   * died while the module was signing asks again: what was signed is answered, not signed twice.
   */
  signSale(sale: SaleRequest, errand: Errand): Signed
  signRefund(refund: FdmRefund, errand: Errand): Signed
  signPaymentCorrection(correction: FdmPaymentCorrection, errand: Errand): Signed
  signCashMovement(movement: FdmCashMovement, errand: Errand): Signed
  signDrawerOpen(staffId: string | null): Signed
  /** Signs what changed on a table's order since it was last signed. */
  syncOrder(orderId: string, staffId: string | null): Signed
  cancelOrder(orderId: string, staffId: string | null): Signed
  /** Takes back what no receipt has sold of a table's order. */
  giveUpRest(orderId: string, staffId: string | null): Signed
  signOrderCopy(orderId: string, staffId: string | null): Signed
  signTableMove(move: FdmTableMove, errand: Errand): Signed
  signWork(staffId: string, kind: 'IN' | 'OUT', errand: Errand): Signed<FdmWorkEvent>
  /** "already": a Z is asked for, but the day has one. What was signed since is the next day's. */
  signReports(
    kind: 'x' | 'z',
    options: { staffId: string | null; allowMissingTerminals?: boolean },
  ): Promise<FdmReports | 'already' | null>
  signAutoZ(day: string): Promise<FdmReports | 'already' | null>
  /** Signs the copy of a sale that was signed before. */
  signCopy(receiptId: string, staffId: string | null): Signed
  signPreBill(orderId: string, staffId: string | null): Signed
  /** In what an order owes, as its receipt will have it; null while the module is off. */
  vatOwed(orderId: string): VatBreakdown | null
  /** This till follows another till's day closure. */
  isTerminal(): boolean
  /** What each line of a receipt was signed at; null where that isn't known. */
  worthsSigned(receiptId: string, lines: readonly FdmSoldLine[]): (FdmWorth | null)[]
  /** The legal layout of a signed sale; null when the receipt was never signed. */
  receiptLayout(receiptId: string, copyEventId: string | null): TicketLayout | null
  eventLayout(eventId: string): TicketLayout | null
  reportLines(turnoverEventId: string, userEventId: string): TicketLine[]
  /** The mention on paper that is no valid VAT ticket; empty while the module is off. */
  notValidMention(): TicketLine[]
}

/** Lays a ticket out around the shop's template; `render` fills in what the law leaves to the shop. */
export type TicketLayout = (template: string, render: (template: string) => TicketLine[]) => TicketLine[]

export interface RtOutcome {
  fiscalReceiptNumber?: string | number
  zRepNumber?: string | number
  serial?: string
  fiscalReceiptDate?: string
  simulated?: boolean
}

export interface RtReference {
  z?: string | number | null
  doc?: string | number | null
}

export interface RtRefund {
  /** The receipt that is refunded. */
  receiptId: string
  /** Its `rt_ref`. */
  rtRef: string | null
  /** Its local date. */
  createdAt: string
  /** Closure and document number, read off the customer's paper. */
  rtZ: number | null
  rtDoc: number | null
  items: { name: string; qty: number; unitPrice: number; vatRate: number }[]
  payments: { media: string; amount: number }[]
}

export interface ItalianPrinter extends Device {
  signSale(sale: SaleRequest, errand: Errand): Signed<RtOutcome>
  /** `ok` true also when no fiscal printer is in use. */
  refund(refund: RtRefund, errand: Errand): Promise<{ ok: true } | RtRefusal>
  /** Says what the printer has to be told before it can void the receipt; null when it needs nothing. */
  missingForVoid(receiptId: string, typed: RtReference | null): RtRefusal | null
  voidReceipt(receiptId: string, fallback: RtReference | null, errand: Errand): Promise<RtVoided | RtRefusal>
  zReport(): Promise<unknown>
  /** False also when no fiscal printer is in use. */
  isReady(): Promise<boolean>
}

/** Also what the errand of a void is answered with. */
export interface RtVoided {
  ok: true
  skipped?: true
  already_voided?: true
  fiscalReceiptNumber?: string | number
}

export interface RtRefusal {
  ok: false
  fiscal_error: true
  reason: string
  message?: string
  code?: string
  need?: { z: boolean; doc: boolean }
  known?: RtReference
}

const off = async () => null

export const noFiscalDevices: FiscalDoor = {
  belgian: {
    settle: off,
    signSale: off,
    signRefund: off,
    signPaymentCorrection: off,
    signCashMovement: off,
    signDrawerOpen: off,
    syncOrder: off,
    cancelOrder: off,
    giveUpRest: off,
    signOrderCopy: off,
    signTableMove: off,
    signWork: off,
    signReports: off,
    signAutoZ: off,
    signCopy: off,
    signPreBill: off,
    vatOwed: () => null,
    isTerminal: () => false,
    worthsSigned: (_, lines) => lines.map(() => null),
    receiptLayout: () => null,
    eventLayout: () => null,
    reportLines: () => [],
    notValidMention: () => [],
  },
  italian: {
    settle: off,
    signSale: off,
    refund: async () => ({ ok: true }),
    missingForVoid: () => null,
    voidReceipt: async () => ({ ok: true, skipped: true }),
    zReport: off,
    isReady: async () => false,
  },
}

/** How a caller answers when a device threw: nothing was written, and the message can be shown. */
export interface FiscalFailure {
  ok: false
  fiscal_error: true
  /** Some callers name the error here too. */
  reason?: string
  code?: string
  retryable: boolean
  message: string
  /** It is done all the same once the device answers. */
  later?: true
}

export function fdmFailure(error: unknown): Omit<FiscalFailure, 'reason'> {
  // Other errors have codes of their own, such as a database's, that mean nothing to the cashier.
  const refused = error instanceof FdmError ? error : null
  return {
    ok: false,
    fiscal_error: true,
    ...(refused && { code: refused.code }),
    retryable: refused?.retryable ?? false,
    message: fdmErrorDetail(error),
  }
}

/** The same for what only the Belgian module signs. */
export const signedBy = <Fdm>(signed: Signed<Fdm>): Promise<FiscalAnswer<Fdm> | FiscalFailure> =>
  signed.then((fdm) => ({ ok: true, fdm, rt: null }), fdmFailure)
