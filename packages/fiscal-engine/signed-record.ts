import { type Activity, logActivity } from '@zoltpos/local-db/activity'
import {
  closeErrand,
  closeUnattended,
  dropErrand,
  dropUntried,
  type Errand,
  errandsOf,
  isUnderWay,
  mayAskAgain,
  runAndRecord,
  sameAs,
} from '@zoltpos/local-db/errands'
import type { Tx } from '@zoltpos/local-db/store'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { inTurn, perTill } from '@zoltpos/runtime/memory'
import type { Claim } from '@zoltpos/till/peers'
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
  /** Nothing came of it, and nobody waits any more: what was kept ready for it is free again. */
  letGo?(tx: Tx, asked: Asked): void
  /** What others are told once it stands. */
  announce?(till: Till, written: Written, asked: Asked): unknown
  /** Who heard that nobody knows how it ended asks again. Without him it is made only when the till starts or closes its day. */
  isAskedAgain?: true
  /** Whoever asks once more sees that it was made: he means another one. */
  isSeen?: true
  /** It is made for whoever waits for it, or not at all: the device takes back what it signed. */
  isTakenBack?: true
  /** For what somebody else may have paid, changed or ended since. */
  contest?: {
    /** Keeps the other tills off its subject. */
    claim(till: Till, subject: string): Promise<Claim>
    /**
     * Why nobody could ask for it any more; null when it is made. What was given for it is told or given back, and the
     * device takes back what it signed.
     */
    giveUp(till: Till, tx: Tx, asked: Asked, answer: Answer, claim: Claim): string | null
  }
}

interface Recorded<Answer, Written> {
  ok: true
  answer: Answer
  written: Written
  /** Its record was made before, while nobody waited for it. */
  wasRecorded: boolean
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
    return { ok: true, answer, written, wasRecorded: errand.record !== null } as const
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

/** A failure, with what its asker has to know: nobody takes back what the device may still do. */
export const orLater = <Asked, Failure extends { ok: false }>(
  { db }: Till,
  { kind, keyOf }: Pick<SignedRecord<Asked>, 'kind' | 'keyOf'>,
  { subject, asked }: { subject: string; asked: Asked },
  failure: Failure,
): Failure & { later?: true } => {
  const isSame = sameAs(asked, keyOf)
  const isOpen = errandsOf<Asked, unknown>(db, kind, subject).some(
    (each) => each.trail !== null && isSame(each.asked),
  )
  return isOpen ? { ...failure, later: true } : failure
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
    (each) => each.record && mayAskAgain(each, till.clock.now()) && isSame(each.asked),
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
    record.isSeen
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
  const own = records.filter(({ contest }) => !contest)
  const contested = records.filter(({ contest }) => contest)
  dropLeft(till, records)
  recordAnswered(till, own, isLast)
  // Nobody is waited for while nothing is open, or the next sale would get ahead of a closure.
  if (contested.some((record) => answered(till, record, isLast).length > 0))
    await recordContested(till, contested, isLast)
  const isOpen = ({ id, trail, answer }: Errand) => trail !== null && !answer && !isUnderWay(till, id)
  if (!records.some(({ kind }) => errandsOf(till.db, kind).some(isOpen))) return
  await settleDevices(till)
  dropLeft(till, records)
  recordAnswered(till, own, isLast)
  await recordContested(till, contested, isLast)
}

function dropLeft(till: Till, records: readonly SignedRecord[]) {
  const takenBack = records.filter(({ isTakenBack }) => isTakenBack).map(({ kind }) => kind)
  const recordOf = ({ kind }: Errand) => records.find((each) => each.kind === kind)
  const left = dropUntried(till, takenBack, (tx, errand) => recordOf(errand)?.letGo?.(tx, errand.asked))
  for (const errand of left) {
    const record = recordOf(errand)
    if (record) report(till, record.trace(errand.asked, null, errand.at), 'interrupted while signing')
  }
  if (!left.length) return
  // Whoever asks again needs the gift card that was let go.
  till.cloud.flush('giftHolds')
  till.cloud.flush('giftRefunds')
}

/** Records that could not be written: their next chance is another start. */
const unwritable = perTill(() => new Set<number>())

/** Another till was busy with what they are about: their next chance is another round. */
const busyElsewhere = perTill(() => new Set<number>())

/** What nobody waits for any more, and has no record. */
const answered = (till: Till, { kind, isAskedAgain, isTakenBack }: SignedRecord, isLast: boolean): Errand[] =>
  errandsOf(till.db, kind).filter(
    ({ id, answer, record, told }) =>
      answer &&
      !isTakenBack &&
      !record &&
      (isLast || !told || !isAskedAgain) &&
      !isUnderWay(till, id) &&
      !unwritable(till).has(id),
  )

/** Makes the records of what is answered already, by what this till knows; no device is asked, and no other till. */
export function recordAnswered(till: Till, records: readonly SignedRecord[], isLast: boolean) {
  for (const record of records) {
    for (const errand of answered(till, record, isLast)) {
      if (!busyElsewhere(till).has(errand.id)) recordLate(till, record, errand, ALONE)
    }
  }
}

const ALONE: Claim = { ok: true, copies: [], end() {} }

async function recordContested(till: Till, records: readonly SignedRecord[], isLast: boolean) {
  for (const record of records) {
    for (const { id, subject } of answered(till, record, isLast)) {
      await inTurn(till, subject, async () => {
        const claim = await record.contest!.claim(till, subject)
        const isBusy = !claim.ok && claim.reason === 'busy'
        busyElsewhere(till)[isBusy ? 'add' : 'delete'](id)
        // Whoever asked for it may have come back meanwhile.
        const errand = answered(till, record, isLast).find((each) => each.id === id)
        if (errand && !isBusy) recordLate(till, record, errand, claim)
        if (claim.ok) claim.end()
      })
    }
  }
}

function recordLate(till: Till, record: SignedRecord, errand: Errand, claim: Claim) {
  try {
    if (!isGivenUp(till, record, errand, claim)) writeUnattended(till, record, errand)
  } catch (error) {
    unwritable(till).add(errand.id)
    till.log.error(`[fiscal] ${record.kind} without record:`, error)
  }
}

function isGivenUp(till: Till, { contest, trace }: SignedRecord, errand: Errand, claim: Claim): boolean {
  if (!contest) return false
  const { id, asked, answer, at } = errand
  const reason = till.db.write((tx) => {
    const refused = contest.giveUp(till, tx, asked, answer, claim)
    if (refused) dropErrand(tx, id)
    return refused
  })
  if (reason) report(till, trace(asked, answer, at), reason)
  return reason !== null
}
