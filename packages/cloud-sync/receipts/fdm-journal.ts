import type { Db, Store } from '@zoltpos/local-db/store'
import { unreadableInsz } from '@zoltpos/local-db/vault'
import type { Fields } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverTogether } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'

const BATCH = 200
const MOST_BATCHES = 20

interface WaitingEvent extends Fields {
  id: string
  total_counter: number
  input: string
  result: string
}

/**
 * The next real events that the back office hasn't got, after a given one. The join goes from the few that wait to their
 * events, never through years of events.
 */
const waitingAfter = (db: Db, { total_counter, id }: Pick<WaitingEvent, 'total_counter' | 'id'>) =>
  db
    .prepare<WaitingEvent>(
      `SELECT id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time, booking_date,
         booking_period_id, fdm_id, fdm_date_time, event_counter, total_counter, amount, training, receipt_id,
         input, result
       FROM fdm_events_waiting w CROSS JOIN fdm_events e
       WHERE e.id = w.event_id AND (total_counter, id) > (?, ?)
       ORDER BY total_counter, id LIMIT ?`,
    )
    .all(total_counter, id, BATCH)

type JournalTill = Pick<Till, 'db' | 'vault' | 'cloud' | 'log'>

/** Sends what the Belgian module signed. An event that can't be read stays here; those behind it go all the same. */
export async function flushFdmJournal(till: JournalTill): Promise<{ sent: number }> {
  const { db, cloud, log } = till
  let sent = 0
  let last = { total_counter: -1, id: '' }
  for (let batch = 0; batch < MOST_BATCHES && cloud.token(); batch++) {
    const waiting = waitingAfter(db, last)
    if (waiting.length === 0) break
    last = waiting.at(-1)!
    const events = waiting.map((event) => openedEvent(till, event)).filter((event) => event !== null)
    if (events.length === 0) continue
    const before = sent
    await deliverTogether(till, events, async (some) => {
      const body = { events: some }
      const answer = await deliver(till, { path: '/api/pos/fdm-journal', body, timeoutMs: 30_000 })
      if (answer.ok) sent += markAccepted(db, some, answer.json.accepted)
      else if (answer.status > 0) log.error('[cloud] FDM journal refused:', answer.status, answer.reason)
      return answer
    })
    if (sent - before < events.length) break
  }
  return { sent }
}

function markAccepted(db: Store, events: readonly { id: string }[], accepted: unknown): number {
  const ids = new Set(Array.isArray(accepted) ? accepted : [])
  const taken = events.filter(({ id }) => ids.has(id))
  db.write((tx) => {
    const mark = tx.prepare('INSERT INTO fdm_events_cloud (event_id) VALUES (?) ON CONFLICT DO NOTHING')
    for (const { id } of taken) mark.run(id)
  })
  return taken.length
}

function openedEvent({ vault, log }: JournalTill, event: WaitingEvent): (Fields & { id: string }) | null {
  const input: unknown = JSON.parse(event.input)
  if (unreadableInsz(vault, input)) {
    log.warn(`[cloud] FDM journal: INSZ illisible, event ${event.id} non envoyé`)
    return null
  }
  return { ...event, input: vault.openInszIn(input), result: JSON.parse(event.result) }
}

export const fdmJournalQueue: Queue = {
  name: 'FDM journal',
  send: flushFdmJournal,
  waiting: countOf('SELECT COUNT(*) AS n FROM fdm_events_waiting'),
}
