import type { Db } from '@zoltpos/local-db/store'
import { type BelgianModule, type FiscalDoor, noFiscalDevices, type RtRefusal } from '@zoltpos/till/fiscal'
import { beSceActive, rtIsEnabled } from './devices'

/**
 * The shop's fiscal devices. None is built yet: a till without one sells unsigned and says so, but a shop that has
 * switched one on must not sell past it.
 */
export function fiscalDevices(db: Db): FiscalDoor {
  const module = async () => {
    if (beSceActive(db)) throw new Error('not built: Belgian fiscal module')
    return null
  }
  const printer = async () => {
    if (rtIsEnabled(db)) throw new Error('not built: Italian fiscal printer')
    return null
  }
  const refusal = (): RtRefusal | null =>
    rtIsEnabled(db)
      ? { ok: false, fiscal_error: true, reason: 'rt_refused', message: 'not built: Italian fiscal printer' }
      : null
  const signing: Partial<BelgianModule> = {
    signSale: module,
    signRefund: module,
    signPaymentCorrection: module,
    signCashMovement: module,
    signDrawerOpen: module,
    syncOrder: module,
    cancelOrder: module,
    signOrderCopy: module,
    signTableMove: module,
    signWork: module,
    signReports: module,
    signAutoZ: module,
    signCopy: module,
    signPreBill: module,
  }
  return {
    belgian: { ...noFiscalDevices.belgian, ...signing },
    italian: {
      signSale: printer,
      refund: async () => refusal() ?? { ok: true },
      voidReceipt: async () => refusal() ?? { ok: true, skipped: true },
      zReport: printer,
    },
  }
}
