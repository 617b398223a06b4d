/** What every ticket is made of, whatever prints it. */
export type TicketLine =
  | TextLine
  | { kind: 'two-col'; left: string; right: string }
  /** Drawn across the paper with `char`; a dash when it has none. */
  | { kind: 'separator'; char?: string }
  | { kind: 'feed'; lines?: number }
  /** A PNG, as base64 or as a data URL. */
  | { kind: 'image'; base64: string }
  /** `link` marks the ticket's own address, which is only known once the ticket is online. */
  | { kind: 'qrcode'; data: string; size?: number; link?: 'ticket' }
  | { kind: 'barcode'; data: string; type?: 'CODE128' | 'EAN13' }
  | { kind: 'cut' }

export interface TextLine {
  kind: 'text'
  text: string
  align?: 'L' | 'C' | 'R'
  bold?: boolean
  underline?: boolean
  /** White on black. */
  invert?: boolean
  size?: 'normal' | 'large' | 'xlarge'
  /** Asks to scan the QR code beside it; a printer without codes leaves it out. */
  readsCode?: true
}
