import type { Db } from '@zoltpos/local-db/store'
import { type BelgianModule, noFiscalDevices } from '@zoltpos/till/fiscal'
import { beSceActive } from './devices'

/** Not built yet: a till without it sells unsigned and says so, but a shop that has it on must not sell past it. */
export function belgianModule(db: Db): BelgianModule {
  const module = async () => {
    if (beSceActive(db)) throw new Error('not built: Belgian fiscal module')
    return null
  }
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
  return { ...noFiscalDevices.belgian, ...signing }
}
