/*
 * Sends the log of staff actions to the back office in batches, oldest first, and marks each batch
 * once it is accepted. The marks are the only memory of what was sent, so the queue entry at the
 * end counts the rows without one.
 */
import { sanitizeActivityDetails } from '@zoltpos/local-db/activity'
import { storedJson } from '@zoltpos/local-db/stored-json'
import { inTurn } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverBatches } from '../line/delivery'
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
/**
 * At 100 actions a batch, one run of the queue sends at most 5000.
 */
const MOST_BATCHES = 50

type ActivityTill = Pick<Till, 'db' | 'cloud' | 'clock'>

/** Sends the oldest unsent actions, after a push that runs already. */
export const pushActivityBatch = (till: ActivityTill, { most = 1, immediate = false } = {}) =>
  inTurn(till, 'activity push', async () => {
    const { db, cloud } = till
    if (!cloud.token()) return { pushed: 0 }
    // The parameter is a JSON list of ids to leave out. The left join keeps actions without a
    // known member of staff, and rowid settles equal times.
    const waiting = db.prepare<ActivityRow>(
      `SELECT a.*, s.name AS staff_name FROM activity_log a LEFT JOIN staff s ON s.id = a.staff_id
       WHERE a.cloud_pushed_at IS NULL AND a.id NOT IN (SELECT value FROM json_each(?))
       ORDER BY a.created_at, a.rowid LIMIT ${BATCH}`,
    )
    let pushed = 0
    await deliverBatches(till, {
      most,
      immediate,
      next: (without) => waiting.all(without),
      async send(some) {
        const answer = await deliver(till, { path: '/api/pos/activity', body: { events: some.map(eventOf) } })
        if (!answer.ok) return answer
        // Marked only after the answer: if the till stops in between, the same actions go up again
        // under the same ids.
        db.write((tx) => {
          const mark = tx.prepare("UPDATE activity_log SET cloud_pushed_at = datetime('now') WHERE id = ?")
          for (const { id } of some) mark.run(id)
        })
        pushed += some.length
        return answer
      },
    })
    return { pushed }
  })

/**
 * Details that can't be read as JSON are sent as raw text, cut to 2000 characters, so the action
 * itself isn't lost.
 */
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

export const activityQueue: Queue = {
  name: 'activity',
  send: (till, immediate) => pushActivityBatch(till, { most: MOST_BATCHES, immediate }),
  waiting: countOf('activity_log', 'cloud_pushed_at IS NULL'),
}
