import { r2 } from '@zoltpos/pos-core/money'
import { reservedCodeKind } from '@zoltpos/pos-core/reserved-codes'

// What a scanned or typed code is, before anybody looks for an article that carries it.

type ScaleMode = 'off' | 'price' | 'weight'

export function isValidEan13(code: string): boolean {
  if (!/^\d{13}$/.test(code)) return false
  const sum = [...code].slice(0, 12).reduce((total, digit, at) => total + Number(digit) * (at % 2 ? 3 : 1), 0)
  return (10 - (sum % 10)) % 10 === Number(code[12])
}

/** A label of the shop's scales; `value` is cents or grams, as the mode says. */
export function parseScaleBarcode(code: string, mode: ScaleMode): { plu: string; value: number } | null {
  if (mode === 'off' || !code.startsWith('2') || !isValidEan13(code)) return null
  const value = Number(code.slice(7, 12))
  return value > 0 ? { plu: code.slice(2, 7), value } : null
}

export function scaleBarcodeApplies(
  product: { sold_by_weight?: number | null } | null | undefined,
  mode: ScaleMode,
): boolean {
  if (!product || mode === 'off') return false
  return mode === 'price' || Boolean(Number(product.sold_by_weight))
}

const SHORTEST_MARKDOWN = 15

/** A sticker with a lower price in front of the article's own barcode. */
export function parseMarkdownBarcode(code: string): { barcode: string; price: number } | null {
  const text = code.trim()
  const [, cents, barcode] = /^98(\d{6})(\S+)$/.exec(text) ?? []
  if (text.length < SHORTEST_MARKDOWN || !barcode || !Number(cents)) return null
  return { barcode, price: Number(cents) / 100 }
}

/** The discount of a sticker: an amount like any other, but one for each unit that the line has. */
export const STICKER = 'sticker'

/** The receipt shows the catalogue's price and what came off; a sticker never makes anything dearer. */
export function markdownLinePrice(unitPrice: number, markdownPrice: number, qty = 1) {
  const off = r2(unitPrice - markdownPrice)
  return off > 0
    ? { unit_price: unitPrice, discount_value: r2(off * qty), discount_type: STICKER }
    : { unit_price: unitPrice, discount_value: null, discount_type: null }
}

/** What a new price of the article changes in a line: its sticker's price stays, as long as it is the lower one. */
export function withPrice(
  line: { qty: number; unit_price: number; discount_type?: string | null; discount_value?: number | null },
  unit_price: number,
) {
  if (line.discount_type !== STICKER || !line.qty) return { unit_price }
  // Below zero, the value remembers a sticker that is dearer than the article for now.
  const sticker = line.unit_price - (line.discount_value ?? 0) / line.qty
  return { unit_price, discount_value: r2((unit_price - sticker) * line.qty) }
}

/** What a new quantity changes in a line: every unit keeps the price of its sticker. */
export const withQty = (
  line: { qty: number; discount_type?: string | null; discount_value?: number | null },
  qty: number,
): { qty: number; discount_value?: number } =>
  line.discount_type === STICKER && line.qty > 0
    ? { qty, discount_value: r2(((line.discount_value ?? 0) / line.qty) * qty) }
    : { qty }

export function classifyScanCode(code: string): 'gift_card' | 'coupon' | 'vidange' | 'hold' | null {
  const text = code.trim()
  const reserved = reservedCodeKind(text)
  if (reserved) return reserved
  if (/^vd/i.test(text)) return 'vidange'
  return /^hold[a-z\d]{4,}$/i.test(text) ? 'hold' : null
}

/** Worth asking the cloud for a gift card, voucher or coupon, once no article carries it. */
export const looksLikeVoucherCode = (code: string): boolean => /^\d{4,40}$/.test(code.trim())

export const isGiftCardCodeInput = (code: string): boolean => /^\d{6,20}$/.test(code)

const randomDigit = (): number => crypto.getRandomValues(new Uint8Array(1))[0]! % 10

const ATTEMPTS = 20

export function generateGiftCardCode(
  _kind: string,
  exists: (code: string) => boolean = () => false,
  digit: () => number = randomDigit,
): string {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const code = `29${Array.from({ length: 12 }, digit).join('')}`
    if (!exists(code)) return code
  }
  throw new Error('reserved_code_exhausted')
}
