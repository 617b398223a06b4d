import { settingOn } from '@zoltpos/pos-core/setting-switch'

export const RECEIPT_CHANNELS = ['paper', 'email', 'digital'] as const
export type ReceiptChannel = (typeof RECEIPT_CHANNELS)[number]

/** How a customer wants receipts, as stored: "paper,email". */
export function parseReceiptPref(text: string | null | undefined): ReceiptChannel[] {
  const named = (text ?? '').split(',').map((name) => name.trim().toLowerCase())
  return [...new Set(named)].filter((name): name is ReceiptChannel =>
    RECEIPT_CHANNELS.includes(name as ReceiptChannel),
  )
}

export const formatReceiptPref = (channels: readonly ReceiptChannel[]): string | null =>
  RECEIPT_CHANNELS.filter((channel) => channels.includes(channel)).join(',') || null

/** What happens by itself after a sale; `ask` leaves it to the cashier. */
export function receiptActionsFor(wish: { channels: readonly ReceiptChannel[]; hasEmail: boolean }) {
  const wants = (channel: ReceiptChannel) => wish.channels.includes(channel)
  const impossible = wants('email') && !wish.hasEmail
  if (impossible || !RECEIPT_CHANNELS.some(wants))
    return { print: false, email: false, showQr: false, ask: true }
  return { print: wants('paper'), email: wants('email'), showQr: wants('digital'), ask: false }
}

export const COURTESY_RECEIPT_KEY = 'pos.courtesy_receipt'

/** The till's own paper beside a fiscal one: in Italy only where somebody asked for it. */
export const courtesyReceiptEnabled = (value: string | null | undefined, fiscalItaly = false): boolean =>
  value ? settingOn(value) : !fiscalItaly

const RT_PROTOCOLS = ['epson_fp', 'custom_k3f', 'opos']

const isRtProtocol = (protocol: string | null | undefined): boolean => RT_PROTOCOLS.includes(protocol ?? '')

export const isRtActive = (enabled: boolean, protocol: string | null | undefined): boolean =>
  enabled && isRtProtocol(protocol)

export const shouldPrintPaperReceipt = (sale: { rtPrinted: boolean; courtesyEnabled: boolean }): boolean =>
  !sale.rtPrinted || sale.courtesyEnabled
