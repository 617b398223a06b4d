/*
 * Keeps what the bridge knows of the newest Windows release, and one copy of its installer on the
 * disk. refreshLatest stores the release in the till's bridge memory, and ensureInstaller works
 * from there, so it has nothing to fetch until a refresh has succeeded.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type Fields, fieldsOf, numberOr, textOf } from '@zoltpos/pos-core/fields'
import { downloadVerified, fileSha256, getJson, isSecureDownloadUrl } from '@zoltpos/updates/download'
import { announcedSha256, checkRelease, publishedReleaseSignature } from '@zoltpos/updates/release'
import { discard } from '@zoltpos/updates/staged'
import { lineOf, versionUrl } from '@zoltpos/updates/updates'
import { type BridgeTill, bridgeMemory, type Installer, type LatestRelease } from './memory'

/** What other tills should run. Without an answer the last one stays. */
export async function refreshLatest(till: BridgeTill) {
  // Windows is asked for whatever system the bridge itself runs on, because the installer is for
  // the other tills.
  const { updates } = till
  const url = `${versionUrl(updates, 'latest')}?os=windows&arch=x86_64`
  const { data } = fieldsOf(await getJson(url, lineOf(updates)).catch(() => null))
  const { version, recommended_file } = fieldsOf(data)
  if (!textOf(version)) return
  bridgeMemory(till).latest = { version: textOf(version), file: fileOf(fieldsOf(recommended_file)) }
}

const fileOf = (file: Fields): LatestRelease['file'] =>
  isSecureDownloadUrl(file.download_url)
    ? {
        url: file.download_url,
        size: numberOr(file.size, 0) || null,
        sha256: announcedSha256(file),
        signed: publishedReleaseSignature(file),
      }
    : null

/** The newest installer, downloaded once; null when there is none. Rejects when it can't be fetched or trusted. */
export async function ensureInstaller(till: BridgeTill): Promise<Installer | null> {
  const memory = bridgeMemory(till)
  const { latest, installer } = memory
  if (!latest?.file) return null
  const { version, file } = latest
  // Its file may have been repaired since.
  const isSame = installer?.version === version && installer.sha256 === (file.sha256 ?? installer.sha256)
  // Without an announced digest the version alone decides. The file lies in a temporary folder, so
  // its bytes are hashed again before it is handed on.
  if (isSame && existsSync(installer.path)) {
    if ((await fileSha256(installer.path)) === installer.sha256) return installer
  }
  const { updates } = till
  // A version such as "2.2.0/x" becomes "2.2.0_x" and can't lead to another folder.
  const name = `zoltpos-bridge-${version.replace(/[^A-Za-z0-9.-]/g, '_')}.exe`
  const path = join(updates.platform.systemTempDir, name)
  const got = await downloadVerified(file.url, path, file, lineOf(updates))
  // The signature is checked against what was really downloaded. On failure memory.installer isn't
  // replaced.
  if (!checkRelease({ version, ...got }, file.signed, updates.keys).ok) {
    discard(path)
    throw new Error('release_signature_invalid')
  }
  memory.installer = { version, path, ...got, signed: file.signed }
  return memory.installer
}
