import { recheckCatalog, refreshIntegrityCatalog } from '@zoltpos/integrity/catalogue'
import type { IntegrityKind, LogRow } from '@zoltpos/integrity/log'
import { integrityValue, setIntegrityValue } from '@zoltpos/integrity/values'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { letOthers } from '@zoltpos/runtime/turns'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverTogether } from '../line/delivery'
import { isAboutRows } from '../line/refusals'

const REPORTED = new Set<IntegrityKind>([
  'sale_blocked',
  'price_override',
  'override_refused',
  'catalog_signature_invalid',
  'catalog_key_unknown',
  'chain_write_failed',
  'pin_rehashed',
])

/** So many refused ones are tried again each time. */
const MOST_AGAIN = 50

/**
 * Sends what the back office must know of the integrity log; answers how many events it took. What it refuses is kept and
 * tried again with the next ones, and holds none of them up.
 */
export async function flushIntegrityEvents(till: Pick<Till, 'db' | 'cloud' | 'clock'>): Promise<number> {
  const { db, cloud } = till
  if (!cloud.token()) return 0
  const sentId = Number(integrityValue(db, 'log_sent_id') ?? 0)
  const left = storedList<string>(integrityValue(db, 'log_left'))
  const news = db
    .prepare<LogRow>('SELECT * FROM integrity_log WHERE id > ? ORDER BY id LIMIT 100')
    .all(sentId)
  const again = db
    .prepare<LogRow>('SELECT * FROM integrity_log WHERE uid IN (SELECT value FROM json_each(?)) ORDER BY id')
    .all(JSON.stringify(left.slice(0, MOST_AGAIN)))

  const events = [...again, ...news].filter(({ kind }) => REPORTED.has(kind)).map(eventOf)
  const taken = new Set<string>()
  let isHeard = events.length === 0
  if (events.length > 0) {
    await deliverTogether(till, events, async (some) => {
      const answer = await deliver(till, { path: '/api/pos/integrity/events', body: { events: some } })
      if (answer.ok) for (const { id } of some) taken.add(id)
      isHeard ||= answer.ok || isAboutRows(answer)
      return answer
    })
  }
  const last = news.at(-1)
  if (!isHeard || (!last && events.length === 0)) return 0
  // Those that weren't tried this time come first the next time.
  const refused = events.flatMap(({ id }) => (taken.has(id) ? [] : [id]))
  db.write((tx) => {
    setIntegrityValue(tx, 'log_left', JSON.stringify([...left.slice(MOST_AGAIN), ...refused]))
    if (last) setIntegrityValue(tx, 'log_sent_id', String(last.id))
  })
  return taken.size
}

const eventOf = ({ uid, kind, at, receipt_id, order_id, staff_id, details }: LogRow) => ({
  id: uid,
  kind,
  at,
  receipt_id: receipt_id ?? undefined,
  order_id: order_id ?? undefined,
  staff_id: staff_id ?? undefined,
  details: storedRecord(details) ?? {},
})

/** The step of the integrity loop: first 20 s after the start, then every 5 minutes, on every kind of device. */
export async function integrityTick(till: Pick<Till, 'db' | 'cloud' | 'clock'>) {
  await refreshIntegrityCatalog(till)
  // Writing a large list and reading it each take their time.
  await letOthers()
  recheckCatalog(till)
  await flushIntegrityEvents(till)
}
