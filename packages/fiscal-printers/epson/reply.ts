/** What the printer answered; a field that it left out is undefined. */
export interface EpsonReply {
  /** Null: no answer of a printer, or only the beginning of one. */
  success: boolean | null
  code?: string
  status?: string
  fiscalReceiptNumber?: number
  fiscalReceiptDate?: string
  fiscalReceiptTime?: string
  zRepNumber?: number
  receiptType?: string
  printerStatus?: string
  serial?: string
  raw: string
}

export function parseRtResponse(raw: string): EpsonReply {
  const field = (name: string) => readField(raw, name)
  return {
    success: verdictIn(readAttr(raw, 'success')),
    code: readAttr(raw, 'code'),
    status: readAttr(raw, 'status'),
    fiscalReceiptNumber: toNumber(field('fiscalReceiptNumber')),
    fiscalReceiptDate: normaliseEpsonDate(field('fiscalReceiptDate')),
    fiscalReceiptTime: field('fiscalReceiptTime'),
    zRepNumber: toNumber(field('zRepNumber')),
    receiptType: field('receiptType'),
    printerStatus: field('printerStatus'),
    serial: field('serialNumber') || field('serial'),
    raw,
  }
}

function verdictIn(word = ''): boolean | null {
  const said = word.trim().toLowerCase()
  if (said === 'true' || said === '1') return true
  return said === 'false' || said === '0' ? false : null
}

function readAttr(xml: string, name: string): string | undefined {
  const [, double, single] = new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(xml) ?? []
  return double ?? single
}

// A tag ends before the next one begins: read beyond, a long answer without any end takes half a minute.
const readElement = (xml: string, name: string): string | undefined =>
  new RegExp(`<(?:[\\w.-]+:)?${name}(?:\\s[^<>]*)?(?<!/)>([^<]*)</`, 'i').exec(xml)?.[1]?.trim()

const readField = (xml: string, name: string) => readElement(xml, name) ?? readAttr(xml, name)

function toNumber(text: string | undefined): number | undefined {
  const number = text ? Number(text) : Number.NaN
  return Number.isFinite(number) ? number : undefined
}

/** "7/3/25" and its longer forms as "2025-03-07"; what else there is stays as it came. */
export function normaliseEpsonDate(text: string | undefined): string | undefined {
  const [iso] = /^\d{4}-\d\d-\d\d/.exec(text ?? '') ?? []
  if (iso) return iso
  const [, day, month, year] = /^(\d{1,2})\/(\d{1,2})\/(\d{4}|\d\d)$/.exec(text ?? '') ?? []
  if (!day) return text
  return `${year!.padStart(4, '20')}-${month!.padStart(2, '0')}-${day.padStart(2, '0')}`
}
