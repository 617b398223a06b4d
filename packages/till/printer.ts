import type { TicketLine } from './ticket-line'

export type PrintAnswer = { ok: true } | { ok: false; reason: string; message?: string }
export type StationTarget = 'kitchen' | 'bar' | 'receipt'

export interface PrinterDoor {
  /** Prints on the till's own printer. */
  print(lines: TicketLine[]): Promise<PrintAnswer>
  /** Prints at the station that serves the target, else on the till's own printer. */
  printAt(target: StationTarget, lines: TicketLine[]): Promise<PrintAnswer>
  /** True when a station of its own serves the target. */
  serves(target: StationTarget): boolean
  openDrawer(): Promise<PrintAnswer>
}

const noPrinter = async () => ({ ok: false, reason: 'no_printer_configured' }) as const

export const closedPrinter: PrinterDoor = {
  print: noPrinter,
  printAt: noPrinter,
  serves: () => false,
  openDrawer: noPrinter,
}
