import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import type { FiscalFailure } from '@zoltpos/till/fiscal'

const isOn = (db: Db, key: string) => readSetting(db, key) === '1'

/** The Belgian cash-register system is on; once it has signed a real event it can't be switched off. */
export const beSceActive = (db: Db) => isOn(db, 'fdm.sce_enabled') || isOn(db, 'fdm.sce_locked')

/** What is sold now is practice: it must leave no trace in real receipts, points, vouchers or orders. */
export const isTraining = (db: Db) => beSceActive(db) && isOn(db, 'fdm.training')

export const TRAINING = {
  ok: false,
  fiscal_error: true,
  reason: 'training',
  code: 'FDM_TRAINING',
  retryable: false,
  message: 'Mode formation : les vrais tickets, journées, points et bons ne se touchent pas.',
} satisfies FiscalFailure

/** For what touches real money or goods. */
export const trainingRefusal = (db: Db): FiscalFailure | null => (isTraining(db) ? TRAINING : null)

/** Sales go through the Italian fiscal printer. */
export const rtIsEnabled = (db: Db) => isOn(db, 'rt.enabled')

/** Some device will sign the next sale. */
export const salesAreSigned = (db: Db) => beSceActive(db) || rtIsEnabled(db)

/** The Belgian module really signed this sale, so it can only be refunded, never voided. */
export const fdmReceiptIsSigned = (db: Db, receiptId: string) =>
  db
    .prepare("SELECT 1 FROM fdm_events WHERE receipt_id = ? AND operation = 'SALE' AND simulated = 0 LIMIT 1")
    .get(receiptId) !== undefined

export const USE_REFUND = {
  ok: false,
  fiscal_error: true,
  code: 'FDM_USE_REFUND',
  reason: 'fdm_use_refund',
} as const
