import type { Store, Tx } from '@zoltpos/local-db/store'
import type { Fields } from '@zoltpos/pos-core/fields'
import { inTurn } from '@zoltpos/runtime/memory'
import { letOthers, portionsOf } from '@zoltpos/runtime/turns'
import type { Till } from '@zoltpos/till/till'
import { endQuestion, type Question, watch, writeAnswer } from '../line/question'
import { SECTIONS, type Section } from './sections'

// Thousands of rows in one transaction would keep a cashier waiting. They are written in portions, and the till sells
// in between.

/** As many rows as a slow machine writes within a hundredth of a second. */
const PORTION = 100

/** What a power cut takes of a pull comes again: the time and the revision from which the next one asks are its last part. */
const PULLED = { waitForDisk: false }

export interface Part {
  section: Section
  items: Fields[]
}

/** The items that pass, without holding anybody up; `looked` hears how many were looked at. */
export async function sift(
  items: Fields[],
  passes: (item: Fields) => boolean,
  looked: (count: number) => void = () => {},
): Promise<Fields[]> {
  const passed: Fields[] = []
  let count = 0
  for (const portion of portionsOf(items, 50)) {
    passed.push(...portion.filter(passes))
    count += portion.length
    looked(count)
    await letOthers()
  }
  return passed
}

/** Two pulls that write at the same time would each write half of the other. */
export const pullInTurn = <T>(till: Till, write: () => Promise<T>) => inTurn(till, 'pull', write)

/**
 * Writes a pull and answers how many items were taken. A large one is first kept as it came: what a power cut leaves of
 * it is written at the next start, so the till never sells from half a catalogue.
 */
export async function writeParts(till: Till, question: Question, parts: Part[]): Promise<number> {
  const { db } = till
  if (parts.reduce((sum, { items }) => sum + items.length, 0) <= PORTION) {
    const write = (tx: Tx) => parts.reduce((sum, part) => sum + writePart(till, tx, question, part), 0)
    return writeAnswer(till, question, write) ?? 0
  }
  forgetParts(db)
  for (const { section, items } of parts) {
    for (const portion of portionsOf(items, PORTION)) {
      keepPart(db, question, JSON.stringify({ section, items: portion }))
      await letOthers()
    }
  }
  keepPart(db, question, COMPLETE)
  return writeKeptParts(till)
}

/** At the start, before anybody asks for an article: ends a pull that was cut while it was written. */
export async function finishPull(till: Till) {
  try {
    forgetParts(till.db, { unlessComplete: true })
    const kept = till.db.prepare<KeptPart>(FIRST_PART).get()
    if (!kept) return
    watch(till)
    await writeKeptParts(till)
    endQuestion(till, kept.question)
  } catch (error) {
    till.log.error('[sync] pull cut short:', error)
  }
}

interface KeptPart {
  seq: number
  part: string
  question: Question
}

const FIRST_PART = 'SELECT * FROM pull_parts ORDER BY seq LIMIT 1'

async function writeKeptParts(till: Till): Promise<number> {
  const { db } = till
  const first = db.prepare<KeptPart>(FIRST_PART)
  let taken = 0
  try {
    for (let kept = first.get(); kept; kept = first.get()) {
      const { seq, part, question } = kept
      taken += db.write((tx) => {
        tx.prepare('DELETE FROM pull_parts WHERE seq = ?').run(seq)
        if (part === COMPLETE) return 0
        return writeAnswer(till, question, (tx) => writePart(till, tx, question, JSON.parse(part))) ?? 0
      }, PULLED)
      await letOthers()
    }
    return taken
  } catch (error) {
    // The time and the revision of this pull come last, so the next one brings all of it again.
    forgetParts(db)
    throw error
  }
}

const writePart = (till: Till, tx: Tx, question: Question, { section, items }: Part): number =>
  SECTIONS[section](till, tx, items, question)

/** Stands after the last part of a pull that was kept whole. */
const COMPLETE = 'complete'

const keepPart = (db: Store, question: Question, part: string) =>
  db.write(
    (tx) => tx.prepare('INSERT INTO pull_parts (question, part) VALUES (?, ?)').run(question, part),
    PULLED,
  )

function forgetParts(db: Store, { unlessComplete = false } = {}) {
  db.write((tx) => {
    const last = tx.prepare<{ part: string }>('SELECT part FROM pull_parts ORDER BY seq DESC LIMIT 1').get()
    if (last && !(unlessComplete && last.part === COMPLETE)) tx.prepare('DELETE FROM pull_parts').run()
  })
}
