export interface VatRow {
  rate: number
  base: number
  vat: number
}
