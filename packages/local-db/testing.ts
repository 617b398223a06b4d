import Database from 'better-sqlite3-multiple-ciphers'
import { seedDemoData } from './schema/defaults'
import { completeSchema, runMigrations } from './schema/migrate'
import { createStore, type Store } from './store'

let image: Buffer | undefined

/** A new till's database in memory: the whole schema and its seeds, as after a first start in French. */
export function openTestStore(): Store {
  image ??= buildImage()
  const database = new Database(image)
  database.pragma('foreign_keys = ON')
  return createStore(database)
}

function buildImage() {
  const database = new Database(':memory:')
  runMigrations(database, { locale: 'fr' })
  completeSchema(database)
  createStore(database).write((tx) => seedDemoData(tx, 'fr'))
  const bytes = database.serialize()
  database.close()
  return bytes
}
