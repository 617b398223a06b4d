import { asText, readSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { type Fields, fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import { isoStamp, readStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { asking, type Question, writeAnswer } from '../line/question'
import { isHardwareSetting, isSyncableSetting } from './syncable-settings'

const LIMIT_MS = 10_000
const LONGEST_VALUE = 65_536
/** The year 9999: what lies behind it can't be written as a time that is read again. */
const LAST_SECOND = 253_402_300_799
const LOCKED_GROUPS = 'sync.printer_locked_groups'

interface Stored {
  key: string
  value: string
  updated_at: string | null
}

/**
 * Exchanges the settings that the tills of a shop share, the newer value winning, and takes what the back office sets
 * on this till's own devices. Answers the settings that changed here.
 */
export async function syncPosSettings(till: Till): Promise<string[]> {
  if (!till.cloud.token()) return []
  return asking(till, (question) => exchange(till, question))
}

async function exchange(till: Till, question: Question): Promise<string[]> {
  const { db, cloud, clock, events, log, printer } = till
  const answer = await cloud.request({
    method: 'POST',
    path: '/api/pos/settings/sync',
    body: sharedSettings(db),
    timeoutMs: LIMIT_MS,
    background: true,
  })
  if (!answer.ok || !isRecord(answer.json) || answer.json.ok === false) return []
  const received = answer.json
  try {
    const now = isoStamp(clock.now())
    const changed = writeAnswer(till, question, (tx) => takeSettings(tx, received, now)) ?? []
    if (changed.some(isHardwareSetting)) printer.reload()
    if (changed.length > 0) events.emit('settings:changed', changed)
    return changed
  } catch (error) {
    log.error('[settings] sync:', error)
    return []
  }
}

/** A file lies on one machine only. */
const travels = (value: string) => value.length <= LONGEST_VALUE && !/^\s*file:\/\//i.test(value)

function sharedSettings(db: Db) {
  const settings: Record<string, { v: string; ts: number }> = {}
  const local: Record<string, string> = {}
  const stored = db.prepare<Stored>(
    'SELECT key, value, updated_at FROM settings WHERE value IS NOT NULL ORDER BY rowid',
  )
  for (const { key, value, updated_at } of stored.all()) {
    if (!travels(value)) continue
    const ts = secondsOf(updated_at)
    if (isHardwareSetting(key)) local[key] = value
    else if (isSyncableSetting(key) && ts > 0) settings[key] = { v: value, ts }
  }
  return { settings, local }
}

const secondsOf = (stamp: string | null | undefined) => Math.floor((readStamp(stamp ?? '') ?? 0) / 1000)

function takeSettings(tx: Tx, received: Fields, now: string): string[] {
  const changed: string[] = []
  const take = (key: string, value: string, at: string) => {
    write(tx, key, value, at)
    changed.push(key)
  }
  for (const [key, entry] of Object.entries(fieldsOf(received.settings))) {
    const { v, ts } = fieldsOf(entry)
    const value = plainText(v)
    if (!isSyncableSetting(key) || value === null) continue
    if (typeof ts !== 'number' || ts > LAST_SECOND) continue
    const here = tx
      .prepare<{ updated_at: string | null }>('SELECT updated_at FROM settings WHERE key = ?')
      .get(key)
    // It keeps the time of whoever changed it, so that it isn't sent on as a change of this till.
    if (ts > secondsOf(here?.updated_at)) take(key, value, isoStamp(ts * 1000))
  }
  // What is enforced comes last and wins.
  for (const devices of [received.local, received.enforced]) {
    for (const [key, given] of Object.entries(fieldsOf(devices))) {
      const value = plainText(given)
      if (isHardwareSetting(key) && value !== null && value !== readSetting(tx, key)) take(key, value, now)
    }
  }
  const { locked_groups } = received
  const locked = JSON.stringify(Array.isArray(locked_groups) ? locked_groups : [])
  if (readSetting(tx, LOCKED_GROUPS) !== locked) write(tx, LOCKED_GROUPS, locked, now)
  return changed
}

/** Null for what has no value, and for a file on another machine. */
function plainText(value: unknown): string | null {
  const text = value === undefined ? null : asText(value as string | object | null)
  return text !== null && travels(text) ? text : null
}

const write = (tx: Tx, key: string, value: string, at: string) =>
  tx
    .prepare(
      `INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
       ON CONFLICT(key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
    )
    .run(key, value, at)
