import { sanitizeActivityDetails } from '@zoltpos/local-db/activity'
import { storedJson } from '@zoltpos/local-db/stored-json'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverTogether } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'

interface ActivityRow {
  id: string
  action: string
  entity: string | null
  entity_id: string | null
  details: string | null
  created_at: string
  staff_name: string | null
}

const BATCH = 100

/** Sends the oldest unsent actions; a call while one runs gets that run's answer. */
export const pushActivityBatch = singleFlight(pushActivityBatchOnce)

async function pushActivityBatchOnce(till: Pick<Till, 'db' | 'cloud'>): Promise<{ pushed: number }> {
  const { db, cloud } = till
  if (!cloud.token()) return { pushed: 0 }
  const rows = db
    .prepare<ActivityRow>(
      `SELECT a.*, s.name AS staff_name FROM activity_log a LEFT JOIN staff s ON s.id = a.staff_id
       WHERE a.cloud_pushed_at IS NULL ORDER BY a.created_at, a.id LIMIT ${BATCH}`,
    )
    .all()
  if (rows.length === 0) return { pushed: 0 }
  let pushed = 0
  await deliverTogether(till, rows, async (some) => {
    const answer = await deliver(till, { path: '/api/pos/activity', body: { events: some.map(eventOf) } })
    if (!answer.ok) return answer
    db.write((tx) => {
      const mark = tx.prepare("UPDATE activity_log SET cloud_pushed_at = datetime('now') WHERE id = ?")
      for (const { id } of some) mark.run(id)
    })
    pushed += some.length
    return answer
  })
  return { pushed }
}

const eventOf = ({ id, action, entity, entity_id, details, created_at, staff_name }: ActivityRow) => ({
  id,
  action,
  entity,
  entity_id,
  details: sanitizeActivityDetails(
    entity,
    details ? (storedJson(details) ?? { raw: details.slice(0, 2000) }) : null,
  ),
  // The name of the member of staff; the back office calls it so.
  user_email: staff_name,
  created_at,
})

const MOST_BATCHES = 50

export const activityQueue: Queue = {
  name: 'activity',
  async send(till) {
    for (let batch = 0; batch < MOST_BATCHES; batch++) {
      if ((await pushActivityBatch(till)).pushed === 0) return
    }
  },
  waiting: countOf('SELECT COUNT(*) AS n FROM activity_log WHERE cloud_pushed_at IS NULL'),
}
