import type { TicketLine } from '@zoltpos/till/ticket-line'

/** A small label to stick on an article that has no code of its own. */
export const buildBarcodeLabel = (name: string, code: string): TicketLine[] => [
  { kind: 'text', text: name.trim() || '?', align: 'C', bold: true, size: 'large' },
  { kind: 'feed', lines: 1 },
  { kind: 'barcode', data: code.trim(), type: 'CODE128' },
  { kind: 'text', text: code.trim(), align: 'C' },
  { kind: 'feed', lines: 2 },
  { kind: 'cut' },
]
