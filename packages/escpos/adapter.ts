import type { PrintAnswer } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'

/** One printer, whatever it speaks. It never throws: a printer that fails answers why. */
export interface PrinterAdapter {
  /** Whether it could print now. */
  status(): Promise<PrintAnswer>
  printRaw(bytes: Uint8Array): Promise<PrintAnswer>
  printReceipt(lines: readonly TicketLine[]): Promise<PrintAnswer>
  openDrawer(): Promise<PrintAnswer>
  reset(): Promise<PrintAnswer>
}

/** Makes the adapter of one family. It is made anew for every ticket at a station, so it holds no connection. */
export type PrinterFamily<Config> = (config: Config, till: Pick<Till, 'clock' | 'log'>) => PrinterAdapter

const absent = async () => ({ ok: false, reason: 'no_printer_configured' }) as const

export const noPrinter: PrinterAdapter = {
  status: absent,
  printRaw: absent,
  printReceipt: absent,
  openDrawer: absent,
  reset: absent,
}
