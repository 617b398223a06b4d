import { ageMs } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import { inTurn, perTill } from '@zoltpos/runtime/memory'
import type { Db, Store, Tx } from './store'
import { storedJson } from './stored-json'

/**
 * What somebody outside does for the till and nobody can undo: a card pays, a document is printed, an event is signed.
 * It is written down before anybody is asked, and goes with the record that it leads to.
 */
export interface Errand<Asked = unknown, Answer = unknown> {
  id: number
  /** The act: a sale, a refund, a card. */
  kind: string
  /** The order, receipt or person that it is for. */
  subject: string
  /** Enough to write the record after a restart. */
  asked: Asked
  /** How its door finds out what became of it. Null: nothing can have happened yet. */
  trail: unknown
  /** The asker heard that nobody knows. */
  told: boolean
  /** Null while nobody knows. */
  answer: Answer | null
  /** Its record was made without its asker, who still may ask again. */
  record: { made: unknown } | null
  /** Milliseconds since the epoch: when it was asked for, or its record made. */
  at: number
}

interface Row {
  id: number
  kind: string
  subject: string
  asked: string
  trail: string | null
  told: number
  answer: string | null
  record: string | null
  at: number
}

const read = <Asked, Answer>(row: Row) =>
  ({
    ...row,
    asked: storedJson(row.asked),
    trail: storedJson(row.trail),
    told: row.told === 1,
    answer: storedJson(row.answer),
    record: storedJson(row.record),
  }) as Errand<Asked, Answer>

/** Errands that somebody waits for now. */
const underWay = perTill(() => new Set<number>())

export const isUnderWay = (till: { db: Store }, id: number) => underWay(till).has(id)

/** How long somebody may still ask again for what was recorded while nobody waited for it. */
const ASKED_AGAIN_MS = 10 * 60_000

export const mayAskAgain = ({ at }: Errand, now: number) => ageMs(at, now) <= ASKED_AGAIN_MS

interface Asking<Asked> {
  kind: string
  subject: string
  asked: Asked
  /** Equal for the same act asked again; without it, all of `asked` is compared. */
  keyOf?(asked: Asked): unknown
  /** What it takes its turn in: the subject, unless the others must not wait for it. */
  turn?: string
}

/**
 * Runs an errand, one at a time for each subject. Asked again, what is answered already is the answer; what isn't comes
 * back to its door with the trail that it left. A refusal ends it, unless something may have happened.
 */
export const runErrand = <Asked, Answer extends { ok: boolean }>(
  till: { db: Store; clock: Clock },
  asking: Asking<Asked>,
  ask: (errand: Errand<Asked, Answer>) => Promise<Answer>,
) => runAndRecord(till, asking, ask, (errand, answer) => ({ errand, answer }))

/** The same for whoever makes its record: nobody else does so between the answer and that. */
export const runAndRecord = <Asked, Answer extends { ok: boolean }, Done>(
  till: { db: Store; clock: Clock },
  asking: Asking<Asked>,
  ask: (errand: Errand<Asked, Answer>) => Promise<Answer>,
  record: (errand: Errand<Asked, Answer>, answer: Answer) => Done,
): Promise<Done> =>
  inTurn(till, `errand of ${asking.turn ?? asking.subject}`, async () => {
    const { db, clock } = till
    const errand = db.write((tx) => openErrand<Asked, Answer>(tx, asking, clock.now()))
    if (errand.answer) return record(errand, errand.answer)
    const { id } = errand
    let answer: Answer | undefined
    underWay(till).add(id)
    try {
      try {
        answer = await ask(errand)
      } finally {
        db.write((tx) => (answer?.ok ? answerErrand(tx, id, answer) : dropWithoutTrail(tx, id)))
      }
      // Another errand's turn may have learnt how this one ended, after its own door gave up.
      const left = errandById<Asked, Answer>(db, id) ?? errand
      return record(left, left.answer ?? answer)
    } finally {
      underWay(till).delete(id)
    }
  })

/** What somebody outside had done before the till heard of it. */
export function noteDone<Asked>(
  tx: Tx,
  asking: Pick<Asking<Asked>, 'kind' | 'subject' | 'asked'>,
  answer: { ok: true },
  now: number,
) {
  answerErrand(tx, openErrand(tx, asking, now).id, answer)
}

function openErrand<Asked, Answer>(
  tx: Tx,
  { kind, subject, asked, keyOf = (whole) => whole }: Asking<Asked>,
  now: number,
): Errand<Asked, Answer> {
  tx.prepare('DELETE FROM errands WHERE record IS NOT NULL AND at NOT BETWEEN ? AND ?').run(
    now - ASKED_AGAIN_MS,
    now,
  )
  const text = JSON.stringify(asked)
  const isSame = sameAs(asked, keyOf)
  const known = errandsOf<Asked, Answer>(tx, kind, subject).find((errand) => isSame(errand.asked))
  // It answers once: the same act after that is another one.
  if (known?.record) dropErrand(tx, known.id)
  // The last words count, where they say more than the key.
  else if (known) tx.prepare('UPDATE errands SET asked = ? WHERE id = ?').run(text, known.id)
  if (known) return { ...known, asked: known.record ? known.asked : asked }
  const { lastInsertRowid } = tx
    .prepare('INSERT INTO errands (kind, subject, asked, at) VALUES (?, ?, ?, ?)')
    .run(kind, subject, text, now)
  return errandById<Asked, Answer>(tx, Number(lastInsertRowid))!
}

/** Whether what is stored was asked for in the same sense. */
export function sameAs<Asked>(asked: Asked, keyOf: (asked: Asked) => unknown) {
  // Read back as the stored ones are, or a member without a value would tell them apart.
  const key = (whole: Asked) => JSON.stringify(keyOf(whole))
  const wanted = key(storedJson(JSON.stringify(asked)) as Asked)
  return (stored: Asked) => key(stored) === wanted
}

/** In the order in which they were asked for. */
export const errandsOf = <Asked, Answer>(db: Db, kind: string, subject?: string): Errand<Asked, Answer>[] =>
  (subject === undefined
    ? db.prepare<Row>('SELECT * FROM errands WHERE kind = ? ORDER BY id').all(kind)
    : db.prepare<Row>('SELECT * FROM errands WHERE kind = ? AND subject = ? ORDER BY id').all(kind, subject)
  ).map((row) => read<Asked, Answer>(row))

export function errandById<Asked, Answer>(db: Db, id: number): Errand<Asked, Answer> | null {
  const row = db.prepare<Row>('SELECT * FROM errands WHERE id = ?').get(id)
  return row ? read<Asked, Answer>(row) : null
}

/** For its door, before the step after which it can't know how the errand ends; null when nothing came of it. */
export const noteTrail = (tx: Tx, id: number, trail: unknown) =>
  void tx
    .prepare('UPDATE errands SET trail = ?, told = 0 WHERE id = ?')
    .run(trail === null ? null : JSON.stringify(trail), id)

/** For its door, when it says that nobody knows: whoever asks once more has looked for himself. */
export const noteTold = (tx: Tx, id: number) =>
  void tx.prepare('UPDATE errands SET told = 1 WHERE id = ?').run(id)

/** For the start of the till: whoever was told may not have heard it any more, and is told once more. */
export const forgetTold = (tx: Tx, kinds: readonly string[]) =>
  void tx
    .prepare('UPDATE errands SET told = 0 WHERE told = 1 AND kind IN (SELECT value FROM json_each(?))')
    .run(JSON.stringify(kinds))

/** For whoever learns how it ended, also in the turn of another one. */
export const answerErrand = <Answer extends { ok: boolean }>(tx: Tx, id: number, answer: Answer) =>
  void tx.prepare('UPDATE errands SET answer = ? WHERE id = ?').run(JSON.stringify(answer), id)

/** For whoever makes its record, in the same transaction. False: the record exists, and must not be made again. */
export const closeErrand = (tx: Tx, id: number): boolean =>
  tx.prepare('DELETE FROM errands WHERE id = ? AND record IS NULL').run(id).changes > 0

/** Closes it in the same way, while its asker is gone: for a while he gets the record as the answer. */
export const closeUnattended = (tx: Tx, id: number, made: unknown, now: number): boolean =>
  tx
    .prepare('UPDATE errands SET record = ?, at = ? WHERE id = ? AND record IS NULL')
    .run(JSON.stringify({ made }), now, id).changes > 0

const dropWithoutTrail = (tx: Tx, id: number) =>
  void tx.prepare('DELETE FROM errands WHERE id = ? AND trail IS NULL AND answer IS NULL').run(id)

/** For whoever knows that nothing will come of it. */
export const dropErrand = (tx: Tx, id: number) => void tx.prepare('DELETE FROM errands WHERE id = ?').run(id)

/** For whoever knows that the same act after this is another one. */
export const forgetRecorded = (tx: Tx, kind: string, subject: string) =>
  void tx
    .prepare('DELETE FROM errands WHERE kind = ? AND subject = ? AND record IS NOT NULL')
    .run(kind, subject)

/**
 * Nobody was asked yet, and nobody waits for them any more: the till died, or nothing came of them. Of `takenBack` kinds
 * it doesn't matter who was asked.
 */
export function dropUntried(
  till: { db: Store },
  takenBack: readonly string[] = [],
  letGo: (tx: Tx, errand: Errand) => void = () => {},
): Errand[] {
  const untried = till.db
    .prepare<Row>(
      `SELECT * FROM errands
       WHERE (trail IS NULL AND answer IS NULL) OR kind IN (SELECT value FROM json_each(?))`,
    )
    .all(JSON.stringify(takenBack))
    .filter(({ id }) => !isUnderWay(till, id))
    .map((row) => read(row))
  if (untried.length > 0) {
    till.db.write((tx) => {
      for (const errand of untried) {
        letGo(tx, errand)
        dropErrand(tx, errand.id)
      }
    })
  }
  return untried
}

const GIVEN_UP_MS = 3 * 24 * 3600_000

/** For the start of the till: whoever asked for these has given them up long ago, and nobody can find out any more. */
export function dropGivenUp(
  { db, clock, log }: { db: Store; clock: Clock; log: Log },
  kinds: readonly string[],
) {
  db.write((tx) => {
    for (const { id, kind, subject, asked, at } of kinds.flatMap((each) => errandsOf(tx, each))) {
      if (ageMs(at, clock.now()) < GIVEN_UP_MS) continue
      // The end names it well enough. All of a voucher's code would be money to whoever reads the log.
      log.warn('[errands] given up:', kind, subject.slice(-4), JSON.stringify(asked))
      dropErrand(tx, id)
    }
  })
}
