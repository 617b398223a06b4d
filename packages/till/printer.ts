import type { PrinterHealth } from '@zoltpos/pos-core/events'
import type { TicketLine } from './ticket-line'

export type PrintAnswer =
  /** `unconfirmed`: it was sent to a printer that never says whether it printed. */
  | { ok: true; message?: string; unconfirmed?: true }
  /**
   * `answered`: the printer says so itself. It is there, whatever it lacks. `begun`: a part may be on paper, and the rest
   * comes out as soon as the printer can go on.
   */
  | { ok: false; reason: string; message?: string; answered?: true; begun?: true }
export type StationTarget = 'kitchen' | 'bar' | 'receipt'

export interface PrinterDoor {
  /** Prints on the till's own printer. */
  print(lines: TicketLine[]): Promise<PrintAnswer>
  /** Prints at the station that serves the target, else on the till's own printer. */
  printAt(target: StationTarget, lines: TicketLine[]): Promise<PrintAnswer>
  /** Prints on a printer that need not be stored yet. */
  printOn(config: PrinterConfig, lines: TicketLine[]): Promise<PrintAnswer>
  /** True when a station of its own serves the target. */
  serves(target: StationTarget): boolean
  openDrawer(): Promise<PrintAnswer>
  reset(): Promise<PrintAnswer>
  config(): PrinterConfig
  /** Takes the stored configuration and stations up again after one of them changed. */
  reload(): void
  health(): PrinterHealth[]
  checkHealth(): Promise<PrinterHealth[]>
}

/** What is known of a printer of each family. */
export interface PrinterFields {
  escpos: EscPosConfig
  opos: OposConfig
  k3f: K3fConfig
}

/** The fields stand under the family's name. A stored printer may lack them; it then prints nowhere. */
export type PrinterConfig =
  | { type: 'none' }
  | {
      [Type in keyof PrinterFields]: { type: Type } & Partial<Pick<PrinterFields, Type>>
    }[keyof PrinterFields]

export interface EscPosConfig {
  interface: 'tcp' | 'usb' | 'serial' | 'printer'
  address: string
  model?: string
  /** Characters on a line at normal size. */
  width?: number
  codepage?: string
  drawerPin?: number
  /** Keeps a permanent connection; only one till should use such a printer. */
  dedicated?: boolean
}

/** A device of Windows, driven by its maker's own software. */
export interface OposConfig {
  deviceClass: string
  deviceName: string
}

/** A fiscal printer that also prints what isn't fiscal. */
export interface K3fConfig {
  host: string
  port?: number
  pitch?: string
}

export interface PrinterStation {
  id: string
  name: string
  target: StationTarget
  config: PrinterConfig
}

const noPrinter = async () => ({ ok: false, reason: 'no_printer_configured' }) as const

export const closedPrinter: PrinterDoor = {
  print: noPrinter,
  printAt: noPrinter,
  printOn: noPrinter,
  serves: () => false,
  openDrawer: noPrinter,
  reset: noPrinter,
  config: () => ({ type: 'none' }),
  reload: () => {},
  health: () => [],
  checkHealth: async () => [],
}
