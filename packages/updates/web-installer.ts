/*
 * Prepares an update by web installer and checks it again before use. stageWeb downloads the
 * signed manifest first, and takes from it the names, sizes and hashes that the installer and the
 * package must have. All three land in one folder per version under the temporary directory.
 * verifyStagedWeb repeats the check on those files later, installerArgs builds the command line
 * that points to them, and cleanupUpdaterDirs removes the folders of other versions.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import type { BuildChannel, ProductVariant } from './build'
import { downloadVerified, fileSha256, getJson, isSecureDownloadUrl, type OnProgress } from './download'
import type { NewlyStaged, StagedUpdate } from './staged'
import { lineOf, type Updates, versionUrl } from './updates'
import { checkManifestMatches, manifestFilename, verifyWebManifest } from './web-manifest'

// A small program that replaces the application from a package, and says at the next start how it went.

const LARGEST_MANIFEST = 64 * 1024

const updaterRoot = (base: string, { filePrefix }: ProductVariant) => join(base, `${filePrefix}-updater`)

/**
 * Staging and cleanup both name folders through this, so they agree on odd versions too: '2.1.0
 * beta' becomes '2.1.0_beta', while '2.1.0' stays as it is.
 */
const folderOf = (version: string) => version.replace(/[^A-Za-z0-9.+-]/g, '_')

const updaterDir = (base: string, version: string, variant: ProductVariant) =>
  join(updaterRoot(base, variant), folderOf(version))

/** Removes what earlier web updates left behind, except for the version that still waits. */
export function cleanupUpdaterDirs(base: string, keep: string | null, variant: ProductVariant) {
  const root = updaterRoot(base, variant)
  let names: string[]
  try {
    names = readdirSync(root)
  } catch {
    return
  }
  for (const name of names) {
    // With null for keep no folder is spared.
    if (keep && name === folderOf(keep)) continue
    try {
      rmSync(join(root, name), { recursive: true, force: true })
    } catch {
      // The installer may still be busy; the next start tries again.
    }
  }
}

/**
 * A version whose web installation failed is refused here, which leaves it to the plain installer.
 * Without release keys no manifest could be verified, so such a till has no web way either.
 */
const webUpdateEligible = (asked: {
  platform: NodeJS.Platform
  keyCount: number
  version: string
  failedVersion: string
}) =>
  asked.platform === 'win32' &&
  asked.keyCount > 0 &&
  asked.version !== '' &&
  asked.version !== asked.failedVersion

/** Fetches installer, package and their signed manifest; null when this release or this till has no such way. */
export async function stageWeb(
  updates: Updates,
  version: string,
  onProgress: OnProgress,
): Promise<NewlyStaged | null> {
  const { platform, keys, variant, channel, settings, log } = updates
  const failedVersion = settings.text('update.web_failed_version')
  const keyCount = Object.keys(keys).length
  if (!webUpdateEligible({ platform: platform.os, keyCount, version, failedVersion })) return null

  const line = lineOf(updates)
  const answer = fieldsOf(await getJson(versionUrl(updates, version), line))
  // An answer that is not ok counts as an empty list, so the search for the manifest fails and the
  // result is null rather than an error.
  const files = (answer.ok === true && recordsOf(fieldsOf(answer.data).files)) || []
  const published = (name: string) =>
    files.find(
      ({ os, filename, download_url }) =>
        os === 'other' && textOf(filename).trim() === name && isSecureDownloadUrl(download_url),
    )

  const manifestName = manifestFilename(version, variant)
  const listed = published(manifestName)
  if (!listed) return null
  const folder = updaterDir(platform.tempDir, version, variant)
  mkdirSync(folder, { recursive: true })
  const manifestFile = join(folder, manifestName)
  // No hash is asked for, since the signature vouches for the content. A listed size that is
  // missing, zero or no number becomes undefined and sets no expectation.
  const { size } = await downloadVerified(
    textOf(listed.download_url),
    manifestFile,
    { size: Number(listed.size) || undefined },
    line,
  )
  if (size > LARGEST_MANIFEST) {
    rmSync(manifestFile, { force: true })
    throw new Error('manifest_too_large')
  }
  // Both checks must pass before any name or hash from the manifest is used. From here on the
  // server's list supplies just the addresses; what the files must be comes from the signed
  // content.
  const manifest = verifyWebManifest(readFileSync(manifestFile), keys, variant)
  checkManifestMatches(manifest, version, channel)

  const { installer, payload } = manifest
  const installerRecord = published(installer.filename)
  const payloadRecord = published(payload.filename)
  if (!installerRecord || !payloadRecord) {
    log.warn('[update] installeur web ou paquet absent de la version', version)
    return null
  }
  const fetch = async (record: object, part: typeof installer, onProgress?: OnProgress) => {
    const file = join(folder, part.filename)
    const expected = { size: part.size, sha256: part.sha256.toLowerCase() }
    await downloadVerified(textOf(fieldsOf(record).download_url), file, expected, line, onProgress)
    return file
  }
  const file = await fetch(installerRecord, installer)
  // The large part comes last and alone reports progress.
  const pkg = await fetch(payloadRecord, payload, onProgress)
  return {
    version,
    file,
    size: installer.size,
    sha256: installer.sha256.toLowerCase(),
    signed: null,
    web: { manifest: manifestFile, pkg },
  }
}

/** Throws unless the prepared files are still what their publisher signed. */
export async function verifyStagedWeb({ keys, variant, channel }: Updates, staged: StagedUpdate) {
  const manifest = verifyWebManifest(readFileSync(staged.manifest), keys, variant)
  checkManifestMatches(manifest, staged.version, channel)
  if ((await fileSha256(staged.file)) !== manifest.installer.sha256.toLowerCase())
    throw new Error('sha256_mismatch')
  // The package is compared by size here, its hash having been an expectation of the download. A
  // package cut from 14 bytes to 9 ends in 'size_mismatch'.
  if (statSync(staged.pkg).size !== manifest.payload.size) throw new Error('size_mismatch')
}

export const installerArgs = (asked: {
  version: string
  channel: BuildChannel
  pid: number
  packagePath: string
  manifestPath: string
  /**
   * The language goes in one word, as in --lang=nl, and an empty one drops the argument
   * altogether.
   */
  lang: string
}) => [
  '--update',
  ...['--version', asked.version],
  ...['--channel', asked.channel],
  ...['--wait-pid', String(asked.pid)],
  '--relaunch',
  ...['--package', asked.packagePath],
  ...['--manifest', asked.manifestPath],
  ...(asked.lang ? [`--lang=${asked.lang}`] : []),
]
