import type { PrinterTarget } from './ordered-as'

/**
 * What a line of a sale says, wherever it stands: in the cart, in its order, parked under a code, on another till.
 * Whatever is copied from one to another is copied with `lineFields`, so that nobody forgets a field.
 */
export interface LineFields {
  product_id?: string | null
  product_name: string
  /** A fraction for goods sold by weight. */
  qty: number
  /** VAT included; negative on returns and vouchers. */
  unit_price: number
  vat_rate: number
  notes?: string | null
  /** Missing counts as 1. */
  course?: number | null
  /** "percent", or anything else for euros off the whole line. */
  discount_type?: string | null
  discount_value?: number | null
  variant_id?: string | null
  variant_name?: string | null
  /** The line that this add-on belongs to. */
  parent_item_id?: string | null
  combo_id?: string | null
  /** The gift card that is being sold. */
  gift_card_code?: string | null
  /** Money for them, or for a cup: "returned" here, or "voucher" from a machine, of which nobody changes the quantity. */
  bottles?: string | null
  /** The end of the code of the credit note that pays with this line. */
  credit_note?: string | null
  /** JSON of `OrderedAs`: what the catalogue said of it when it came into its order. */
  ordered_as?: string | null
  /** Where the line was sent to be made. */
  station?: PrinterTarget | null
}

export const lineFields = (line: LineFields): Required<LineFields> => ({
  product_id: line.product_id ?? null,
  product_name: line.product_name,
  qty: line.qty,
  unit_price: line.unit_price,
  vat_rate: line.vat_rate,
  notes: line.notes ?? null,
  course: line.course ?? null,
  discount_type: line.discount_type ?? null,
  discount_value: line.discount_value ?? null,
  variant_id: line.variant_id ?? null,
  variant_name: line.variant_name ?? null,
  parent_item_id: line.parent_item_id ?? null,
  combo_id: line.combo_id ?? null,
  gift_card_code: line.gift_card_code ?? null,
  bottles: line.bottles ?? null,
  credit_note: line.credit_note ?? null,
  ordered_as: line.ordered_as ?? null,
  station: line.station ?? null,
})

export const LINE_FIELDS = Object.keys(lineFields({} as LineFields)) as (keyof LineFields)[]

type Choice = Record<keyof LineFields, boolean>
type Chosen<C extends Choice> = {
  [Field in keyof LineFields as C[Field] extends false ? never : Field]-?: LineFields[Field]
}

/** For whoever gets a part of a line: he says of every field whether it goes there, and so of a new one. */
export const carrying = <const C extends Choice>(choice: C) => {
  const fields = LINE_FIELDS.filter((field) => choice[field])
  return (line: Partial<LineFields>) =>
    Object.fromEntries(fields.map((field): [string, unknown] => [field, line[field]])) as Chosen<C>
}
