/** What came out of a printer. */
export interface Paper {
  kind: 'sale' | 'refund' | 'void' | 'voided' | 'report' | 'ticket'
  /** Closure and document, on fiscal paper. */
  z?: number
  number?: number
  lines: PaperLine[]
  totalCents?: number
  payments?: { code: string; text: string; cents: number }[]
  /** The document that this one takes back. */
  of?: { z: number; number: number }
  at: number
}

export interface PaperLine {
  text: string
  qty?: number
  cents?: number
  vatRate?: number
}
