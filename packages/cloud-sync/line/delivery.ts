import { ageMs } from '@zoltpos/pos-core/age'
import { isRecord } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import { within } from '@zoltpos/runtime/within'
import type { CloudAnswer, CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { PATIENCE_MS } from './online-flag'
import { isAboutRows, isOutOfReach, isPermanentRejection, type Outcome } from './refusals'

// How every queue sends what was written here: when a row is taken, when it has failed, and when the line has.

type Line = Pick<Till, 'db' | 'cloud' | 'clock'>

const lineOf = perTill(() => ({
  isCut: false,
  /** The back office doesn't know this till's token any more. */
  isTurnedAway: false,
  /** How often a row has failed since the till started, since when, and when last. */
  failures: new Map<string, { times: number; since: number; at: number }>(),
}))

/** Whether a delivery found nobody since the pass began. */
export const isLineCut = (till: Pick<Till, 'db'>): boolean => lineOf(till).isCut
export const beginPass = (till: Pick<Till, 'db'>) => {
  lineOf(till).isCut = false
}

/** After so many failures a row rests, where many go in one request. */
const MOST_TRIES = 5
const REST_MS = 3_600_000

export function noteOutcome(till: Pick<Till, 'db' | 'clock'>, id: string, answer: Outcome) {
  const { failures } = lineOf(till)
  if (answer.ok) failures.delete(id)
  if (!isAboutRows(answer)) return
  const now = till.clock.now()
  const { times = 0, since } = failures.get(id) ?? {}
  // The row may have changed since it was refused for good.
  const failed = { times: times + 1, since: since || now, at: now }
  failures.set(id, isPermanentRejection(answer) ? { times: times + MOST_TRIES, since: 0, at: now } : failed)
}

/**
 * The rows that the back office refuses for good: it says so, or has failed to take them for as long as no trouble of its
 * own lasts. "all" when it is the till that is refused.
 */
export function refusedRows(till: Pick<Till, 'db' | 'clock'>): string[] | 'all' {
  const { isTurnedAway, failures } = lineOf(till)
  if (isTurnedAway) return 'all'
  const now = till.clock.now()
  return [...failures].flatMap(([id, { times, since }]) =>
    times >= MOST_TRIES && ageMs(since, now) >= REST_MS ? [id] : [],
  )
}

/**
 * Hands over what nobody waits for. Where the back office is well and only this request gets no answer, it is the
 * request's failure ("no_answer"): it must not hold up what waits behind it.
 */
export async function deliver(
  till: Pick<Till, 'db' | 'cloud'>,
  request: Omit<CloudRequest, 'background'>,
): Promise<CloudAnswer> {
  const answer = await till.cloud.request({
    method: 'POST',
    timeoutMs: 15_000,
    ...request,
    background: true,
  })
  lineOf(till).isTurnedAway = answer.status === 401 && isRecord(answer.json)
  // Some device that has got the back office's address may answer everything with a record of its own.
  const isVague = answer.ok && answer.json.ok !== true
  const isLost = !answer.ok && answer.reason === 'network_error'
  if (!isVague && !isLost) return answer
  if (await till.cloud.reachable()) return answer.ok ? answer : { ...answer, reason: 'no_answer' }
  lineOf(till).isCut = true
  return { ok: false, status: 0, reason: 'network_error' }
}

/** For whoever has queued something and would like to hear that it arrived: he waits a little, and it goes on. */
export const hearSoon = <T>({ cloud, clock }: Line, sending: Promise<T>): Promise<T | undefined> =>
  within(clock, cloud.online() ? PATIENCE_MS : 0, sending)

/** Where so many rows in a row fail, it isn't theirs; the next pass begins with the others. */
const MOST_FAILURES = 20
/** Each of them has waited for its answer. */
const MOST_UNANSWERED = 3

/**
 * One pass: each row has its turn once, those that failed before come last. It ends where the back office can't be
 * reached. `send` answers null for a row that no longer waits.
 */
export async function deliverEach<Row extends { id: string }>(
  till: Line,
  rows: readonly Row[],
  send: (row: Row) => Promise<Outcome | null>,
): Promise<{ tried: number; ok: number }> {
  const { failures } = lineOf(till)
  const failuresOf = ({ id }: Row) => failures.get(id)?.times ?? 0
  const done = { tried: 0, ok: 0 }
  let failed = 0
  let unanswered = 0
  for (const row of rows.toSorted((a, b) => failuresOf(a) - failuresOf(b))) {
    const answer = await send(row)
    if (!answer) continue
    done.tried++
    if (isOutOfReach(answer)) break
    noteOutcome(till, row.id, answer)
    if (answer.ok) {
      done.ok++
      failed = unanswered = 0
      continue
    }
    // A refusal is about the row alone.
    if (!isPermanentRejection(answer)) failed++
    if (answer.status === 0) unanswered++
    if (failed >= MOST_FAILURES || unanswered >= MOST_UNANSWERED) break
  }
  return done
}

/**
 * Hands over many rows in one request. Where that is refused or gets no answer, each goes alone: one row must not hold
 * up all the others. `send` notes what was taken. Answers how many had their turn.
 */
export async function deliverTogether<Row extends { id: string }>(
  till: Line,
  rows: readonly Row[],
  send: (rows: readonly Row[]) => Promise<Outcome | null>,
): Promise<number> {
  const answer = await send(rows)
  if (!answer) return rows.length
  if (!answer.ok && !isAboutRows(answer)) return 0
  if (answer.ok || rows.length === 1) {
    for (const { id } of rows) noteOutcome(till, id, answer)
    return rows.length
  }
  let turns = 0
  await deliverEach(till, rows, (row) => {
    turns++
    return send([row])
  })
  return turns
}

interface Batches<Row> {
  /** The first rows that wait, without those that a list in JSON names. */
  next(without: string): readonly Row[]
  send(rows: readonly Row[]): Promise<Outcome | null>
  most: number
  /** Also those that rest. */
  immediate?: boolean
}

/** Where so many batches fail row by row, it isn't theirs. */
const MOST_CUT_SHORT = 2

/** One pass in batches: rows that failed before come last, and those that failed too often rest for a while. */
export async function deliverBatches<Row extends { id: string }>(
  till: Line,
  { next, send, most, immediate = false }: Batches<Row>,
): Promise<void> {
  const failed = [...lineOf(till).failures]
  const now = till.clock.now()
  const resting = failed.filter(
    ([, { times, at }]) => !immediate && times >= MOST_TRIES && ageMs(at, now) < REST_MS,
  )
  const tried: string[] = []
  let cutShort = 0
  for (const later of [failed, resting]) {
    const without = later.map(([id]) => id)
    for (; most > 0; most--) {
      const rows = next(JSON.stringify([...without, ...tried]))
      if (rows.length === 0) break
      tried.push(...rows.map(({ id }) => id))
      const turns = await deliverTogether(till, rows, send)
      if (turns === 0) return
      if (turns < rows.length && ++cutShort === MOST_CUT_SHORT) return
    }
  }
}
