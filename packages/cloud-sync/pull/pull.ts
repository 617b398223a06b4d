import { listBeforePrices, loadVerifiedCatalog } from '@zoltpos/integrity/catalogue'
import { ageMs } from '@zoltpos/pos-core/age'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Stop } from '@zoltpos/runtime/clock'
import { startLoop } from '@zoltpos/runtime/loop'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { combosSync } from '../catalogue/combos'
import { changesActive, changesVersion } from '../line/changes'
import { asking, beginAnew, heldBack, tookAll } from '../line/question'
import { sinceWithOverlap } from '../line/shop-link'
import { pushLocalCustomers } from '../people/customers'
import { floorSync } from '../shop/floor-sync'
import { applyCloudSnapshot, pullCloudSnapshot } from './snapshot'

interface PullResult {
  /** Rows written. */
  applied: number
  ok: boolean
}

const SECOND = 1000
const MINUTE = 60 * SECOND
const FULL_PULL = 'cloud.force_full_pull'

/** The price list that the last pull came with. */
const pricedBy = perTill(() => ({ digest: null as string | null }))

/** One pull from start to end. Without token or network nothing changes and the next one tries again. */
export async function syncOnce(till: Till): Promise<PullResult> {
  const { settings, cloud, events, log } = till
  if (!cloud.token()) return { applied: 0, ok: false }
  // What was changed here goes first, or the pull would bring the older copy.
  await pushLocalCustomers(till).catch((error) => log.error('[customers] push error:', error))
  const full = settings.get(FULL_PULL) !== null
  // Whoever asks for one from now on isn't served by this one.
  if (full) settings.set(FULL_PULL, 'running')
  const since = full ? null : sinceWithOverlap(settings.get('cloud.last_sync_at'))
  const pulled = await asking(till, async (question) => {
    const snapshot = await pullCloudSnapshot(till, since)
    if (snapshot.ok !== true) return null
    const company = textOf(fieldsOf(snapshot.company).id)
    if (since && company && company !== (settings.get('cloud.company_id') ?? company)) return 'other company'
    await listBeforePrices(till)
    const { digest } = loadVerifiedCatalog(till)
    const { applied } = await applyCloudSnapshot(till, snapshot, { question })
    pricedBy(till).digest = digest
    return { applied, whole: tookAll(till.db, question) }
  })
  if (!pulled) return { applied: 0, ok: false }
  // What has changed there lately isn't all that the till lacks.
  if (pulled === 'other company') {
    beginAnew(till)
    return syncOnce(till)
  }
  const { applied, whole } = pulled
  if (full && whole && settings.get(FULL_PULL) === 'running') settings.remove(FULL_PULL)
  await floorSync(till).catch((error) => log.error('[floor] sync error:', error))
  await combosSync(till).catch((error) => log.error('[combos] sync error:', error))
  events.emit('cloud:sync-applied')
  return { applied, ok: true }
}

/** First pull after 5 s, then at the pace that the shop chose; a changed pace counts at once. */
export function startPulls(till: Till): Stop {
  const { settings, clock, cloud, log } = till
  const cadence = () => settings.text('pos.sync_cadence') || 'instant'
  let knownRev: string | null = null
  let scheduledAt = Number.NEGATIVE_INFINITY
  let caughtUp = 0

  async function pullWhenChanged() {
    // Asked every 5 s: without a line that would be most of what the till asks for.
    if (cadence() !== 'instant' || !cloud.online()) return
    const rev = changesActive(till) ? changesVersion(till, 'catalog') : await fetchSyncRev(till)
    if (rev === null || rev === knownRev) return
    const isFirst = knownRev === null
    knownRev = rev
    if (!isFirst && (await syncOnce(till)).ok) log.info('[sync] realtime pull (rev changed)')
  }

  async function pullWhenDue() {
    // What the till didn't take of an answer can't wait for the night, nor can prices that a newer list would refuse.
    const left = heldBack(till)
    const isPriced = loadVerifiedCatalog(till).digest === pricedBy(till).digest
    if (cadence() !== 'instant' && left === caughtUp && isPriced) {
      if (!isPullDue(cadence(), settings.text('pos.sync_hour'), scheduledAt, clock.now())) return
      scheduledAt = clock.now()
    }
    if ((await syncOnce(till)).ok) caughtUp = left
  }

  const stops = [
    clock.after(5 * SECOND, () => {
      syncOnce(till).then(
        ({ ok, applied }) => ok && log.info(`[sync] initial pull applied=${applied}`),
        (error) => log.error('[sync] initial pull error:', error),
      )
    }),
    startLoop(
      { name: 'sync revision', firstMs: 5 * SECOND, everyMs: 5 * SECOND, step: pullWhenChanged },
      till,
    ),
    startLoop({ name: 'sync', firstMs: MINUTE, everyMs: MINUTE, step: pullWhenDue }, till),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** Every 15 minutes, every hour, or else once in the night at the given hour. */
export function isPullDue(cadence: string, hourText: string, last: number, now: number): boolean {
  const since = ageMs(last, now)
  if (cadence === '15min') return since >= 15 * MINUTE
  if (cadence === 'hourly') return since >= 60 * MINUTE
  const hour = /^\d+$/.test(hourText.trim()) && Number(hourText) <= 23 ? Number(hourText) : 3
  return new Date(now).getHours() === hour && since >= 6 * 60 * MINUTE
}

/** The catalogue's revision; null when the back office didn't say. */
async function fetchSyncRev({ cloud }: Till): Promise<string | null> {
  const answer = await cloud.request({ path: '/api/pos/sync/rev', timeoutMs: 6 * SECOND })
  const { ok, rev } = fieldsOf(answer.json)
  return answer.ok && ok !== false ? textOf(rev) : null
}
