/*
 * Starts the background work that an encrypted database needs, and hands back one function that
 * stops all of it. The deposit of the key and the encryption of old backups run independently.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Clock, Stop } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import { startChain } from '@zoltpos/runtime/loop'
import { encryptOneOldBackup } from '../backup/backups'
import { getDbRuntime } from '../database'
import type { Store } from '../store'
import { type CloudPost, postJson } from './cloud-post'
import { startDbKeyEscrowLoop } from './escrow'

interface KeyServices {
  db: Store
  clock: Clock
  log: Log
  appVersion: string | null
  token: () => string | null
  /** Where a deposit may go, best first; see `cloudBases`. */
  bases: () => string[]
  post?: CloudPost
}

/** Deposits the key with the cloud and encrypts old backups. A plain database needs neither. */
export function startDbKeyServices({ post = postJson, ...services }: KeyServices): Stop {
  const { db, clock, log } = services
  const runtime = getDbRuntime(db)
  // Callers get a function to call in this case too, so they needn't ask whether anything was
  // started.
  if (!runtime?.info.key) return () => {}
  const { host, dbSalt } = runtime
  const stopEscrow = startDbKeyEscrowLoop({ ...services, post, dir: host.dir, key: runtime.info.key, dbSalt })
  // One backup per round, with 60 seconds asked for after each that was encrypted. An error is
  // logged and answered with null, just as when there was nothing to encrypt.
  const stopBackups = startChain(clock, 90_000, async () => {
    try {
      return (await encryptOneOldBackup(db)) ? 60_000 : null
    } catch (error) {
      log.warn('[backup] chiffrement des anciennes sauvegardes :', messageOf(error))
      return null
    }
  })
  return () => {
    stopEscrow()
    stopBackups()
  }
}
