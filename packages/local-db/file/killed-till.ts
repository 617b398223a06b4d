import fs from 'node:fs'
import path from 'node:path'
import { backupDatabase } from '../backup/backups'
import { initDatabase } from '../database'
import { noSecureStorage } from '../vault'

// A till that sells as fast as it can until somebody ends its process. A line is a sale that was acknowledged.
const [dir = '', copyWorker] = process.argv.slice(2)
const say = (line: string) => fs.writeSync(1, `${line}\n`)
const silent = () => {}

say('start')
const db = initDatabase({
  dir,
  backupsDir: path.join(dir, 'backups'),
  storage: noSecureStorage,
  platform: process.platform,
  log: { info: silent, warn: silent, error: silent },
  locale: 'fr',
  encrypt: true,
  copyWorker,
})
say('open')

function sell() {
  const id = `${process.pid}-${performance.now()}`
  db.write((tx) => tx.prepare("INSERT INTO rooms (id, name) VALUES (?, 'sold')").run(id))
  say(id)
  setImmediate(sell)
}
sell()

async function copy() {
  for (;;) {
    await backupDatabase(db, path.join(dir, 'backups', `zoltpos-data-${process.pid}-${performance.now()}.db`))
    say('copied')
  }
}
if (copyWorker) copy()
