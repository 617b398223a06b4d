import { existsSync, readFileSync } from 'node:fs'
import Database from 'better-sqlite3-multiple-ciphers'
import type { Shop } from './shop'

/** What grows with each sale; written entry by entry, or the ten thousandth sale would wait for all others. */
const GROWING = ['receipts', 'received'] as const

/** Opens a shop that is kept between two runs. `save` writes what has changed since it was last called. */
export function openShopFile(file: string, fresh: Shop): { shop: Shop; save(): void; close(): void } {
  const db = new Database(file)
  db.pragma('journal_mode = WAL')
  db.exec(`CREATE TABLE IF NOT EXISTS shop (part TEXT, key TEXT, value TEXT, PRIMARY KEY (part, key)) WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS papers (id TEXT PRIMARY KEY, pdf TEXT)`)
  const write = db.prepare('INSERT OR REPLACE INTO shop (part, key, value) VALUES (?, ?, ?)')
  const written = new Map<string, string>()
  const touched = GROWING.map((part) => ({ part, keys: new Set<string>() }))

  const entries: Shop = { ...fresh, ...olderFile(file) }
  for (const row of db.prepare<[], Row>('SELECT * FROM shop').iterate()) {
    const value = JSON.parse(row.value)
    if (row.key) Object.assign(entries[row.part as 'received'], { [row.key]: value })
    else Object.assign(entries, { [row.part]: value })
  }
  const shop: Shop = { ...entries, papers: storedPapers(db) }
  for (const { part, keys } of touched) Object.assign(shop, { [part]: noting(entries[part], keys) })

  const save = db.transaction(() => {
    for (const [part, value] of Object.entries(shop)) {
      if (part === 'papers' || touched.some((each) => each.part === part)) continue
      const text = JSON.stringify(value)
      if (written.get(part) !== text) write.run(part, '', text)
      written.set(part, text)
    }
    for (const { part, keys } of touched) {
      for (const key of keys) write.run(part, key, JSON.stringify(shop[part][key]))
      keys.clear()
    }
  })
  return { shop, save, close: () => void db.close() }
}

interface Row {
  part: string
  /** Empty for a part that is written as a whole. */
  key: string
  value: string
}

/** The first shops were one JSON text, PDFs included. */
function olderFile(file: string): Partial<Shop> {
  const older = file.replace(/\.db$/, '.json')
  return older !== file && existsSync(older) ? JSON.parse(readFileSync(older, 'utf8')) : {}
}

const noting = <Entries extends object>(entries: Entries, keys: Set<string>): Entries =>
  new Proxy(entries, {
    set(target, key, value) {
      keys.add(String(key))
      return Reflect.set(target, key, value)
    },
  })

/** PDFs stay on disk: a few thousand would fill the memory. */
function storedPapers(db: Database.Database): Shop['papers'] {
  const read = db.prepare<[string], string>('SELECT pdf FROM papers WHERE id = ?').pluck()
  const write = db.prepare('INSERT OR REPLACE INTO papers (id, pdf) VALUES (?, ?)')
  return new Proxy<Shop['papers']>(
    {},
    {
      get: (_, id) => read.get(String(id)),
      set: (_, id, pdf) => write.run(String(id), pdf).changes > 0,
    },
  )
}
