import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'

const isOn = (db: Db, key: string) => readSetting(db, key) === '1'

/** The Belgian cash-register system is on; once it has signed a real event it can't be switched off. */
export const beSceActive = (db: Db) => isOn(db, 'fdm.sce_enabled') || isOn(db, 'fdm.sce_locked')

/** Sales go through the Italian fiscal printer. */
export const rtIsEnabled = (db: Db) => isOn(db, 'rt.enabled')

/** Some device will sign the next sale. */
export const salesAreSigned = (db: Db) => beSceActive(db) || rtIsEnabled(db)

/** The Belgian module really signed this sale, so it can only be refunded, never voided. */
export const fdmReceiptIsSigned = (db: Db, receiptId: string) =>
  db
    .prepare("SELECT 1 FROM fdm_events WHERE receipt_id = ? AND operation = 'SALE' AND simulated = 0 LIMIT 1")
    .get(receiptId) !== undefined
