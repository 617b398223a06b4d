/*
 * Brings a database from its old file name to the present one and leaves a text file under the old
 * name. If the present name already holds data, that database wins and the old one is set aside.
 * Otherwise the log moves first and the database last, so a start that was interrupted in between
 * can be recognised and finished by the next one. It has to run before anything opens or creates
 * the database under its present name.
 */
import fs from 'node:fs'
import path from 'node:path'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Log } from '@zoltpos/runtime/log'
import type { Opener } from './connection'
import {
  DB_FILE,
  fileKind,
  fileStamp,
  fsyncDir,
  moveWithSidecars,
  SIDECARS,
  sizeOf,
  TOMBSTONE_MARK,
} from './files'

const LEGACY_FILE = 'kelvo-os.db'

/** An old release that is installed again finds this and can't start on an empty database. */
const TOMBSTONE = `${TOMBSTONE_MARK}
ZoltPOS : la base de cette caisse est maintenant ${DB_FILE} (chiffrée).
Ne supprimez pas ce fichier : il empêche une version plus ancienne de ZoltPOS
de démarrer sur une base vide. Réinstallez la dernière version de ZoltPOS.
`

export type Renamed = 'none' | 'renamed' | 'kept-new'

export function migrateLegacyDbName(dir: string, open: Opener, log: Log, nowMs = Date.now()): Renamed {
  const legacy = path.join(dir, LEGACY_FILE)
  const legacyKind = fileKind(legacy)
  const outcome =
    legacyKind === 'absent' || legacyKind === 'tombstone'
      ? 'none'
      : bringForward(legacy, legacyKind === 'plain', path.join(dir, DB_FILE), open, log, fileStamp(nowMs))
  try {
    // Written on a new till too, as soon as the old name is free. A failure doesn't stop the
    // start, and the next one tries again.
    if (fileKind(legacy) === 'absent') fs.writeFileSync(legacy, TOMBSTONE)
  } catch {}
  return outcome
}

function bringForward(
  legacy: string,
  plain: boolean,
  current: string,
  open: Opener,
  log: Log,
  stamp: string,
) {
  if (holdsData(current)) {
    const aside = `${legacy}.aside-${stamp}`
    moveWithSidecars(legacy, aside)
    log.warn(
      `[db] ${LEGACY_FILE} ET ${DB_FILE} présents : ${DB_FILE} garde la main, l'ancien fichier est conservé sous ${path.basename(aside)}`,
    )
    return 'kept-new'
  }

  // A log that already has the new name belongs to the old file: opening that without it would lose the log.
  const resumed = SIDECARS.some((suffix) => fs.existsSync(current + suffix))
  // Only a plain file can be opened here, as there is no key at hand. An encrypted one takes its
  // log along in the loop below.
  if (!resumed && plain) foldLogIn(legacy, open, log)
  for (const suffix of SIDECARS) {
    if (!fs.existsSync(legacy + suffix)) continue
    // If both names have the same sidecar, the one beside the old database belongs to it. The
    // other is set aside, since the rename would overwrite it.
    if (fs.existsSync(current + suffix)) fs.renameSync(current + suffix, `${current}${suffix}.aside-${stamp}`)
    fs.renameSync(legacy + suffix, current + suffix)
  }
  // Last, because the file under the old name is what makes the next start come back here after an
  // interruption.
  fs.renameSync(legacy, current)
  fsyncDir(path.dirname(current))
  log.info(`[db] ${LEGACY_FILE} renommée en ${DB_FILE}${resumed ? ' (reprise après interruption)' : ''}`)
  return 'renamed'
}

/** An empty file without a log must not push a full database aside. */
const holdsData = (file: string) => {
  // An empty file with a log of 5 bytes counts as data, as those may be sales. With no log, or one
  // of 0 bytes, it is overwritten by the rename.
  const kind = fileKind(file)
  return kind !== 'absent' && (kind !== 'empty' || sizeOf(`${file}-wal`) > 0)
}

function foldLogIn(file: string, open: Opener, log: Log) {
  try {
    const connection = open(file, { fileMustExist: true })
    try {
      // Copies the log into the database and cuts it to 0 bytes. If that fails the rename still
      // goes on, because the sidecars move along.
      connection.pragma('wal_checkpoint(TRUNCATE)')
    } finally {
      connection.close()
    }
  } catch (error) {
    log.warn(
      `[db] report du journal avant renommage impossible (${messageOf(error)}) : renommage avec les annexes`,
    )
  }
}
