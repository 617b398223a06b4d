/*
 * Polls the back office for pending fiscal work, carries it out and posts each result back. Every
 * call passes a throttle and a gate first, so it may be called far more often than it polls. Clock
 * requests are handled before tests, one after the other, and their results are kept per till so
 * that a repeated request gets the first answer.
 */
import { changesActive, changesBegin, changesGate, changesInvalidate } from '@zoltpos/cloud-sync/line/changes'
import { fdmStatus } from '@zoltpos/fdm/device/connection-test'
import { testRtLink } from '@zoltpos/fiscal-printers/service'
import { ageMs } from '@zoltpos/pos-core/age'
import { fieldsOf, itemsOf, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { remoteClock } from '@zoltpos/pos-services/timeclock/remote'
import { perTill } from '@zoltpos/runtime/memory'
import type { Running } from '../start/running'

// What the back office asks of the fiscal devices: whether they work, and to sign that somebody starts or ends work.

const LIMIT_MS = 8_000
const TICK_MS = 5_000
const RARELY_MS = 60_000

type Asked = Pick<Running, 'fdm'> & Parameters<typeof remoteClock>[0]

interface Memory {
  polledAt: number
  /** By request, for an answer that got lost on its way to the back office. */
  clocked: Map<string, Promise<unknown>>
}
const memoryOf = perTill<Memory>(() => ({ polledAt: 0, clocked: new Map() }))

/** Often where the back office says when there is something, or where a fiscal device is in use; else once a minute. */
export async function answerFiscalRequests(till: Asked) {
  const memory = memoryOf(till)
  const now = till.clock.now()
  const everyMs = changesActive(till) || hasFiscalModule(till) ? TICK_MS : RARELY_MS
  // A twentieth of a tick is forgiven, so a timer that fires a little early, after 4750 ms or
  // more, isn't put off by a whole round.
  if (ageMs(memory.polledAt, now) < everyMs - TICK_MS / 20) return
  // Set before the checks and the request, so a missing token or a failed request waits its turn
  // as well.
  memory.polledAt = now
  if (!till.cloud.token() || !changesGate(till, 'fiscal')) return

  // Begun before the request; the callback runs only after an answer whose `ok` isn't false.
  const fetched = changesBegin(till, 'fiscal')
  const answer = await till.cloud.request({
    path: '/api/pos/fiscal/tests/pending',
    timeoutMs: LIMIT_MS,
    background: true,
  })
  if (!answer.ok) return
  const { ok, tests, clocks } = fieldsOf(answer.json)
  if (ok !== false) fetched()
  const [askedTests, askedClocks] = [itemsOf(tests) ?? [], itemsOf(clocks) ?? []]
  if (askedTests.length + askedClocks.length > 0) changesInvalidate(till, 'fiscal')

  for (const { id, employee_id, action } of askedClocks) {
    // Unknown actions, like unknown test types below, are passed over without an answer.
    if (action !== 'start' && action !== 'stop') continue
    const result = await clockOnce(till, textOf(id), () => remoteClock(till, textOf(employee_id), action))
    await resolve(till, `/api/pos/clock/${encodeURIComponent(textOf(id))}/resolve`, result)
  }
  for (const { id, type } of askedTests) {
    const test = type === 'fdm' ? () => fdmStatus(till.fdm) : type === 'rt' ? () => testRtLink(till) : null
    if (!test) continue
    // A test that fails is an answer too, and must not stop the requests behind it.
    const result = await test().catch((error) => ({
      ok: false,
      message: messageOf(error) || 'erreur test fiscal',
    }))
    await resolve(till, `/api/pos/fiscal/tests/${encodeURIComponent(textOf(id))}/resolve`, result)
  }
}

const hasFiscalModule = ({ db }: Asked) =>
  db
    .prepare(
      "SELECT 1 FROM feature_flags WHERE key IN ('module.fiscal_be', 'module.fiscal_it') AND enabled = 1",
    )
    .get() !== undefined

const resolve = ({ cloud }: Asked, path: string, body: unknown) =>
  cloud.request({ method: 'POST', path, body, timeoutMs: LIMIT_MS, background: true })

const MOST_KEPT = 200

/** The same request never clocks anybody twice. */
function clockOnce(till: Asked, id: string, clock: () => Promise<object>): Promise<unknown> {
  // The promise is stored before it settles, so overlapping calls share one clocking. Failures are
  // kept as well: the same id gets the same error back and isn't tried again.
  const { clocked } = memoryOf(till)
  const known = clocked.get(id)
  if (known) return known
  const result = clock().catch((error) => ({
    ok: false,
    reason: 'error',
    message: messageOf(error).slice(0, 200) || 'error',
  }))
  clocked.set(id, result)
  // A Map keeps the order of insertion, so the first key is the oldest request.
  if (clocked.size > MOST_KEPT) clocked.delete(clocked.keys().next().value!)
  return result
}
