/*
 * Decides when the till looks for, stages and installs a newer version of itself. startUpdates
 * tells how the last installation ended, then loops over updateTick, which tries the staged update
 * or, when there is none, checks the server and stages one. installNow does the same for a person
 * without the mode and window rules; if the till is busy, it stores the wish as a flag that later
 * ticks honour. Both ways read the staged update back from its record and share the state kept in
 * Updates.
 */
import { ageMs } from '@zoltpos/pos-core/age'
import type { UpdateProgress } from '@zoltpos/pos-core/events'
import { fieldsOf, oneOf } from '@zoltpos/pos-core/fields'
import { startLoop } from '@zoltpos/runtime/loop'
import { checkForUpdate } from './check'
import { type InstallAnswer, install } from './install'
import {
  type ApplyMode,
  type CriticalDecision,
  criticalInstallHold,
  criticalIsDue,
  shouldApply,
} from './policy'
import { announcedSha256 } from './release'
import { isServing, posIsIdle } from './sales'
import { type PeerInstallerOffer, stage, takePeerInstaller } from './stage'
import { recordInstallFailure, stagedUpdate, wasAbandoned } from './staged'
import { reportedVersion, type Updates } from './updates'
import { consumeWebReport } from './web-report'

const SECOND = 1000
const MINUTE = 60 * SECOND
const CHECK_EVERY_MS = 50 * MINUTE
const OFFER_AGAIN_MS = 30 * MINUTE
const NEWS_AFTER_START_MS = 4 * SECOND

export function applyMode({ settings }: Pick<Updates, 'settings'>): ApplyMode {
  if (settings.get('update.auto_enabled') === '0') return 'manual'
  return oneOf(settings.get('update.apply_mode'), ['seamless', 'night', 'manual'], 'seamless')
}

const criticalDecision = ({ settings, platform }: Updates): CriticalDecision => ({
  critical: settings.text('update.critical_version'),
  appVersion: platform.appVersion,
  decidedFor: settings.text('update.critical_decided_for'),
  decision: settings.text('update.critical_decision'),
  dueAt: settings.number('update.critical_due_at', 0),
})

/** Somebody wanted it at once, and a guest came first. */
const isWanted = ({ settings }: Updates) => settings.flag('update.staged_wanted')

/** How the till updates itself now: whoever wanted an update, or chose a time for a critical one, gets it in any mode. */
export function modeNow(updates: Updates): ApplyMode {
  if (isWanted(updates)) return 'seamless'
  const mode = applyMode(updates)
  const due = mode === 'manual' && criticalIsDue(criticalDecision(updates), updates.clock.now())
  return due ? 'seamless' : mode
}

function shouldApplyNow(updates: Updates): boolean {
  const { settings, clock, db } = updates
  const now = clock.now()
  // A wish lifts the hold on a critical version, but not the serving test below: while a guest is
  // being served, the loop does not install, wanted or not.
  const isHeld = !isWanted(updates) && criticalInstallHold(criticalDecision(updates), now)
  if (isHeld || isServing(db, now)) return false
  return shouldApply(modeNow(updates), posIsIdle(db), new Date(now), {
    start: settings.get('update.window_start'),
    end: settings.get('update.window_end'),
  })
}

/** One look: installs what is ready when the moment is right, else asks for something newer now and then. */
export async function updateTick(updates: Updates): Promise<void> {
  const { clock, platform } = updates
  // Manual mode ends the tick before the server is asked, so the loop downloads nothing either.
  // The two busy fields keep the loop, or the tick after a peer's offer, from starting a second
  // run beside the first.
  if (updates.installing || updates.staging || modeNow(updates) === 'manual') return
  const staged = stagedUpdate(updates)
  if (staged) {
    // Outside Windows, an update handed over less than 30 minutes ago is left alone: after a
    // handover at 12:00 the tick at 12:29 does nothing, and the one at 12:30 may install again.
    const waits = platform.os !== 'win32' && ageMs(updates.handedOverAt, clock.now()) < OFFER_AGAIN_MS
    if (!waits && shouldApplyNow(updates)) await install(updates, staged.version)
    return
  }
  if (ageMs(updates.checkedAt, clock.now()) < CHECK_EVERY_MS) return
  // Set before the request, so a check that fails or finds nothing also waits 50 minutes, and a
  // tick that falls into the request does not send another.
  updates.checkedAt = clock.now()
  const found = await checkForUpdate(updates)
  if (!found?.update_available || !found.recommended_file) return
  const sha256 = announcedSha256(fieldsOf(found.recommended_file))
  if (wasAbandoned(updates, found.latest?.version ?? '', sha256) || !(await stage(updates, found))) return
  // The download may have taken a while, so the moment is judged afresh. If a guest has come
  // meanwhile, the update stays staged for a later tick.
  const ready = stagedUpdate(updates)
  if (ready && shouldApplyNow(updates)) await install(updates, ready.version)
}

/** Somebody wants it now, whatever is open. */
export async function installNow(updates: Updates): Promise<InstallAnswer> {
  const answer = await tryNow(updates)
  // From now on modeNow answers 'seamless', so the loop finishes the job once the till is free.
  // Other refusals, such as 'download_failed', leave no wish behind.
  if (!answer.ok && answer.message === 'till_busy') updates.settings.set('update.staged_wanted', true)
  return answer
}

async function tryNow(updates: Updates): Promise<InstallAnswer> {
  const ready = stagedUpdate(updates)
  if (ready) return install(updates, ready.version, 3)
  const found = await checkForUpdate(updates)
  if (!found?.update_available || !found.recommended_file)
    return { ok: false, message: found?.reason === 'no_versions' ? 'no_versions' : 'no_update' }
  if (!(await stage(updates, found))) return { ok: false, message: 'download_failed' }
  const staged = stagedUpdate(updates)
  return staged ? install(updates, staged.version, 3) : { ok: false, message: 'artifact_missing' }
}

/** An installer that another till of the shop has handed over; installed like any other. */
export function offerPeerInstaller(updates: Updates, offer: PeerInstallerOffer): boolean {
  const taken = takePeerInstaller(updates, offer)
  if (taken) updates.clock.after(2 * SECOND, () => void updateTick(updates))
  return taken
}

export const stagedUpdateVersion = (updates: Updates) => stagedUpdate(updates)?.version ?? null

/** Says how the last installation went, then looks every minute. */
export function startUpdates(updates: Updates) {
  const { platform, clock, news } = updates
  // Must run before takeJustInstalled: it unstages a web update that failed, so the lookup there
  // finds nothing staged under that version and the failure is not told twice.
  const failed = platform.os === 'win32' ? consumeWebReport(updates) : null
  const later = (tell: () => void) => clock.after(NEWS_AFTER_START_MS, tell)
  if (failed) later(() => news.tell({ phase: 'error', version: failed, message: 'web_update_failed' }))
  const installed = takeJustInstalled(updates)
  if (installed) later(() => news.tell(installed))
  return startLoop(
    { name: 'updates', firstMs: 8 * SECOND, everyMs: MINUTE, step: () => updateTick(updates) },
    updates,
  )
}

/** What came of the installer for which the till ended. */
function takeJustInstalled(updates: Updates): UpdateProgress | null {
  const { settings, log, platform } = updates
  const version = settings.get('update.just_installed')
  if (!version) return null
  settings.remove('update.just_installed')
  // Either name proves success: if a setting keeps the reported version at 1.0.0, an application
  // that now runs as 2.1.0 still counts as done.
  if ([reportedVersion(updates), platform.appVersion].includes(version)) return { phase: 'done', version }
  if (stagedUpdate(updates)?.version !== version) return null
  log.warn(`[update] l'installeur de ${version} s'est terminé sans remplacer ${platform.appVersion}`)
  recordInstallFailure(updates, version)
  return { phase: 'error', version, message: 'install_failed' }
}
