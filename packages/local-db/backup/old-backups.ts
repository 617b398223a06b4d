/*
 * Gives the plain backups of a folder the database's key. Conversions that were cut short are
 * settled first, so that the pass after them sees each backup under its own name. That pass
 * converts files that are still plain until `limit` is reached.
 */
import path from 'node:path'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Log } from '@zoltpos/runtime/log'
import type { Opener } from '../file/connection'
import { encryptPlainDatabase, resumeEncryption } from '../file/encrypt'
import { fileKind } from '../file/files'
import { isLocalBackupName, isSafetyCopyName, listFolder } from './names'

/** Backups of releases that wrote them in the clear get the database's key. */
export function encryptPlainBackups(
  dir: string,
  open: Opener,
  key: Buffer,
  log: Log,
  limit = Number.POSITIVE_INFINITY,
): number {
  // Both `a.db.encrypting` and `a.db.plain-safety` give `a.db`, and the set keeps it once. The
  // leftovers are searched because `a.db` itself may be absent at that moment.
  const interrupted = new Set(
    listFolder(dir).flatMap((name) => /^(.*\.db)\.(?:encrypting|plain-safety)$/.exec(name)?.[1] ?? []),
  )
  for (const name of interrupted) {
    try {
      resumeEncryption(open, path.join(dir, name), key, log)
    } catch {}
  }

  let encrypted = 0
  // Listed anew, since resuming may have renamed files.
  for (const name of listFolder(dir)) {
    if (encrypted >= limit) break
    const file = path.join(dir, name)
    if (!(isLocalBackupName(name) || isSafetyCopyName(name)) || fileKind(file) !== 'plain') continue
    try {
      encryptPlainDatabase(open, file, key, log)
      // A failed file doesn't use up the limit.
      encrypted++
    } catch (error) {
      log.warn(`[backup] ${name} : chiffrement impossible (${messageOf(error)}), reste en clair`)
    }
  }
  return encrypted
}
