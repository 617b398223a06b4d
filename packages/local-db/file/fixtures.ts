import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { type LogMemory, memoryLog } from '@zoltpos/runtime/log'
import { buildSync } from 'esbuild'
import { onTestFinished } from 'vitest'
import type { SecureStorage } from '../vault'
import { databaseOpener } from './connection'
import type { DatabasePlace } from './prepare'

/** A system's secure storage: what one machine sealed, no other opens. */
export function storageOf(machine: string): SecureStorage {
  return {
    isEncryptionAvailable: () => true,
    encryptString: (text) => Buffer.from(JSON.stringify({ machine, text })),
    decryptString(sealed) {
      const opened = JSON.parse(sealed.toString())
      if (opened.machine !== machine) throw new Error('sealed on another machine')
      return opened.text
    },
  }
}

export interface TestPlace extends DatabasePlace {
  log: LogMemory
  file(name: string): string
}

/** An empty data folder, deleted after the test. */
export function emptyFolder(changes: Partial<DatabasePlace> = {}): TestPlace {
  const dir = fs.mkdtempSync(path.join(os.tmpdir(), 'local-db-'))
  onTestFinished(() => fs.rmSync(dir, { recursive: true, force: true }))
  const backupsDir = path.join(dir, 'backups')
  fs.mkdirSync(backupsDir)
  return {
    dir,
    backupsDir,
    open: databaseOpener(),
    storage: storageOf('till 1'),
    encrypt: true,
    platform: 'win32',
    nowMs: Date.UTC(2027, 0, 4, 9, 5, 7, 123),
    ...changes,
    log: memoryLog(),
    file: (name) => path.join(dir, name),
  }
}

/** A database of an older release: plain, with `rows` receipts in a table. */
export function writePlainDatabase(place: TestPlace, name: string, rows = 3) {
  const connection = place.open(place.file(name))
  connection.exec('CREATE TABLE sold (id INTEGER PRIMARY KEY, total REAL)')
  const insert = connection.prepare('INSERT INTO sold (total) VALUES (?)')
  connection.transaction(() => {
    for (let row = 1; row <= rows; row++) insert.run(row / 2)
  })()
  connection.close()
}

/** A script of its own, as the build makes it: threads and child processes run no TypeScript. */
export function bundle(entry: string): string {
  // Below node_modules, so that the libraries are found from there.
  const script = path.resolve(`node_modules/.cache/zoltpos/${entry.replace(/\W+/g, '-')}.mjs`)
  const outfile = `${script}.${process.pid}`
  buildSync({
    entryPoints: [path.resolve(entry)],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['better-sqlite3-multiple-ciphers', 'bcrypt', 'pdfkit', 'pngjs', 'qrcode'],
    logLevel: 'error',
  })
  // Another test may be running the same one.
  fs.renameSync(outfile, script)
  return script
}
