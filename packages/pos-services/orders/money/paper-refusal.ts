import { rtIsEnabled } from '@zoltpos/fiscal-engine/devices'
import { errandsOf, noteTold } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { FiscalFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'

/**
 * Before goods leave their order: the fiscal printer may have issued its document without having said so, and whoever has
 * them next would pay once more. Where the printer can't tell, whoever has heard so has looked at it.
 */
export async function paperRefusal(
  { db, fiscal }: Pick<Till, 'db' | 'fiscal'>,
  orderId: string,
): Promise<FiscalFailure | null> {
  const printed = () =>
    errandsOf(db, 'sale', orderId).filter(({ trail, record }) => trail !== null && record === null)
  if (!rtIsEnabled(db) || printed().length === 0) return null
  try {
    await fiscal.italian.settle()
  } catch (error) {
    return failure(error instanceof RtError ? error.code : undefined, messageOf(error))
  }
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

const failure = (code: string | undefined, message: string): FiscalFailure => ({
  ok: false,
  fiscal_error: true,
  code,
  retryable: false,
  message,
})
