import { messageOf } from '@zoltpos/pos-core/message-of'
import { pause } from '@zoltpos/runtime/clock'
import { fileSha256 } from './download'
import { handOver } from './hand-over'
import { releaseSignatureRequired, verifyReleaseSignature } from './release'
import { openOrders } from './sales'
import { clearStaged, recordInstallFailure, type StagedUpdate, stagedUpdate } from './staged'
import type { Updates } from './updates'

export type InstallAnswer = { ok: true } | { ok: false; message: string }

const SECOND = 1000
const QUIET_WITHIN_MS = 30 * SECOND
const LOOK_MS = 250

/** Counts down on every screen, then hands the staged update to the system. */
export async function install(updates: Updates, version: string, countdown = 10): Promise<InstallAnswer> {
  if (updates.installing) return { ok: false, message: 'already_installing' }
  updates.installing = true
  const { news, log, db } = updates
  let ending = false
  try {
    const before = openOrders(db)
    const served = () => [...openOrders(db)].some((order) => !before.has(order))
    for (let left = countdown; left > 0; left--) {
      news.tell({ phase: 'installing', version, countdown: left })
      await pause(updates.clock, SECOND)
      if (served()) return postponed(updates, version)
    }
    news.tell({ phase: 'installing', version, countdown: 0 })

    const staged = stagedUpdate(updates)
    if (staged?.version !== version) throw new Error('artifact_missing')
    await verify(updates, staged)
    // From here on nothing may wait before the installer starts: a sale could begin meanwhile.
    if (!(await untilQuiet(updates)) || served()) return postponed(updates, version)
    ending = await handOver(updates, staged)
    return { ok: true }
  } catch (error) {
    const message = messageOf(error) || 'install_failed'
    log.error("[update] lancement de l'installeur échoué :", message)
    recordInstallFailure(updates, version)
    news.tell({ phase: 'error', version, message })
    return { ok: false, message }
  } finally {
    // Whoever is about to end must not begin anew.
    if (!ending) updates.installing = false
  }
}

async function untilQuiet(updates: Updates): Promise<boolean> {
  for (let waited = 0; !updates.platform.quiet(); waited += LOOK_MS) {
    if (waited >= QUIET_WITHIN_MS) return false
    await pause(updates.clock, LOOK_MS)
  }
  return true
}

/** Somebody is being served: that is no failure, and the next quiet moment will do. */
function postponed({ news, log }: Updates, version: string): InstallAnswer {
  log.info(`[update] installation de ${version} remise : la caisse sert`)
  news.tell({ phase: 'ready', version, percent: 100 })
  return { ok: false, message: 'till_busy' }
}

/** The file has been lying in a temporary folder, perhaps for days. */
async function verify(updates: Updates, staged: StagedUpdate) {
  const { kind, version, file, size, sha256: expected } = staged
  const sha256 = await fileSha256(file)
  if (expected && sha256 !== expected) {
    clearStaged(updates)
    throw new Error('sha256_mismatch')
  }
  // A web installer is signed through its manifest.
  if (kind === 'web' || !releaseSignatureRequired(updates.keys)) return
  if (!verifyReleaseSignature({ version, sha256, size }, staged, updates.keys)) {
    clearStaged(updates)
    throw new Error('release_signature_invalid')
  }
}
