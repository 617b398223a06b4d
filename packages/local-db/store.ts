import type Sqlite from 'better-sqlite3'

export type Row = Record<string, unknown>
export type Value = string | number | bigint | Buffer | null | undefined

/** One statement that reads. */
export interface Query<R> {
  get(...values: Value[]): R | undefined
  all(...values: Value[]): R[]
  iterate(...values: Value[]): IterableIterator<R>
}

export interface Command<R> extends Query<R> {
  run(...values: Value[]): { changes: number; lastInsertRowid: number | bigint }
}

/** Reads. A function that takes a `Db` changes nothing. */
export interface Db {
  prepare<R = Row>(sql: string): Query<R>
}

/** Changes. Exists only inside `write`, which is one transaction. */
export interface Tx extends Db {
  prepare<R = Row>(sql: string): Command<R>
  /** A step of its own: when it throws, only what it wrote is undone and the error is answered. */
  attempt<T>(step: () => T): { ok: true; value: T } | { ok: false; error: unknown }
}

interface WriteOptions {
  /** Replacing or emptying whole tables needs them off, or their delete rules reach into others. */
  foreignKeys?: boolean
  /**
   * Off, nobody waits for the disk: a power cut may take it back, together with all that came after it and wasn't waited
   * for either. Only for what can be had again.
   */
  waitForDisk?: boolean
}

export interface Store extends Db {
  /** One transaction: all of it is written, or, when `work` throws, nothing. */
  write<T>(work: (tx: Tx) => T, options?: WriteOptions): T
  /** Moves what the write-ahead log holds into the file: what it can, or all of it and empties the log. */
  checkpoint(mode: 'passive' | 'truncate'): void
  /** Writes a consistent copy to a new file and holds up everything until it is done. */
  vacuumInto(file: string): void
  close(): void
}

/** Keeps each prepared statement, so SQL must be constant text with parameters. */
export function createStore(database: Sqlite.Database): Store {
  const statements = new Map<string, Sqlite.Statement>()
  const prepare = (sql: string) => {
    let statement = statements.get(sql)
    if (!statement) {
      statement = database.prepare(sql)
      statements.set(sql, statement)
    }
    return statement
  }
  const bind = (values: Value[]) => values.map((value) => (value === undefined ? null : value))
  const query = <R>(sql: string): Command<R> => {
    const statement = prepare(sql)
    return {
      get: (...values) => statement.get(...bind(values)) as R | undefined,
      all: (...values) => statement.all(...bind(values)) as R[],
      iterate: (...values) => statement.iterate(...bind(values)) as IterableIterator<R>,
      run: (...values) => statement.run(...bind(values)),
    }
  }
  const tx: Tx = {
    prepare: query,
    attempt(step) {
      // A nested transaction is a savepoint.
      try {
        return { ok: true, value: database.transaction(step)() }
      } catch (error) {
        return { ok: false, error }
      }
    },
  }
  return {
    prepare: query,
    write(work, { foreignKeys = true, waitForDisk = true } = {}) {
      // Neither can be switched inside a transaction.
      if (!foreignKeys) database.pragma('foreign_keys = OFF')
      if (!waitForDisk) database.pragma('synchronous = NORMAL')
      try {
        return database.transaction(() => work(tx)).immediate()
      } finally {
        if (!foreignKeys) database.pragma('foreign_keys = ON')
        if (!waitForDisk) database.pragma('synchronous = FULL')
      }
    },
    checkpoint: (mode) => void database.pragma(`wal_checkpoint(${mode})`),
    vacuumInto: (file) => void database.prepare('VACUUM INTO ?').run(file),
    close: () => database.close(),
  }
}
