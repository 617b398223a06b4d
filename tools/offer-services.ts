import { initDatabase } from '@zoltpos/local-db/database'
import { memoryLog } from '@zoltpos/runtime/log'
import { systemStorage } from '../backend/shell/vault'

const SERVICES = [
  ['pizza', 'Corso di pizza', 120, 45],
  ['vini', 'Degustazione di vini', 90, 35],
  ['cucina', 'Visita in cucina', 30, 12.5],
] as const

/**
 * What guests of the demo shop can book. Neither the till's screens nor the back office write services, so they are
 * there before the till is started for the first time.
 */
export function offerServices(dir: string) {
  const db = initDatabase({
    dir,
    backupsDir: `${dir}/backups`,
    storage: systemStorage(dir, process.platform),
    platform: process.platform,
    log: memoryLog(),
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    encrypt: process.env.ZOLTPOS_DB_ENCRYPTION !== 'off',
  })
  db.write((tx) => {
    for (const [at, [id, name, minutes, price]] of SERVICES.entries()) {
      tx.prepare(
        `INSERT INTO services (id, name, duration_minutes, price, color, sort_order)
         VALUES (?, ?, ?, ?, '#2563EB', ?)`,
      ).run(id, name, minutes, price, at)
    }
  })
  db.close()
}
