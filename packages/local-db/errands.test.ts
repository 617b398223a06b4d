/*
 * Checks when an errand is asked, answered from memory, or forgotten. Each test gets a new store
 * and a clock that is moved by hand. A fake printer plays the outside party: it leaves a trail
 * before it prints and can then lose its answer, so that a second run comes back to it with that
 * trail. The later tests close errands with a record or leave them untried, and look at what
 * remains.
 */
import { handClock } from '@zoltpos/runtime/clock'
import { beforeEach, expect, test } from 'vitest'
import {
  answerErrand,
  closeErrand,
  closeUnattended,
  dropUntried,
  type Errand,
  errandsOf,
  noteTrail,
  runErrand,
} from './errands'
import { openTestStore } from './testing'

type Answer = { ok: boolean; slip?: number }

let till: ReturnType<typeof newTill>
const newTill = () => ({ db: openTestStore(), clock: handClock() })
beforeEach(() => {
  till = newTill()
})

/** A printer that loses its answer after it has printed, as often as it is told to. */
function printer(losing = 0) {
  let lost = losing
  const printed: string[] = []
  const print = async ({ id, subject, trail }: Errand<unknown, Answer>): Promise<Answer> => {
    // Asked with a trail, it only looks up what it printed: the first document gives index 0 and
    // so slip 1.
    if (trail) return { ok: true, slip: printed.lastIndexOf(subject) + 1 }
    // Written before the printing. Without a trail the refusal would delete the errand, and the
    // next run would print the document twice.
    till.db.write((tx) => noteTrail(tx, id, { after: printed.length }))
    printed.push(subject)
    // With `losing` 1 the first print is refused and the second finds 0 and answers. Further
    // prints go below zero and answer too.
    if (lost-- > 0) return { ok: false }
    return { ok: true, slip: printed.length }
  }
  return { printed, print }
}

const sale = (subject: string, total = 5) => ({ kind: 'sale', subject, asked: { total } })
const run = (asking: ReturnType<typeof sale>, ask: (errand: Errand<unknown, Answer>) => Promise<Answer>) =>
  runErrand<unknown, Answer>(till, asking, ask)

test('a document whose answer got lost is found again, also after the next guest', async () => {
  const { printed, print } = printer(1)
  expect((await run(sale('table 1'), print)).answer.ok).toBe(false)
  expect((await run(sale('table 2'), print)).answer).toEqual({ ok: true, slip: 2 })
  // The errand of table 1 still has its trail and no answer, so the printer looks it up and prints
  // nothing.
  expect((await run(sale('table 1'), print)).answer).toEqual({ ok: true, slip: 1 })
  expect(printed).toEqual(['table 1', 'table 2'])
})

test('another total for the same order is another errand, an equal one in the same moment is not', async () => {
  const { printed, print } = printer()
  // Both wait for the same subject's turn. The second finds the first one's answer stored and
  // never reaches the printer.
  const [first, second] = await Promise.all([run(sale('table 1'), print), run(sale('table 1'), print)])
  expect(second.errand.id).toBe(first.errand.id)
  await run(sale('table 1', 7), print)
  expect(printed).toEqual(['table 1', 'table 1'])
})

test('a refusal leaves nothing behind when nothing can have happened, nor does a device that throws', async () => {
  await run(sale('table 1'), async () => ({ ok: false }))
  // The errand is dropped in a `finally`, so the device's error still reaches the caller and has
  // to be caught here.
  await run(sale('table 1'), async () => Promise.reject(new Error('paper'))).catch(() => {})
  expect(errandsOf(till.db, 'sale')).toEqual([])
})

test('what another turn learnt counts more than the refusal that came late', async () => {
  const { answer } = await run(sale('table 1'), async ({ id }) => {
    // A stored answer keeps the row from being dropped, and it is preferred to the refusal
    // returned below.
    till.db.write((tx) => answerErrand(tx, id, { ok: true }))
    return { ok: false }
  })
  expect(answer).toEqual({ ok: true })
})

test('a record is made once, and answers once for ten minutes', async () => {
  const { printed, print } = printer()
  const { errand } = await run(sale('table 1'), print)
  const now = () => till.clock.now()
  expect(till.db.write((tx) => closeUnattended(tx, errand.id, 'receipt 1', now()))).toBe(true)
  expect(till.db.write((tx) => closeErrand(tx, errand.id))).toBe(false)

  // This run hands out the record and deletes the row, so the next one inserts a new errand and
  // prints again.
  expect((await run(sale('table 1'), print)).errand.record).toEqual({ made: 'receipt 1' })
  const next = await run(sale('table 1'), print)
  expect(next.errand.record).toBeNull()
  expect(printed).toEqual(['table 1', 'table 1'])

  till.db.write((tx) => closeUnattended(tx, next.errand.id, 'receipt 2', now()))
  // One minute past the limit, the recorded row is deleted before it can be found.
  till.clock.advance(11 * 60_000)
  expect((await run(sale('table 1'), print)).errand.record).toBeNull()
})

test('a till that starts forgets what it had not asked anybody yet', async () => {
  const { print } = printer(1)
  await run(sale('table 1'), print)
  till.db
    .prepare(
      "INSERT INTO errands (kind, subject, asked, at) VALUES ('sale', 'table 2', '{}', 1) RETURNING id",
    )
    .get()
  // Table 1 stays because its trail says that something may have been printed.
  expect(dropUntried(till).map(({ subject }) => subject)).toEqual(['table 2'])
  expect(errandsOf(till.db, 'sale').map(({ subject }) => subject)).toEqual(['table 1'])
})
