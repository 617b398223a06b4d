import fs from 'node:fs'
import path from 'node:path'
import { fileKind, fileStamp } from '../file/files'

/** Today's name, and that of releases before it. */
const PREFIXES = ['zoltpos-data-', 'kelvo-os-']
const SAFETY_COPY = 'pre-reset-'

export const backupFileName = (nowMs: number) => `zoltpos-data-${fileStamp(nowMs)}.db`

const prefixOf = (name: string) => PREFIXES.find((prefix) => name.startsWith(prefix))

export const isLocalBackupName = (name: string) => name.endsWith('.db') && prefixOf(name) !== undefined

/** What a local reset saves before it clears the till. Kept for good. */
export const safetyCopyName = (nowMs: number) => `${SAFETY_COPY}${fileStamp(nowMs)}.db`

export const isSafetyCopyName = (name: string) => name.endsWith('.db') && name.startsWith(SAFETY_COPY)

/** What a clock that was ahead has dated later than now stands last: it would count as the newest for months. */
export function sortBackupsNewestFirst(names: string[], now?: number): string[] {
  const stamp = (name: string) => name.slice(prefixOf(name)?.length)
  const latest = now === undefined ? null : stamp(backupFileName(now))
  const isAhead = (name: string) => latest !== null && stamp(name) > latest
  return names
    .filter(isLocalBackupName)
    .sort((a, b) => Number(isAhead(a)) - Number(isAhead(b)) || (stamp(a) < stamp(b) ? 1 : -1))
}

export function listFolder(dir: string): string[] {
  try {
    return fs.readdirSync(dir)
  } catch {
    return []
  }
}

/** Every copy that a recovered key could open, newest backup first. */
export function encryptedCopies(backupsDir: string): string[] {
  const names = listFolder(backupsDir)
  return [...sortBackupsNewestFirst(names), ...names.filter(isSafetyCopyName).sort().reverse()]
    .map((name) => path.join(backupsDir, name))
    .filter((file) => fileKind(file) === 'encrypted')
}
