import { dropErrand, type Errand, errandsOf, noteTold, noteTrail, runErrand } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { RtSignResult } from './client'
import type { RtTill } from './service'

export const outcomeUnknown = (what: string, cause?: unknown, kind = 'sale') =>
  new RtError(
    `${what} — esito incerto: verificare sulla stampante se il documento è stato emesso PRIMA di ${kind === 'report' ? 'ripeterlo' : 'ri-incassare'}`,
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
  if (untold) throw outcomeUnknown('Documento interrotto', undefined, kind)
}

/**
 * For a printer that can't be asked what it printed. Once it has the document, only a refusal in its own words says that
 * nothing came out.
 */
export async function printUnseen<Printed>(
  till: Pick<RtTill, 'db'>,
  errand: Errand,
  print: (onSent: () => void) => Promise<Printed>,
  trail: object = {},
): Promise<Printed> {
  sayOnce(till, errand)
  till.db.write((tx) => noteTrail(tx, errand.id, trail))
  let wasSent = false
  try {
    return await print(() => {
      wasSent = true
    })
  } catch (error) {
    const { kind, raw } = error as Partial<RtError>
    if (!wasSent || kind === 'fiscal' || kind === 'device') {
      till.db.write((tx) => noteTrail(tx, errand.id, null))
      throw error
    }
    // An error of its web server keeps its name; whoever tries again is told to look first.
    if (raw !== undefined) throw error
    till.db.write((tx) => noteTold(tx, errand.id))
    throw outcomeUnknown(messageOf(error), error, errand.kind)
  }
}

/** A report leads to no record of its own, so its errand ends with the answer. */
export async function reportUnseen(
  till: Pick<RtTill, 'db' | 'clock'>,
  name: 'x' | 'z',
  print: (errand: Errand) => Promise<RtSignResult>,
): Promise<RtSignResult> {
  const asking = { kind: 'report', subject: name, asked: null }
  const { errand, answer } = await runErrand<null, RtSignResult>(till, asking, print)
  till.db.write((tx) => dropErrand(tx, errand.id))
  return answer
}

/** What is sold now needs a closure of its own, whatever became of the last one. */
export const forgetReports = ({ db }: Pick<RtTill, 'db'>) =>
  db.write((tx) => {
    for (const { id } of errandsOf(tx, 'report')) dropErrand(tx, id)
  })
