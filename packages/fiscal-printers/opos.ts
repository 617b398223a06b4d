/*
 * Gives a till set up for OPOS a client with the usual methods, each of which resolves to a
 * refusal with the same explanation. Nothing is sent to a device, and only the connection test and
 * a sale leave a warning in the log.
 */
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { Till } from '@zoltpos/till/till'
import type { RtClient } from './client'

const NO_DRIVER =
  'OPOS/UPOS : requiert le driver UPOS du fabricant (Epson UPOS, RCH, Custom...) + service object Windows'

/** The place of a fiscal printer behind its maker's own driver: it refuses everything, and says why. */
export function oposRtClient(
  { deviceName = 'FiscalPrinter' }: { deviceName?: string },
  till: Pick<Till, 'clock' | 'log'>,
): RtClient {
  const log = deviceLog('rt', till)
  // Refusals are returned, not thrown, so callers must look at `ok`; documents and reports carry
  // the reason in `raw` instead.
  const refused = { ok: false, message: NO_DRIVER }
  const unsigned = { ok: false, raw: NO_DRIVER }
  return {
    async testConnection() {
      log.warn('OposRtClient.testConnection — stub (driver UPOS requis)', { deviceName })
      return refused
    },
    status: async () => ({ ...refused, online: false }),
    async signSale() {
      log.warn('OposRtClient.signSale — stub (aucune commande émise)')
      return unsigned
    },
    printXReport: async () => unsigned,
    printZReport: async () => unsigned,
    openDrawer: async () => refused,
  }
}
