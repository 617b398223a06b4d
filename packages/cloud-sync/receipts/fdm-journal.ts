/*
 * Takes waiting events from the store in the order of their counter, opens their sealed fields and
 * posts them in batches, then records the ids that the back office names as accepted.
 * `deliverBatches` drives the loop through `next` and `send`, while the `settled` set, shared by
 * the steps of one flush, keeps an event from being handled twice. An event counts as sent only
 * when its id came back, not because the request succeeded.
 */
import type { Store } from '@zoltpos/local-db/store'
import { unreadableInsz } from '@zoltpos/local-db/vault'
import type { Fields } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverBatches, noteOutcome } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'

const BATCH = 200
const MOST_BATCHES = 20

/**
 * `input` and `result` are JSON text as stored; `openedEvent` replaces both with parsed values
 * before they go out.
 */
interface WaitingEvent extends Fields {
  id: string
  total_counter: number
  input: string
  result: string
}

type JournalTill = Pick<Till, 'db' | 'vault' | 'cloud' | 'clock' | 'log'>

/** The event can't be read here, or the back office took only others of its batch. */
const LEFT_OUT = { ok: false, status: 200, reason: 'left_out' } as const

/** Sends what the Belgian module signed. An event that can't be sent stays here; those behind it go all the same. */
export async function flushFdmJournal(till: JournalTill, immediate = false): Promise<{ sent: number }> {
  const { db, cloud, log } = till
  if (!cloud.token()) return { sent: 0 }
  // The join goes from the few that wait to their events, never through years of events.
  const waiting = db.prepare<WaitingEvent>(
    `SELECT id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time, booking_date,
       booking_period_id, fdm_id, fdm_date_time, event_counter, total_counter, amount, training, receipt_id,
       input, result
     FROM fdm_events_waiting w CROSS JOIN fdm_events e
     WHERE e.id = w.event_id AND w.event_id NOT IN (SELECT value FROM json_each(?))
     ORDER BY total_counter, id LIMIT ${BATCH}`,
  )
  /** Taken, or not readable here. */
  const settled = new Set<string>()
  // Gives an empty list for an unreadable event, which `flatMap` then drops. Settling it here
  // means it is logged and noted once per flush, even if it is offered again.
  const read = (event: WaitingEvent) => {
    const opened = openedEvent(till, event)
    if (opened) return opened
    settled.add(event.id)
    noteOutcome(till, event.id, LEFT_OUT)
    return []
  }
  let sent = 0
  await deliverBatches(till, {
    most: MOST_BATCHES,
    immediate,
    // `without` goes into `json_each`, so it has to be a JSON array of event ids. Without that
    // exclusion, 200 unreadable events at the front would fill the LIMIT every time and nothing
    // behind them would be reached.
    next: (without) => waiting.all(without),
    async send(some) {
      const events = some.filter(({ id }) => !settled.has(id)).flatMap(read)
      if (events.length === 0) return null
      const answer = await deliver(till, {
        path: '/api/pos/fdm-journal',
        body: { events },
        timeoutMs: 30_000,
      })
      if (!answer.ok) {
        // Status 0 means that no answer came; being offline is ordinary and isn't logged as an
        // error.
        if (answer.status > 0) log.error('[cloud] FDM journal refused:', answer.status, answer.reason)
        return answer
      }
      const taken = markAccepted(db, events, answer.json.accepted)
      for (const id of taken) settled.add(id)
      sent += taken.length
      // Compared with `some`, not with `events`: of 200 offered with 3 unreadable, 197 accepted
      // still gives LEFT_OUT, so the batch doesn't pass for complete.
      return taken.length === some.length ? answer : LEFT_OUT
    },
  })
  return { sent }
}

/**
 * Keeps only ids that were in this request, whatever else the answer lists; an answer without a
 * list marks nothing. Marking an id a second time does no harm.
 */
function markAccepted(db: Store, events: readonly { id: string }[], accepted: unknown): string[] {
  const ids = new Set(Array.isArray(accepted) ? accepted : [])
  const taken = events.flatMap(({ id }) => (ids.has(id) ? [id] : []))
  db.write((tx) => {
    const mark = tx.prepare('INSERT INTO fdm_events_cloud (event_id) VALUES (?) ON CONFLICT DO NOTHING')
    for (const id of taken) mark.run(id)
  })
  return taken
}

function openedEvent({ vault, log }: JournalTill, event: WaitingEvent): (Fields & { id: string }) | null {
  const input: unknown = JSON.parse(event.input)
  // Checked before anything is opened, so that an event is sent with all its values readable or
  // not at all.
  if (unreadableInsz(vault, input)) {
    log.warn(`[cloud] FDM journal: INSZ illisible, event ${event.id} non envoyé`)
    return null
  }
  return { ...event, input: vault.openInszIn(input), result: JSON.parse(event.result) }
}

export const fdmJournalQueue: Queue = {
  name: 'FDM journal',
  send: flushFdmJournal,
  waiting: countOf('fdm_events_waiting', 'TRUE', 'event_id'),
}
