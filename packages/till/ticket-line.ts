/** What every ticket is made of, whatever prints it. */
export type TicketLine =
  | {
      kind: 'text'
      text: string
      align?: 'L' | 'C' | 'R'
      bold?: boolean
      underline?: boolean
      invert?: boolean
      size?: 'normal' | 'large' | 'xlarge'
    }
  | { kind: 'two-col'; left: string; right: string; bold?: boolean }
  | { kind: 'separator'; char?: string }
  | { kind: 'feed'; lines?: number }
  | { kind: 'image'; base64: string }
  | { kind: 'qrcode'; data: string; size?: number; link?: string }
  | { kind: 'barcode'; data: string; type?: string }
  | { kind: 'cut' }
