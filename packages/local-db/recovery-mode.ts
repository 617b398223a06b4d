/*
 * Sets up the recovery of a database that could not be opened: it logs the reason and builds a
 * `DbRecovery` from the failure and the host. No request is sent until the caller starts one.
 */
import type { Log } from '@zoltpos/runtime/log'
import { databaseOpener } from './file/connection'
import type { DbFailure } from './file/prepare'
import { type CloudPost, cloudBases, postJson } from './key/cloud-post'
import { escrowRecordBase } from './key/escrow'
import { DbRecovery } from './key/recovery'
import type { SecureStorage } from './vault'

interface RecoveryModeHost {
  backupsDir: string
  storage: SecureStorage
  platform: NodeJS.Platform
  deviceName: string
  log: Log
  nativeDir?: string
  /** The configured cloud addresses; the one that last took the key is asked before them. */
  cloud: string[]
  packaged: boolean
  post?: CloudPost
}

export function startDbRecoveryMode(failure: DbFailure, host: RecoveryModeHost): DbRecovery {
  const { cloud, packaged, post = postJson, nativeDir, log } = host
  const why = failure.detail ? `${failure.reason}, ${failure.detail}` : failure.reason
  log.error(`[db] base locale illisible (${why}) : écran de récupération`)
  // `post` has to follow the spread, or an undefined one from the host would displace the default.
  return new DbRecovery({
    ...host,
    failure,
    post,
    open: databaseOpener(nativeDir),
    // Worked out at each call, so the recorded address is looked up when a request starts.
    bases: () => cloudBases([escrowRecordBase(failure.dir), ...cloud], packaged),
  })
}
