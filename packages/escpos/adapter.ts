import type { PrintAnswer } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import type { Logo } from './logo'
import type { PrinterMonitor } from './monitor'
import type { Programs } from './program'

/** One printer, whatever it speaks. It never throws: a printer that fails answers why. */
export interface PrinterAdapter {
  /** Whether it could print now. */
  status(): Promise<PrintAnswer>
  printRaw(bytes: Uint8Array): Promise<PrintAnswer>
  printReceipt(lines: readonly TicketLine[]): Promise<PrintAnswer>
  openDrawer(): Promise<PrintAnswer>
  reset(): Promise<PrintAnswer>
}

/** What the adapters share; connections that outlive a ticket are kept here. */
export interface PrinterTools extends Pick<Till, 'clock' | 'log' | 'peers'> {
  network: PrinterMonitor
  programs: Programs
  logo: Logo
}

/** Makes the adapter of one family. It is made anew for every ticket at a station, so it holds no connection. */
export type PrinterFamily<Config> = (config: Config, tools: PrinterTools) => PrinterAdapter

const absent = async () => ({ ok: false, reason: 'no_printer_configured' }) as const

export const noPrinter: PrinterAdapter = {
  status: absent,
  printRaw: absent,
  printReceipt: absent,
  openDrawer: absent,
  reset: absent,
}
