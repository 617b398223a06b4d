import { type Activity, logActivity } from '@zoltpos/local-db/activity'
import {
  closeErrand,
  closeUnattended,
  dropErrand,
  dropUntried,
  type Errand,
  errandsOf,
  isUnderWay,
  runAndRecord,
} from '@zoltpos/local-db/errands'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { salesAreSigned } from './devices'

/**
 * What the till's books keep of something that a fiscal device did. The device acts before the record is written: who
 * asked may be gone by then, and the record is made without him.
 */
export interface SignedRecord<Asked = unknown, Answer = unknown, Written = unknown> {
  kind: string
  /** Equal for the same act asked again. */
  keyOf(asked: Asked): unknown
  /** Everything that it leaves behind, as a part of one transaction. `askedAt` is when the device was asked first. */
  write(till: Till, tx: Tx, asked: Asked, answer: Answer, askedAt: number): Written
  /** What the activity log keeps when the record could not be written; `answer` is null when nobody knows. */
  trace(asked: Asked, answer: Answer | null, askedAt: number): Activity & { details: object }
  /** What others are told once it stands. */
  announce?(till: Till, written: Written, asked: Asked): unknown
  /**
   * Who heard that nobody knows how it ended asks again, in his own words, and finds the record if there is one. Without
   * him it is made only when the till starts or closes its day.
   */
  isAskedAgain?: true
}

interface Recorded<Answer, Written> {
  ok: true
  answer: Answer
  written: Written
}

type Refusal<Outcome> = Exclude<Outcome, { ok: true }>

/** One at a time for each subject: what is changed, or who changes it. */
export async function signThenWrite<
  Asked,
  Answer extends { ok: true },
  Written,
  Outcome extends { ok: boolean },
>(
  till: Till,
  record: SignedRecord<Asked, Answer, Written>,
  { subject, asked }: { subject: string; asked: Asked },
  sign: (errand: Errand) => Promise<Outcome>,
): Promise<Recorded<Answer, Written> | Refusal<Outcome>> {
  const { kind, keyOf } = record
  const recorded = (errand: Errand<Asked, unknown>, outcome: Outcome, close: (tx: Tx) => boolean) => {
    if (!outcome.ok) return outcome as Refusal<Outcome>
    const answer = outcome as unknown as Answer
    const written = errand.record
      ? (errand.record.made as Written)
      : write(till, record, { ...errand, answer }, close)
    return { ok: true, answer, written } as const
  }
  // No device is on: nothing happens outside, and nothing needs to be remembered.
  if (!salesAreSigned(till.db)) {
    const nothing = { id: 0, trail: null, told: false, answer: null, record: null }
    const errand = { ...nothing, kind, subject, asked, at: till.clock.now() }
    return recorded(errand, await sign(errand), () => true)
  }
  return runAndRecord<Asked, Outcome, ReturnType<typeof recorded>>(
    till,
    { kind, subject, asked, keyOf },
    sign,
    (errand, answer) => recorded(errand, answer, (tx) => closeErrand(tx, errand.id)),
  )
}

/** `close` ends the errand with its record; false when there is a record already. */
function write<Asked, Answer, Written>(
  till: Till,
  record: SignedRecord<Asked, Answer, Written>,
  { asked, answer, at }: Errand<Asked, Answer>,
  close: (tx: Tx, written: Written) => boolean,
): Written {
  let written: Written
  try {
    written = till.db.write((tx) => {
      const made = record.write(till, tx, asked, answer as Answer, at)
      if (!close(tx, made)) throw new Error(`${record.kind}: recorded already`)
      return made
    })
  } catch (error) {
    report(till, record.trace(asked, answer, at), messageOf(error))
    throw error
  }
  record.announce?.(till, written, asked)
  return written
}

const report = (till: Till, trace: ReturnType<SignedRecord['trace']>, error: string) =>
  logActivity(till, { ...trace, details: { ...trace.details, error } })

/**
 * Before the rules are looked at that a new request must keep: what an earlier one left open is brought to its end, for
 * those rules count it. Answers the records that were missing.
 */
export async function finishEarlier<Asked, Answer, Written>(
  till: Till,
  record: SignedRecord<Asked, Answer, Written>,
  subject: string,
  isSame: (asked: Asked) => boolean,
): Promise<Written[]> {
  const left = () =>
    errandsOf<Asked, Answer>(till.db, record.kind, subject).filter(
      (errand) => !errand.record && !isUnderWay(till, errand.id),
    )
  // The device is asked about the same one in any case, when its turn comes.
  if (left().some(({ trail, answer, asked }) => trail !== null && !answer && !isSame(asked))) {
    await settleDevices(till)
  }
  return left()
    .filter(({ answer }) => answer)
    .map((errand) => writeUnattended(till, record, errand))
}

/** The record that was made of the same request while nobody waited for it. It answers once. */
export function madeUnattended<Asked, Answer, Written>(
  till: Till,
  { kind }: SignedRecord<Asked, Answer, Written>,
  subject: string,
  isSame: (asked: Asked) => boolean,
): { asked: Asked; answer: Answer; written: Written } | null {
  const errand = errandsOf<Asked, Answer>(till.db, kind, subject).find(
    ({ record, asked }) => record && isSame(asked),
  )
  if (!errand) return null
  till.db.write((tx) => dropErrand(tx, errand.id))
  const { asked, answer, record } = errand
  return { asked, answer: answer!, written: record!.made as Written }
}

const writeUnattended = <Asked, Answer, Written>(
  till: Till,
  record: SignedRecord<Asked, Answer, Written>,
  errand: Errand<Asked, Answer>,
): Written =>
  write(till, record, errand, (tx, written) =>
    record.isAskedAgain
      ? closeErrand(tx, errand.id)
      : closeUnattended(tx, errand.id, written ?? null, till.clock.now()),
  )

const settleDevices = async ({ fiscal, log }: Till) => {
  for (const device of [fiscal.belgian, fiscal.italian]) {
    await device.settle().catch((error) => log.warn('[fiscal] open errands:', error))
  }
}

/**
 * Makes the records that nobody waits for any more, and finds out what can be found out about the rest. `isLast`: whoever
 * could still ask again would come too late.
 */
export async function finishErrands(till: Till, records: readonly SignedRecord[], isLast = false) {
  dropLeft(till, records)
  recordAnswered(till, records, isLast)
  const isOpen = ({ id, trail, answer }: Errand) => trail !== null && !answer && !isUnderWay(till, id)
  if (!records.some(({ kind }) => errandsOf(till.db, kind).some(isOpen))) return
  await settleDevices(till)
  dropLeft(till, records)
  recordAnswered(till, records, isLast)
}

function dropLeft(till: Till, records: readonly SignedRecord[]) {
  for (const { kind, asked, at } of dropUntried(till)) {
    const record = records.find((each) => each.kind === kind)
    if (record) report(till, record.trace(asked, null, at), 'interrupted while signing')
  }
}

/** Records that could not be written: their next chance is another start. */
const unwritable = perTill(() => new Set<number>())

/** Makes the records of what is answered already; no device is asked. */
export function recordAnswered(till: Till, records: readonly SignedRecord[], isLast: boolean) {
  for (const record of records) {
    for (const errand of errandsOf(till.db, record.kind)) {
      if (!errand.answer || errand.record || isUnderWay(till, errand.id)) continue
      if (record.isAskedAgain && errand.told && !isLast) continue
      if (unwritable(till).has(errand.id)) continue
      try {
        writeUnattended(till, record, errand)
      } catch (error) {
        unwritable(till).add(errand.id)
        till.log.error(`[fiscal] ${record.kind} without record:`, error)
      }
    }
  }
}
