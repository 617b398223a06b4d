import fs from 'node:fs'
import { type Fields, fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { Log } from '@zoltpos/runtime/log'
import { readSetting, writeSetting } from './settings'
import type { Db, Store, Tx } from './store'
import { storedList, storedRecord } from './stored-json'

const SETTINGS = `('fdm.event_counter', 'fdm.report_counter', 'fdm.signed_revision', 'fdm.last_z_booking_date',
  'z.closed_until', 'z.closed_without')`

/** What only grows, and others go by. */
const GIVEN = `SELECT json_object(
  'receipts', (SELECT json_group_object(year, counter) FROM receipt_counters),
  'invoices', (SELECT json_group_object(year, counter) FROM invoice_counters),
  'settings', (SELECT json_group_object(key, value) FROM settings WHERE key IN ${SETTINGS}),
  'chain', (SELECT json_array(chain_id, seq, last_hash) FROM integrity_chain_state)) AS given`

const counters = (table: string, name: string) =>
  `INSERT INTO ${table} (year, counter) SELECT key, value FROM json_each(?, '$.${name}') WHERE type = 'integer'
   ON CONFLICT(year) DO UPDATE SET counter = excluded.counter WHERE excluded.counter > counter`

const CARRY_ON = [
  counters('receipt_counters', 'receipts'),
  counters('invoice_counters', 'invoices'),
  // Of two numbers the longer text is the larger one; times are equally long.
  `INSERT INTO settings (key, value) SELECT key, value FROM json_each(?, '$.settings') WHERE key IN ${SETTINGS}
   ON CONFLICT(key) DO UPDATE SET value = excluded.value
   WHERE (length(excluded.value), excluded.value) > (length(value), value)`,
  `INSERT INTO integrity_chain_state (id, chain_id, seq, last_hash)
   SELECT 1, chain ->> 0, chain ->> 1, chain ->> 2 FROM (SELECT ? -> '$.chain' AS chain) WHERE chain ->> 0 IS NOT NULL
   ON CONFLICT(id) DO UPDATE SET seq = excluded.seq, last_hash = excluded.last_hash WHERE excluded.seq > seq`,
  `DELETE FROM settings WHERE key IN ('fdm.booking_period_id', 'fdm.booking_date') AND
   (SELECT value FROM settings WHERE key = 'fdm.booking_date') <= ? ->> '$.settings."fdm.last_z_booking_date"'`,
]

const SOON_MS = 50
/** The file has no room for more. */
const MOST_LOST = 5

/**
 * Keeps the last numbers beside the database, too. Whoever goes back to a backup puts it in the database's place, and
 * guests, back office and fiscal module have papers that it doesn't know: their numbers are not given again.
 */
export function keepGivenNumbers(store: Store, file: string, log: Log): Store {
  let kept = readNumbers(file)
  const given = () => store.prepare<{ given: string }>(GIVEN).get()!.given
  const attempt = (step: () => void) => {
    try {
      step()
    } catch (error) {
      log.error('[db] numérotation :', messageOf(error))
    }
  }
  const keep = () =>
    attempt(() => {
      const now = given()
      if (now === kept) return
      // Where it can't be written, the next number tries again.
      kept = now
      writeNumbers(file, now)
    })

  attempt(() => {
    if (given() !== kept && store.write((tx) => carryOn(tx, kept)))
      log.warn('[db] base plus ancienne que ses documents : leur numérotation continue')
  })
  keep()
  let soon: NodeJS.Timeout | undefined
  return {
    ...store,
    write(work, options) {
      try {
        return store.write(work, options)
      } finally {
        // No guest waits for it, and what a write within another one gives doesn't stand yet.
        soon ??= setTimeout(() => {
          soon = undefined
          keep()
        }, SOON_MS).unref()
      }
    },
    close() {
      clearTimeout(soon)
      keep()
      store.close()
    },
  }
}

/** Answers whether the database was behind. */
function carryOn(tx: Tx, kept: string): boolean {
  const told = storedRecord(kept)
  if (!told || knowsMore(tx, kept)) return false
  closeCounted(tx, fieldsOf(told.settings))
  const changes = CARRY_ON.map((sql) => tx.prepare(sql).run(kept).changes)
  const wasBehind = changes.some((rows) => rows > 0)
  if (wasBehind) noteLost(tx, utcStamp(Date.now()))
  return wasBehind
}

/** The times of what no Z has counted and this database doesn't have: it may come back with another one. */
export function noteLost(tx: Tx, now: string) {
  const known = knownUntil(tx, now)
  const uncounted: [string, string][] = [
    ...storedList<[string, string]>(readSetting(tx, 'z.closed_without')),
    [readSetting(tx, 'z.closed_until') ?? '', now],
  ]
  const lost = uncounted.map(([from, until]) => [from < known && known < until ? known : from, until])
  writeSetting(tx, 'z.lost', lost.slice(-MOST_LOST))
}

/** A clock that was once ahead has dated some of it later than now. */
const knownUntil = (db: Db, now: string) =>
  db
    .prepare<{ at: string | null }>(
      `SELECT datetime(MAX(at), '+1 second') AS at FROM (
         SELECT datetime(created_at) AS at FROM receipts
         UNION ALL SELECT datetime(created_at) FROM cash_movements
         UNION ALL SELECT changed_at FROM late_changes) WHERE at < ?`,
    )
    .get(now)!.at ?? ''

/** A day that has its Z gets no second one. But that Z hasn't counted what the till had lost. */
function closeCounted(tx: Tx, told: Fields) {
  const until = textOf(told['z.closed_until'])
  const without = textOf(told['z.closed_without']) || '[]'
  if (!until || until === readSetting(tx, 'z.closed_until')) return
  const isCounted = (at: string) =>
    `${at} < ? AND NOT EXISTS (SELECT 1 FROM json_each(?) WHERE ${at} >= value ->> 0 AND ${at} < value ->> 1)`
  for (const table of ['receipts', 'cash_movements'])
    tx.prepare(
      `UPDATE ${table} SET closed_z_at = ?, closed_z_id = ?
       WHERE closed_z_at IS NULL AND ${isCounted('datetime(created_at)')}`,
    ).run(until, until, until, without)
  tx.prepare(
    `UPDATE late_changes SET closed_z_id = ? WHERE closed_z_id IS NULL AND ${isCounted('changed_at')}`,
  ).run(until, until, without)
  writeSetting(tx, 'z.closed_without', without)
}

/** It has sold since they were kept, or is another till's. */
const knowsMore = (db: Db, kept: string) =>
  db
    .prepare(
      `SELECT 1 FROM integrity_chain_state, (SELECT ? -> '$.chain' AS told)
       WHERE chain_id IS NOT told ->> 0 OR seq > told ->> 1`,
    )
    .get(kept) !== undefined

function readNumbers(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8').trim()
  } catch {
    return ''
  }
}

const LENGTH = 1024

/** In place and always as long, so a power cut leaves the old ones or the new ones. Nobody waits for the disk. */
function writeNumbers(file: string, given: string) {
  const handle = fs.openSync(file, fs.constants.O_WRONLY | fs.constants.O_CREAT, 0o600)
  try {
    fs.writeSync(handle, given.padEnd(LENGTH), 0)
  } catch (error) {
    fs.closeSync(handle)
    throw error
  }
  fs.fdatasync(handle, () => fs.close(handle, () => {}))
}
