import { recheckCatalog, refreshIntegrityCatalog } from '@zoltpos/integrity/catalogue'
import type { IntegrityKind, LogRow } from '@zoltpos/integrity/log'
import { integrityValue, setIntegrityValue } from '@zoltpos/integrity/values'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Till } from '@zoltpos/till/till'
import { deliver } from '../line/delivery'

const REPORTED = new Set<IntegrityKind>([
  'sale_blocked',
  'price_override',
  'override_refused',
  'catalog_signature_invalid',
  'catalog_key_unknown',
  'chain_write_failed',
  'pin_rehashed',
])

/** Sends what the back office must know of the integrity log; answers how many events it took. */
export async function flushIntegrityEvents(till: Pick<Till, 'db' | 'cloud'>): Promise<number> {
  const { db, cloud } = till
  if (!cloud.token()) return 0
  const rows = db
    .prepare<LogRow>('SELECT * FROM integrity_log WHERE id > ? ORDER BY id LIMIT 100')
    .all(Number(integrityValue(db, 'log_sent_id') ?? 0))
  const last = rows.at(-1)
  if (!last) return 0

  const events = rows.filter(({ kind }) => REPORTED.has(kind)).map(eventOf)
  if (events.length > 0) {
    const answer = await deliver(till, { path: '/api/pos/integrity/events', body: { events } })
    if (!answer.ok) return 0
  }
  db.write((tx) => setIntegrityValue(tx, 'log_sent_id', String(last.id)))
  return events.length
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
  recheckCatalog(till, till.clock.now())
  await flushIntegrityEvents(till)
}
