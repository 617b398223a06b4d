/*
 * Plays a printer with two counters in memory, one for documents and one for closures. Sales,
 * refunds and voids draw their numbers from the same document counter, while each answer built by
 * signed carries the present closure number. The counters belong to one client, so a new client
 * starts again.
 */
import { localDateISO, localStamp } from '@zoltpos/pos-core/time'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { Till } from '@zoltpos/till/till'
import type { RtClient } from './client'

const SERIAL = 'STMRT99999999'
const RAW = '<response success="true" sw="fake-rt-1.0.0" />'

/** Answers as a fiscal printer would; nothing that it signs is a fiscal document. */
export function fakeRtClient(till: Pick<Till, 'clock' | 'log'>): RtClient {
  const log = deviceLog('rt', till)
  let receipts = 0
  let closures = 1
  const signed = (receiptType: string) => ({
    ok: true,
    fiscalReceiptDate: localDateISO(till.clock.now()),
    zRepNumber: closures,
    receiptType,
    serial: SERIAL,
  })
  return {
    testConnection: async () => ({ ok: true, message: `RT simulé en ligne (${SERIAL})` }),
    status: async () => ({
      ok: true,
      online: true,
      printerStatus: 'READY',
      serial: SERIAL,
      zRepNumber: closures,
      message: 'RT SIMULATEUR — DOCUMENT NON OFFICIEL',
    }),
    async signSale({ items }, _errand, isRefund = false) {
      // Raised before use, so the first document is number 1.
      const fiscalReceiptNumber = ++receipts
      log.info('fake signSale', { isRefund, items: items.length, fiscalReceiptNumber })
      // Cuts off the first eleven characters of the stamp, which leaves the time.
      const fiscalReceiptTime = localStamp(till.clock.now()).slice(11)
      return { ...signed(isRefund ? 'REFUND' : 'SALE'), fiscalReceiptNumber, fiscalReceiptTime, raw: RAW }
    },
    async signVoid({ refundRef }) {
      log.info('fake signVoid', { refundRef })
      return { ...signed('VOID'), fiscalReceiptNumber: ++receipts, raw: RAW }
    },
    async printXReport() {
      log.info('fake printXReport')
      return signed('X_REPORT')
    },
    async printZReport() {
      log.info('fake printZReport')
      // Built before the counter rises: the first Z report says 1, and documents after it say 2.
      const report = signed('Z_REPORT')
      closures++
      return report
    },
    async openDrawer() {
      log.info('fake openDrawer')
      return { ok: true }
    },
  }
}
