/*
 * Turns the result of a check, or an installer handed over by another till, into the one staged
 * update that the settings remember. A plain installer is downloaded against its announced size
 * and hash and must pass the release signature before it is marked; a peer's file must pass the
 * same signature check. Both ways look at what is already staged before they record anything, and
 * both tell the interface through the news.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Fields, fieldsOf, numberOr, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { isNewer } from '@zoltpos/pos-core/versions'
import type { UpdateCheck } from './check'
import { downloadVerified } from './download'
import { downloadNews } from './progress'
import { announcedSha256, checkRelease, publishedReleaseSignature } from './release'
import { clearStaged, discard, markStaged, type NewlyStaged, stagedUpdate, wasAbandoned } from './staged'
import { isNews, lineOf, type Updates } from './updates'
import { stageWeb } from './web-installer'

/** Downloads and verifies what a check has found. True when it waits to be installed; who asks meanwhile waits, too. */
export function stage(updates: Updates, found: UpdateCheck): Promise<boolean> {
  // While a download runs, a second caller gets the same promise, even with another finding. The
  // field is emptied on success and on failure alike; otherwise every later call would get the old
  // result.
  updates.staging ??= download(updates, found).finally(() => {
    updates.staging = null
  })
  return updates.staging
}

async function download(updates: Updates, { latest, recommended_file }: UpdateCheck): Promise<boolean> {
  const { news, clock, platform, log } = updates
  const version = textOf(latest?.version)
  const file = fieldsOf(recommended_file)
  if (!version || !recommended_file) return false
  // The same version already lying whole on the disk is only announced again, not downloaded a
  // second time.
  const known = stagedUpdate(updates)
  if (known?.version === version) {
    news.tell({ phase: 'ready', version, percent: 100 })
    return true
  }
  try {
    if (known) clearStaged(updates)
    // A missing or zero size becomes undefined, and the news then carries no total.
    const size = numberOr(file.size, 0) || undefined
    news.tell({ phase: 'downloading', version, percent: 0, received: 0, ...(size && { total: size }) })
    const downloading = (total?: number) =>
      downloadNews({ version, size: total, now: () => clock.now(), tell: news.tell })

    // On Windows the web installer is tried first. An error there is only logged, and the plain
    // installer below is fetched instead. The size belongs to that plain file, so the web download
    // reports without one.
    if (platform.os === 'win32') {
      const web = await stageWeb(updates, version, downloading()).catch((error) => {
        log.warn('[update] installeur web indisponible, repli NSIS :', messageOf(error))
        return null
      })
      if (web) return keep(updates, web)
    }
    return keep(updates, await fetchInstaller(updates, version, file, size, downloading(size)))
  } catch (error) {
    log.warn('[update] téléchargement échoué :', messageOf(error))
    news.tell({ phase: 'error', version, message: messageOf(error) })
    return false
  }
}

async function fetchInstaller(
  updates: Updates,
  version: string,
  record: Fields,
  size: number | undefined,
  onProgress: ReturnType<typeof downloadNews>,
): Promise<NewlyStaged> {
  const { tempDir } = updates.platform
  const name = textOf(record.filename) || `zoltpos-update-${textOf(record.id)}`
  // Separators become underscores, so "../setup.exe" is saved as ".._setup.exe".
  const file = join(tempDir, name.replace(/[^A-Za-z0-9._-]/g, '_'))
  mkdirSync(tempDir, { recursive: true })
  const expected = { size, sha256: announcedSha256(record) }
  const got = await downloadVerified(textOf(record.download_url), file, expected, lineOf(updates), onProgress)
  const signed = publishedReleaseSignature(record)
  // The signature is checked against what the download returned, not against the size and hash
  // that the record claims.
  const checked = checkRelease({ version, ...got }, signed, updates.keys)
  if (!checked.ok) {
    discard(file)
    throw new Error(checked.reason)
  }
  return { version, file, ...got, signed }
}

function keep(updates: Updates, found: NewlyStaged): true {
  const { version, size } = found
  // Another till may have handed over a newer one during the download.
  const other = stagedUpdate(updates)
  // If 2.1.1 was handed over while 2.1.0 was on its way, 2.1.0 is deleted and 2.1.1 stays; an
  // equal version in another file stays as well. The answer is still true, because an update is
  // waiting.
  if (other && other.file !== found.file && !isNewer(version, other.version)) {
    discard(found.file)
    updates.news.tell({ phase: 'ready', version: other.version, percent: 100 })
    return true
  }
  markStaged(updates, found)
  updates.news.tell({ phase: 'ready', version, percent: 100, received: size, total: size })
  return true
}

/** An installer that another till of the shop has downloaded. */
export interface PeerInstallerOffer {
  file: string
  version: string
  size: number
  /** Of the bytes that came, as the caller has computed it. */
  sha256: string
  /**
   * An offer without a channel counts as "general".
   */
  channel?: string
  release_signature?: string
  release_key_id?: string
}

/** Takes such an installer like a download of one's own; a refused file is deleted. */
export function takePeerInstaller(updates: Updates, offer: PeerInstallerOffer): boolean {
  const { platform, channel, keys, log, news } = updates
  const { file, version, size, sha256 } = offer
  const refuse = () => {
    discard(file)
    return false
  }
  if (platform.os === 'android' || (offer.channel ?? 'general') !== channel) return refuse()
  const signed = publishedReleaseSignature({ ...offer })
  if (!checkRelease({ version, size, sha256 }, signed, keys).ok) {
    log.warn('[update] installeur de la caisse-pont sans signature de publication valide, refusé')
    return refuse()
  }
  const known = stagedUpdate(updates)
  const newer = isNews(updates, version) && (!known || isNewer(version, known.version))
  // The version must be news for this till and newer than the staged one. One given up within the
  // last day is refused too, unless both hashes are known and differ.
  if (updates.installing || !newer || wasAbandoned(updates, version, sha256)) return refuse()
  // Clearing has to come first: it blanks the same settings that markStaged fills.
  if (known) clearStaged(updates)
  markStaged(updates, { version, file, size, sha256, signed })
  news.tell({ phase: 'ready', version, percent: 100, received: size, total: size })
  log.info(`[update] installeur ${version} reçu d'une caisse-pont`)
  return true
}
