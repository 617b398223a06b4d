import type { PrintAnswer, PrinterConfig, PrinterHealth, PrinterStation } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import type { Slip } from './slips'

type Refusal = {
  ok: false
  reason: string
  message?: string
  fiscal_error?: true
  code?: string
  retryable?: boolean
}

const notBuilt = (name: string): never => {
  throw new Error(`not built: ${name}`)
}

export const printingChannels = (_till: Till) => ({
  'print:receipt': async (
    _receiptId: string,
    _options?: { duplicate?: boolean; staffId?: string | null },
  ): Promise<PrintAnswer | Refusal> => notBuilt('print:receipt'),
  'receipt:reprint-by-number': async (_ask: {
    number: number
    date?: string
    year?: number
    staffId?: string | null
  }): Promise<PrintAnswer | Refusal> => notBuilt('receipt:reprint-by-number'),
  'print:preconto': async (_orderId: string, _staffId?: string | null): Promise<PrintAnswer | Refusal> =>
    notBuilt('print:preconto'),
  'print:hold': async (_slip: Slip): Promise<PrintAnswer> => notBuilt('print:hold'),
  'print:cancelled': async (_slip: Slip): Promise<PrintAnswer> => notBuilt('print:cancelled'),
  'print:credit-note': async (_slip: Slip): Promise<PrintAnswer> => notBuilt('print:credit-note'),
  'ticket-template:get': (): { template: string } => notBuilt('ticket-template:get'),

  'printer:get-config': (): PrinterConfig => notBuilt('printer:get-config'),
  'printer:save-config': (_config: PrinterConfig): { ok: true } => notBuilt('printer:save-config'),
  'printer:test': async (): Promise<PrintAnswer> => notBuilt('printer:test'),
  'printer:scan': async (_ask?: {
    port?: number
  }): Promise<{ ok: boolean; message?: string; printers: { ip: string; port: number }[] }> =>
    notBuilt('printer:scan'),
  'printer:open-drawer': async (_ask?: {
    context?: string
    staffId?: string | null
  }): Promise<PrintAnswer | Refusal> => notBuilt('printer:open-drawer'),
  'printer:reset': async (): Promise<PrintAnswer> => notBuilt('printer:reset'),
  'printer:print-custom': async (_lines: TicketLine[]): Promise<PrintAnswer> =>
    notBuilt('printer:print-custom'),
  'printer:stations:get': (): PrinterStation[] => notBuilt('printer:stations:get'),
  'printer:stations:save': (_stations: PrinterStation[]): { ok: true } => notBuilt('printer:stations:save'),
  'printer:station:test': async (_config: PrinterConfig, _name?: string): Promise<PrintAnswer> =>
    notBuilt('printer:station:test'),
  'printer:health:get': (): PrinterHealth[] => notBuilt('printer:health:get'),
  'printer:health:check': async (): Promise<PrinterHealth[]> => notBuilt('printer:health:check'),
})
