import { pullPrinterConfig } from '@zoltpos/cloud-sync/shop/printer-config'
import { portOr, RAW_PORT } from '@zoltpos/escpos/address'
import { scanNetworkPrinters } from '@zoltpos/escpos/lan-scan'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { PrintAnswer, PrinterConfig, PrinterStation } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { jobRuns, readDeviceMode } from '../start/jobs'
import { savePrinterConfig, savePrinterStations } from './config'
import { type SigningRefusal, signed } from './documents'

export function changePrinter(till: Till, config: PrinterConfig): { ok: true } {
  savePrinterConfig(till.settings, config)
  return takeUp(till)
}

export function changeStations(till: Till, stations: PrinterStation[]): { ok: true } {
  savePrinterStations(till.settings, Array.isArray(stations) ? stations : [])
  return takeUp(till)
}

/** The back office may have changed the till's printer, and the exchange of settings its stations. */
export async function followBackOffice(till: Till) {
  const changed = await pullPrinterConfig(till)
  till.printer.reload()
  const config = JSON.stringify(till.printer.config())
  if (changed) till.log.info('[print] printer config applied from backoffice:', config)
}

function takeUp(till: Till): { ok: true } {
  till.printer.reload()
  // A kitchen display tells of its printer by itself, and the tills' settings aren't its own.
  if (jobRuns('posSettingsSync', readDeviceMode(till.settings))) till.cloud.flush('settings')
  return { ok: true }
}

export async function scanPrinters(port?: number) {
  try {
    return { ok: true as const, printers: await scanNetworkPrinters(portOr(port, RAW_PORT)) }
  } catch (error) {
    return {
      ok: false as const,
      message: messageOf(error),
      printers: [],
    }
  }
}

/** A drawer that opens without a sale has to be signed for; a refusal keeps it shut. */
export async function openDrawer(
  { fiscal, printer }: Till,
  ask?: { context?: string; staffId?: string | null },
): Promise<PrintAnswer | SigningRefusal> {
  if (ask?.context !== 'sale') {
    const opening = await signed(() => fiscal.belgian.signDrawerOpen(ask?.staffId ?? null))
    if (!opening.ok) return opening
  }
  return printer.openDrawer()
}
