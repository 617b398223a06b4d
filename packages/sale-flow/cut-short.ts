import { finishErrands, recordAnswered, type SignedRecord } from '@zoltpos/fiscal-engine/signed-record'
import { forgetTold } from '@zoltpos/local-db/errands'
import { MOVE } from '@zoltpos/pos-services/tables/move'
import { WORK } from '@zoltpos/pos-services/timeclock/work-record'
import type { Till } from '@zoltpos/till/till'
import { CASH_MOVEMENT, GIVE_BACK } from './cash'
import { LATE_SALE } from './late-sale'
import { PAYMENT_CORRECTION } from './payment-correction'
import { VOID } from './reopen-order'
import { REFUND } from './write-refund'

const RECORDS: readonly SignedRecord[] = [
  LATE_SALE,
  REFUND,
  VOID,
  PAYMENT_CORRECTION,
  CASH_MOVEMENT,
  GIVE_BACK,
  WORK,
  MOVE,
]

/** For the start of the till, before anything sells. */
export async function finishWhatWasCutShort(till: Till) {
  const kinds = RECORDS.map(({ kind }) => kind)
  till.db.write((tx) => forgetTold(tx, kinds))
  await finishWhatWasSigned(till)
}

/**
 * Also before a day is closed: what a fiscal device had done for nobody gets its record. What is known already is written
 * at once; the answer comes when the devices were asked about the rest.
 */
export const finishWhatWasSigned = (till: Till) => finishErrands(till, RECORDS, true)

/** While the till runs. */
export const finishLateAnswers = (till: Till) => finishErrands(till, RECORDS)

/** Once the devices have closed the day: a sale whose answer they found on that occasion belongs to it. */
export const recordWhatIsKnown = (till: Till) => recordAnswered(till, RECORDS, true)
