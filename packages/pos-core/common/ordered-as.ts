import { isRecord } from './fields'

/** What the catalogue said of an article when it was ordered. Its name, price and VAT rate stand with the line itself. */
export interface OrderedArticle {
  /** Also where another till doesn't know the article yet. */
  id: string
  /** The shop's own number for it. */
  code: string
  category?: string
  department?: { id: string; name: string | null }
  /** Where it is made. */
  station?: PrinterTarget
  /** Nobody pays VAT on it. */
  untaxed?: true
  /** Of goods sold by weight: what one unit of them is. */
  unit?: WeightUnit
  gtin?: string
  /** Where each way of serving has a rate of its own. */
  vat?: { here: number; takeaway: number }
}

export type WeightUnit = 'kg' | 'hg' | 'g'
export type PrinterTarget = 'kitchen' | 'bar' | 'receipt' | 'none'

/** A part of a menu. */
export interface OrderedDish {
  name: string
  /** For one menu. */
  qty: number
  /** Dishes of one section are alternatives. */
  section?: string
  /** Its part of the menu's price. */
  menu_price?: number
  price?: number
  vat?: { here: number; takeaway: number }
  article?: OrderedArticle
}

/** How goods that are sold by weight were rung up. */
export interface RungUpAs extends Pick<OrderedArticle, 'unit'> {
  /** The line's quantity is what lay on a scale; else it counts pieces. */
  weighed?: boolean
  /** What a piece weighs whose label only has a price. */
  weight?: number
}

export interface OrderedAs extends OrderedArticle, RungUpAs {
  /** A till's mark under its price, which the shop's list had when it was rung up. */
  honest?: string
  /** Until 1.3: when it was rung up, in its place. */
  at?: number
  dishes?: OrderedDish[]
}

/** All that the line says of it: only how it was rung up, until its order has it. */
export function saidOf(text: string | null | undefined): Partial<OrderedAs> {
  try {
    const article: unknown = JSON.parse(text || 'null')
    return isRecord(article) ? article : {}
  } catch {
    return {}
  }
}

export function orderedAsOf(text: string | null | undefined): OrderedAs | null {
  const said = saidOf(text)
  return typeof said.id === 'string' ? (said as OrderedAs) : null
}
