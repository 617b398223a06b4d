import { clampLinePercent } from '@zoltpos/pos-core/bill'

const BULLET = '•'

const piecesOf = (notes: string) =>
  notes
    .split(BULLET)
    .map((piece) => piece.trim())
    .filter(Boolean)

/** Whether a quick note is among the notes. */
export const hasNote = (notes: string, note: string) => piecesOf(notes).includes(note)

export function toggleNote(notes: string, note: string): string {
  const pieces = piecesOf(notes)
  const at = pieces.indexOf(note)
  const next = at < 0 ? [...pieces, note] : pieces.toSpliced(at, 1)
  return next.join(` ${BULLET} `)
}

/** A typed amount; a comma is a decimal point. Not a number when it isn't one. */
export const typedNumber = (text: string) => (text.trim() ? Number(text.replace(',', '.')) : Number.NaN)

type DiscountType = 'percent' | 'amount'

export interface LineDiscount {
  type: DiscountType | null
  value: number | null
}

/** What the discount fields mean; an empty value is no discount. */
export function discountOf(type: DiscountType | null, text: string): LineDiscount {
  const value = typedNumber(text)
  if (!type || !(value > 0)) return { type: null, value: null }
  return { type, value: type === 'percent' ? clampLinePercent(value) : value }
}
