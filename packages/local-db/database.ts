import path from 'node:path'
import type { Log } from '@zoltpos/runtime/log'
import { type Connection, databaseOpener } from './file/connection'
import { type DbFailure, type DbInfo, prepareDatabase } from './file/prepare'
import { keepGivenNumbers } from './given-numbers'
import { seedDemoData } from './schema/defaults'
import { completeSchema, runMigrations } from './schema/migrate'
import { createStore, type Store } from './store'
import type { SecureStorage } from './vault'

export interface DatabaseHost {
  dir: string
  backupsDir: string
  storage: SecureStorage
  platform: NodeJS.Platform
  log: Log
  /** The application's language; names what the shop never named itself. */
  locale: string
  /** False only for a development run with ZOLTPOS_DB_ENCRYPTION "off". */
  encrypt: boolean
  /** The tablet's folder of native modules. */
  nativeDir?: string
  /** The script that copies the database in a thread of its own; without it a copy holds up the till. */
  copyWorker?: string | URL
}

/** What copies of an open database need to know about it. */
interface DbRuntime {
  info: DbInfo
  host: DatabaseHost
  /** Names the database to the cloud that keeps its key. */
  dbSalt: string | null
}

/** The database is there, but its key isn't: the till starts in recovery mode. */
export class DbUnavailableError extends Error {
  constructor(readonly failure: DbFailure) {
    super(`db_unavailable: ${failure.reason}`)
    this.name = 'DbUnavailableError'
  }
}

const runtimes = new WeakMap<Store, DbRuntime>()

/** Null for a database that has no file, as in tests. */
export const getDbRuntime = (db: Store): DbRuntime | null => runtimes.get(db) ?? null
export const getDbInfo = (db: Store): DbInfo | null => runtimes.get(db)?.info ?? null

export function initDatabase(host: DatabaseHost): Store {
  const prepared = prepareDatabase({ ...host, open: databaseOpener(host.nativeDir), nowMs: Date.now() })
  if (!prepared.ok) throw new DbUnavailableError(prepared.failure)
  const { db: connection, info } = prepared
  try {
    const store = keepGivenNumbers(
      setUp(connection, host.locale || 'fr'),
      path.join(host.dir, 'zoltpos-data.numbers'),
      host.log,
    )
    runtimes.set(store, { info, host, dbSalt: info.encrypted ? saltOf(connection) : null })
    return store
  } catch (error) {
    connection.close()
    throw error
  }
}

function setUp(connection: Connection, locale: string) {
  connection.pragma('journal_mode = WAL')
  // The library's default would lose the last sales in a power cut.
  connection.pragma('synchronous = FULL')
  connection.pragma('foreign_keys = ON')
  // What the log holds moves into the file while everybody waits: little and often.
  connection.pragma('wal_autocheckpoint = 250')
  for (const optional of ['cache_size = -8000', 'temp_store = MEMORY'])
    try {
      connection.pragma(optional)
    } catch {}
  runMigrations(connection, { locale })
  completeSchema(connection)
  const store = createStore(connection)
  store.write((tx) => seedDemoData(tx, locale))
  return store
}

/** Asked of the connection: opening and closing the file beside it would drop its locks. */
const saltOf = (connection: Connection) =>
  String(connection.pragma('cipher_salt', { simple: true })).toLowerCase()
