import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Log } from '@zoltpos/runtime/log'
import { getDbInfo } from './database'
import { isEscrowed } from './key/escrow'
import type { Db, Store } from './store'
import type { Vault } from './vault'

/** At every start, before anything reads them. */
export function protectStaffNumbers({ db, vault, log }: { db: Store; vault: Vault; log: Log }) {
  try {
    const sealed = migrateStaffInsz({ db, vault })
    if (sealed > 0) log.info(`[secure-storage] ${sealed} INSZ opérateur chiffré(s) au repos`)
  } catch (error) {
    log.warn('[secure-storage] migration INSZ :', messageOf(error))
  }
  vault.warnIfUnprotected()
}

/** Seals the national numbers that were stored in the clear, as without secure storage; answers how many. */
export function migrateStaffInsz({ db, vault }: { db: Store; vault: Vault }): number {
  const clear = clearNumbers(db)
  if (clear.length === 0) return 0
  if (vault.status().level === 'none') {
    // A later start may find the storage.
    vault.warnIfUnprotected()
    return 0
  }
  db.write((tx) => {
    const update = tx.prepare('UPDATE staff SET insz = ? WHERE id = ?')
    for (const { id, insz } of clear) update.run(vault.sealValue(insz), id)
  })
  return clear.length
}

function clearNumbers(db: Db) {
  try {
    return db
      .prepare<{ id: string; insz: string }>(
        "SELECT id, insz FROM staff WHERE insz IS NOT NULL AND insz <> '' AND substr(insz, 1, 3) <> 'ss:'",
      )
      .all()
  } catch {
    return []
  }
}

/** How well this machine keeps the till's data from somebody who takes the disk. */
export function storageStatus({ db, vault }: { db: Store; vault: Vault }, token: string | null) {
  const info = getDbInfo(db)
  return {
    ...vault.status(),
    database: {
      encrypted: info?.encrypted ?? false,
      protection: info?.protection ?? null,
      escrowed: isEscrowed(db, info?.keyId ?? null, token),
      /** Whether the till belongs to a shop, whose back office could keep a copy of the key. */
      connected: Boolean(token),
    },
  }
}
