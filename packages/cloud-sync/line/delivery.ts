import { perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer, CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { isOutOfReach, isPermanentRejection, type Outcome } from './refusals'

// How every queue sends what was written here: when a row is taken, when it has failed, and when the line has.

type Line = Pick<Till, 'db' | 'cloud'>

const lineOf = perTill(() => ({
  isCut: false,
  /** How often a row has failed since the till started. */
  failures: new Map<string, number>(),
}))

/** Whether a delivery found nobody since the pass began. */
export const isLineCut = (till: Line): boolean => lineOf(till).isCut
export const beginPass = (till: Line) => {
  lineOf(till).isCut = false
}

/**
 * Hands over what nobody waits for. Where the back office is well and only this request gets no answer, it is the
 * request's failure ("no_answer"): it must not hold up what waits behind it.
 */
export async function deliver(
  till: Line,
  request: Omit<CloudRequest, 'method' | 'background'>,
): Promise<CloudAnswer> {
  const answer = await till.cloud.request({
    method: 'POST',
    timeoutMs: 15_000,
    ...request,
    background: true,
  })
  // Some device that has got the back office's address may answer everything with a record of its own.
  const isVague = answer.ok && answer.json.ok !== true
  const isLost = !answer.ok && answer.reason === 'network_error'
  if (!isVague && !isLost) return answer
  if (await till.cloud.reachable()) return answer.ok ? answer : { ...answer, reason: 'no_answer' }
  lineOf(till).isCut = true
  return { ok: false, status: 0, reason: 'network_error' }
}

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
  const failuresOf = ({ id }: Row) => failures.get(id) ?? 0
  const done = { tried: 0, ok: 0 }
  let failed = 0
  let unanswered = 0
  for (const row of rows.toSorted((a, b) => failuresOf(a) - failuresOf(b))) {
    const answer = await send(row)
    if (!answer) continue
    done.tried++
    if (isOutOfReach(answer)) break
    if (answer.ok) {
      done.ok++
      failed = unanswered = 0
      failures.delete(row.id)
      continue
    }
    failures.set(row.id, failuresOf(row) + 1)
    // A refusal is about the row alone.
    if (!isPermanentRejection(answer)) failed++
    if (answer.status === 0) unanswered++
    if (failed >= MOST_FAILURES || unanswered >= MOST_UNANSWERED) break
  }
  return done
}

/**
 * Hands over many rows in one request. Where that is refused or gets no answer, each goes alone: one row must not hold
 * up all the others. `send` notes what was taken.
 */
export async function deliverTogether<Row extends { id: string }>(
  till: Line,
  rows: readonly Row[],
  send: (rows: readonly Row[]) => Promise<Outcome>,
): Promise<void> {
  const answer = await send(rows)
  const isAboutRows = !answer.ok && (answer.reason === 'no_answer' || isPermanentRejection(answer))
  if (isAboutRows && rows.length > 1) await deliverEach(till, rows, (row) => send([row]))
}
