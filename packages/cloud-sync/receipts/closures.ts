import { type AutoZConfig, LAST_MINUTE } from '@zoltpos/closure/auto-day'
import { dropClosure, enqueueClosure, noteClosureFailure, waitingClosures } from '@zoltpos/closure/outbox'
import type { ClosureTotals } from '@zoltpos/closure/totals'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { hasBackOffice } from '../line/connected'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach } from '../line/refusals'

// Archives of X and Z closures on their way to the back office, and what it says about the automatic Z.

type CloudTill = Pick<Till, 'db' | 'cloud' | 'clock'>

/** Sends what waits in the closure outbox; a call while one runs joins it. */
export const flushClosures = singleFlight(flushClosuresOnce)

async function flushClosuresOnce(till: CloudTill) {
  if (!till.cloud.token()) return
  await deliverEach(till, waitingClosures(till.db), async ({ id, payload }) => {
    const answer = await deliver(till, {
      path: '/api/pos/closure',
      body: { ...storedRecord(payload), id },
    })
    if (answer.ok) till.db.write((tx) => dropClosure(tx, id))
    else if (!isOutOfReach(answer)) till.db.write((tx) => noteClosureFailure(tx, id, answer.reason))
    return answer
  })
}

/** Keeps a reading of the day for the back office. A till without one has nobody to tell. */
export function postManualClosure(
  { db, cloud, log }: Pick<Till, 'db' | 'cloud' | 'log'>,
  business_date: string,
  totals: ClosureTotals,
) {
  if (!hasBackOffice({ db, cloud })) return
  try {
    db.write((tx) => enqueueClosure(tx, { type: 'x', business_date, totals }))
    cloud.flush('closures')
  } catch (error) {
    log.error('[cloud] closure enqueue failed:', error)
  }
}

const TIME = /^\d{2}:\d{2}$/

/** When the day closes by itself: what the back office says, else what it said last. */
export async function fetchZAutoConfig({
  settings,
  cloud,
}: Pick<Till, 'settings' | 'cloud'>): Promise<AutoZConfig> {
  if (cloud.token()) {
    const answer = await cloud.request({ path: '/api/pos/z-auto', background: true })
    const { enabled, time } = fieldsOf(answer.ok ? answer.json : null)
    if (typeof enabled === 'boolean') settings.set('z_auto.enabled', enabled)
    if (typeof time === 'string' && TIME.test(time)) settings.set('z_auto.time', time)
  }
  const time = settings.text('z_auto.time')
  return { enabled: settingOn(settings.get('z_auto.enabled')), time: TIME.test(time) ? time : LAST_MINUTE }
}

interface ZAutoEvent {
  type: 'done' | 'failed' | 'needs_review'
  business_date: string
  z_id: string
  reason?: string
}

/** Tells the back office how an automatic Z went; nobody waits for it. */
export const reportZAutoEvent = ({ cloud }: Pick<Till, 'cloud'>, event: ZAutoEvent) =>
  void (
    cloud.token() &&
    cloud.request({ method: 'POST', path: '/api/pos/z-auto/event', body: event, background: true })
  )

export const closureQueue: Queue = {
  name: 'closures',
  outbox: 'closures',
  send: flushClosures,
  waiting: countOf('closure_outbox'),
}
