import { type Errand, noteTrail } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { numberOf } from '@zoltpos/pos-core/money'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { utcStamp } from '@zoltpos/pos-core/time'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { RtOutcome } from '@zoltpos/till/fiscal'
import type { RtTill } from './service'

/** Only the cashier can tell what a printer kept to itself: printed again, the sale would be taxed twice. */
export function documentSeen(till: RtTill, { rt_seen }: SaleRequest, errand: Errand): RtOutcome | null {
  const [doc, z] = [rt_seen?.doc, rt_seen?.z].map(numberOf)
  if (!errand.told || !doc || !z) return null
  const owner = receiptOf(till, doc, z)
  if (owner !== undefined) {
    // Whoever misread the paper is asked once more before anything is printed.
    till.db.write((tx) => noteTrail(tx, errand.id, errand.trail))
    const message = `Il documento ${z}-${doc} è già dello scontrino ${owner}: controllare i numeri sulla carta`
    throw new RtError(message, { code: 'BAD_REFUND_REF', kind: 'fiscal' })
  }
  const seen = { fiscalReceiptNumber: doc, zRepNumber: z }
  deviceLog('rt', till).warn('documento letto dalla carta', seen)
  return seen
}

/** Another printer may have had the same numbers once. */
const SAME_PRINTER_MS = 30 * 24 * 3600_000

/** Some printers don't say which closure a document will be in: it is the next one. */
const receiptOf = ({ db, clock }: Pick<RtTill, 'db' | 'clock'>, doc: number, z: number) =>
  db
    .prepare<{ receipt_number: number }>(
      `SELECT receipt_number FROM receipts WHERE created_at > ? AND json_extract(rt_ref, '$.doc') = ?
         AND COALESCE(json_extract(rt_ref, '$.z') = ?, closed_z_id IS NULL)`,
    )
    .get(utcStamp(clock.now() - SAME_PRINTER_MS), doc, z)?.receipt_number
