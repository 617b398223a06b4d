import { rmSync, statSync } from 'node:fs'
import { resolve, sep } from 'node:path'
import { writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import { ageMs } from '@zoltpos/pos-core/age'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { ReleaseSignature } from './release'
import { isNews, type Updates } from './updates'

/** A downloaded and verified update that waits for its moment. */
export interface StagedUpdate extends ReleaseSignature {
  version: string
  file: string
  size: number
  /** Empty when none was noted. */
  sha256: string
  /** A plain installer, or a web installer with its manifest and its package. */
  kind: 'nsis' | 'web'
  manifest: string
  pkg: string
}

export interface NewlyStaged {
  version: string
  file: string
  size: number
  sha256: string
  signed: ReleaseSignature | null
  web?: { manifest: string; pkg: string }
}

function isStagedPathAllowed(path: string, dirs: string[]): boolean {
  try {
    return dirs.some((dir) => resolve(path).startsWith(resolve(dir) + sep))
  } catch {
    return false
  }
}

const allowed = ({ platform }: Updates, path: string) =>
  isStagedPathAllowed(path, [platform.systemTempDir, platform.tempDir])

/** The staged update, if it is whole and still newer than what runs. */
export function stagedUpdate(updates: Updates): StagedUpdate | null {
  const { settings, db, log } = updates
  const version = settings.text('update.staged_version')
  const file = settings.text('update.staged_path')
  if (!version || !file) return null
  const web = settings.get('update.staged_kind') === 'web'
  const manifest = web ? settings.text('update.staged_manifest') : ''
  const pkg = web ? settings.text('update.staged_package') : ''

  // Whoever can write a setting must not choose the program that is started.
  const strange = [file, ...(web ? [manifest, pkg] : [])].find((path) => !allowed(updates, path))
  if (strange !== undefined) {
    log.warn('[update] installeur préparé hors du dossier temporaire, ignoré :', strange)
    db.write((tx) => blank(tx, ['staged_version', 'staged_path', 'staged_size', 'staged_sha256']))
    return null
  }
  if (!isNews(updates, version)) {
    clearStaged(updates)
    return null
  }
  const size = sizeOf(file)
  const noted = settings.number('update.staged_size', 0)
  if (size === null || (noted > 0 && noted !== size)) return null
  if (web && (sizeOf(manifest) === null || sizeOf(pkg) === null)) return null
  return {
    version,
    file,
    size,
    sha256: settings.text('update.staged_sha256').toLowerCase(),
    sig: settings.text('update.staged_sig'),
    keyId: settings.text('update.staged_key_id'),
    kind: web ? 'web' : 'nsis',
    manifest,
    pkg,
  }
}

function sizeOf(file: string): number | null {
  const found = statSync(file, { throwIfNoEntry: false })
  return found?.isFile() ? found.size : null
}

const set = (tx: Tx, values: Record<string, string | number>) => {
  for (const [name, value] of Object.entries(values)) writeSetting(tx, `update.${name}`, value)
}
const blank = (tx: Tx, names: string[]) => set(tx, Object.fromEntries(names.map((name) => [name, ''])))

export function markStaged({ db }: Updates, { version, file, size, sha256, signed, web }: NewlyStaged) {
  db.write((tx) =>
    set(tx, {
      staged_version: version,
      staged_path: file,
      staged_size: size,
      staged_sha256: sha256,
      staged_sig: signed?.sig ?? '',
      staged_key_id: signed?.keyId ?? '',
      staged_kind: web ? 'web' : 'nsis',
      staged_manifest: web?.manifest ?? '',
      staged_package: web?.pkg ?? '',
      staged_wanted: '',
      ...(!web && { last_downloaded: file }),
    }),
  )
}

const STAGED = [
  'staged_manifest',
  'staged_package',
  'staged_kind',
  'staged_version',
  'staged_path',
  'staged_size',
  'staged_sha256',
  'staged_sig',
  'staged_key_id',
  'staged_wanted',
]

export function clearStaged(updates: Updates) {
  for (const name of ['path', 'manifest', 'package']) {
    const file = updates.settings.text(`update.staged_${name}`)
    if (file && allowed(updates, file)) discard(file)
  }
  updates.db.write((tx) => blank(tx, STAGED))
}

export function discard(file: string) {
  try {
    rmSync(file, { force: true })
  } catch {
    // A program that still runs holds its file; the system clears its temporary folder some day.
  }
}

const MOST_FAILURES = 3

const ABANDONED_MS = 24 * 3_600_000

/**
 * Each attempt covers the screen, and some end the till: a version that never arrives gets three of them a day. Repaired under
 * the same number it is another installer.
 */
export function wasAbandoned({ settings, clock }: Updates, version: string, sha256?: string | null): boolean {
  const last = fieldsOf(settings.json('update.last_abandoned'))
  if (sha256 && last.sha256 && sha256 !== last.sha256) return false
  return last.version === version && ageMs(Number(last.at), clock.now()) < ABANDONED_MS
}

/** One failure too many, and the update is dropped. */
export function recordInstallFailure(updates: Updates, version: string) {
  const { settings, log, clock } = updates
  const [, known, before] = /^(.*):(\d+)$/.exec(settings.text('update.install_failures')) ?? []
  const count = known === version ? Number(before) + 1 : 1
  if (count < MOST_FAILURES) {
    settings.set('update.install_failures', `${version}:${count}`)
    return
  }
  log.warn(
    `[update] installeur ${version} : ${count} échecs de lancement, artefact abandonné (retéléchargé au prochain check)`,
  )
  const staged = stagedUpdate(updates)
  // Of a web installer another file is published.
  const sha256 = staged?.kind === 'nsis' ? staged.sha256 : ''
  clearStaged(updates)
  settings.set('update.install_failures', '')
  settings.set('update.last_abandoned', { version, sha256, at: clock.now() })
}
