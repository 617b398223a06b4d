import type { Db, Store, Tx } from './store'
import { storedJson } from './stored-json'
import { isSealed } from './vault'

/** Texts that the operating system can seal; `open` answers null for what it cannot read. */
export interface Sealing {
  seal(text: string): string
  open(stored: string | null): string | null
}

/** One table of texts; every key has its default where it is read. */
export interface Settings {
  /** The stored text, or null when the key is absent. */
  get(key: string): string | null
  text(key: string, fallback?: string): string
  number(key: string, fallback: number): number
  /** "1" is true, and nothing else. */
  flag(key: string): boolean
  /** Parsed JSON; null when absent or unreadable. Callers check its shape. */
  json(key: string): unknown
  secret(key: string): string | null
  set(key: string, value: string | number | boolean | null | object): void
  setSecret(key: string, value: string): void
  remove(key: string): void
}

const SECRET = /token|secret|password|credential|_key\b/i

/** Some are sealed, others stay readable where the system has no key store. */
export const isSecretSetting = (key: string, value: string | null = null): boolean =>
  SECRET.test(key) || isSealed(value)

export const readSetting = (db: Db, key: string): string | null =>
  db.prepare<{ value: string | null }>('SELECT value FROM settings WHERE key = ?').get(key)?.value ?? null

/** Always later than the value before: the tills of a shop take the newest, whatever the clock said when it was written. */
export function writeSetting(tx: Tx, key: string, value: string | number | boolean | null | object) {
  tx.prepare(
    `INSERT INTO settings (key, value, updated_at) VALUES (?, ?, strftime('%Y-%m-%dT%H:%M:%fZ', 'now'))
     ON CONFLICT(key) DO UPDATE SET value = excluded.value, updated_at =
       MAX(excluded.updated_at, COALESCE(strftime('%Y-%m-%dT%H:%M:%fZ', updated_at, '+1 second'), ''))`,
  ).run(key, asText(value))
}

export function asText(value: string | number | boolean | null | object): string | null {
  if (value === null || typeof value === 'string') return value
  if (typeof value === 'boolean') return value ? '1' : '0'
  return typeof value === 'number' ? String(value) : JSON.stringify(value)
}

export function createSettings(db: Store, sealing: Sealing): Settings {
  const get = (key: string) => readSetting(db, key)
  const set: Settings['set'] = (key, value) => db.write((tx) => writeSetting(tx, key, value))
  return {
    get,
    text: (key, fallback = '') => get(key) ?? fallback,
    number(key, fallback) {
      const text = get(key)?.trim()
      const value = text ? Number(text) : Number.NaN
      return Number.isFinite(value) ? value : fallback
    },
    flag: (key) => get(key) === '1',
    json: (key) => storedJson(get(key)),
    secret: (key) => sealing.open(get(key)),
    set,
    setSecret: (key, value) => set(key, sealing.seal(value)),
    remove: (key) => void db.write((tx) => tx.prepare('DELETE FROM settings WHERE key = ?').run(key)),
  }
}
