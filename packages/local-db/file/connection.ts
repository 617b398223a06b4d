import path from 'node:path'
import Database from 'better-sqlite3-multiple-ciphers'

export type Connection = InstanceType<typeof Database>
export type Opener = (file: string, options?: { fileMustExist?: boolean }) => Connection

/** On the tablet the native module lies in a folder of the shell's. */
export function databaseOpener(nativeDir?: string): Opener {
  const nativeBinding = nativeDir ? path.join(nativeDir, 'better_sqlite3.node') : undefined
  return (file, options) => new Database(file, { ...options, nativeBinding })
}

/** Throws when the key doesn't open the file; without a file, makes an encrypted one. */
export function openEncrypted(
  open: Opener,
  file: string,
  key: Buffer,
  options?: { fileMustExist?: boolean },
): Connection {
  const connection = open(file, options)
  try {
    useCipher(connection)
    connection.key(keyText(key))
    countObjects(connection)
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

export function useCipher(connection: Connection) {
  connection.pragma("cipher='sqlcipher'")
  connection.pragma('legacy=4')
}

/** A raw key; any other text would be taken for a passphrase. */
export const keyText = (key: Buffer) => Buffer.from(`x'${key.toString('hex')}'`)

/** The first read is where a wrong key shows. */
export const countObjects = (connection: Connection) =>
  connection.prepare('SELECT count(*) AS n FROM sqlite_master').pluck().get() as number

export const isNotADb = (error: unknown) =>
  (error as { code?: unknown })?.code === 'SQLITE_NOTADB' ||
  /file is not a database/i.test(error instanceof Error ? error.message : '')

export const checkIntegrity = (connection: Connection) => {
  const result = connection.pragma('integrity_check', { simple: true })
  if (result !== 'ok') throw new Error(`integrity_check: ${result}`)
}

export function tableCounts(connection: Connection): Record<string, number> {
  const names = connection
    .prepare(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND substr(name, 1, 7) <> 'sqlite_' ORDER BY name",
    )
    .pluck()
    .all() as string[]
  const count = (name: string) =>
    connection
      .prepare(`SELECT count(*) FROM "${name.replaceAll('"', '""')}"`)
      .pluck()
      .get() as number
  return Object.fromEntries(names.map((name) => [name, count(name)]))
}
