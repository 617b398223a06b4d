/*
 * Binds the channels of printing to the functions behind them, for one till. Tickets and slips go
 * through their own modules, while plain printer work goes straight to `till.printer`. Saving a
 * printer or its stations goes through `changePrinter` and `changeStations`, because these also
 * reload the printer after storing; the setting alone wouldn't do that.
 */
import type { PrinterConfig, PrinterStation } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { loadPrinterStations } from './config'
import { changePrinter, changeStations, openDrawer, scanPrinters } from './devices'
import { getCurrentTicketTemplate } from './documents'
import { printPreconto } from './preconto'
import { printReceipt, type ReprintAsk, reprintByNumber } from './receipts'
import { printCodeSlip, printSlip, type Slip } from './slips'
import { printerTest, stationTest } from './test-tickets'

/**
 * A cancelled slip gets `code: null` after the spread, so a code that the caller sends along is
 * dropped. A station is tested with the config handed in, which needn't be saved yet, whereas
 * 'printer:test' prints on the till's current printer.
 */
export const printingChannels = (till: Till) => ({
  'print:receipt': (receiptId: string, options?: { duplicate?: boolean; staffId?: string | null }) =>
    printReceipt(till, receiptId, options),
  'receipt:reprint-by-number': (ask: ReprintAsk) => reprintByNumber(till, ask),
  'print:preconto': (orderId: string, staffId?: string | null) => printPreconto(till, orderId, staffId),
  'print:hold': (slip: Slip) => printCodeSlip(till, slip, 'TICKET EN ATTENTE'),
  'print:cancelled': (slip: Slip) => printSlip(till, { ...slip, code: null }, 'TICKET ANNULE'),
  'print:credit-note': (slip: Slip) => printCodeSlip(till, slip, 'BON A AVOIR'),
  'ticket-template:get': () => ({ template: getCurrentTicketTemplate(till.settings) }),

  'printer:get-config': () => till.printer.config(),
  'printer:save-config': (config: PrinterConfig) => changePrinter(till, config),
  'printer:test': () => till.printer.print(printerTest(till.clock.now())),
  'printer:scan': (ask?: { port?: number }) => scanPrinters(ask?.port),
  'printer:open-drawer': (ask?: { context?: string; staffId?: string | null }) => openDrawer(till, ask),
  'printer:reset': () => till.printer.reset(),
  'printer:print-custom': (lines: TicketLine[]) => till.printer.print(lines),
  'printer:stations:get': () => loadPrinterStations(till.settings),
  'printer:stations:save': (stations: PrinterStation[]) => changeStations(till, stations),
  'printer:station:test': (config: PrinterConfig, name?: string) =>
    till.printer.printOn(config, stationTest(name, till.clock.now())),
  'printer:health:get': () => till.printer.health(),
  'printer:health:check': () => till.printer.checkHealth(),
})
