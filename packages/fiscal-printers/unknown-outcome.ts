import { dropErrand, type Errand, errandsOf, noteTold, noteTrail } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import type { RtTill } from './service'

export const outcomeUnknown = (what: string, cause?: unknown) =>
  new RtError(
    `${what} — esito incerto: verificare sulla stampante se il documento è stato emesso PRIMA di ri-incassare`,
    { code: 'OUTCOME_UNKNOWN', kind: 'fiscal', cause },
  )

/**
 * Before a document is printed: nobody knows what became of an earlier one for the same order or receipt, and nobody said
 * so yet, because the till died or the bill was changed. Whoever asks again after that has looked at the printer.
 */
export function sayOnce({ db }: Pick<RtTill, 'db'>, { id, kind, subject }: Errand) {
  const unknown = errandsOf(db, kind, subject).filter(({ trail, answer }) => trail !== null && !answer)
  const untold = unknown.some(({ told }) => !told)
  if (unknown.length === 0) return
  db.write((tx) => {
    for (const other of unknown) {
      if (untold) noteTold(tx, other.id)
      else if (other.id !== id) dropErrand(tx, other.id)
    }
  })
  if (untold) throw outcomeUnknown('Documento interrotto')
}

/** For a printer that can't be asked what it printed. */
export async function printUnseen<Printed>(
  till: Pick<RtTill, 'db'>,
  errand: Errand,
  print: () => Promise<Printed>,
): Promise<Printed> {
  sayOnce(till, errand)
  till.db.write((tx) => noteTrail(tx, errand.id, {}))
  try {
    return await print()
  } catch (error) {
    const isUnknown = error instanceof RtError && error.code === 'OUTCOME_UNKNOWN'
    till.db.write((tx) => (isUnknown ? noteTold(tx, errand.id) : noteTrail(tx, errand.id, null)))
    throw error
  }
}
