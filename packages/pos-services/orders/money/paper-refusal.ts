import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import { errandsOf, noteTold } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { within } from '@zoltpos/runtime/within'
import type { FiscalFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'

/** A printer that works answers at once; behind a silent one the next guest waits. */
const PATIENCE_MS = 2000

/**
 * Before goods leave their order: the fiscal printer may have issued its document without having said so, and whoever has
 * them next would pay once more. Where the printer can't tell, whoever has heard so has looked at it.
 */
export async function paperRefusal(
  { db, fiscal, clock }: Pick<Till, 'db' | 'fiscal' | 'clock'>,
  orderId: string,
): Promise<FiscalFailure | null> {
  const printed = () =>
    errandsOf(db, 'sale', orderId).filter(({ trail, record }) => trail !== null && record === null)
  if (!rtIsEnabled(db) || printed().length === 0) return null
  const settling = fiscal.italian.settle().then(() => 'settled' as const)
  const settled = await within(clock, PATIENCE_MS, settling).catch(failureOf)
  if (settled !== 'settled')
    return settled ?? failure('DOCUMENT_UNCONFIRMED', 'La stampante fiscale non risponde')
  const left = printed()
  if (left.some(({ answer }) => answer))
    return failure('DOCUMENT_ISSUED', 'Il documento fiscale del conto è già stato emesso')
  const untold = left.filter(({ told }) => !told)
  if (untold.length === 0) return null
  db.write((tx) => {
    for (const { id } of untold) noteTold(tx, id)
  })
  return failure('OUTCOME_UNKNOWN', 'Documento interrotto — esito incerto')
}

/** What the printer needs is told. Null for one that is silent or busy. */
function failureOf(error: unknown): FiscalFailure | null {
  const { code, kind, retryable } = error instanceof RtError ? error : {}
  return retryable && kind !== 'device' ? null : failure(code, messageOf(error))
}

const failure = (code: string | undefined, message: string): FiscalFailure => ({
  ok: false,
  fiscal_error: true,
  code,
  retryable: false,
  message,
})
