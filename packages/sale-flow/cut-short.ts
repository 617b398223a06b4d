import type { Till } from '@zoltpos/till/till'
import { CASH_MOVEMENT } from './cash'
import { finishSignedSales } from './create-receipt'
import { PAYMENT_CORRECTION } from './payment-correction'
import { finishChanges, type SignedChange } from './signed-changes'
import { REFUND } from './write-refund'

const CHANGES = {
  refund: REFUND,
  'payment correction': PAYMENT_CORRECTION,
  'cash movement': CASH_MOVEMENT,
} satisfies Record<SignedChange['kind'], SignedChange>

/** For the start of the till, before anything sells: what a fiscal device had signed when it died is written now. */
export function finishWhatWasSigned(till: Till) {
  finishSignedSales(till)
  finishChanges(till, CHANGES)
}
